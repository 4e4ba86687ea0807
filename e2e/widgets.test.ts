import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, inject, test } from "vitest";
import { type App, startApp } from "./app.ts";
import { createContext } from "./browser.ts";
import { controlGame } from "./game_control.ts";
import { finishedTourIds } from "./player.ts";

let app: App;
let widget: Page;

beforeAll(async () => {
  const settings = { kuvo_showCases: finishedTourIds, kuvo_appwidgetExplanationShown_v2: true };
  app = await startApp({ browserOrWebSocketUrl: inject("sharedBrowserAddress"), settings });
  await app.page.getByRole("button", { name: "Use the local game's key" }).tap();
  await app.page.getByText("MaraQuill").first().waitFor();
  await app.page.getByRole("button", { name: "Place Status widget" }).tap();
  const widgetPage = app.context.waitForEvent("page");
  await app.page.getByRole("button", { name: "Open here" }).tap();
  widget = await widgetPage;
});
afterAll(() => app.end());

const getEnergyLink = () => widget.getByRole("link", { name: /^Energy/ });

test("shows the game's current values in the user's format, and leaves the app open in its page", async () => {
  await getEnergyLink().waitFor();
  await controlGame(app.dataFolder, "player", { player: "MaraQuill", energy: 140 });
  await widget.getByRole("button", { name: /^Refresh/ }).tap();
  await widget.getByText("140/150").waitFor();
  await widget.getByText("$", { exact: false }).waitFor();
  await app.page.getByRole("switch", { name: "Show wallet money" }).tap();
  await widget.getByText("$", { exact: false }).waitFor({ state: "detached" });
  expect(await app.page.getByRole("alertdialog").count()).toBe(0);
});

test("loads little data and draws the values at once", async () => {
  const freshContext = await createContext(app.context.browser()!);
  const page = await freshContext.newPage();
  const devToolsSession = await freshContext.newCDPSession(page);
  let bytes = 0;
  devToolsSession.on("Network.loadingFinished", ({ encodedDataLength }) => {
    bytes += encodedDataLength;
  });
  await devToolsSession.send("Network.enable");
  await page.goto((await app.createSignInUrl()).replace("/#", "/widgets#"));
  await page.getByRole("link", { name: /^Energy/ }).waitFor();
  await page.waitForLoadState("networkidle");
  expect(bytes).toBeGreaterThan(20_000);
  expect(bytes).toBeLessThan(100_000);
  await freshContext.close();
});

test("opens a value's page in the window that contains the widget, even if the widget is redrawn during the click", async () => {
  await getEnergyLink().hover();
  await widget.mouse.down();
  await widget.evaluate(() => dispatchEvent(new Event("resize")));
  await widget.mouse.up();
  await app.page.locator(".k-web:visible .k-title").waitFor();
  expect(app.context.pages()).toHaveLength(2);

  // The user has no shortcuts yet, so the widget offers to add some.
  await widget.getByRole("link", { name: "Add shortcuts" }).tap();
  await app.page.getByText("No active shortcuts, add some below!").waitFor();
});

test("shows that a widget was removed, and can place it again even if the host ends during the tap", async () => {
  await app.page.goto(app.url);
  await app.page.getByRole("button", { name: "Menu", exact: true }).tap();
  await app.page.getByRole("link", { name: "Settings" }).tap();
  const removeButton = app.page.getByRole("button", { name: "Remove Status widget" });
  await removeButton.tap();
  // Waits until the host has confirmed the removal. Otherwise the app repeats it after the restart.
  await removeButton.waitFor({ state: "detached" });
  const placeAgainButton = widget.getByRole("button", { name: "Place it again" });
  await placeAgainButton.waitFor();
  // Freezes the host, so that it doesn't answer although the widget's connection stays open.
  process.kill(app.getHostPid(), "SIGSTOP");
  await placeAgainButton.tap();
  await app.killHost();
  await app.startHostAgain();
  await getEnergyLink().waitFor();
});

test("marks the focused link or button in the same way", async () => {
  const controlCount = await widget.locator("main :is(a, button)").count();
  const outlineStyles = new Set<string>();
  for (let step = 0; step < controlCount; step++) {
    await widget.keyboard.press("Tab");
    // Checks at once, as the widget may be redrawn meanwhile.
    outlineStyles.add(await widget.evaluate(() => getComputedStyle(document.activeElement!).outlineStyle));
  }
  expect([...outlineStyles]).toEqual(["solid"]);
});

test("keeps the keyboard's focus when the values change", async () => {
  await getEnergyLink().focus();
  await controlGame(app.dataFolder, "player", { player: "MaraQuill", energy: 120 });
  const refreshButton = widget.getByRole("button", { name: /^Refresh/ });
  const hasNewValue = async () => (await widget.getByRole("link", { name: "Energy 120/150" }).count()) === 1;
  const refreshUntilNew = async () => {
    if (await hasNewValue()) return true;
    // Taps again each time: a refresh that is already running may bring the old value, and prevents a second one.
    await refreshButton.dispatchEvent("click");
    return false;
  };
  await expect.poll(refreshUntilNew, { interval: 500 }).toBe(true);
  expect(await widget.evaluate(() => document.activeElement?.ariaLabel)).toBe("Energy 120/150");
});

test("never cuts off the time in a long status", async () => {
  const player = "MaraQuill";
  await controlGame(app.dataFolder, "player", { player, travel: { to: "United Kingdom", seconds: 1 } });
  await controlGame(app.dataFolder, "clock", { step: 5 });
  await controlGame(app.dataFolder, "player", { player, hospital: 11_500 });
  await widget.getByRole("button", { name: /^Refresh/ }).tap();
  const timeLeft = widget.getByText("03h 11m", { exact: true });
  await timeLeft.waitFor();
  expect(await timeLeft.evaluate((element) => element.scrollWidth <= element.clientWidth)).toBe(true);
});
