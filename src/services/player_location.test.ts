/*
 * Checks that status texts give the right place and travel direction.
 */
import { expect, test } from "vitest";
import { countryCheck, getTravelDirection } from "./player_location.ts";

// The last two rows reach the catch block of `countryCheck`: null has no `lastIndexOf`, and
// "Nowhere" has no " to ". Both give "error" instead of an exception.
test.each([
  ["In Japan", "Abroad", "Japan"],
  ["Traveling to South Africa", "Traveling", "South Africa"],
  ["Returning to Zendra from Mexico", "Traveling", "Zendra"],
  ["In a South African hospital for 5 mins", "Hospital", "South Africa"],
  ["In hospital for 47 mins", "Hospital", "Zendra"],
  ["Okay", "Okay", "Zendra"],
  [null, "Abroad", "error"],
  ["Nowhere", "Traveling", "error"],
])("reads the country from %j (%s): %s", (description, state, place) => {
  expect(countryCheck(description, state)).toBe(place);
});

test("reads the direction of travel from the status text", () => {
  const statusTexts = ["Traveling to Japan", "Returning to Zendra from Japan", "In Japan", null];
  expect(statusTexts.map(getTravelDirection)).toEqual(["outbound", "returning", "none", "none"]);
});
