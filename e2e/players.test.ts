import { readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, inject, onTestFinished, test } from "vitest";
import { phoneSize, startApp } from "./app.ts";
import { controlGame } from "./game_control.ts";
import { finishedTourIds } from "./player.ts";

test("cancels and repeats a download of spy reports, and keeps the user's notes after a crash", async () => {
  const app = await startApp({
    browserOrWebSocketUrl: inject("sharedBrowserAddress"),
    size: phoneSize,
    settings: { kuvo_showCases: finishedTourIds },
  });
  onTestFinished(app.end);
  const { page } = app;
  const getButton = (name: string | RegExp) => page.getByRole("button", { name }).first();
  await getButton("Use the local game's key").tap();
  await page.getByRole("button", { name: "Menu", exact: true }).tap();
  await page.getByRole("link", { name: "Settings" }).tap();

  await getButton("Manage spies").tap();
  await controlGame(app.dataFolder, "fault", { on: "spies", seconds: 600 });
  await getButton("Update!").tap();
  await getButton("Cancel").tap();
  await page.getByText("Update failed!").waitFor();
  await getButton("Update!").tap();
  await page.getByText("Update successful!").waitFor();
  await page.getByPlaceholder("Search by name or ID...").fill("heron");
  await getButton("What is known of CopperHeron").tap();
  await page.getByRole("tab", { name: "Ovik" }).tap();
  await page.getByText("Skewness:").waitFor();
  await getButton("Close").tap();

  await getButton("Note about CopperHeron").tap();
  await getButton("orange").tap();
  await page.getByLabel("Insert note").fill("Hits back");
  await getButton("Save").tap();
  await page.getByLabel("Insert note").waitFor({ state: "detached" });
  // Waits until the host has stored the note. Otherwise the page would send it again to the restarted host, which would
  // hide a loss.
  const settingsPath = join(app.dataFolder, "documents", "database", "zendra_kuvo_preferences.db");
  await expect.poll(() => readFileSync(settingsPath, "utf8")).toContain("Hits back");
  // Closes the client, which would otherwise reload itself when the host starts again.
  await page.goto("about:blank");
  await app.killHost();
  await app.startHostAgain();
  await page.goto(app.url);
  await page.getByRole("button", { name: "Menu", exact: true }).tap();
  await page.getByRole("link", { name: "Settings" }).tap();
  await getButton("Manage Notes").tap();
  await page.getByText("Hits back").waitFor();
});
