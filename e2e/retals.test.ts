import { expect, inject, onTestFinished, test } from "vitest";
import { startApp } from "./app.ts";
import { controlGame } from "./game_control.ts";
import { finishedTourIds } from "./player.ts";

test("lists players who attacked a faction member until somebody has hit them back, and opens the attack on a tap", async () => {
  const settings = { kuvo_showCases: finishedTourIds, kuvo_chainingCurrentPage: 3 };
  const app = await startApp({ browserOrWebSocketUrl: inject("sharedBrowserAddress"), settings });
  onTestFinished(app.end);
  const { page, dataFolder } = app;
  const tapButton = (name: string) => page.getByRole("button", { name, exact: true }).first().tap();
  await tapButton("Use the local game's key");
  await page.getByRole("button", { name: "Profile", exact: true }).waitFor();
  await controlGame(dataFolder, "player", { player: "OdetteMarsh", hit: { by: "TobiasFenn", seconds: 3_000 } });

  await tapButton("Menu");
  await page.getByRole("link", { name: "Chaining" }).tap();
  const card = page.getByRole("article", { name: "TobiasFenn" });
  const countdown = card.getByRole("timer");
  await countdown.getByText("EXPIRES IN 04:").waitFor();
  await controlGame(dataFolder, "clock", { step: 200 });
  await countdown.getByText("EXPIRES IN 01:").waitFor();

  await card.getByText("TobiasFenn", { exact: true }).tap();
  await page.locator(".k-web:visible .k-title").getByText("TobiasFenn", { exact: true }).waitFor();
  await controlGame(dataFolder, "player", { player: "TobiasFenn", hit: { by: "MaraQuill", seconds: 3_000 } });
  await tapButton("Close browser");
  await card.waitFor({ state: "detached" });
  expect(await page.getByText("Next update in").isVisible()).toBe(true);
});
