/*
 * Checks the main widget's texts, levels and links against hand-made replies. The tests pass
 * changed fields to `getValues`, which lays them over a complete default reply, turns the result
 * into JSON and back into a model, and hands that to `getMainWidgetValues`. The clock stands still
 * during each test, so remaining times and times of day can be compared exactly.
 */
import { afterEach, beforeEach, expect, test } from "vitest";
import { AppWidgetApiModel } from "../../src/models/appwidget/appwidget_api_model.ts";
import { Shortcut } from "../../src/models/shortcuts/shortcut.ts";
import { clock } from "../../src/utils/clock.ts";
import { readJsonObject, writeJson } from "../../src/utils/exact_json.ts";
import { getMainWidgetValues, type TimeDisplaySettings } from "./main_widget.ts";

/**
 * Months count from 0, so this is 14:00 UTC on Thursday, 5 March 2026. It is kept in seconds, like
 * the reply's timestamps, while the clock takes milliseconds.
 */
const now = Date.UTC(2026, 2, 5, 14) / 1000;
beforeEach(() => clock.stopAt(now * 1000));
afterEach(() => clock.reset());

const timeSettings: TimeDisplaySettings = { timeFormat: "h24", timeZone: "zendraTime" };
const fullBar = { current: 80, maximum: 150 };
const statusAtHome = { description: "Okay", state: "Okay", color: "green", until: 0 };
/**
 * Complete enough to pass the checks for missing values, so a test names just the fields it is
 * about. The type of `icons` admits undefined for the test that leaves them out.
 */
const defaultReply = {
  player_id: 7,
  signup: "2020-01-01 00:00:00",
  money_onhand: 0,
  ...{ life: fullBar, happy: fullBar, energy: fullBar, nerve: fullBar },
  status: statusAtHome,
  job: { company_id: 9 },
  faction: { faction_id: 8 },
  ...{ married: {}, states: {}, last_action: {}, city_bank: {} },
  icons: {} as object | undefined,
  chain: { current: 0, modifier: 1, cooldown: 0 },
  cooldowns: { drug: 0, medical: 0, booster: 0 },
  travel: { timestamp: 0, time_left: 0 },
};
/**
 * Replaces whole top-level fields without merging inside them, so a test that changes `chain` must
 * give its modifier and cooldown too.
 */
const getValues = (reply: Partial<typeof defaultReply>, stored: string[] = []) =>
  getMainWidgetValues(
    AppWidgetApiModel.fromJson(readJsonObject(JSON.stringify({ ...defaultReply, ...reply }))),
    timeSettings,
    stored,
  );

const minute = 60;
// The columns are description, state, colour, minutes until the end, expected text and expected
// travel icon. Undefined means that no icon is set. The half minutes show that seconds are cut
// off, not rounded: 45.5 minutes become "45m".
test.each<[string, string, string, number, string, string | undefined]>([
  ["Okay", "Okay", "green", 0, "Okay", "no"],
  ["Returning to Zendra from Japan", "Traveling", "blue", 45.5, "Zendra in 45m", "left"],
  ["Traveling to United Kingdom", "Traveling", "blue", 125.5, "UK in 02h 05m", "right"],
  ["Traveling to South Africa", "Traveling", "blue", 6005, "S. Africa in 100h 05m", "right"],
  ["In Mexico", "Abroad", "blue", -50, "Visiting Mexico", "visiting"],
  ["In a Swiss hospital for 3 hours", "Hospital", "red", 190.5, "Hospital in Switzerland: 03h 10m", undefined],
  ["In hospital for 40 minutes", "Hospital", "red", 40.5, "Hospital for 00h 40m", "no"],
  ["In jail for 2 hours", "Jail", "red", 120, "Jail for 02h 00m", "no"],
])(`shortens the status "%s"`, (description, state, color, minutes, text, travel) => {
  const end = now + minutes * minute;
  // Someone on the ground has no flight time left. Otherwise the red hospital and jail rows at
  // home would read as "Repatriated".
  const isFlying = state === "Traveling";
  const values = getValues({
    status: { description, state, color, until: end },
    travel: { timestamp: isFlying ? end : 0, time_left: isFlying ? minutes * minute : 0 },
  });
  expect([values.status, values.travel]).toEqual([text, travel]);
});

test("shows the landing time of a player who is flown home from a hospital abroad", () => {
  // The hospital stay lasts 5 hours but the flight 12 minutes, so the expected text proves that
  // the flight's time is the one shown.
  const status = { description: "In hospital for 5 hours", state: "Hospital", color: "red", until: now + 18_000 };
  const values = getValues({ status, travel: { timestamp: now + 720, time_left: 720 } });
  expect(values).toMatchObject({ status: "Repatriated in 12m", travel: "left" });
});

test.each([
  [9, 10],
  [10, 25],
  [99_999, 100_000],
  [250_000, 100_000],
])("shows for a chain of %i the next goal %i", (current, goal) => {
  expect(getValues({ chain: { current, modifier: 1, cooldown: 0 } }).chain_max).toBe(goal);
});

test.each([
  [999, "$999"],
  [1000, "$1.0K"],
  [10_000, "$10K"],
  [2_500_000, "$2.5M"],
  [3e12, "$3.0T"],
])("shows %i in the wallet as %s", (money, text) => {
  expect(getValues({ money_onhand: money }).money).toBe(text);
});

test("shows the level and end of cooldowns, and the text of a race", () => {
  // Icon 52 is the fourth drug icon counted from 49, hence level 4, and icon 39 is the first
  // booster icon. The booster ends after 30h 15m, more than a day ahead, so its text also names
  // the weekday.
  const icons = { icon17: "Racing", icon52: "Drugged", icon39: "Boosted" };
  expect(getValues({ icons, cooldowns: { drug: 9300, medical: 0, booster: 108_900 } })).toMatchObject({
    racing: "in_progress",
    racing_string: "Racing",
    drug_level: 4,
    drug_string: "Drug cooldown: 16:35 ZCT, in 02h 35m",
    medical_level: 0,
    medical_string: "No medical cooldown",
    booster_level: 1,
    booster_string: "Booster cooldown: 20:15 ZCT on Friday, in 30h 15m",
  });
});

test("fills the player's ids into shortcuts, and clears removed ones", () => {
  const shortcut = {
    ...Shortcut.createEmptyRecord(),
    nickname: "Mine",
    url: "https://a.b/?p=##P##&f=##F##",
    addPlayerId: true,
  };
  const values = getValues({}, [writeJson(Shortcut.toJson(shortcut))]);
  // Unused slots must be present as empty strings, not absent, to overwrite the name and link of a
  // shortcut that was there before.
  expect(values).toMatchObject({ shortcuts_number: 1, shortcut1_name: "Mine", shortcut2_name: "", shortcut2_url: "" });
  expect(values.shortcut1_url).toBe("https://a.b/?p=7&f=##F##");
});

test("refuses an incomplete response", () => {
  // JSON.stringify drops a field that is undefined, so this reply really lacks its icons.
  expect(() => getValues({ icons: undefined })).toThrow("icons");
});
