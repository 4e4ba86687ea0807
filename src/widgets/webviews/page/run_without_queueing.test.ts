import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { clearRegistry } from "../../../config/registry.ts";
import type { ConnectionState } from "../../../platform/host_connection.ts";
import { registerMock } from "../../../testing.ts";
import { recordToasts } from "../../../utils/testing.ts";
import { ValueStream } from "../../../utils/value_stream.ts";
import { runScriptUnlessConnectionSlow } from "./run_without_queueing.ts";

let connectionState: ValueStream<ConnectionState>;
let resolveScripts: ((value: unknown) => void)[];
let toasts: string[];
const runScript = vi.fn(() => new Promise<unknown>((done) => resolveScripts.push(done)));
/** Resolves the promise of each tap's script, i.e. lets the game respond. */
let respondToTaps: ((value: unknown) => void)[];
const runScriptForTap = vi.fn(() => new Promise<unknown>((done) => respondToTaps.push(done)));
const runTapScript = () => runScriptUnlessConnectionSlow({ runScript, runScriptForTap }, "useItem()");

beforeEach(() => {
  vi.useFakeTimers();
  clearRegistry();
  connectionState = new ValueStream<ConnectionState>("open");
  registerMock("HostConnection", { stateStream: connectionState });
  resolveScripts = [];
  respondToTaps = [];
  runScriptForTap.mockClear();
  toasts = recordToasts(({ text }) => text);
});
afterEach(() => {
  vi.useRealTimers();
});

test("runs no script for taps during a lost connection, not even after reconnecting", async () => {
  connectionState.set("lost");
  await Promise.all([runTapScript(), runTapScript()]);
  connectionState.set("open");
  expect(runScriptForTap).not.toHaveBeenCalled();
  expect(toasts[0]).toContain("Not done");
});

test("allows no further taps while one is delayed, but several quick taps on a good connection", async () => {
  const tapResults = [runTapScript()];
  await vi.advanceTimersByTimeAsync(1000);
  tapResults.push(runTapScript());
  await vi.advanceTimersByTimeAsync(600);
  expect(toasts[0]).toContain("on its way to the game");
  await runTapScript();
  await vi.advanceTimersByTimeAsync(1000);
  expect(toasts.at(-1)).toContain("Not done");
  expect(runScriptForTap).toHaveBeenCalledTimes(2);

  // The connection works again, but the game needs longer.
  for (const resolveScript of resolveScripts) resolveScript(0);
  await vi.advanceTimersByTimeAsync(2000);
  void runTapScript();
  expect(runScriptForTap).toHaveBeenCalledTimes(3);
  const toastCount = toasts.length;
  for (const respond of respondToTaps) respond(null);
  await Promise.all(tapResults);
  expect(toasts).toHaveLength(toastCount);
});

test.each([
  { result: false, message: "Not done: the page has changed" },
  { result: undefined, message: "Check whether your tap counted" },
])("tells the user if the web page's result is $result", async ({ result, message }) => {
  const tapResult = runTapScript();
  respondToTaps[0]!(result);
  await tapResult;
  expect(toasts).toEqual([expect.stringContaining(message)]);
});
