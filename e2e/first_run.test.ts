import { mkdirSync } from "node:fs";
import type { Page } from "playwright-core";
import { expect, inject, onTestFinished, test } from "vitest";
import { desktopSize, phoneSize, startApp } from "./app.ts";
import { controlGame } from "./game_control.ts";

const screenshotFolder = new URL("../shots/", import.meta.url).pathname;

async function takeScreenshotsInAllThemes(page: Page, name: string) {
  mkdirSync(screenshotFolder, { recursive: true });
  for (const theme of ["Dark", "Extra dark", "Light"]) {
    await page.getByRole("button", { name: `${theme} theme`, exact: true }).click();
    await page.screenshot({ path: `${screenshotFolder}${name}-${theme.toLowerCase().replace(" ", "-")}.png` });
  }
}

/** Prevents the dashboard's tour, which could cover the menu, and makes the app follow the device's theme. */
const initialSettings = {
  kuvo_showCases: ["profile_bars", "profile_clock", "profile_kuvoBrowserButton"],
  zendraVesk_syncDeviceTheme: true,
};

const openMenu = (page: Page) => page.getByRole("button", { name: "Menu", exact: true }).click();

test.each([
  ["phone", phoneSize],
  ["desk", desktopSize],
] as const)("a new player starts, gives the key and is known from then on (%s)", async (name, size) => {
  const app = await startApp({
    browserOrWebSocketUrl: inject("sharedBrowserAddress"),
    size,
    settings: initialSettings,
  });
  onTestFinished(app.end);
  const { page, dataFolder } = app;
  const field = page.getByLabel("API key", { exact: true });

  await field.fill("NobodysKey123456");
  await page.getByRole("button", { name: "Load", exact: true }).click();
  await page.getByText("ERROR LOADING USER").waitFor();

  await page.getByRole("button", { name: "Use the local game's key" }).click();
  // Presses a key instead of clicking: so soon after the last click, another one would count as a double click.
  await page.getByRole("button", { name: "Profile", exact: true }).press("Enter");
  await page.getByRole("heading", { name: "Cooldowns" }).waitFor();

  // Opens the menu on phones. On a desktop, the drawer is always visible beside the page.
  if (name === "phone") await openMenu(page);
  await takeScreenshotsInAllThemes(page, `drawer-${name}`);
  await page.emulateMedia({ colorScheme: "dark" });
  await page.getByRole("button", { name: "Dark theme", exact: true, pressed: true }).waitFor();

  // Closes the client, which would otherwise reload itself when the host starts again.
  await page.goto("about:blank");
  await app.killHost();
  await app.startHostAgain();
  await page.goto(app.url);
  if (name === "phone") await openMenu(page);
  await page.getByRole("link", { name: "Profile" }).waitFor();

  const reloadWithFaultyGame = async (fault: object) => {
    await controlGame(dataFolder, "fault", { on: "", times: 100, ...fault });
    await page.reload();
  };
  // Returns the sections that the menu has. Only a user with a key has a profile.
  const getSections = async () => {
    if (name === "phone") await openMenu(page);
    return page.getByRole("link").allInnerTexts();
  };
  await reloadWithFaultyGame({ answer: "502" });
  if (name === "phone") await openMenu(page);
  await page.getByRole("link", { name: "Settings" }).click();
  // Expects the focus on the page after the menu has closed, so that keys scroll the page.
  await page
    .locator(name === "phone" ? "main:focus" : "main")
    .getByText("Your key is kept")
    .waitFor();
  expect(await getSections()).toContain("Profile");
  await reloadWithFaultyGame({ answer: "error", code: 2 });
  await page.getByText("Your API key belongs to another game").waitFor();
  expect(await getSections()).not.toContain("Profile");
});

test("works in the last browser version that old phones get", async () => {
  const app = await startApp({ browserOrWebSocketUrl: inject("sharedBrowserAddress"), settings: initialSettings });
  onTestFinished(app.end);
  const { page } = app;
  await page.addInitScript(() => {
    const missingFeatures: [object, string[]][] = [
      [Promise, ["withResolvers"]],
      [URL, ["canParse", "parse"]],
      [Map, ["groupBy"]],
      [Set.prototype, ["symmetricDifference"]],
      [AbortSignal, ["any"]],
      [Element.prototype, ["checkVisibility"]],
    ];
    for (const [owner, names] of missingFeatures) for (const name of names) Reflect.deleteProperty(owner, name);
  });
  await page.reload();
  await page.getByRole("button", { name: "Use the local game's key" }).tap();
  await page.getByText("ZENDRA API USER LOADED").waitFor();
  await openMenu(page);
  await page.getByRole("link", { name: "Stakeouts" }).tap();
  await page.getByRole("button", { name: "Add", exact: true }).first().tap();
  await page.getByLabel("Insert player ID").fill("2423757");
  await page.getByRole("dialog").getByRole("button", { name: "Add", exact: true }).tap();
  await page.getByRole("button", { name: "Details of OdetteMarsh" }).tap();
  await page.getByRole("switch", { name: "Is okay" }).waitFor();
});
