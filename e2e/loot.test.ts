import { expect, inject, onTestFinished, test } from "vitest";
import { startApp } from "./app.ts";
import { controlGame, getGameRequests } from "./game_control.ts";
import { finishedTourIds } from "./player.ts";
import { maxWaitMs } from "./timeouts.ts";

test("delivers a reminder of a boss's next level while the client is closed, and opens the attack on a tap", async () => {
  const settings = { kuvo_showCases: finishedTourIds, kuvo_defaultSection: "loot" };
  const app = await startApp({ browserOrWebSocketUrl: inject("sharedBrowserAddress"), settings });
  onTestFinished(app.end);
  await app.page.getByRole("button", { name: "Use the local game's key" }).tap();
  await app.page.getByRole("button", { name: "Profile", exact: true }).waitFor();
  // Time between two scheduled attacks on bosses.
  const roundSeconds = 36_000;
  await controlGame(app.dataFolder, "clock", {
    set: (Math.ceil(Date.now() / 1000 / roundSeconds) + 0.5) * roundSeconds,
  });
  await controlGame(app.dataFolder, "player", { player: "Nanny Thistle", hit: { by: "MaraQuill", seconds: 3_600 } });
  await app.page.reload();
  const card = app.page.getByRole("article", { name: "Nanny Thistle" });
  await card.getByText("[HOSPITALIZED]").waitFor();
  const reminderButton = card.getByRole("button", { name: "for level 1 of Nanny Thistle" });
  await reminderButton.tap();
  await app.page.getByText(/Nanny Thistle loot level 1 notification set for/).waitFor();
  expect(await reminderButton.getAttribute("aria-pressed")).toBe("true");
  await app.page.close();

  await controlGame(app.dataFolder, "clock", { step: 3_601 });
  const page = await app.context.newPage();
  page.setDefaultTimeout(maxWaitMs);
  await page.goto(app.url);
  await page.getByRole("article", { name: "Nanny Thistle" }).getByText("Level 1 (now)").waitFor();
  await page.getByRole("button", { name: /^Notifications, \d+ new/ }).tap();
  await page.getByRole("button", { name: /^Nanny Thistle loot/ }).tap();
  const getVisitedPaths = async () => (await getGameRequests(app.dataFolder)).map(({ path }) => path);
  await expect.poll(getVisitedPaths, { timeout: maxWaitMs }).toContainEqual(expect.stringContaining("user2ID=15"));
});
