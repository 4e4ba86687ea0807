import { expect, inject, onTestFinished, test } from "vitest";
import { startApp } from "./app.ts";
import { controlGame } from "./game_control.ts";
import { finishedTourIds } from "./player.ts";

/** Pages of the app, each with a text that depends on data of the game. */
const pagesWithGameData = [
  { section: "Profile", shows: "Cooldowns" },
  { section: "Ranked Wars", shows: "Upcoming" },
  { section: "Chaining", tab: "Attacks", shows: "Last results:" },
  { section: "Chaining", tab: "Retaliation", shows: /^EXPIRES IN|^No retaliation targets found/ },
];

test("reports every refusal of the game on each page, and recovers by itself", async () => {
  const settings = { kuvo_rankedWarsInMenu: true, kuvo_showCases: finishedTourIds };
  const app = await startApp({ browserOrWebSocketUrl: inject("sharedBrowserAddress"), settings });
  onTestFinished(app.end);
  const { page, dataFolder } = app;
  await page.getByRole("button", { name: "Use the local game's key" }).tap();
  await page.getByText("ZENDRA API USER LOADED").waitFor();
  const openPage = async ({ section, tab }: (typeof pagesWithGameData)[number]) => {
    await page.getByRole("button", { name: "Menu", exact: true }).tap();
    await page.getByRole("link", { name: section }).tap();
    if (tab) await page.getByRole("tab", { name: tab }).tap();
  };

  await controlGame(dataFolder, "fault", { on: "api/", times: 1000, answer: "empty" });
  await page.reload();
  const errorMessage = page.getByRole("alert").getByText("the game gave no usable answer").locator("visible=true");
  for (const screen of pagesWithGameData) {
    await openPage(screen);
    await errorMessage.waitFor();
  }
  await controlGame(dataFolder, "fault", { on: "api/", times: 0 });
  for (const screen of pagesWithGameData) {
    await openPage(screen);
    await controlGame(dataFolder, "clock", { step: 61 });
    await page.getByText(screen.shows).locator("visible=true").first().waitFor();
    expect(await errorMessage.count()).toBe(0);
  }
});
