import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { type TestPlatform, testPlatform } from "../../../host/testing.ts";
import { register } from "../../config/registry.ts";
import { Navigation } from "../../providers/navigation.ts";
import { SettingsProvider } from "../../providers/settings_provider.ts";
import { WebViewProvider } from "../../providers/web_view/web_view_provider.ts";
import { prefs } from "../../services/prefs.ts";
import { onLog } from "../../utils/log.ts";
import WebViewStackView from "./web_view_stack_view.tsx";

let platform: TestPlatform;
let stopLog: () => void;
beforeEach(async () => {
  stopLog = onLog(() => undefined);
  platform = await testPlatform();
});
afterEach(async () => {
  cleanup();
  await platform.end();
  stopLog();
});

/** The browser with another tab of the last session than the main one. */
async function renderBrowser(lastActive: number) {
  const settings = register("SettingsProvider", new SettingsProvider());
  const browser = register("WebViewProvider", new WebViewProvider());
  register("Navigation", new Navigation());
  const quiet = new Proxy({}, { get: () => async () => undefined });
  register("WebViewPages", { create: (widget) => Object.assign(Object.create(quiet), { widget }) });
  await prefs.setWebViewSecondaryTabs('{"tabsSave":[{"customName":"Mine"}]}');
  await prefs.setWebViewLastActiveTab(lastActive);
  render(<WebViewStackView initUrl="" recallLastSession isChainingBrowser={false} chainingPayload={null} />);
  return { settings, browser };
}
/** With that tab in front. */
async function openBrowser() {
  const opened = await renderBrowser(1);
  await screen.findByRole("tab", { name: "Mine", selected: true });
  return opened;
}

test("a tab that is opened before those of the last session are back is stored at once", async ({ signal }) => {
  // The page may end before any timer runs.
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const until = async (isSo: () => unknown) => {
    while (!signal.aborted && !(await isSo())) await act(() => new Promise((done) => setImmediate(done)));
  };
  const { browser } = await renderBrowser(0);
  await until(() => screen.queryByRole("button", { name: /^Main tab/ }));
  act(() => void browser.addTab({ customName: "New" }));
  await until(async () => (await prefs.getWebViewSecondaryTabs()).includes("New"));
  expect(browser.tabList.map(({ customName }) => customName)).toEqual(["", "Mine", "New"]);
});

test("what is chosen in a tab's menu leaves the keyboard at its tile; a tap beside the tabs closes it, too", async () => {
  const { browser } = await openBrowser();
  act(() => {
    browser.verticalMenuCurrentIndex = 1;
    browser.verticalMenuOpen();
  });
  fireEvent.click(screen.getByRole("tablist"));
  expect(browser.verticalMenuIsOpen).toBe(false);
  act(() => browser.verticalMenuOpen());
  const item = screen.getByRole("menuitem", { name: "Duplicate", hidden: true });
  item.focus();
  fireEvent.click(item);
  expect(screen.queryByRole("menuitem")).toBeNull();
  expect(document.activeElement).toBe(screen.getByRole("tab", { name: "Mine" }));
});

test("a mouse's wheel brings tabs into sight for which there is no room; a trackpad does so by itself", async () => {
  await openBrowser();
  const row = screen.getByRole("tablist");
  fireEvent.wheel(row, { deltaY: 120 });
  fireEvent.wheel(row, { deltaX: 30, deltaY: 5 });
  expect(row.scrollLeft).toBe(120);
});

test("once the player does without tabs, the main one is the current one", async () => {
  const { settings, browser } = await openBrowser();
  act(() => settings.changeUseTabsFullBrowser(false));
  await vi.waitFor(() => expect(browser.currentTab).toBe(0));
  expect(screen.queryByRole("tab")).toBeNull();
});
