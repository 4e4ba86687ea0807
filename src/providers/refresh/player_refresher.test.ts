import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { clearRegistry, registerAndInitInstance } from "../../config/registry.ts";
import { registerMock } from "../../testing.ts";
import { clock, taskTicker } from "../../utils/clock.ts";
import { pauseForSeconds } from "../../utils/pause.ts";
import { ApiCallerController } from "../api/api_caller_controller.ts";
import { ApiError } from "../api/api_error.ts";
import { PlayerRefresher } from "./player_refresher.ts";

beforeEach(() => clock.stopAt(1_700_000_000_000));
afterEach(() => {
  clock.reset();
  clearRegistry();
});

const waitForPromises = () => new Promise((done) => setTimeout(done));
async function passSeconds(seconds: number) {
  for (let second = 0; second < seconds; second++) {
    clock.step(1000);
    taskTicker.runDueTasks();
    await waitForPromises();
  }
}

test("refreshes one player a second, and repeats a refused request after a pause", async () => {
  let remainingRefusals = 2;
  const requestLog: string[] = [];
  const startSeconds = clock.getEpochSeconds();
  const run = new PlayerRefresher().refreshAll(
    [1, 2, 3],
    async (id) => {
      requestLog.push(`${id} at ${clock.getEpochSeconds() - startSeconds}`);
      return id === 2 && remainingRefusals-- > 0 ? new ApiError({ errorId: 5 }) : null;
    },
    { intervalMs: 1000 },
  );
  await waitForPromises();
  await passSeconds(2);
  expect(run).toMatchObject({ isHoldingBackRequests: true, updatedCount: 1, processedCount: 1 });
  await passSeconds(20);
  expect(requestLog).toEqual(["1 at 0", "2 at 1", "2 at 6", "2 at 16", "3 at 18"]);
  expect(run).toMatchObject({ updatedCount: 3, failedCount: 0, isHoldingBackRequests: false });
});

test("refreshes several players at once until one fails, and repeats that one at the end", async () => {
  let runningCount = 0;
  const requestLog: string[] = [];
  const fetchPlayer = async (id: number) => {
    requestLog.push(`${id} beside ${runningCount++}`);
    await pauseForSeconds(1);
    runningCount--;
    return id === 2 && requestLog.length < 5 ? new ApiError() : null;
  };
  const run = new PlayerRefresher().refreshAll([1, 2, 3, 4, 5], fetchPlayer, {
    maxParallel: 3,
    shouldRetryFailed: true,
  });
  await waitForPromises();
  await passSeconds(12);
  expect(requestLog).toEqual(["1 beside 0", "2 beside 1", "3 beside 2", "4 beside 0", "5 beside 0", "2 beside 0"]);
  expect(run).toMatchObject({ updatedCount: 5, failedCount: 0 });
});

test("stops after the first request that a paused API key refuses", async () => {
  const fetchPlayer = vi.fn(async (id: number) => (id === 2 ? new ApiError({ errorId: 18 }) : null));
  const run = new PlayerRefresher().refreshAll([1, 2, 3, 4], fetchPlayer, { shouldRetryFailed: true });
  await run.whenFinished;
  expect(fetchPlayer.mock.calls.flat()).toEqual([1, 2]);
  expect(run).toMatchObject({ updatedCount: 1, failedCount: 3 });
});

test("ends a pause when stopped, and sends no further request", async () => {
  const refresh = vi.fn(async () => new ApiError({ errorId: 5 }));
  const run = new PlayerRefresher().refreshAll([1, 2], refresh);
  await waitForPromises();
  run.stop();
  await run.whenFinished;
  expect(refresh).toHaveBeenCalledTimes(1);
});

test("shares one request between a card's refresh and the list's", async () => {
  const playerRefresher = new PlayerRefresher();
  const playerResponse = Promise.withResolvers<ApiError | null>();
  const fetchPlayer = vi.fn(() => playerResponse.promise);
  const singleRefresh = playerRefresher.refreshOne(7, fetchPlayer);
  const run = playerRefresher.refreshAll([7, 8], async () => null);
  expect(playerRefresher.getStatus(7)).toBe("running");
  await waitForPromises();
  playerResponse.resolve(new ApiError());
  expect(await singleRefresh).toBe(false);
  await run.whenFinished;
  expect([run.failedCount, run.updatedCount, fetchPlayer.mock.calls.length, playerRefresher.getStatus(7)]).toEqual([
    1,
    1,
    1,
    "failed",
  ]);
});

test("leaves part of the request limit to the game's pages beside the app", async () => {
  registerMock("WebViewProvider", { isBrowserOnScreen: true });
  registerAndInitInstance("UserController", { apiKey: "" } as never);
  const apiCaller = registerAndInitInstance("ApiCallerController", new ApiCallerController());
  const requestTimes: number[] = [];
  const fetchPlayer = async () => {
    requestTimes.push(clock.getEpochSeconds());
    await apiCaller.enqueueApiCall({ apiSelection: "target" });
    return null;
  };
  const run = new PlayerRefresher().refreshAll(
    Array.from({ length: 150 }, (_, id) => id),
    fetchPlayer,
    { maxParallel: 3 },
  );
  await waitForPromises();
  await passSeconds(30);
  expect(run).toMatchObject({ processedCount: 60, isHoldingBackRequests: true, isPausedByRequestLimit: false });
  expect(apiCaller.getMinSecondsForBulkCalls(60)).toBe(30);
  registerMock("WebViewProvider", { isBrowserOnScreen: false });
  expect(apiCaller.canSendBulkCall).toBe(true);
  registerMock("WebViewProvider", { isBrowserOnScreen: true });
  // Simulates requests by other pages of the app, which the user opens during the refresh.
  for (let n = 0; n < 20; n++) await fetchPlayer();
  await passSeconds(300);
  expect(run).toMatchObject({ updatedCount: 150, failedCount: 0, isHoldingBackRequests: false });
  const maxRequestsPerMinute = Math.max(
    ...requestTimes.map((end) => requestTimes.filter((at) => at <= end && at > end - 60).length),
  );
  expect(maxRequestsPerMinute).toBeLessThan(100);
});
