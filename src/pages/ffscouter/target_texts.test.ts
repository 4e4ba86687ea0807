/*
 * Checks the badge texts, badge colors and age texts of FFScouter targets. The status cases pass a
 * fixed current time and replace just the status fields of an empty record, so their results
 * depend on nothing else.
 */
import { expect, test } from "vitest";
import { FFScouterTarget } from "../../models/ffscouter/targets.ts";
import { formatTimeAgo, getStatusTextAndTone } from "./target_texts.ts";

const nowSeconds = 1_750_000_000;
const secondsPerMinute = 60;

// An ended hospital stay turns green, while an ended jail time stays an orange "Jail". Jail time
// isn't split into hours, so 135 minutes stay "135m".
test.each([
  ["Hospital", 90 * secondsPerMinute, "Hospital (1h 30m)", "red"],
  ["Hospital", 59 * secondsPerMinute, "Hospital (59m)", "red"],
  ["Hospital", 0, "Out of hospital", "green"],
  ["Hospital", null, "Hospital", "red"],
  ["Jail", 135 * secondsPerMinute, "Jail (135m)", "orange"],
  ["Jail", -1, "Jail", "orange"],
  ["Federal", 5, "Federal", "red"],
  [null, null, "OK", "green"],
] as const)("describes the status %s with %s seconds left as %s", (statusState, secondsLeft, text, tone) => {
  // Null must not count as 0 seconds left, which would give "Out of hospital".
  const statusUntil = secondsLeft === null ? null : nowSeconds + secondsLeft;
  expect(
    getStatusTextAndTone({ ...FFScouterTarget.createEmptyRecord(), statusState, statusUntil }, nowSeconds),
  ).toEqual([text, tone]);
});

test("describes a flight with the game's own text, if there is one", () => {
  const flyingTarget = { ...FFScouterTarget.createEmptyRecord(), statusState: "Traveling", statusColor: "blue" };
  expect(getStatusTextAndTone(flyingTarget, nowSeconds)).toEqual(["Traveling", "blue"]);
  expect(getStatusTextAndTone({ ...flyingTarget, statusDescription: "Traveling to Japan" }, nowSeconds)).toEqual([
    "Traveling to Japan",
    "blue",
  ]);
});

// Months start at 31 days: 45 days give floor(45 / 30) = 1.
test.each([
  [59 * secondsPerMinute, "59m ago"],
  [61 * secondsPerMinute, "1h ago"],
  [30 * 24 * 60 * secondsPerMinute, "30d ago"],
  [45 * 24 * 60 * secondsPerMinute, "1mo ago"],
])("formats an age of %i seconds as %s", (seconds, text) => expect(formatTimeAgo(seconds)).toBe(text));
