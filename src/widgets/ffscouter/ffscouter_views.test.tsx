/*
 * These tests render the FFScouter badge, flight info and stats dialog against the actual
 * providers, with only the HTTP request, the navigation and the clock replaced. A test puts the
 * service's next answer into `response`, renders a view and then checks the page's text and
 * `requestCount`, so that both the display and the number of requests are covered. The setup
 * before each test registers fresh providers, with the user's consent given. Time stands still
 * unless a test steps the clock, which keeps the countdowns and ages exact.
 */
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../host/testing.ts";
import { registerAndInitInstance } from "../../config/registry.ts";
import { forgetFFScouterKeyRefusal } from "../../providers/ffscouter/ffscouter_access.ts";
import { FFScouterActivityController } from "../../providers/ffscouter/ffscouter_activity_controller.ts";
import { FFScouterFlightsController } from "../../providers/ffscouter/ffscouter_flights_controller.ts";
import { SettingsProvider } from "../../providers/settings_provider.ts";
import { UserController } from "../../providers/user_controller.ts";
import { registerMock } from "../../testing.ts";
import { clock, taskTicker } from "../../utils/clock.ts";
import { redirectLogTo } from "../../utils/log.ts";
import { IsSelectedTabContext } from "../chaining/chaining_tab.ts";
import { FFScouterActivityBadge } from "./ffscouter_activity_badge.tsx";
import { FFScouterFlightInfo } from "./ffscouter_flight_info.tsx";
import { FFScouterStatsDialog } from "./ffscouter_stats_dialog.tsx";

/**
 * Midnight matters for the badge: the activity buckets below also start at midnight UTC, so they
 * describe the hour at which the clock stands.
 */
const midnightMs = Date.UTC(2026, 4, 4);

let platform: TestPlatform;
let settings: SettingsProvider;
/**
 * Read anew at each request, so a test can change it between two requests. The status is 200
 * unless given.
 */
let response: { status?: number; body: unknown };
let requestCount: number;
let stopListeningToLog: () => void;
const openDialog = vi.fn();

beforeEach(async () => {
  stopListeningToLog = redirectLogTo(() => undefined);
  platform = await createTestPlatform();
  clock.stopAt(midnightMs);
  requestCount = 0;
  // Counts a request before it is answered, so refused and failed requests count too.
  const request = async () => {
    requestCount++;
    const { status = 200, body } = response;
    return {
      status,
      reason: "",
      headers: {},
      setCookieHeaders: [],
      body: new TextEncoder().encode(JSON.stringify(body)),
    };
  };
  Object.defineProperty(platform, "http", { value: { request } });
  settings = registerAndInitInstance("SettingsProvider", new SettingsProvider());
  // 1 means that the user has agreed. The tests also use -1 for a user who hasn't decided yet, and
  // 0 for disabled.
  settings.ffScouterEnabledStatus = 1;
  const user = registerAndInitInstance("UserController", new UserController());
  user.setUserDetails({ ...user.basic!, playerId: 7, userApiKey: "SecretKey1234567" } as never);
  registerAndInitInstance("FFScouterActivityController", new FFScouterActivityController());
  registerAndInitInstance("FFScouterFlightsController", new FFScouterFlightsController());
  registerMock("Navigation", { openDialog });
  // The mock is shared by all tests in the module. Without the reset, `mock.calls[0]` could be a
  // call from an earlier test.
  openDialog.mockReset();
});
// Unmounts the views first, so that none is still showing when the platform ends and the clock
// goes back to normal.
afterEach(async () => {
  cleanup();
  await platform.end();
  clock.reset();
  stopListeningToLog();
});

const onDisable = vi.fn();
const getPageText = () => document.body.textContent;
/**
 * Resolves when the dialog has left its loading state, whether with an estimate, an error or the
 * request for consent.
 */
const renderStatsDialog = async () => {
  render(<FFScouterStatsDialog payload={{ playerId: 5 }} onDisable={onDisable} />);
  await vi.waitFor(() => expect(getPageText()).not.toContain("Fetching"));
};

