import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type TestPlatform, testPlatform } from "../../../host/testing.ts";
import type { Event } from "../../models/profile/own_profile_extended.ts";
import { ApiCallsV1 } from "../../providers/api/api_calls_v1.ts";
import { freshEvents, savedEvents } from "./events_cache.ts";

let platform: TestPlatform;
beforeEach(async () => {
  platform = await testPlatform();
});
afterEach(async () => {
  vi.restoreAllMocks();
  await platform.end();
});

const event = (timestamp: number, text = `at ${timestamp}`) => ({ timestamp, event: text });

test("asks from the newest known event on, keeps the older ones, and finds them again after a restart", async () => {
  const ask = vi.spyOn(ApiCallsV1, "getEvents");
  ask.mockResolvedValueOnce([event(5), event(9, "a"), event(9, "b")]);
  const first = (await freshEvents([])) as Event[];
  expect(first).toEqual([event(9, "a"), event(9, "b"), event(5)]);
  expect(await savedEvents()).toEqual(first);
  ask.mockResolvedValueOnce([event(9, "a"), event(9, "b"), event(9, "c"), event(12)]);
  const second = (await freshEvents(first)) as Event[];
  expect(second.map(({ event }) => event)).toEqual(["at 12", "a", "b", "c", "at 5"]);
  expect(ask.mock.calls).toEqual([[null], [9]]);
  // Nothing new: nothing to draw, nothing to write.
  ask.mockResolvedValueOnce([event(12)]);
  expect(await freshEvents(second)).toBe(second);
});

test("after a long absence the old events don't stand behind a gap", async () => {
  vi.spyOn(ApiCallsV1, "getEvents").mockResolvedValue(Array.from({ length: 100 }, (_, n) => event(1000 + n)));
  expect(((await freshEvents([event(5)])) as Event[]).at(-1)).toEqual(event(1000));
});
