/*
 * Tests the battle score rows against real settings, user and cache providers on a test platform,
 * with only the navigation replaced by a mock. Each test starts with fresh instances and rendered
 * rows, then taps switches or changes settings and checks the screen, the settings and the stored
 * preferences.
 */
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { observer } from "mobx-react-lite";
import { Fragment } from "react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../host/testing.ts";
import { registerAndInitInstance } from "../../config/registry.ts";
import { FFScouterCacheController } from "../../providers/ffscouter/ffscouter_cache_controller.ts";
import { SettingsProvider } from "../../providers/settings_provider.ts";
import { UserController } from "../../providers/user_controller.ts";
import { prefs } from "../../services/prefs.ts";
import { redirectLogTo } from "../../utils/log.ts";
import { createBattleScoreRows } from "./battle_score_rows.tsx";

/**
 * Records which pages would open. All tests share it, so beforeEach resets its calls.
 */
const openPage = vi.fn();
let platform: TestPlatform;
let settings: SettingsProvider;
let removeLogListener: () => void;

/**
 * Calls the plain function inside an observer, so that its reads of the settings are tracked and
 * rows come and go as a test changes them.
 */
const BattleScoreRows = observer(() =>
  createBattleScoreRows().map(({ label, view }) => <Fragment key={label}>{view}</Fragment>),
);

// Rendering comes last, because the rows look up the registered instances while they render.
beforeEach(async () => {
  removeLogListener = redirectLogTo(() => undefined);
  platform = await createTestPlatform();
  settings = registerAndInitInstance("SettingsProvider", new SettingsProvider());
  registerAndInitInstance("UserController", new UserController());
  registerAndInitInstance("Navigation", { openPage } as never);
  registerAndInitInstance("FFScouterCacheController", new FFScouterCacheController());
  openPage.mockReset();
  render(<BattleScoreRows />);
});
// Unmounts the rows before the platform ends, so that no mounted component still uses it. The log
// stays redirected until the platform has ended.
afterEach(async () => {
  cleanup();
  await platform.end();
  removeLogListener();
});

const findSwitch = (name: string) => screen.getByRole("switch", { name });

test("opens the information page to switch FFScouter on, and switches it off immediately", () => {
  fireEvent.click(findSwitch("Use FFScouter"));
  // The tap on its own leaves the status at -1: it opens the page once and switches nothing on.
  expect([openPage.mock.calls, settings.ffScouterEnabledStatus]).toEqual([[["FFScouterInfoPage", {}]], -1]);
  expect(screen.queryByText("Prefer FFScouter battle score")).toBeNull();
  act(() => {
    settings.ffScouterEnabledStatus = 1;
  });
  expect(findSwitch("Prefer FFScouter battle score")).toBeTruthy();
  fireEvent.click(findSwitch("Use FFScouter"));
  // Still one call in total: switching off writes 0 without opening the page again.
  expect([openPage.mock.calls.length, settings.ffScouterEnabledStatus]).toEqual([1, 0]);
  act(() => {
    settings.ffScouterEnabledStatusRemoteConfig = false;
  });
  expect(screen.getByText("FFScouter temporarily deactivated")).toBeTruthy();
});

test("clears cached battle scores when they are no longer preferred, and shows the slider's months", async () => {
  // Stores an entry first, so that the final "[]" proves that the cache was cleared and not merely
  // empty from the start.
  await prefs.setFFScouterStatsCache('[{"player_id":5,"bs_estimate":7}]');
  act(() => {
    settings.ffScouterEnabledStatus = 1;
  });
  fireEvent.click(findSwitch("Prefer FFScouter battle score"));
  const spyAgeSlider = screen.getByRole("slider", { name: "Override spies older than" });
  expect(screen.getByText("Override old spies: Off")).toBeTruthy();
  // A change event on the slider's input both changes and commits the value, so the month is
  // stored without a simulated drag.
  fireEvent.change(spyAgeSlider, { target: { value: 1 } });
  expect(screen.getByText("Override spies older than 1 month")).toBeTruthy();
  expect(await prefs.getFfsOverrideSpyMonths()).toBe(1);
  fireEvent.click(findSwitch("Prefer FFScouter battle score"));
  // Polls, because the switch starts the clearing without waiting for its end.
  await expect.poll(prefs.getFFScouterStatsCache).toBe("[]");
});
