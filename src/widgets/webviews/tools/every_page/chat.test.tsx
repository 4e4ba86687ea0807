import { act, fireEvent, render, screen } from "@testing-library/react";
import { observable, runInAction } from "mobx";
import { beforeEach, expect, test } from "vitest";
import { clearRegistry, registerAndInitInstance } from "../../../../config/registry.ts";
import { hideChatsScript, showChatsScript } from "../../../../providers/web_view/chat_scripts.ts";
import { createTestPage } from "../../page/testing.ts";
import { chatVisibilityModule } from "./chat.tsx";

const browser = observable({ chatRemovalEnabledGlobal: true, fullScreenChatsRemoved: false, reports: [] as boolean[] });

beforeEach(() => {
  clearRegistry();
  Object.assign(browser, { chatRemovalEnabledGlobal: true, fullScreenChatsRemoved: false, reports: [] });
  const reportChatRemovalChange = (hidden: boolean) => browser.reports.push(hidden);
  registerAndInitInstance(
    "WebViewProvider",
    Object.assign(browser, { reportChatRemovalChange, verticalMenuClose() {} }) as never,
  );
});

test("hides the chat after a tap on the button and after each load, and shows it after another tap", async () => {
  const { page, executedScripts } = createTestPage();
  const module = chatVisibilityModule(page);
  const BarButton = module.BarButton!;
  render(<BarButton />);
  await module.onLoadStop?.("");
  expect(executedScripts).toEqual([]);
  fireEvent.click(screen.getByRole("button", { name: "Hide the chat" }));
  await module.onLoadStop?.("");
  expect(executedScripts).toEqual([hideChatsScript, hideChatsScript]);
  fireEvent.click(screen.getByRole("button", { name: "Show the chat" }));
  expect(executedScripts.at(-1)).toBe(showChatsScript);
  expect(browser.reports).toEqual([true, false]);
  act(() => {
    browser.chatRemovalEnabledGlobal = false;
  });
  expect(screen.queryByRole("button")).toBeNull();
});

test("shows a chat again that was hidden for full screen before the app was reloaded", () => {
  const { page, executedScripts } = createTestPage();
  chatVisibilityModule(page);
  runInAction(() => Object.assign(page, { controller: {} }));
  expect(executedScripts).toEqual([showChatsScript]);
});

test("hides a chat that the web page adds later", () => {
  const runScript = (script: string) => new Function(script)();
  runScript(hideChatsScript);
  document.body.innerHTML = '<aside id="chatRoot">Hello</aside>';
  const getChatDisplay = () => getComputedStyle(document.querySelector("#chatRoot")!).display;
  expect(getChatDisplay()).toBe("none");
  runScript(showChatsScript);
  expect(getChatDisplay()).toBe("block");
});
