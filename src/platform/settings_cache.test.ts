import { expect, test, vi } from "vitest";
import { PlatformError } from "./platform_error.ts";
import { SettingsCache, type UnsavedSetting } from "./settings_cache.ts";
import type { SettingsStore, SettingValue } from "./stores.ts";

/** A simulated host that answers calls in their order, but only when `answerCalls` is called. */
function createSlowHost(stored: Record<string, SettingValue> = {}) {
  const values = new Map<string, unknown>(Object.entries(stored));
  const calls: string[] = [];
  const pendingAnswers: (() => void)[] = [];
  const refusedValues = new Set<unknown>();
  const enqueueCall = <T>(name: string, result: () => T): Promise<T> => {
    calls.push(name);
    return new Promise((done, fail) => {
      pendingAnswers.push(() => {
        try {
          done(result());
        } catch (error) {
          fail(error);
        }
      });
    });
  };
  const putValue = (key: string, value: SettingValue) => {
    if (refusedValues.has(value)) throw new Error("The disk is full");
    values.set(key, value);
  };
  const store: SettingsStore = {
    get: (key) => enqueueCall("get", () => values.get(key)),
    getAll: () => enqueueCall("all", () => [...values]),
    put: (key, value) => enqueueCall(`${key}=${value}`, () => putValue(key, value)),
    remove: (key) => enqueueCall(`${key} gone`, () => void values.delete(key)),
    putAll: (all) =>
      enqueueCall(`all of ${all.length}`, () => {
        for (const [key, value] of all) putValue(key, value);
      }),
  };
  /** Answers all calls made so far. */
  const answerCalls = async () => {
    for (const one of pendingAnswers.splice(0)) one();
    await new Promise((done) => setTimeout(done));
  };
  return { store, values, calls, answer: answerCalls, refused: refusedValues };
}

test("answers reads from memory, including earlier changes", async () => {
  const host = createSlowHost({ a: 1, b: 2 });
  const cache = new SettingsCache(host.store);
  const earlyCalls = [cache.get("a"), cache.put("a", 5), cache.get("a"), cache.remove("b"), cache.getAll()];
  await host.answer();
  expect(await Promise.all([earlyCalls[0], earlyCalls[2], earlyCalls[4]])).toEqual([5, 5, [["a", 5]]]);
  expect(host.calls.filter((call) => call === "all")).toHaveLength(1);
});

test("sends changes at once and in order, without waiting for answers", async () => {
  const host = createSlowHost({ a: 0 });
  const cache = new SettingsCache(host.store);
  const pendingRead = cache.get("a");
  const done: string[] = [];
  for (const [key, value] of [
    ["a", 1],
    ["b", 1],
    ["a", 2],
  ] as const) {
    void cache.put(key, value).then(() => done.push(`${key}${value}`));
  }
  expect(host.calls).toEqual(["all", "a=1", "b=1", "a=2"]);
  await host.answer();
  expect([done, await pendingRead]).toEqual([["a1", "b1", "a2"], 2]);
});

test("keeps changes in the browser until the host has stored them", async () => {
  vi.useFakeTimers();
  const host = createSlowHost({ a: 1, b: 1, c: 1 });
  const keptChanges: (readonly UnsavedSetting[])[] = [];
  const cache = new SettingsCache(host.store, (changes) => keptChanges.push(changes));
  const answerCalls = () => Promise.all([host.answer(), vi.advanceTimersByTimeAsync(0)]);
  void cache.get("a");
  await answerCalls();
  void cache.put("c", 2);
  await answerCalls();
  void cache.put("a", 2);
  void cache.put("a", 3);
  void cache.remove("b");
  await vi.advanceTimersByTimeAsync(1000);
  expect(keptChanges.splice(0)).toEqual([
    [
      { key: "a", formerValues: [1, 2], value: 3 },
      { key: "b", formerValues: [1], value: undefined },
    ],
  ]);
  cache.canHostWriteToDisk = false;
  await answerCalls();
  // Keeps only the value on the disk and the newest one, however often the setting changes.
  expect(keptChanges.splice(0).at(-1)).toEqual([
    { key: "a", formerValues: [1], value: 3 },
    { key: "b", formerValues: [1], value: undefined },
  ]);
  cache.canHostWriteToDisk = true;
  expect(keptChanges).toEqual([[]]);
  vi.useRealTimers();
});

test("keeps a change that this client can no longer send, and reports success", async () => {
  const host = createSlowHost({ a: 1 });
  host.store.put = async () => {
    throw new PlatformError("gone", "The host was started anew");
  };
  const cache = new SettingsCache(host.store);
  await cache.put("a", 2);
  const read = cache.get("a");
  await host.answer();
  expect(await read).toBe(2);
});

test("rejects only the refused change and goes back to the stored values", async () => {
  const host = createSlowHost({ a: 1 });
  const cache = new SettingsCache(host.store);
  void cache.get("a");
  await host.answer();
  host.refused.add("too long");
  const first = cache.put("b", 1);
  const refusedChange = cache.put("a", "too long").catch((error: Error) => error.message);
  const acceptedChange = cache.put("c", 3);
  await host.answer();
  await host.answer();
  expect(await Promise.all([first, refusedChange, acceptedChange])).toEqual([undefined, "The disk is full", undefined]);
  const lateChange = cache.put("d", 4);
  const all = cache.getAll();
  await host.answer();
  await host.answer();
  await lateChange;
  expect(Object.fromEntries(await all)).toEqual({ a: 1, b: 1, c: 3, d: 4 });
});

test("keeps the order of a restored backup and other changes", async () => {
  const host = createSlowHost({ a: 1 });
  const cache = new SettingsCache(host.store);
  const pendingChanges = [cache.put("a", 2), cache.putAll([["a", 3]]), cache.put("a", 4)];
  const pendingRead = cache.get("a");
  await host.answer();
  await Promise.all(pendingChanges);
  expect([host.calls, await pendingRead]).toEqual([["a=2", "all of 1", "a=4", "all"], 4]);
});
