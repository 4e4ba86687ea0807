/*
 * Checks that the stats dialog keeps its share button disabled until the battle score request
 * settles, and that the shared text then contains the score that arrived. A stub cache controller
 * returns a promise that the test resolves by hand, so the waiting state can be observed without
 * timers. The war roster comes from stored preferences and holds a single member.
 */
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { runInAction } from "mobx";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../host/testing.ts";
import { registerAndInitInstance } from "../../config/registry.ts";
import { SettingsProvider } from "../../providers/settings_provider.ts";
import { UserController } from "../../providers/user_controller.ts";
import { WarController } from "../../providers/war/war_controller.ts";
import { prefs } from "../../services/prefs.ts";
import ShareStatsDialog from "./share_stats_dialog.tsx";

let platform: TestPlatform;
beforeEach(async () => {
  platform = await createTestPlatform();
});
afterEach(async () => {
  cleanup();
  await platform.end();
});

test("waits for pending battle scores before sharing", async () => {
  registerAndInitInstance("SettingsProvider", new SettingsProvider()).ffScouterEnabledStatus = 1;
  const userController = registerAndInitInstance("UserController", new UserController());
  runInAction(() => Object.assign(userController, { apiKey: "key" }));
  // Stays pending until the test resolves it, which holds the dialog in its waiting state.
  const scoresResponse = Promise.withResolvers<number>();
  const storedEstimate = { lastUpdatedByFfscouter: null };
  // The stub reads this variable at each call, so a value assigned after rendering is still seen
  // when the tap formats the text.
  let loadedScore: object | undefined;
  registerAndInitInstance("FFScouterCacheController", {
    get: () => loadedScore,
    ensureFresh: () => scoresResponse.promise,
  } as never);
  // Must be stored before the controller is created, as the roster is loaded from here; the next
  // line waits for that load.
  await prefs.setWarFactions(['{"ID":7,"name":"Foes","members":{"11":{"name":"Ann","last_action":{},"status":{}}}}']);
  await registerAndInitInstance("WarController", new WarController()).whenLoaded;

  render(<ShareStatsDialog />);
  const shareButton = screen.getByRole<HTMLButtonElement>("button", { name: "Share" });
  expect(shareButton.disabled).toBe(true);
  // Set before the promise resolves, so the score is in place by the time the button becomes
  // usable.
  loadedScore = { displayText: "12.5M", storedEstimate };
  scoresResponse.resolve(1);
  // The button is enabled some promise steps and a render after the resolve, so the test has to
  // poll.
  await vi.waitFor(() => expect(shareButton.disabled).toBe(false));
  fireEvent.click(shareButton);
  await vi.waitFor(() =>
    expect(platform.deviceCalls.sharedTextsAndFileNames).toEqual([
      "Ann [11] - Foes\nFFScouter battle score: ~12.5M\n\n",
    ]),
  );
});
