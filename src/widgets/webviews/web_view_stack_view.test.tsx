import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../host/testing.ts";
import { registerAndInitInstance } from "../../config/registry.ts";
import { Navigation } from "../../providers/navigation.ts";
import { SettingsProvider } from "../../providers/settings_provider.ts";
import { WebViewProvider } from "../../providers/web_view/web_view_provider.ts";
import { prefs } from "../../services/prefs.ts";
import { clock } from "../../utils/clock.ts";
import { redirectLogTo } from "../../utils/log.ts";
import WebViewStackView from "./web_view_stack_view.tsx";

let platform: TestPlatform;
let removeLogListener: () => void;
beforeEach(async () => {
  removeLogListener = redirectLogTo(() => undefined);
  platform = await createTestPlatform();
});
afterEach(async () => {
  cleanup();
  await platform.end();
  removeLogListener();
});

/** Renders the browser with a main tab and one other saved tab. */
async function renderBrowser(lastActiveTabIndex: number, initUrl: string | null = null) {
  const settings = registerAndInitInstance("SettingsProvider", new SettingsProvider());
  const browser = registerAndInitInstance("WebViewProvider", new WebViewProvider());
  registerAndInitInstance("Navigation", new Navigation());
  const inactivePage = new Proxy({}, { get: () => async () => undefined });
  registerAndInitInstance("WebViewPageFactory", {
    create: (properties) =>
      Object.assign(Object.create(inactivePage), { properties, chainingPayload: properties.chainingPayload }),
  });
  await prefs.setWebViewSecondaryTabs('{"tabsSave":[{"customName":"Mine"}]}');
  await prefs.setWebViewLastActiveTab(lastActiveTabIndex);
  render(<WebViewStackView initUrl={initUrl} />);
  return { settings, browser };
}
/** Renders the browser with the saved tab in front. */
async function openBrowser() {
  const openedBrowser = await renderBrowser(1);
  await screen.findByRole("tab", { name: "Mine", selected: true });
  return openedBrowser;
}

test("saves a new tab at once that is opened before the last session's tabs are restored", async ({ signal }) => {
  // Uses fake timers to check that saving doesn't depend on a timer, as the app may be closed before that runs.
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const waitUntil = async (condition: () => unknown) => {
    while (!signal.aborted && !(await condition())) await act(() => new Promise((done) => setImmediate(done)));
  };
  const { browser } = await renderBrowser(0);
  await waitUntil(() => screen.queryByRole("button", { name: /^Main tab/ }));
  act(() => void browser.addTab({ customName: "New" }));
  await waitUntil(async () => (await prefs.getWebViewSecondaryTabs()).includes("New"));
  expect(browser.tabList.map(({ customName }) => customName)).toEqual(["", "Mine", "New"]);
});

test.each([
  [59, 1],
  [61, 0],
])(
  "continues a series of attacks %i minutes after the last one in %i tabs when a link opens the browser",
  async (minutes, count) => {
    const series = { attackIdList: ["11"], attackNameList: ["A"], lastAttackTime: clock.now() - minutes * 60_000 };
    await prefs.setAttackSeries(JSON.stringify(series));
    const { browser } = await renderBrowser(0, "https://example.com/");
    await vi.waitFor(() => expect(browser.tabsRestored).toBe(true));
    expect(browser.tabList.filter(({ isChainingBrowser }) => isChainingBrowser)).toHaveLength(count);
  },
);

test("returns the focus to the tab after its menu, and closes the menu after a tap next to the tabs", async () => {
  const { browser } = await openBrowser();
  act(() => {
    browser.verticalMenuCurrentIndex = 1;
    browser.verticalMenuOpen();
  });
  fireEvent.click(screen.getByRole("tablist"));
  expect(browser.verticalMenuIsOpen).toBe(false);
  act(() => browser.verticalMenuOpen());
  const menuItem = screen.getByRole("menuitem", { name: "Duplicate", hidden: true });
  menuItem.focus();
  fireEvent.click(menuItem);
  expect(screen.queryByRole("menuitem")).toBeNull();
  expect(document.activeElement).toBe(screen.getByRole("tab", { name: "Mine" }));
});

test("scrolls the tab bar with a mouse wheel, but leaves trackpad gestures alone", async () => {
  await openBrowser();
  const tabRow = screen.getByRole("tablist");
  fireEvent.wheel(tabRow, { deltaY: 120 });
  fireEvent.wheel(tabRow, { deltaX: 30, deltaY: 5 });
  expect(tabRow.scrollLeft).toBe(120);
});

test("activates the main tab when tabs are switched off", async () => {
  const { settings, browser } = await openBrowser();
  act(() => settings.changeUseTabsFullBrowser(false));
  await vi.waitFor(() => expect(browser.currentTab).toBe(0));
  expect(screen.queryByRole("tab")).toBeNull();
});
