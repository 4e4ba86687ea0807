import type { Page } from "playwright-core";
import { expect, inject, onTestFinished, test } from "vitest";
import { phoneSize, startApp } from "./app.ts";
import { finishedTourIds } from "./player.ts";
import { startRealGameStandIn } from "./real_game.ts";
import { maxWaitMs } from "./timeouts.ts";

const getButton = (page: Page, name: string) => page.getByRole("button", { name, exact: true });

async function openMenuSection(page: Page, section: string) {
  await getButton(page, "Menu").tap();
  await page.getByRole("link", { name: section }).tap();
}

test("begins afresh with the real game, and has everything of the local game when the player returns to it", async () => {
  const realGame = await startRealGameStandIn();
  onTestFinished(realGame.close);
  const settings = { kuvo_showCases: finishedTourIds };
  const app = await startApp({ browserOrWebSocketUrl: inject("sharedBrowserAddress"), size: phoneSize, settings });
  onTestFinished(app.end);
  const { page } = app;
  /** Changes the game while the app is open, which then reloads. */
  const changeGame = (game?: typeof realGame) => Promise.all([page.waitForEvent("load"), app.restartWithGame(game)]);
  const friends = page.getByRole("article");

  await getButton(page, "Use the local game's key").tap();
  await openMenuSection(page, "Friends");
  await getButton(page, "Add").tap();
  await page.getByLabel("Insert faction ID").fill("27010");
  await getButton(page, "Import").tap();
  await page.getByText("Imported 4 members into Friends").waitFor();

  await changeGame(realGame);
  await page.getByText("NO USER LOADED").waitFor();
  await page.getByLabel("API key", { exact: true }).fill(realGame.apiKey);
  await getButton(page, "Load").tap();
  await page.getByText("ZENDRA API USER LOADED").waitFor();
  await openMenuSection(page, "Friends");
  await page.getByText("Your friends list is empty.").waitFor();

  await changeGame();
  await openMenuSection(page, "Friends");
  await expect.poll(() => friends.count(), { timeout: maxWaitMs }).toBe(4);
});
