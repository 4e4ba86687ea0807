import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { observer } from "mobx-react-lite";
import { Fragment } from "react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type TestPlatform, testPlatform } from "../../../host/testing.ts";
import { register } from "../../config/registry.ts";
import { FFScouterCacheController } from "../../providers/ffscouter/ffscouter_cache_controller.ts";
import { SettingsProvider } from "../../providers/settings_provider.ts";
import { UserController } from "../../providers/user_controller.ts";
import { prefs } from "../../services/prefs.ts";
import { onLog } from "../../utils/log.ts";
import { battleScoreRows } from "./battle_score_rows.tsx";

const open = vi.fn();
let platform: TestPlatform;
let settings: SettingsProvider;
let stopLog: () => void;

const Rows = observer(() => battleScoreRows().map(({ label, view }) => <Fragment key={label}>{view}</Fragment>));

beforeEach(async () => {
  stopLog = onLog(() => undefined);
  platform = await testPlatform();
  settings = register("SettingsProvider", new SettingsProvider());
  register("UserController", new UserController());
  register("Navigation", { open } as never);
  register("FFScouterCacheController", new FFScouterCacheController());
  open.mockReset();
  render(<Rows />);
});
afterEach(async () => {
  cleanup();
  await platform.end();
  stopLog();
});

const control = (name: string) => screen.getByRole("switch", { name });

test("the service is switched on only where the player learns what that means, and off at once", () => {
  fireEvent.click(control("Use FFScouter"));
  expect([open.mock.calls, settings.ffScouterEnabledStatus]).toEqual([[["FFScouterInfoPage", {}]], -1]);
  expect(screen.queryByText("Prefer FFScouter battle score")).toBeNull();
  act(() => {
    settings.ffScouterEnabledStatus = 1;
  });
  expect(control("Prefer FFScouter battle score")).toBeTruthy();
  fireEvent.click(control("Use FFScouter"));
  expect([open.mock.calls.length, settings.ffScouterEnabledStatus]).toEqual([1, 0]);
  act(() => {
    settings.ffScouterEnabledStatusRemoteConfig = false;
  });
  expect(screen.getByText("FFScouter temporarily deactivated")).toBeTruthy();
});

test("who no longer prefers battle scores keeps none; the slider says from when on a spy is too old", async () => {
  await prefs.setFFScouterStatsCache('[{"player_id":5,"bs_estimate":7}]');
  act(() => {
    settings.ffScouterEnabledStatus = 1;
  });
  fireEvent.click(control("Prefer FFScouter battle score"));
  const slider = screen.getByRole("slider", { name: "Override spies older than" });
  expect(screen.getByText("Override old spies: Off")).toBeTruthy();
  fireEvent.change(slider, { target: { value: 1 } });
  expect(screen.getByText("Override spies older than 1 month")).toBeTruthy();
  expect(await prefs.getFfsOverrideSpyMonths()).toBe(1);
  fireEvent.click(control("Prefer FFScouter battle score"));
  await expect.poll(prefs.getFFScouterStatsCache).toBe("[]");
});
