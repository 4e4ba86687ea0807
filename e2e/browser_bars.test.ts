import type { Locator } from "playwright-core";
import { expect, inject, onTestFinished, test } from "vitest";
import { startApp } from "./app.ts";
import { Fingers, getTapPoint } from "./fingers.ts";
import { finishedTourIds, Player } from "./player.ts";

test("closes dialogs and menus of the browser's bars for good, and gives the game the app's theme", async () => {
  const player = await Player.start({
    browserOrWebSocketUrl: inject("sharedBrowserAddress"),
    settings: {
      kuvo_fullScreenExplanationShown: true,
      kuvo_theme: "dark",
      kuvo_showCases: finishedTourIds.filter((id) => id !== "webview_tradesOptions"),
    },
  });
  onTestFinished(() => player.end());
  const { page, referenceBrowser } = player;
  /** Waits until the picture matches the page in the reference browser with this theme. */
  const waitForTheme = async (colorScheme: "light" | "dark") => {
    await referenceBrowser.page.emulateMedia({ colorScheme });
    await referenceBrowser.page.reload();
    await expect.poll(() => player.matchesReferenceBrowserPicture()).toBe(true);
  };
  await waitForTheme("dark");
  await player.getButton("Close browser").click();
  await player.getButton("Menu").click();
  await player.getButton("Light theme").click();
  await page.keyboard.press("Escape");
  await player.getButton("Browser").click();
  await waitForTheme("light");
  await player.getButton("Close browser").click();
  await player.getButton("Menu").click();
  await player.getButton("Dark theme").click();
  await page.reload();
  await player.getButton("Browser").click();
  await waitForTheme("dark");
  // Opens a page of the game by a button of the app, so that the former page has no time for the new theme.
  await player.getButton("Close browser").click();
  await player.getButton("Menu").click();
  await player.getButton("Light theme").click();
  await page.keyboard.press("Escape");
  await page.getByText("Tap here").click();
  await player.waitForTitle("API Keys");
  await player.openGamePath("");
  await player.waitForTitle("Home");
  await waitForTheme("light");

  const dialog = page.getByRole("dialog");
  const searchField = page.getByRole("textbox", { name: "Find in page" });

  await player.browserTitleBar.tap();
  await page.getByRole("textbox", { name: "Browse URL" }).fill(`${player.referenceBrowser.siteUrl}/trade.php`);
  await page.keyboard.press("Enter");
  // Ends the tour of this page.
  await player.getButton("Done").tap();
  expect(await dialog.count()).toBe(0);
  // Expects the focus on the title bar again, which opened the dialog, but without a ring, as it was tapped.
  await expect.poll(() => player.browserTitleBar.evaluate((bar) => bar === document.activeElement)).toBe(true);
  expect(await player.browserTitleBar.evaluate((bar) => bar.matches(":focus-visible"))).toBe(false);

  await player.browserTitleBar.click();
  await player.getButton("Find in page").click();
  await searchField.fill("energy");
  await searchField.press("Enter");
  await player.tapWebPageElement('nav a:text-is("Gym")');
  // Waits for the colour with which the engine marks a found word. The word occurs only on the opened page.
  await expect.poll(() => player.isColorInPicture(255, 150, 50)).toBe(true);
  await searchField.press("Escape");
  await player.waitForTitle("Gym");

  await player.getButton("Quick menu").click();
  await page.getByRole("menuitem", { name: "Full screen" }).click();
  await player.browserTitleBar.waitFor({ state: "detached" });
  await player.fingers.longPress(await getTapPoint(player.getButton("Quick menu")));
  await player.waitForTitle("Gym");
  await page.waitForTimeout(400);
  expect(await page.getByRole("menu").count()).toBe(0);
});

test("ignores a long press and extra taps on what they have opened or uncovered, and shows the current one of many tabs", async () => {
  const tabsSave = Array.from({ length: 12 }, (_, index) => ({ tabUid: `${index}`, pageTitle: `Tab ${index}` }));
  const player = await Player.start({
    browserOrWebSocketUrl: inject("sharedBrowserAddress"),
    settings: {
      kuvo_fullScreenExplanationShown: true,
      kuvo_fullScreenIncludesKUVOButtonTap: true,
      kuvo_webViewTabs: JSON.stringify({ tabsSave }),
    },
  });
  onTestFinished(() => player.end());
  const { page } = player;
  const tabs = page.getByRole("tab");
  const isCurrentTabVisible = () =>
    page.locator(".k-tabs-row").evaluate((row) => {
      const [tab, visibleArea] = [row.querySelector(".on")!, row].map((one) => one.getBoundingClientRect());
      return tab!.left >= visibleArea!.left && tab!.right <= visibleArea!.right;
    });
  await player.getButton("New tab").click();
  await player.getButton("Close").click();
  await expect.poll(isCurrentTabVisible).toBe(true);
  await tabs.first().click();
  await expect.poll(isCurrentTabVisible).toBe(true);

  const sentInputKinds: string[] = [];
  page.on("websocket", (webSocket) => {
    webSocket.on("framesent", ({ payload }) => {
      const request = webSocket.url().includes("/pictures") && typeof payload === "string" ? JSON.parse(payload) : {};
      if (request.type === "down" || request.type === "start") sentInputKinds.push(request.is);
    });
  });
  await page.reload();
  const browserButtonPoint = await getTapPoint(player.getButton("Browser"));
  await player.fingers.sendTouchEvent("touchStart", browserButtonPoint);
  // Waits for the web page's first picture, which gives the canvas its width. Before, the page gets no touches anyway.
  await page.locator(".k-web:visible .k-picture canvas[style*=width]").waitFor();
  await player.fingers.sendTouchEvent("touchEnd");
  await player.fingers.tap(browserButtonPoint);
  await expect.poll(() => sentInputKinds).toEqual(["touch"]);

  // Expects that the second tap on a button that closes a dialog doesn't reach the web page, but the next tap does.
  await player.getButton("Quick menu").click();
  await page.getByRole("menuitem", { name: "Options" }).click();
  const closeButtonPoint = await getTapPoint(player.getButton("Close"));
  await player.fingers.doubleTap(closeButtonPoint);
  await player.fingers.tap({ x: closeButtonPoint.x - 150, y: closeButtonPoint.y });
  await expect.poll(() => sentInputKinds).toEqual(["touch", "touch"]);
});

test("does only one thing for a double tap", async () => {
  const app = await startApp({
    browserOrWebSocketUrl: inject("sharedBrowserAddress"),
    settings: { kuvo_showCases: finishedTourIds },
  });
  onTestFinished(app.end);
  const { page } = app;
  const fingers = await Fingers.create(page);
  const countDialogs = () => page.locator("[role=dialog]:visible").count();
  const tapTwice = async (target: Locator) => fingers.doubleTap(await getTapPoint(target));
  const getButton = (name: string) => page.getByRole("button", { name, exact: true });
  const titleBar = page.locator(".k-web:visible .k-title");
  await getButton("Browser").waitFor();
  await tapTwice(getButton("Browser"));
  await titleBar.getByText("Login").waitFor();
  expect(await countDialogs()).toBe(0);

  await tapTwice(titleBar);
  await page.waitForTimeout(300);
  expect(await countDialogs()).toBe(1);
  await getButton("Close").tap();
  await expect.poll(countDialogs).toBe(0);
});
