/*
 * Tests the retaliation card against a test platform with a stopped clock: which players a tap on
 * the name attacks, and how the countdown changes its text and colour. Real controllers are
 * registered before each test, while the browser is replaced by a mock whose last call reveals the
 * attack series.
 */
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../host/testing.ts";
import { registerAndInitInstance } from "../../config/registry.ts";
import { ChainStatusController } from "../../providers/chain/chain_status_controller.ts";
import { PlayerNotesController } from "../../providers/notes/player_notes_controller.ts";
import type { Retal } from "../../providers/retals/retals_controller.ts";
import { SettingsProvider } from "../../providers/settings_provider.ts";
import { TargetsProvider } from "../../providers/targets/targets_provider.ts";
import { UserController } from "../../providers/user_controller.ts";
import { clock, taskTicker } from "../../utils/clock.ts";
import { redirectLogTo } from "../../utils/log.ts";
import { RetalCard } from "./retal_card.tsx";

/**
 * In epoch seconds, like expiresAtSeconds; the clock takes milliseconds, so it's multiplied by
 * 1000 there.
 */
const now = 1_900_000_000;
const openBrowserPreference = vi.fn();
let platform: TestPlatform;
let removeLogListener: () => void;
beforeEach(async () => {
  removeLogListener = redirectLogTo(() => undefined);
  platform = await createTestPlatform();
  // Stopped before the controllers are constructed, so that they and the card see the same fixed
  // time.
  clock.stopAt(now * 1000);
  registerAndInitInstance("SettingsProvider", new SettingsProvider());
  registerAndInitInstance("UserController", new UserController());
  registerAndInitInstance("PlayerNotesController", new PlayerNotesController());
  registerAndInitInstance("ChainStatusController", new ChainStatusController());
  registerAndInitInstance("TargetsProvider", new TargetsProvider());
  // Offers just the one method that the attack is expected to reach; the cast lets this partial
  // object stand in for the provider.
  registerAndInitInstance("WebViewProvider", { openBrowserPreference } as never);
});
afterEach(async () => {
  // Unmounts the card before the platform ends, so no rendered component outlives what it uses.
  // The log listener goes last and still swallows what is logged while ending.
  cleanup();
  openBrowserPreference.mockReset();
  await platform.end();
  removeLogListener();
});

const createRetal = (playerId: number, secondsLeft: number): Retal => ({
  playerId,
  name: `P${playerId}`,
  expiresAtSeconds: now + secondsLeft,
  playerDetails: null,
});

// Player 8 is tapped in both cases. With 7, 8 and 9 open, the series is 8 and 9, leaving out 7
// above it; with 7 and 9 open, 8 is no longer found and is attacked alone.
test.each([
  ["with the remaining targets", [7, 8, 9], ["8", "9"]],
  ["with nobody else if the target has just expired", [7, 9], ["8"]],
])("starts an attack series at the tapped player and continues %s", async (_, openRetalIds, attackIdList) => {
  registerAndInitInstance("RetalsController", {
    getOpenRetalsAt: () => openRetalIds.map((playerId) => createRetal(playerId, 100)),
  } as never);
  render(<RetalCard retal={createRetal(8, 100)} />);
  fireEvent.click(screen.getByText("P8"));
  // The tap starts asynchronous work that the card doesn't await, so the test has to wait for the
  // call.
  await vi.waitFor(() => expect(openBrowserPreference).toHaveBeenCalled());
  expect(openBrowserPreference.mock.lastCall![2]).toMatchObject({
    chainingPayload: { attackIdList, attackNameList: attackIdList.map((id) => `P${id}`), warMembers: true },
  });
});

test("counts down the remaining time, and warns in the last minute", () => {
  render(<RetalCard retal={createRetal(7, 61)} />);
  const expiryTimer = screen.getByRole("timer");
  expect([expiryTimer.textContent, expiryTimer.className]).toEqual([
    "EXPIRES IN 01:01",
    expect.stringContaining("k-green"),
  ]);
  // Moves from 61 to 59 seconds left, across the limit of 60 where the colour changes. The due
  // tasks are run by hand because the clock is stopped.
  clock.step(2000);
  taskTicker.runDueTasks();
  return vi.waitFor(() =>
    expect([expiryTimer.textContent, expiryTimer.className]).toEqual([
      "EXPIRES IN 00:59",
      expect.stringContaining("k-orange"),
    ]),
  );
});
