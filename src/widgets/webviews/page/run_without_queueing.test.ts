import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { clearRegistry } from "../../../config/registry.ts";
import type { ConnectionState } from "../../../platform/host_connection.ts";
import { standIn } from "../../../testing.ts";
import { recordToasts } from "../../../utils/testing.ts";
import { ValueStream } from "../../../utils/value_stream.ts";
import { runWithoutQueueing } from "./run_without_queueing.ts";

let state: ValueStream<ConnectionState>;
let resolveScripts: ((value: unknown) => void)[];
let toasts: string[];
const runScript = vi.fn(() => new Promise<unknown>((done) => resolveScripts.push(done)));
const tap = () => runWithoutQueueing({ runScript }, "useItem()");

beforeEach(() => {
  vi.useFakeTimers();
  clearRegistry();
  state = new ValueStream<ConnectionState>("open");
  standIn("HostConnection", { state });
  resolveScripts = [];
  runScript.mockClear();
  toasts = recordToasts(({ text }) => text);
});
afterEach(() => {
  vi.useRealTimers();
});

test("runs no script for taps during a lost connection, not even after reconnecting", async () => {
  state.set("lost");
  expect(await Promise.all([tap(), tap()])).toEqual([undefined, undefined]);
  state.set("open");
  expect(runScript).not.toHaveBeenCalled();
  expect(toasts[0]).toContain("Not done");
});

test("allows no further taps while one is delayed, but several quick taps on a good connection", async () => {
  const first = [tap()];
  await vi.advanceTimersByTimeAsync(1000);
  first.push(tap());
  await vi.advanceTimersByTimeAsync(600);
  expect(toasts[0]).toContain("on its way to the game");
  expect(await tap()).toBeUndefined();
  await vi.advanceTimersByTimeAsync(1000);
  expect(toasts.at(-1)).toContain("Not done");
  expect(runScript).toHaveBeenCalledTimes(2);

  for (const answer of resolveScripts) answer("used");
  expect(await Promise.all(first)).toEqual(["used", "used"]);
  void tap();
  expect(runScript).toHaveBeenCalledTimes(3);
});
