import { expect, inject, onTestFinished, test } from "vitest";
import { controlGame } from "./game_control.ts";
import { finishedTours, Player } from "./player.ts";
import { maxWaitMs } from "./timeouts.ts";

test("reports a change of a watched player once, over the browser and over the dashboard", async () => {
  const player = await Player.start({ browser: inject("browser") });
  onTestFinished(() => player.end());
  const { page, app } = player;
  const tap = (name: string) => player.button(name).locator("visible=true").first().tap();
  const news = page.getByRole("alert").filter({ hasText: "OdetteMarsh" });
  const setHospitalTime = async (hospital: number) => {
    await controlGame(app.folder, "player", { player: "OdetteMarsh", hospital });
    await controlGame(app.folder, "clock", { step: 30 });
  };
  await tap("Close browser");
  await tap("Use the local game's key");
  await page.getByText("ZENDRA API USER LOADED").waitFor();
  await tap("Browser");
  await player.openPath("profiles.php?XID=2423757");
  await tap("Add OdetteMarsh to a list");
  await tap("Add stakeout");
  await page.getByText("remember to activate the desired options").waitFor();
  await tap("Close");
  await tap("Close browser");
  await tap("Menu");
  await page.getByRole("link", { name: "Stakeouts" }).tap();
  await tap("Details of OdetteMarsh");
  await page.getByRole("switch", { name: "Is okay" }).tap();
  await page.getByRole("switch", { name: "Is hospitalized" }).tap();
  await player.button("Is hospitalized").waitFor();
  await player.restartWithSettings();

  await tap("Browser");
  await setHospitalTime(0);
  await news.getByText("OdetteMarsh is now OK!").waitFor();
  await controlGame(app.folder, "clock", { step: 30 });
  await page.waitForTimeout(4000);
  expect(await news.count()).toBe(1);
  await news.getByRole("button", { name: "Profile" }).tap();
  await player.waitForTitle("OdetteMarsh's Profile");
  await expect.poll(() => news.count(), { timeout: maxWaitMs }).toBe(0);

  // Typed text stays when the cards are updated.
  await tap("Close browser");
  await tap("Menu");
  await page.getByRole("link", { name: "Stakeouts" }).tap();
  await tap("Details of OdetteMarsh");
  await page.getByRole("switch", { name: "Life below %" }).tap();
  await tap("Percentage: 50");
  const limit = page.getByRole("textbox", { name: "Life" });
  await limit.fill("4");
  await setHospitalTime(600);
  await news.getByText("OdetteMarsh has been hospitalized!").waitFor();
  expect(await limit.inputValue()).toBe("4");
  await news.getByRole("button", { name: "Silence" }).tap();
  await player.button("Percentage: 4").waitFor();
  await tap("Deactivate");
  await page.getByText("Stakeouts alerts re-enabled!").waitFor();

  // Starts the app with an unfinished tour, which covers the page and catches all taps.
  await player.restartWithSettings({ kuvo_showCases: finishedTours.filter((id) => id !== "profile_bars") });
  await tap("Menu");
  await page.getByRole("link", { name: "Profile", exact: true }).tap();
  await page.getByText("Did you know?").waitFor();
  await setHospitalTime(0);
  await news.getByRole("button", { name: "Close" }).tap();
  await news.waitFor({ state: "detached" });
});
