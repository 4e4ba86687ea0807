/*
 * Runs the whole dashboard against mocked responses and a clock that stands still. The tests cover
 * when the page asks for data as the app is hidden and shown again, and whether a card keeps its
 * state when the layout changes. Time passes through `advanceClock`, and a change of visibility is
 * simulated by firing the document's event.
 */
import { act, cleanup, fireEvent, render } from "@testing-library/react";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { the } from "../../config/registry.ts";
import { OwnProfileExtended } from "../../models/profile/own_profile_extended.ts";
import { platform } from "../../platform/platform.ts";
import { ApiCallsV1 } from "../../providers/api/api_calls_v1.ts";
import { ApiCallsV2 } from "../../providers/api/api_calls_v2.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import { ownStatusFeature } from "../../providers/own_status/register.ts";
import { createTestApp, type TestApp } from "../../testing.ts";
import { clock, taskTicker } from "../../utils/clock.ts";
import { readJsonObject } from "../../utils/exact_json.ts";
import ProfilePage from "./profile_page.tsx";

let app: TestApp;

beforeEach(async () => {
  app = await createTestApp();
  // Stops the clock before anything is rendered, so that refreshes become due when a test moves
  // the time and not by chance.
  clock.stopAt(1_700_000_000_000);
  the("UserController").apiKey = "key";
  the("DrawerPageState").currentSection = "profile";
});
afterEach(async () => {
  // Unmounts the page first, while the app and its services that the page's cleanup uses still
  // exist.
  cleanup();
  vi.restoreAllMocks();
  await app.end();
  clock.reset();
});

/**
 * Moves the clock before running the tasks, because a task counts as due by the new time. `act`
 * lets React finish the resulting updates.
 */
const advanceClock = (seconds: number) =>
  act(async () => {
    clock.step(seconds * 1000);
    taskTicker.runDueTasks();
  });

/** Lets the game send a profile, and an error for all other data. */
function mockResponses() {
  const apiError = new ApiError({ errorId: 9 });
  // A profile with little more than a player id and a name is enough for the page to count its
  // data as valid.
  const player = OwnProfileExtended.fromJson(readJsonObject('{"player_id":7,"name":"Otter"}'));
  vi.spyOn(ApiCallsV1, "getEvents").mockResolvedValue(apiError);
  vi.spyOn(ApiCallsV2, "getUserProfileMisc_v2").mockResolvedValue(apiError);
  vi.spyOn(ApiCallsV2, "getUserVirus_v2").mockResolvedValue(apiError);
  return {
    fetchProfile: vi.spyOn(ApiCallsV1, "getOwnProfileExtended").mockResolvedValue(player),
    fetchStatus: vi.spyOn(ApiCallsV1, "getBarsAndPlayerStatus").mockResolvedValue(apiError),
  };
}

test("fetches the profile once while the app is hidden, and again when the player returns", async () => {
  const { fetchProfile, fetchStatus } = mockResponses();
  // The app is hidden from the start, so no `visibilitychange` event announces it. The page has to
  // notice this by itself after the first response.
  const documentHidden = vi.spyOn(document, "hidden", "get").mockReturnValue(true);
  await ownStatusFeature.onAppStarted?.();
  render(<ProfilePage />);
  await vi.waitFor(() => expect(fetchProfile).toHaveBeenCalled());
  // Waits until the dashboard has processed the response and paused its refreshes.
  const statusController = the("OwnStatusController");
  await vi.waitFor(() =>
    expect([statusController.statusModel !== null, statusController.statusSource]).toEqual([true, "provider"]),
  );
  // Gives a refresh that was not paused 20 seconds in which to show up in the counts below.
  await advanceClock(20);
  expect([fetchProfile.mock.calls.length, fetchStatus.mock.calls.length]).toEqual([1, 0]);
  documentHidden.mockReturnValue(false);
  fireEvent(document, new Event("visibilitychange"));
  await advanceClock(1);
  expect(fetchProfile).toHaveBeenCalledTimes(2);
});

test("asks Zendra Stats again when the player returns from creating their account there", async () => {
  mockResponses();
  // Gives the page a width, because it renders no cards while it measures 0.
  vi.spyOn(HTMLElement.prototype, "offsetWidth", "get").mockReturnValue(400);
  // Answers each request that goes through the platform's HTTP client as if the player had no
  // account. The chart's requests are then told apart by their URL.
  const request = vi.spyOn(platform().http, "request").mockResolvedValue({
    status: 404,
    reason: "",
    headers: {},
    setCookieHeaders: [],
    body: new TextEncoder().encode('{"message":"ERROR: User not found."}'),
  });
  render(<ProfilePage />);
  const countChartRequests = () => request.mock.calls.filter(([{ url }]) => url.endsWith("/battlestats/graph")).length;
  await vi.waitFor(() => expect(countChartRequests()).toBe(1));
  // Repeats the event, as the dashboard may still be processing the response.
  await vi.waitFor(() => {
    fireEvent(document, new Event("visibilitychange"));
    // Expects exactly 2, so one request too many would fail the test as well.
    expect(countChartRequests()).toBe(2);
  });
});

test("keeps a card open when it moves to another column", async () => {
  mockResponses();
  const pageWidth = vi.spyOn(HTMLElement.prototype, "offsetWidth", "get").mockReturnValue(400);
  // Collects the callbacks, because the stub below measures nothing and the test has to report the
  // new width itself.
  const resizeCallbacks = new Set<() => void>();
  vi.stubGlobal(
    "ResizeObserver",
    class {
      constructor(onResize: () => void) {
        resizeCallbacks.add(onResize);
      }
      observe() {}
      disconnect() {}
    },
  );
  // `restoreAllMocks` resets spies but not stubbed globals, so this test removes its stub itself.
  onTestFinished(() => void vi.unstubAllGlobals());
  const { container, findByRole, getByRole } = render(<ProfilePage />);
  fireEvent.click(await findByRole("button", { name: "Open Misc" }));
  const countColumns = () => container.querySelectorAll(".p-columns > div").length;
  expect(countColumns()).toBe(1);
  pageWidth.mockReturnValue(1200);
  act(() => {
    for (const onResize of resizeCallbacks) onResize();
  });
  expect(countColumns()).toBe(3);
  // Throws if there is no such button, and so serves as the assertion. The label says "Fold" while
  // the card is open, which it wouldn't be had the card been created anew.
  getByRole("button", { name: "Fold Misc" });
});
