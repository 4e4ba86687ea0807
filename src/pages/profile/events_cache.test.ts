/*
 * Checks that fetched events are merged with the known ones, saved, and requested from the right
 * moment on. The first test feeds each result into the next call, as `fetchMergeAndSaveEvents`
 * takes the newest timestamp from the first element.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../host/testing.ts";
import type { Event } from "../../models/profile/own_profile_extended.ts";
import { ApiCallsV1 } from "../../providers/api/api_calls_v1.ts";
import { fetchMergeAndSaveEvents, loadSavedEvents } from "./events_cache.ts";

let platform: TestPlatform;
beforeEach(async () => {
  platform = await createTestPlatform();
});
afterEach(async () => {
  vi.restoreAllMocks();
  await platform.end();
});

const createEvent = (timestamp: number, text = `at ${timestamp}`) => ({ timestamp, event: text });

test("requests events since the newest known one, keeps the older ones, and saves them", async () => {
  const getEvents = vi.spyOn(ApiCallsV1, "getEvents");
  // The oldest event comes first here, so the expected order shows the sorting. "a" and "b" share
  // a second and keep their order, because the sort is stable.
  getEvents.mockResolvedValueOnce([createEvent(5), createEvent(9, "a"), createEvent(9, "b")]);
  const firstEvents = (await fetchMergeAndSaveEvents([])) as Event[];
  expect(firstEvents).toEqual([createEvent(9, "a"), createEvent(9, "b"), createEvent(5)]);
  expect(await loadSavedEvents()).toEqual(firstEvents);
  // "a" and "b" are repeated and must not appear twice. "c" is new although its timestamp equals
  // the newest known one, which is why text and timestamp are compared together.
  getEvents.mockResolvedValueOnce([createEvent(9, "a"), createEvent(9, "b"), createEvent(9, "c"), createEvent(12)]);
  const secondEvents = (await fetchMergeAndSaveEvents(firstEvents)) as Event[];
  expect(secondEvents.map(({ event }) => event)).toEqual(["at 12", "a", "b", "c", "at 5"]);
  // Without known events there is no starting point, hence null. Afterwards the newest is 9, and
  // one second less is requested: 8.
  expect(getEvents.mock.calls).toEqual([[null], [8]]);
  // Returns the same array when there are no new events, so nothing is redrawn or saved. The response may or may not
  // repeat the newest known event.
  for (const response of [[createEvent(12)], []]) {
    getEvents.mockResolvedValueOnce(response);
    expect(await fetchMergeAndSaveEvents(secondEvents)).toBe(secondEvents);
  }
});

test("drops old events when newer ones between them may be missing", async () => {
  // The timestamps run from 1000 to 1099. With 100 events the response is full, so the known event
  // at 5 isn't kept and 1000 is the oldest left.
  vi.spyOn(ApiCallsV1, "getEvents").mockResolvedValue(Array.from({ length: 100 }, (_, n) => createEvent(1000 + n)));
  expect(((await fetchMergeAndSaveEvents([createEvent(5)])) as Event[]).at(-1)).toEqual(createEvent(1000));
});
