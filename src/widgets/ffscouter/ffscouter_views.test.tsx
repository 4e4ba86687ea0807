import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type TestPlatform, testPlatform } from "../../../host/testing.ts";
import { register } from "../../config/registry.ts";
import { onKeyRegistered } from "../../providers/ffscouter/ffscouter_access.ts";
import { FFScouterActivityController } from "../../providers/ffscouter/ffscouter_activity_controller.ts";
import { FFScouterFlightsController } from "../../providers/ffscouter/ffscouter_flights_controller.ts";
import { SettingsProvider } from "../../providers/settings_provider.ts";
import { UserController } from "../../providers/user_controller.ts";
import { standIn } from "../../testing.ts";
import { clock, ticker } from "../../utils/clock.ts";
import { onLog } from "../../utils/log.ts";
import { IsSelectedTabContext } from "../chaining/chaining_tab.ts";
import { FFScouterActivityBadge } from "./ffscouter_activity_badge.tsx";
import { FFScouterFlightInfo } from "./ffscouter_flight_info.tsx";
import { FFScouterStatsDialog } from "./ffscouter_stats_dialog.tsx";

const midnight = Date.UTC(2026, 4, 4);

let platform: TestPlatform;
let settings: SettingsProvider;
let reply: { status?: number; body: unknown };
let asked: number;
let stopLog: () => void;
const ask = vi.fn();

beforeEach(async () => {
  stopLog = onLog(() => undefined);
  platform = await testPlatform();
  clock.stopAt(midnight);
  asked = 0;
  const request = async () => {
    asked++;
    const { status = 200, body } = reply;
    return { status, reason: "", headers: {}, cookies: [], body: new TextEncoder().encode(JSON.stringify(body)) };
  };
  Object.defineProperty(platform, "http", { value: { request } });
  settings = register("SettingsProvider", new SettingsProvider());
  settings.ffScouterEnabledStatus = 1;
  const user = register("UserController", new UserController());
  user.setUserDetails({ ...user.basic!, playerId: 7, userApiKey: "SecretKey1234567" } as never);
  register("FFScouterActivityController", new FFScouterActivityController());
  register("FFScouterFlightsController", new FFScouterFlightsController());
  standIn("Navigation", { openDialog: ask });
  ask.mockReset();
});
afterEach(async () => {
  cleanup();
  await platform.end();
  clock.reset();
  stopLog();
});

const onDisable = vi.fn();
const text = () => document.body.textContent;
const showStats = async () => {
  render(<FFScouterStatsDialog payload={{ playerId: 5 }} onDisable={onDisable} />);
  await vi.waitFor(() => expect(text()).not.toContain("Fetching"));
};

test("sends no request before the user has agreed to use the service", async () => {
  settings.ffScouterEnabledStatus = -1;
  reply = { body: [{ player_id: 5, bs_estimate: 1_234_567 }] };
  await showStats();
  const review = screen.getByRole("button", { name: "Review & Enable" });
  ask.mockResolvedValueOnce(undefined);
  await act(async () => fireEvent.click(review));
  expect([asked, text()]).toEqual([0, expect.stringContaining("requires your consent")]);
  ask.mockImplementationOnce(async () => {
    settings.ffScouterEnabledStatus = 1;
  });
  await act(async () => fireEvent.click(review));
  await screen.findByText("1.2M");
  cleanup();

  settings.ffScouterEnabledStatus = -1;
  await showStats();
  fireEvent.click(screen.getByRole("button", { name: "Disable" }));
  expect([settings.ffScouterEnabledStatus, onDisable.mock.calls.length, asked]).toEqual([0, 1, 1]);
});

test.each([
  [{ status: 401, body: { code: 6, error: "Unknown key" } }, ["Unknown key", "Register Key"]],
  [{ body: [] }, ["Error fetching data from FFScouter", "Try again"]],
  [{ body: [{ player_id: 5 }] }, ["BATTLE SCORE ESTIMATEN/A"]],
  [
    {
      body: [
        {
          bs_estimate_human: "12.5m",
          fair_fight: 2,
          last_updated: midnight / 1000 - 36 * 3600,
          distribution: { stats_percentage: { luck: 5, defence: 120 } },
        },
      ],
    },
    ["12.5mFair Fight: 2.00", "2026", "1 days ago", "Defense120%Luck5%"],
  ],
])("shows the response or an error in the stats dialog: case %#", async (given, texts) => {
  reply = given;
  await showStats();
  for (const one of texts) expect(text()).toContain(one);
});

const day = (activity: number[]) => ({
  body: {
    meta: { bucket_seconds: 3600 },
    buckets: activity.map((activity_score, n) => ({ ts: n * 86_400, activity_score })),
  },
});

test.each([
  ["Usually online at this hour", [1, 1, 1, 0, 0]],
  ["Sometimes online at this hour", [1, 1, 1, 0, 0, 0, 0]],
  ["Rarely online at this hour", [1, 0, 0, 0]],
])("shows the badge '%s', and hides it when the service is disabled", async (label, activity) => {
  reply = day(activity);
  render(<FFScouterActivityBadge playerId={5} name="Otter" />);
  fireEvent.click(await screen.findByRole("button", { name: label }));
  expect(ask.mock.calls[0]).toMatchObject(["FFScouterActivityDialog", { name: "Otter" }]);
  act(() => {
    settings.ffScouterEnabledStatus = 0;
  });
  expect(screen.queryByRole("button")).toBeNull();
});

test("shows a badge after the user's key was registered, although the first request was refused", async () => {
  reply = { status: 401, body: { code: 6, error: "Unknown key" } };
  render(<FFScouterActivityBadge playerId={5} />);
  await vi.waitFor(() => expect(asked).toBe(1));
  reply = day([1]);
  await act(async () => onKeyRegistered());
  await screen.findByRole("button", { name: "Usually online at this hour" });
});

test("repeats a failed request when the user returns to the tab", async () => {
  const tab = (isChosen: boolean) => (
    <IsSelectedTabContext value={isChosen}>
      <FFScouterActivityBadge playerId={5} />
    </IsSelectedTabContext>
  );
  reply = { status: 500, body: {} };
  const { rerender } = render(tab(true));
  await vi.waitFor(() => expect(asked).toBe(1));
  await act(async () => undefined);
  reply = day([1]);
  rerender(tab(false));
  expect(asked).toBe(1);
  rerender(tab(true));
  await screen.findByRole("button", { name: "Usually online at this hour" });
});

test("shows no badge for an inactive player, and sends no request for a player who isn't flying", async () => {
  reply = day([0, 0]);
  render(<FFScouterActivityBadge playerId={5} />);
  render(<FFScouterFlightInfo playerId={5} status={{ state: "Okay", description: null }} />);
  await vi.waitFor(() => expect(asked).toBe(1));
  await act(async () => undefined);
  expect(text()).toBe("");
});

test("counts down to a flight's landing", async () => {
  const lands = midnight / 1000 + 3900;
  reply = { body: { current: { earliest_arrival_time: lands - 10, latest_arrival_time: lands + 9 } } };
  render(<FFScouterFlightInfo playerId={5} status={{ state: "Traveling", description: null }} />);
  await screen.findByText("1h 5m");
  const seen = [300, 3540, 1, 59].map((seconds) => {
    clock.step(seconds * 1000);
    act(() => ticker.tick());
    return text();
  });
  expect(seen).toEqual(["1h 0m", "1m", "<1m", "now"]);
});
