import { afterEach, beforeEach, expect, test } from "vitest";
import { clearRegistry, registerAndInitInstance } from "../../config/registry.ts";
import type { PersonalStats } from "../../models/profile/other_profile_kuvo.ts";
import { OwnPersonalStatsModel } from "../../models/profile/own_personal_stats_model.ts";
import { readJsonObject } from "../../utils/exact_json.ts";
import { compareTraining, getOwnCountsForComparison, getUsedItemAndAwardCounts } from "./training.ts";

beforeEach(() => void registerAndInitInstance("UserController", { basic: { awards: 40 } } as never));
afterEach(clearRegistry);

const ownStats = OwnPersonalStatsModel.fromJson(
  readJsonObject('{"personalstats":{"xantaken":100,"refills":20,"energydrinkused":3}}'),
);
const compareTrainingWithOwn = (more: Partial<PersonalStats>) => {
  const noUses = { xanax: 0, ecstasy: 0, lsd: 0, statEnhancers: 0, energyDrinks: 0, energyRefills: 0 };
  const personalStats = { ...noUses, networth: 0, criminalOffenses: 0, ...more };
  return compareTraining(
    getUsedItemAndAwardCounts({ awards: 41, personalStats })!,
    getOwnCountsForComparison(ownStats),
  );
};

test("ignores small differences in common drugs, but not in rare items", () => {
  const { xanax, refills, statEnhancers, energyDrinks, awardCountComparison } = compareTrainingWithOwn({
    xanax: 111,
    energyRefills: 30,
    energyDrinks: 2,
  });
  expect(
    [xanax, refills, statEnhancers, energyDrinks, awardCountComparison!].map(
      ({ difference, tone }) => `${difference} ${tone}`,
    ),
  ).toEqual(["11 red", "10 orange", "0 null", "-1 green", "1 red"]);
});

test.each([
  [150, 50, "green"],
  [150, 51, "orange"],
  [150, 99, "orange"],
  [150, 100, "red"],
  [151, 0, null],
])("judges the use of the Sports Science Lab by %i xanax and %i LSD: %s", (xanax, lsd, tone) => {
  expect(compareTrainingWithOwn({ xanax, lsd }).sportsLabTrainingProbabilityTone).toBe(tone);
});
