/*
 * Checks how a player's role is read from a crime's JSON and where the colour of the start time
 * changes.
 */
import { expect, test } from "vitest";
import { readJsonObject } from "../../../utils/exact_json.ts";
import { findUserRoleInCrime, getStartTimeColorClass } from "./crime_role.ts";

const hourSeconds = 3600;
/**
 * A `null` id is printed by the template as `null`, which makes the slot an open one.
 */
const createSlotJson = (id: number | null, otherFields = "") =>
  `{"position":"Lookout","user":${id && `{"id":${id}}`}${otherFields}}`;
const createCrime = (...slots: string[]) => readJsonObject(`{"name":"Ladder","ready_at":1000,"slots":[${slots}]}`);

test("finds the player's role; each open slot delays the start by a day", () => {
  // The item requirement has no `is_available`, which is expected to read as false rather than
  // null.
  const playerSlot = createSlotJson(7, `,"checkpoint_pass_rate":68,"item_requirement":{"id":1}`);
  expect(
    findUserRoleInCrime(createCrime(createSlotJson(null), playerSlot, createSlotJson(null), createSlotJson(8)), 7),
  ).toEqual({
    crimeName: "Ladder",
    position: "Lookout",
    passRatePercent: 68,
    openSlotCountInCrime: 2,
    earliestStart: new Date((1000 + 48 * hourSeconds) * 1000),
    isItemAvailable: false,
  });
  expect(findUserRoleInCrime(createCrime(createSlotJson(8), createSlotJson(null)), 7)).toBeNull();
  expect(findUserRoleInCrime(readJsonObject(`{"slots":[${createSlotJson(7)}]}`), 7)).toMatchObject({
    crimeName: "OC",
    earliestStart: null,
    isItemAvailable: null,
  });
});

// Hours are cut to whole ones, so a minute less than 8 hours counts as 7 and is still red.
test.each([
  [8 * hourSeconds - 60, "k-red"],
  [8 * hourSeconds, "k-orange"],
  [12 * hourSeconds, "k-blue"],
  [24 * hourSeconds - 60, "k-blue"],
  [24 * hourSeconds, undefined],
])("%d seconds before the start, the time has the class %s", (secondsLeft, colorClass) => {
  expect(getStartTimeColorClass(secondsLeft * 1000, 0)).toBe(colorClass);
});