test("sends no request before the user has agreed to use the service", async () => {
  settings.ffScouterEnabledStatus = -1;
  response = { body: [{ player_id: 5, bs_estimate: 1_234_567 }] };
  await renderStatsDialog();
  const review = screen.getByRole("button", { name: "Review & Enable" });
  // First the user closes the info dialog without agreeing. The state then checks access again,
  // still finds no consent and must send nothing.
  openDialog.mockResolvedValueOnce(undefined);
  await act(async () => fireEvent.click(review));
  expect([requestCount, getPageText()]).toEqual([0, expect.stringContaining("requires your consent")]);
  // This time the user agrees while the dialog is open. The reload after closing it sends the only
  // request of this test, and 1,234,567 is shortened to "1.2M".
  openDialog.mockImplementationOnce(async () => {
    settings.ffScouterEnabledStatus = 1;
  });
  await act(async () => fireEvent.click(review));
  await screen.findByText("1.2M");
  cleanup();

  // Withdraws the consent for a second dialog. Disabling there must set 0 and report it once,
  // while the request count stays at 1 from before.
  settings.ffScouterEnabledStatus = -1;
  await renderStatsDialog();
  fireEvent.click(screen.getByRole("button", { name: "Disable" }));
  expect([settings.ffScouterEnabledStatus, onDisable.mock.calls.length, requestCount]).toEqual([0, 1, 1]);
});

// The cases are a refused key, an empty list, a player without an estimate and a full estimate. In
// the last one the data are 36 hours old, which is 1.5 days and is shown as "1 days ago", so days
// are rounded down. Defense is expected before luck although the response has luck first.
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
          last_updated: midnightMs / 1000 - 36 * 3600,
          distribution: { stats_percentage: { luck: 5, defence: 120 } },
        },
      ],
    },
    ["12.5mFair Fight: 2.00", "2026", "1 days ago", "Defense120%Luck5%"],
  ],
])("shows the response or an error in the stats dialog: case %#", async (given, texts) => {
  response = given;
  await renderStatsDialog();
  for (const one of texts) expect(getPageText()).toContain(one);
});

/**
 * Makes one bucket of an hour per day: index 2 starts at 172,800 seconds, which is again midnight
 * UTC. Each score is thus one day's activity at the same hour.
 */
const createActivityResponse = (activity: number[]) => ({
  body: {
    meta: { bucket_seconds: 3600 },
    buckets: activity.map((activity_score, n) => ({ ts: n * 86_400, activity_score })),
  },
});

// The label depends on the share of active days: 3 of 5 is 60%, 3 of 7 is about 43% and 1 of 4 is
// 25%.
test.each([
  ["Usually online at this hour", [1, 1, 1, 0, 0]],
  ["Sometimes online at this hour", [1, 1, 1, 0, 0, 0, 0]],
  ["Rarely online at this hour", [1, 0, 0, 0]],
])("shows the badge '%s', and hides it when the service is disabled", async (label, activity) => {
  response = createActivityResponse(activity);
  render(<FFScouterActivityBadge playerId={5} name="Otter" />);
  fireEvent.click(await screen.findByRole("button", { name: label }));
  expect(openDialog.mock.calls[0]).toMatchObject(["FFScouterActivityDialog", { playerName: "Otter" }]);
  // Changing the setting has to remove a badge that is already on the page, without a new render
  // from outside.
  act(() => {
    settings.ffScouterEnabledStatus = 0;
  });
  expect(screen.queryByRole("button")).toBeNull();
});

test("shows a badge after the user's key was registered, although the first request was refused", async () => {
  response = { status: 401, body: { code: 6, error: "Unknown key" } };
  render(<FFScouterActivityBadge playerId={5} />);
  await vi.waitFor(() => expect(requestCount).toBe(1));
  response = createActivityResponse([1]);
  // Nothing is rendered again here. Forgetting the refusal must by itself make the mounted badge
  // send its request again.
  await act(async () => forgetFFScouterKeyRefusal());
  await screen.findByRole("button", { name: "Usually online at this hour" });
});

