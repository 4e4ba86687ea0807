/*
 * Follows four members from raw data to the shared text and spreadsheet, one for each source of
 * stats: a spy, an estimate, an FFScouter score and none. The controllers are mocks that recognise
 * members by id, so the position in the member list decides who has which data. They must be
 * registered before `createSharedMembers` runs, because both collecting and sharing look them up.
 * The clock stands still so that ages such as "1 month old" don't change.
 */
import { afterEach, beforeEach, expect, test } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../host/testing.ts";
import { FactionModel, type Member } from "../../models/faction/faction_model.ts";
import { StoredBattleStatsEstimate } from "../../models/ffscouter/player_stats.ts";
import { registerMock } from "../../testing.ts";
import { clock } from "../../utils/clock.ts";
import { formatCsv } from "../../utils/csv.ts";
import { readJsonObject } from "../../utils/exact_json.ts";
import { FFScouterCacheEntry } from "../ffscouter/ffscouter_cache_controller.ts";
import { collectMemberData } from "./member_data.ts";
import { formatMembersAsTableRows, formatMembersAsText, getSharedMembers } from "./share_stats.ts";

const daySeconds = 86_400;
let platform: TestPlatform;
beforeEach(async () => {
  platform = await createTestPlatform();
  clock.stopAt(1_900_000_000_000);
  const seenAt = clock.getEpochSeconds() - 40 * daySeconds;
  const createSpiedValue = (value: number) => ({ value, seenAt });
  // -1 marks a value the spy didn't see. It still has a time, which shows that single stats drop
  // the age of an unknown value.
  const unknownValue = { value: -1, seenAt };
  const spy = {
    strength: createSpiedValue(1500),
    speed: createSpiedValue(900),
    defense: unknownValue,
    dexterity: unknownValue,
    total: unknownValue,
    updatedAt: seenAt,
  };
  const estimate = { bsEstimate: 12_500_000, fairFight: 1.5, lastUpdatedByFfscouter: clock.getEpochSeconds() };
  const score = new FFScouterCacheEntry({ ...StoredBattleStatsEstimate.createEmptyRecord(), ...estimate });
  registerMock("SpiesController", { findSpy: (id: string) => (id === "1" ? spy : undefined) });
  registerMock("FFScouterCacheController", { get: (id: number) => (id === 3 ? score : undefined) });
});
afterEach(async () => {
  clock.reset();
  await platform.end();
});

/**
 * Parsing a nearly empty member fills in the model's defaults, such as the zero counts in the
 * expected text.
 */
const emptyMember = FactionModel.fromJson(
  readJsonObject('{"members":{"1":{"last_action":{},"status":{}}}}'),
).members.get("1")!;
/**
 * The strength preferences don't affect the result, since sharing takes only the member and the
 * spy from the collected data.
 */
const createSharedMembers = (choices: Parameters<typeof getSharedMembers>[1]) => {
  const members = [
    { name: "Spied", factionName: 'Fox &amp; Thistle, "F&T"' },
    {
      name: "Judged",
      factionName: "=1+1",
      statsEstimated: "2M - 25M",
      memberXanax: 100,
      memberEcstasy: 50,
      memberLsd: 70,
    },
    { name: "Scored" },
    { name: "Nobody" },
  ].map((memberFields: Partial<Member>, place) =>
    collectMemberData(
      { ...emptyMember, ...memberFields, memberId: place + 1 },
      { ownTotalStats: 1, prefersBattleScoresToEstimates: false, scoreReplacesSpyAfterMonths: 0, nowSeconds: 0 },
    ),
  );
  return getSharedMembers(members, choices);
};
const shareSettings = {
  statsShareShowOnlyTotals: false,
  statsShareShowEstimatesIfNoSpyAvailable: true,
  statsShareIncludeTargetsWithNoStatsAvailable: false,
  statsShareIncludeFFScouterFairFight: true,
};

// "Nobody" is left out for lack of stats. Judged's 100 Xanax and 50 Ecstasy make exactly 150,
// which isn't over the limit, so the 70 LSD decide: from 50 to 99 is "medium". The spied total is
// unknown but keeps an age, which comes from the spy's `updatedAt`.
test("lists the known stats of each member and their age as text", () => {
  expect(formatMembersAsText(createSharedMembers(shareSettings), shareSettings)).toBe(`Spied [1] - Fox & Thistle, "F&T"
* Spied stats *
Strength: 1.5K (1 month old)
Speed: 900 (1 month old)
Defense: ?
Dexterity: ?
Total: ? (1 month old)

Judged [2] - =1+1
* Estimated stats: 2M - 25M *
Xanax taken: 100
Refills: 0
Enhancers used: 0
Energy drinks (Cans): 0
SSL probability: medium

Scored [3] - 
FFScouter battle score: ~12.5M (Updated today)
FFScouter fair fight: 1.50

`);
});

test("writes names to a spreadsheet unchanged, except those that would run as a formula", () => {
  const totalsOnlySettings = {
    ...shareSettings,
    statsShareShowOnlyTotals: true,
    statsShareIncludeTargetsWithNoStatsAvailable: true,
  };
  // The apostrophe before `=1+1` is added by `formatCsv`; the rows themselves hold the plain name.
  // Total is blank for Scored, who has a score instead, and "?" for Nobody.
  expect(
    formatCsv(formatMembersAsTableRows(createSharedMembers(totalsOnlySettings), totalsOnlySettings)).split("\r\n"),
  ).toEqual([
    "Name,ID,Faction Name,Type of Stats,Total,Total Updated,FFScouter Battle Score,FFScouter Updated,FFScouter Fair Fight",
    'Spied,1,"Fox & Thistle, ""F&T""",Spied,?,1 month old,,,',
    "Judged,2,'=1+1,Estimated,2M - 25M,,,,",
    "Scored,3,,FFScouter,,,~12.5M,Updated today,1.50",
    "Nobody,4,,Unknown,?,,,,",
  ]);
  const [titles, spied, judged] = formatMembersAsTableRows(createSharedMembers(shareSettings), shareSettings);
  // 4 leading, 8 single-stat, 2 total, 5 used-item and 2 score columns, plus the fair fight.
  expect(titles).toHaveLength(22);
  // An unknown single stat is an empty cell here, not the "?" of the text.
  expect(spied!.slice(4, 9)).toEqual(["1.5K", "1 month old", "900", "1 month old", ""]);
  expect(judged!.slice(14, 19)).toEqual(["100", "0", "0", "0", "medium"]);
});
