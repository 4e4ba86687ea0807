import { expect, test } from "vitest";
import { readJsonObject } from "../../../utils/exact_json.ts";
import { roleIn, toneOfStart } from "./crime_role.ts";

const hour = 3600;
const slot = (id: number | null, more = "") => `{"position":"Lookout","user":${id && `{"id":${id}}`}${more}}`;
const crime = (...slots: string[]) => readJsonObject(`{"name":"Ladder","ready_at":1000,"slots":[${slots}]}`);

test("the player's slot tells their part; each open slot puts the start off by a day", () => {
  const own = slot(7, `,"checkpoint_pass_rate":68,"item_requirement":{"id":1}`);
  expect(roleIn(crime(slot(null), own, slot(null), slot(8)), 7)).toEqual({
    name: "Ladder",
    position: "Lookout",
    passRate: 68,
    openSlots: 2,
    start: new Date((1000 + 48 * hour) * 1000),
    itemThere: false,
  });
  expect(roleIn(crime(slot(8), slot(null)), 7)).toBeNull();
  expect(roleIn(readJsonObject(`{"slots":[${slot(7)}]}`), 7)).toMatchObject({
    name: "OC",
    start: null,
    itemThere: null,
  });
});

test.each([
  [8 * hour - 60, "k-red"],
  [8 * hour, "k-orange"],
  [12 * hour, "k-blue"],
  [24 * hour - 60, "k-blue"],
  [24 * hour, undefined],
])("%d seconds before the start the time is %s", (left, tone) => {
  expect(toneOfStart(left * 1000, 0)).toBe(tone);
});