test("repeats a failed request when the user returns to the tab", async () => {
  const renderTab = (isChosen: boolean) => (
    <IsSelectedTabContext value={isChosen}>
      <FFScouterActivityBadge playerId={5} />
    </IsSelectedTabContext>
  );
  response = { status: 500, body: {} };
  const { rerender } = render(renderTab(true));
  await vi.waitFor(() => expect(requestCount).toBe(1));
  // Lets the failed response be processed before the tab changes, so that the next request really
  // is a repetition.
  await act(async () => undefined);
  response = createActivityResponse([1]);
  rerender(renderTab(false));
  // Leaving the tab must not send anything. Only the return to it does.
  expect(requestCount).toBe(1);
  rerender(renderTab(true));
  await screen.findByRole("button", { name: "Usually online at this hour" });
});

test("shows no badge for an inactive player, and sends no request for a player who isn't flying", async () => {
  response = createActivityResponse([0, 0]);
  render(<FFScouterActivityBadge playerId={5} />);
  render(<FFScouterFlightInfo playerId={5} status={{ state: "Okay", description: null }} />);
  await vi.waitFor(() => expect(requestCount).toBe(1));
  // The request is counted before its answer arrives. Waiting here ensures that the empty page is
  // the result of the two zero scores, not of an answer still on its way.
  await act(async () => undefined);
  expect(getPageText()).toBe("");
});

test("counts down to a flight's landing", async () => {
  // 3900 seconds are 1h 5m. The response gives a range from 10 seconds before to 9 seconds after,
  // whose middle is half a second early, so the texts below also check that the landing is rounded
  // to the full second.
  const landingSeconds = midnightMs / 1000 + 3900;
  response = {
    body: { current: { earliest_arrival_time: landingSeconds - 10, latest_arrival_time: landingSeconds + 9 } },
  };
  render(<FFScouterFlightInfo playerId={5} status={{ state: "Traveling", description: null }} />);
  await screen.findByText("1h 5m");
  // The steps add up to 300, 3840, 3841 and 3900 seconds, which leaves 3600, 60, 59 and 0. These
  // are the limits at which the text changes its form.
  const countdownTexts = [300, 3540, 1, 59].map((seconds) => {
    clock.step(seconds * 1000);
    act(() => taskTicker.runDueTasks());
    return getPageText();
  });
  expect(countdownTexts).toEqual(["1h 0m", "1m", "<1m", "now"]);
});

test("shows the next flight to the same country as soon as the card is refreshed", async () => {
  const flyTo = (landingSeconds: number) => {
    response = { body: { current: { approx_landing_time: midnightMs / 1000 + landingSeconds } } };
  };
  // Each call creates a new status object with equal content, as when the card is refreshed during
  // the same or a similar flight.
  const createView = () => (
    <FFScouterFlightInfo playerId={5} status={{ state: "Traveling", description: "Traveling to Mexico" }} />
  );
  flyTo(600);
  const { rerender } = render(createView());
  await screen.findByText("10m");
  // Refreshing at the same moment must reuse the first answer, which is why the test ends with two
  // requests and not three.
  rerender(createView());
  // 20 minutes later the first flight, due after 10, has landed. The next one lands 10,200 seconds
  // after midnight, so 9000 seconds or 2h 30m remain.
  clock.step(1_200_000);
  flyTo(10_200);
  rerender(createView());
  await screen.findByText("2h 30m");
  expect(requestCount).toBe(2);
});

test("shows no placeholder when a refreshed card asks again for an unknown flight", async () => {
  response = { status: 500, body: {} };
  const createView = () => (
    <FFScouterFlightInfo playerId={5} status={{ state: "Traveling", description: "Traveling to Mexico" }} />
  );
  const { rerender } = render(createView());
  // The placeholder is right only for the first load, when nothing is known yet. After the
  // failure, a refresh asks again in the background and must not bring it back.
  expect(screen.queryByRole("status", { name: "Loading" })).not.toBeNull();
  await vi.waitFor(() => expect(screen.queryByRole("status")).toBeNull());
  rerender(createView());
  expect(screen.queryByRole("status")).toBeNull();
  await vi.waitFor(() => expect(requestCount).toBe(2));
});
