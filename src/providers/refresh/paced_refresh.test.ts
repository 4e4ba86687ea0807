import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { clearRegistry, register } from "../../config/registry.ts";
import { clock, ticker } from "../../utils/clock.ts";
import { pause } from "../../utils/pause.ts";
import { ApiCallerController } from "../api/api_caller_controller.ts";
import { ApiError } from "../api/api_error.ts";
import { PacedRefresh } from "./paced_refresh.ts";

beforeEach(() => clock.stopAt(1_700_000_000_000));
afterEach(() => {
  clock.reset();
  clearRegistry();
});

const waitForPromises = () => new Promise((done) => setTimeout(done));
async function passSeconds(seconds: number) {
  for (let second = 0; second < seconds; second++) {
    clock.step(1000);
    ticker.tick();
    await waitForPromises();
  }
}

test("refreshes one player a second, and repeats a refused request after a pause", async () => {
  let refusals = 2;
  const asked: string[] = [];
  const start = clock.seconds();
  const run = new PacedRefresh().refreshAll(
    [1, 2, 3],
    async (id) => {
      asked.push(`${id} at ${clock.seconds() - start}`);
      return id === 2 && refusals-- > 0 ? new ApiError({ errorId: 5 }) : null;
    },
    { intervalMs: 1000 },
  );
  await waitForPromises();
  await passSeconds(2);
  expect(run).toMatchObject({ isPaused: true, updatedCount: 1, doneCount: 1 });
  await passSeconds(20);
  expect(asked).toEqual(["1 at 0", "2 at 1", "2 at 6", "2 at 16", "3 at 18"]);
  expect(run).toMatchObject({ updatedCount: 3, failedCount: 0, isPaused: false });
});

test("refreshes several players at once until one fails, and repeats that one at the end", async () => {
  let running = 0;
  const asked: string[] = [];
  const ask = async (id: number) => {
    asked.push(`${id} beside ${running++}`);
    await pause(1);
    running--;
    return id === 2 && asked.length < 5 ? new ApiError() : null;
  };
  const run = new PacedRefresh().refreshAll([1, 2, 3, 4, 5], ask, { maxParallel: 3, shouldRetryFailed: true });
  await waitForPromises();
  await passSeconds(12);
  expect(asked).toEqual(["1 beside 0", "2 beside 1", "3 beside 2", "4 beside 0", "5 beside 0", "2 beside 0"]);
  expect(run).toMatchObject({ updatedCount: 5, failedCount: 0 });
});

test("stops after the first request that a paused API key refuses", async () => {
  const ask = vi.fn(async (id: number) => (id === 2 ? new ApiError({ errorId: 18 }) : null));
  const run = new PacedRefresh().refreshAll([1, 2, 3, 4], ask, { shouldRetryFailed: true });
  await run.finished;
  expect(ask.mock.calls.flat()).toEqual([1, 2]);
  expect(run).toMatchObject({ updatedCount: 1, failedCount: 3 });
});

test("ends a pause when stopped, and sends no further request", async () => {
  const refresh = vi.fn(async () => new ApiError({ errorId: 5 }));
  const run = new PacedRefresh().refreshAll([1, 2], refresh);
  await waitForPromises();
  run.stop();
  await run.finished;
  expect(refresh).toHaveBeenCalledTimes(1);
});

test("shares one request between a card's refresh and the list's", async () => {
  const refresh = new PacedRefresh();
  const answer = Promise.withResolvers<ApiError | null>();
  const ask = vi.fn(() => answer.promise);
  const one = refresh.refreshOne(7, ask);
  const run = refresh.refreshAll([7, 8], async () => null);
  expect(refresh.getStatus(7)).toBe("running");
  await waitForPromises();
  answer.resolve(new ApiError());
  expect(await one).toBe(false);
  await run.finished;
  expect([run.failedCount, run.updatedCount, ask.mock.calls.length, refresh.getStatus(7)]).toEqual([1, 1, 1, "failed"]);
});

test("leaves part of the request limit to the page in front", async () => {
  register("UserController", { apiKey: "" } as never);
  const caller = register("ApiCallerController", new ApiCallerController());
  const calls: number[] = [];
  const ask = async () => {
    calls.push(clock.seconds());
    await caller.enqueueApiCall({ apiSelection: "target" });
    return null;
  };
  const run = new PacedRefresh().refreshAll(
    Array.from({ length: 150 }, (_, id) => id),
    ask,
    { maxParallel: 3 },
  );
  await waitForPromises();
  await passSeconds(30);
  expect(run).toMatchObject({ doneCount: 75, isPaused: true, isBlocked: false });
  expect(caller.getMinSecondsForBulkCalls(75)).toBe(30);
  // Simulates requests by other pages of the app, which the user opens during the refresh.
  for (let n = 0; n < 20; n++) await ask();
  await passSeconds(300);
  expect(run).toMatchObject({ updatedCount: 150, failedCount: 0, isPaused: false });
  const busiest = Math.max(...calls.map((end) => calls.filter((at) => at <= end && at > end - 60).length));
  expect(busiest).toBeLessThan(100);
});
