import { expect, inject, onTestFinished, test } from "vitest";
import { controlGame } from "./game_control.ts";
import { finishedTourIds, Player } from "./player.ts";
import { maxWaitMs } from "./timeouts.ts";

test("reports a change of a watched player once, over the browser and over the dashboard", async () => {
  const player = await Player.start({ browserOrWebSocketUrl: inject("sharedBrowserAddress") });
  onTestFinished(() => player.end());
  const { page, app } = player;
  const tapButton = (name: string) => player.getButton(name).locator("visible=true").first().tap();
  const stakeoutAlert = page.getByRole("alert").filter({ hasText: "OdetteMarsh" });
  const setHospitalTime = async (hospital: number) => {
    await controlGame(app.dataFolder, "player", { player: "OdetteMarsh", hospital });
    await controlGame(app.dataFolder, "clock", { step: 30 });
  };
  await tapButton("Close browser");
  await tapButton("Use the local game's key");
  await page.getByText("ZENDRA API USER LOADED").waitFor();
  await tapButton("Browser");
  await player.openGamePath("profiles.php?XID=2423757");
  await tapButton("Add OdetteMarsh to a list");
  await tapButton("Add stakeout");
  await page.getByText("remember to activate the desired options").waitFor();
  await tapButton("Close");
  await tapButton("Close browser");
  await tapButton("Menu");
  await page.getByRole("link", { name: "Stakeouts" }).tap();
  await tapButton("Details of OdetteMarsh");
  await page.getByRole("switch", { name: "Is okay" }).tap();
  await page.getByRole("switch", { name: "Is hospitalized" }).tap();
  await player.getButton("Is hospitalized").waitFor();
  await player.restartWithSettings();

  await tapButton("Browser");
  await setHospitalTime(0);
  await stakeoutAlert.getByText("OdetteMarsh is now OK!").waitFor();
  await stakeoutAlert.getByRole("button", { name: "Profile" }).tap();
  await player.waitForTitle("OdetteMarsh's Profile");
  await expect.poll(() => stakeoutAlert.count(), { timeout: maxWaitMs }).toBe(0);
  await controlGame(app.dataFolder, "clock", { step: 30 });
  await page.waitForTimeout(4000);
  expect(await stakeoutAlert.count()).toBe(0);

  // Types a limit without confirming it. The text must stay in the field when the cards are updated.
  await tapButton("Close browser");
  await tapButton("Menu");
  await page.getByRole("link", { name: "Stakeouts" }).tap();
  await tapButton("Details of OdetteMarsh");
  await page.getByRole("switch", { name: "Life below %" }).tap();
  await tapButton("Percentage: 50");
  const lifeLimitField = page.getByRole("textbox", { name: "Life" });
  await lifeLimitField.fill("4");
  await setHospitalTime(600);
  await stakeoutAlert.getByText("OdetteMarsh has been hospitalized!").waitFor();
  expect(await lifeLimitField.inputValue()).toBe("4");
  await stakeoutAlert.getByRole("button", { name: "Silence" }).tap();
  // The field keeps the focus.
  await page.keyboard.press("Enter");
  await player.getButton("Percentage: 4").waitFor();
  await tapButton("Deactivate");
  await page.getByText("Stakeouts alerts re-enabled!").waitFor();

  // Starts the app with an unfinished tour, which covers the page and catches all taps.
  await player.restartWithSettings({ kuvo_showCases: finishedTourIds.filter((id) => id !== "profile_bars") });
  await tapButton("Menu");
  await page.getByRole("link", { name: "Profile", exact: true }).tap();
  await page.getByText("Did you know?").waitFor();
  await setHospitalTime(0);
  await stakeoutAlert.getByRole("button", { name: "Close" }).tap();
  await stakeoutAlert.waitFor({ state: "detached" });
});
