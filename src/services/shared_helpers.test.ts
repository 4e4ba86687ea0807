/*
 * Checks several small helpers: shortened numbers, the estimate of battle stats, the conversion of
 * HTML to text and the access to the user's data. The first three are tested as plain calls with
 * an expected text. The last one depends on the shared registry, which is cleared before and after
 * its test.
 */
import { expect, onTestFinished, test } from "vitest";
import { clearRegistry, registerAndInitInstance } from "../config/registry.ts";
import { OwnProfileBasic } from "../models/profile/own_profile_basic.ts";
import { readJsonObject } from "../utils/exact_json.ts";
import { HtmlParser } from "../utils/html_parser.ts";
import { redirectLogTo } from "../utils/log.ts";
import { formatBigNumbers } from "../utils/numbers.ts";
import { StatsCalculator } from "./stats_calculator.ts";
import { UserHelper } from "./user_helper.ts";

// 999,999 stays in thousands although it is rounded up to 1,000.0, and numbers beyond a thousand
// billions keep the B.
test.each([
  [0, "0"],
  [-999, "-999"],
  [1000, "1.0K"],
  [-1500, "-1.5K"],
  [999_999, "1,000.0K"],
  [1_000_000, "1.0M"],
  [2_500_000_000, "2.5B"],
  [1_234_000_000_000, "1,234.0B"],
])("shortens %i to %s", (value, text) => {
  expect(formatBigNumbers(value)).toBe(text);
});

// In the second row, "Average" is the 7th rank. Level 15 reaches 3 thresholds, 150 crimes reach 1
// and the networth 1, so the index is 7 - 3 - 1 - 1 - 1 = 1, which is "2k - 25k". "Nobody" gives
// -1 and the first "Invincible" row 26 - 8 - 6 - 0 - 1 = 11; both are outside the list, hence
// "unk".
test.each([
  [0, 1, 0, "Absolute beginner", "< 2k"],
  [150, 15, 10_000_000, "Average Joe", "2k - 25k"],
  [0, 26, 0, "Above average", "2M - 25M"],
  [50_000, 100, 0, "Invincible", "unk"],
  [50_000, 100, 50_000_000_000, "Invincible", "> 200M"],
  [0, 1, 0, "Nobody", "unk"],
  // Uses the higher rank if a title contains another rank's name.
  [0, 100, 5_000_000, "Beginner Star", "> 200M"],
])(
  "estimates the battle stats from %i crimes, level %i, networth %i and rank %j: %s",
  (crimes, level, networth, rank, band) => {
    expect(StatsCalculator.calculateStats(crimes, level, networth, rank)).toBe(band);
  },
);

test(`logs an error and returns "unk" when the number of crimes is missing`, () => {
  const logLines: string[] = [];
  onTestFinished(redirectLogTo(({ text }) => logLines.push(text)));
  expect(StatsCalculator.calculateStats(null, 1, 0, "Beginner")).toBe("unk");
  expect(logLines).toHaveLength(1);
});

// A "<" before a space counts as text, a ">" within quotes doesn't end a tag, and an unknown
// entity stays as it is.
test.each([
  ["", ""],
  ["A &amp; B", "A & B"],
  ["<b>x</b>y", "xy"],
  [" <a href='x>y'>k</a> ", "k "],
  ["1 < 2 &lt;3", "1 < 2 <3"],
  ["&#39;&eacute;&bogus;", "'é&bogus;"],
  ["<!-- no -->yes<br", "yes"],
])("converts the HTML %j to the text %j", (html, text) => {
  expect(HtmlParser.fix(html)).toBe(text);
});

test("returns the user's data, or defaults before it is loaded", () => {
  onTestFinished(clearRegistry);
  clearRegistry();
  const user = { basic: null as OwnProfileBasic | null };
  registerAndInitInstance("UserController", user as never);
  expect([UserHelper.awards, UserHelper.totalStats, UserHelper.spouseId, UserHelper.spouseName]).toEqual([0, 0, 0, ""]);
  const profile = '{"total":10,"awards":2,"married":{"spouse_id":8,"spouse_name":"Ann"}}';
  // Changes the object that is already registered. UserHelper has to read it anew and must not
  // keep the defaults from above.
  user.basic = OwnProfileBasic.fromJson(readJsonObject(profile));
  expect([UserHelper.awards, UserHelper.totalStats, UserHelper.spouseId, UserHelper.spouseName]).toEqual([
    2,
    10,
    8,
    "Ann",
  ]);
});
