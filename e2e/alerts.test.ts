import { expect, inject, onTestFinished, test } from "vitest";
import { startApp } from "./app.ts";
import { controlGame, getGameRequests } from "./game_control.ts";
import { finishedTourIds } from "./player.ts";
import { maxWaitMs } from "./timeouts.ts";

test("shows alerts as the server has them: after quick taps, a refusal, a reload and while the server is unavailable", async () => {
  const app = await startApp({
    browserOrWebSocketUrl: inject("sharedBrowserAddress"),
    settings: { kuvo_showCases: finishedTourIds },
  });
  onTestFinished(app.end);
  const { page, dataFolder } = app;
  const tapButton = (name: string) => page.getByRole("button", { name, exact: true }).first().tap();
  const getAlertSwitch = (name: string) => page.getByRole("switch", { name, exact: true });
  const openAlerts = async () => {
    await tapButton("Menu");
    await page.getByRole("link", { name: "Alerts" }).tap();
  };
  await tapButton("Use the local game's key");
  await page.getByRole("button", { name: "Profile", exact: true }).waitFor();
  await openAlerts();

  const countWrites = async () =>
    (await getGameRequests(dataFolder)).filter(({ path }) => path.endsWith(":commit")).length;
  // Signing in writes four times: it creates the document, then stores the player, their last use of the app, and the
  // vibration setting.
  const signInWriteCount = 4;
  await expect.poll(countWrites, { timeout: maxWaitMs }).toBe(signInWriteCount);
  await controlGame(dataFolder, "fault", { on: "cloud/", seconds: 0.2, times: 99 });
  for (let n = 0; n < 5; n++) await getAlertSwitch("Energy full").tap();
  expect(await getAlertSwitch("Energy full").isChecked()).toBe(true);
  // Waits for the last requests, which may be late on a busy machine.
  await expect.poll(countWrites, { timeout: maxWaitMs }).toBe(signInWriteCount + 5);
  await controlGame(dataFolder, "fault", { on: "cloud/", answer: "error", status: 403, times: 99 });
  await getAlertSwitch("Nerve full").tap();
  await page.getByText("This can't be changed now").waitFor();
  expect(await getAlertSwitch("Nerve full").isChecked()).toBe(false);

  // Expects the last known state after a reload while the server is unavailable.
  await controlGame(dataFolder, "fault", { on: "cloud/", answer: "refuse", times: 99 });
  await page.reload();
  await openAlerts();
  await page.getByText("The server doesn't respond.").waitFor();
  expect(await getAlertSwitch("Energy full").isChecked()).toBe(true);
  await controlGame(dataFolder, "fault", { on: "cloud/", times: 0 });
  await tapButton("Try again");
  await page.getByText("The server doesn't respond.").waitFor({ state: "detached" });
  expect([await getAlertSwitch("Energy full").isChecked(), await getAlertSwitch("Nerve full").isChecked()]).toEqual([
    true,
    false,
  ]);
});
