/*
 * Checks when `GameCalendar` fetches, stores and shifts the game's events, with both API calls
 * mocked. The game's calendar holds a single one-hour event at midnight without a fixed start, and
 * `setUserStart` chooses the time of day to which it moves. Creating a second `GameCalendar`
 * stands for a restart, since the two share nothing but the stored preferences.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../host/testing.ts";
import { registerFeatures, runHookInAllFeatures } from "../config/features.ts";
import { registerAndInitInstance } from "../config/registry.ts";
import { UserCalendarResponse, ZendraCalendarResponse } from "../models/api_v2/user_responses.ts";
import { prefs } from "../services/prefs.ts";
import { registerMock } from "../testing.ts";
import { clock, taskTicker } from "../utils/clock.ts";
import { readJsonObject, writeJson } from "../utils/exact_json.ts";
import { GameCalendar } from "./game_calendar.ts";
import { coreFeature } from "./register.ts";

const hourMs = 3_600_000;
let platform: TestPlatform;
let midnight: number;
const getUserCalendar = vi.fn();
const getGameCalendar = vi.fn();
beforeEach(async () => {
  platform = await createTestPlatform();
  // Rounds down to the start of the UTC day in milliseconds. The event below needs seconds, hence
  // the division by 1000 there.
  midnight = Math.floor(clock.now() / (24 * hourMs)) * 24 * hourMs;
  // Without a valid key, the calendar would wait before its first request and the tests would
  // hang.
  registerMock("UserController", { isApiKeyValid: true });
  const event = { title: "Hunt", description: "", start: midnight / 1000, end: midnight / 1000 + 3600 };
  const events = [{ ...event, fixed_start_time: false }];
  getGameCalendar.mockResolvedValue(
    ZendraCalendarResponse.fromJson(readJsonObject(writeJson({ calendar: { events } }))),
  );
  registerMock("ApiCallsV2", { getZendraCalendar_v2: getGameCalendar, getUserCalendar_v2: getUserCalendar });
});
afterEach(async () => {
  vi.clearAllMocks();
  await platform.end();
});
const setUserStart = (time: string) =>
  getUserCalendar.mockResolvedValue(
    UserCalendarResponse.fromJson(readJsonObject(writeJson({ calendar: { start_time: time } }))),
  );

test("shifts events to the player's own start time, also after a reload and for the next player", async () => {
  setUserStart("15:00 ZCT");
  const initialCalendar = new GameCalendar();
  await initialCalendar.loadThenUpdateOutdatedCalendar();
  const reloadedCalendar = new GameCalendar();
  await reloadedCalendar.loadThenUpdateOutdatedCalendar();
  expect(getGameCalendar).toHaveBeenCalledOnce();
  // The event lasts from 00:00 to 01:00 and is shifted by 15 hours, so it runs from 15:00 to
  // 16:00: 14.5 is too early and 15.5 is inside.
  expect([14.5, 15.5].map((hour) => reloadedCalendar.getEventTitleAt(midnight + hour * hourMs))).toEqual([
    undefined,
    "Hunt",
  ]);

  setUserStart("03:00 ZCT");
  // The stored calendar is still fresh, but this call resets its date to 0 and so forces a fetch
  // with the new start time.
  await reloadedCalendar.reloadForNewPlayer();
  expect([3.5, 15.5].map((hour) => reloadedCalendar.getEventTitleAt(midnight + hour * hourMs))).toEqual([
    "Hunt",
    undefined,
  ]);
});

test("ignores a late response for the previous player", async () => {
  setUserStart("15:00 ZCT");
  const lateResponse = Promise.withResolvers<void>();
  // This direct call counts too, which is why the wait below expects two calls and not one.
  const formerCalendar = await getUserCalendar();
  getUserCalendar.mockImplementationOnce(() => lateResponse.promise.then(() => formerCalendar));
  const gameCalendar = new GameCalendar();
  // Not awaited, as it can't finish before `lateResponse` is resolved.
  const firstLoad = gameCalendar.loadThenUpdateOutdatedCalendar();
  await vi.waitFor(() => expect(getUserCalendar).toHaveBeenCalledTimes(2));
  setUserStart("03:00 ZCT");
  await gameCalendar.reloadForNewPlayer();
  lateResponse.resolve();
  // The reload has raised the load count, so the older load stops after its late answer. Otherwise
  // it would move the event back to 15:00.
  await firstLoad;
  expect([3.5, 15.5].map((hour) => gameCalendar.getEventTitleAt(midnight + hour * hourMs))).toEqual([
    "Hunt",
    undefined,
  ]);
});

test("fetches the calendar again at the next start if the player's start time is missing", async () => {
  // Without the start time nothing is stored, so the restarted calendar finds no stored copy and
  // has to fetch.
  getUserCalendar.mockResolvedValue(null);
  await new GameCalendar().loadThenUpdateOutdatedCalendar();
  setUserStart("15:00 ZCT");
  const restartedCalendar = new GameCalendar();
  await restartedCalendar.loadThenUpdateOutdatedCalendar();
  expect(restartedCalendar.getEventTitleAt(midnight + 15.5 * hourMs)).toBe("Hunt");
});

test("refreshes a missing or day-old calendar when the player returns, and while the app stays open", async () => {
  setUserStart("00:00 ZCT");
  registerFeatures([{ onAppStarted: coreFeature.onAppStarted, onAppResumed: coreFeature.onAppResumed }]);
  const gameCalendar = registerAndInitInstance("GameCalendar", new GameCalendar());
  // Waits for the stored date because the fetch may outlast the hook. After a step of 24 hours the
  // former date is too old to pass, so only a new fetch can satisfy this.
  const waitForFreshCalendar = () =>
    vi.waitFor(async () => expect(clock.getMsSince(await prefs.getZendraCalendarLastUpdate())).toBeLessThan(hourMs));
  getGameCalendar.mockResolvedValueOnce(null);
  await runHookInAllFeatures("onAppStarted");
  expect(gameCalendar.getEventTitleAt(midnight)).toBeUndefined();
  await runHookInAllFeatures("onAppResumed");
  await waitForFreshCalendar();
  expect(gameCalendar.getEventTitleAt(midnight)).toBe("Hunt");
  clock.step(24 * hourMs);
  await runHookInAllFeatures("onAppResumed");
  await waitForFreshCalendar();
  clock.step(24 * hourMs);
  taskTicker.runDueTasks();
  await waitForFreshCalendar();
  // One fetch returned nothing at the start, and three succeeded: on the first return, on the
  // return a day later, and through the ticker.
  expect(getGameCalendar).toHaveBeenCalledTimes(4);
});
