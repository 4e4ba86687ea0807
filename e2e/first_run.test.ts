import { mkdirSync } from "node:fs";
import type { Page } from "playwright-core";
import { expect, inject, onTestFinished, test } from "vitest";
import { desk, phone, startApp } from "./app.ts";
import { game } from "./game.ts";

const shots = new URL("../shots/", import.meta.url).pathname;

async function inAllThemes(page: Page, name: string) {
  mkdirSync(shots, { recursive: true });
  for (const theme of ["Dark", "Extra dark", "Light"]) {
    await page.getByRole("button", { name: `${theme} theme`, exact: true }).click();
    await page.screenshot({ path: `${shots}${name}-${theme.toLowerCase().replace(" ", "-")}.png` });
  }
}

/** Else the dashboard's tour may come between the player and the menu. */
const settings = {
  kuvo_showCases: ["profile_bars", "profile_clock", "profile_kuvoBrowserButton"],
  zendraVesk_syncDeviceTheme: true,
};

const openMenu = (page: Page) => page.getByRole("button", { name: "Menu", exact: true }).click();

test.each([
  ["phone", phone],
  ["desk", desk],
] as const)("a new player starts, gives the key and is known from then on (%s)", async (name, size) => {
  const app = await startApp({ browser: inject("browser"), size, settings });
  onTestFinished(app.end);
  const { page, folder } = app;
  const field = page.getByLabel("API key", { exact: true });

  await field.fill("NobodysKey123456");
  await page.getByRole("button", { name: "Load", exact: true }).click();
  await page.getByText("ERROR LOADING USER").waitFor();

  await page.getByRole("button", { name: "Use the local game's key" }).click();
  // At the desk it comes right under the mouse, where a click so soon would count as the second of a double one.
  await page.getByRole("button", { name: "Profile", exact: true }).press("Enter");
  await page.getByRole("heading", { name: "Cooldowns" }).waitFor();

  // At the desk the drawer stands beside the page.
  if (name === "phone") await openMenu(page);
  await inAllThemes(page, `drawer-${name}`);
  await page.emulateMedia({ colorScheme: "dark" });
  await page.getByRole("button", { name: "Dark theme", exact: true, pressed: true }).waitFor();

  // The page would load anew by itself, in the middle of ours.
  await page.goto("about:blank");
  await app.kill();
  await app.start();
  await page.goto(app.url);
  if (name === "phone") await openMenu(page);
  await page.getByRole("link", { name: "Profile" }).waitFor();

  // A game that doesn't answer takes nobody's key away, one that refuses it does.
  const sectionsAfter = async (answer: object, says: string) => {
    await game(folder, "fault", { on: "", times: 100, ...answer });
    await page.reload();
    if (name === "phone") await openMenu(page);
    await page.getByRole("link", { name: "Settings" }).click();
    // The keyboard comes along from a menu that closes, so that it scrolls the section.
    await page
      .locator(name === "phone" ? "main:focus" : "main")
      .getByText(says)
      .waitFor();
    if (name === "phone") await openMenu(page);
    return page.getByRole("link").allInnerTexts();
  };
  expect(await sectionsAfter({ answer: "502" }, "Your key is kept")).toContain("Profile");
  expect(await sectionsAfter({ answer: "error", code: 2 }, "NO USER LOADED")).not.toContain("Profile");
});

test("the app works in the browser of a phone that gets no newer one", async () => {
  const app = await startApp({ browser: inject("browser"), settings });
  onTestFinished(app.end);
  const { page } = app;
  await page.addInitScript(() => {
    const lacking: [object, string[]][] = [
      [Promise, ["withResolvers"]],
      [URL, ["canParse", "parse"]],
      [Map, ["groupBy"]],
      [Set.prototype, ["symmetricDifference"]],
      [AbortSignal, ["any"]],
      [Element.prototype, ["checkVisibility"]],
    ];
    for (const [owner, names] of lacking) for (const name of names) Reflect.deleteProperty(owner, name);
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
