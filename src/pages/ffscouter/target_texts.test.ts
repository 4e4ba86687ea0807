import { expect, test } from "vitest";
import { FFScouterTarget } from "../../models/ffscouter/targets.ts";
import { describeStatus, formatAge } from "./target_texts.ts";

const now = 1_750_000_000;
const minutes = 60;

test.each([
  ["Hospital", 90 * minutes, "Hospital (1h 30m)", "red"],
  ["Hospital", 59 * minutes, "Hospital (59m)", "red"],
  ["Hospital", 0, "Out of hospital", "green"],
  ["Hospital", null, "Hospital", "red"],
  ["Jail", 135 * minutes, "Jail (135m)", "orange"],
  ["Jail", -1, "Jail", "orange"],
  ["Federal", 5, "Federal", "red"],
  [null, null, "OK", "green"],
] as const)("describes the status %s with %s seconds left as %s", (statusState, left, text, tone) => {
  const statusUntil = left === null ? null : now + left;
  expect(describeStatus({ ...FFScouterTarget.empty(), statusState, statusUntil }, now)).toEqual([text, tone]);
});

test("describes a flight with the game's own text, if there is one", () => {
  const flying = { ...FFScouterTarget.empty(), statusState: "Traveling", statusColor: "blue" };
  expect(describeStatus(flying, now)).toEqual(["Traveling", "blue"]);
  expect(describeStatus({ ...flying, statusDescription: "Traveling to Japan" }, now)).toEqual([
    "Traveling to Japan",
    "blue",
  ]);
});

test.each([
  [59 * minutes, "59m ago"],
  [61 * minutes, "1h ago"],
  [30 * 24 * 60 * minutes, "30d ago"],
  [45 * 24 * 60 * minutes, "1mo ago"],
])("formats an age of %i seconds as %s", (seconds, text) => expect(formatAge(seconds)).toBe(text));
