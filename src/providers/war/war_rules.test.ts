/*
 * Checks how war members are sorted, scored and filtered, using tables of cases with short member
 * descriptions. `createMember` expands such a description into the `MemberData` that the tested
 * functions take, with times relative to the fixed `now` instead of the real clock. Tests that
 * need spied stats register a stub `SpiesController` before they create their members. Each test
 * runs on its own platform, which is ended afterwards.
 */
import { afterEach, beforeEach, expect, test } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../host/testing.ts";
import { registerAndInitInstance } from "../../config/registry.ts";
import { WarSettings, type WarSortType } from "../../models/chaining/war_settings.ts";
import { FactionModel, type Member } from "../../models/faction/faction_model.ts";
import { readJsonObject } from "../../utils/exact_json.ts";
import type { OwnStatsAndPreferences } from "../strength/strength.ts";
import { collectMemberData, type MemberData } from "./member_data.ts";
import { calculateAttributeRanges, calculateSmartScore } from "./smart_score.ts";
import { isMemberVisible, type QuickFilterStates } from "./war_filters.ts";
import { sortMembers } from "./war_order.ts";

let platform: TestPlatform;
beforeEach(async () => {
  platform = await createTestPlatform();
});
afterEach(() => platform.end());

/**
 * In seconds, like the status times: "Hospital 90" ends at `now` + 90.
 */
const now = 1_900_000_000;
const context: OwnStatsAndPreferences = {
  ownTotalStats: 1_000_000,
  prefersBattleScoresToEstimates: false,
  scoreReplacesSpyAfterMonths: 0,
  nowSeconds: now,
};

/**
 * Parsing a nearly empty response gives the model's own defaults for whatever a case leaves out.
 * `createMember` copies this shared object and doesn't change it.
 */
const emptyMember = FactionModel.fromJson(
  readJsonObject('{"members":{"1":{"last_action":{},"status":{}}}}'),
).members.get("1")!;
interface MemberOptions extends Partial<Omit<Member, "status">> {
  name: string;
  /** The member's status: "Okay", "Hospital 90" (with the seconds left), "Traveling to Japan" or "In Mexico". */
  is?: string;
}
/**
 * Also serves as a callback for `map`, where `place` is the index. Ids therefore start at 1 in
 * list order, and the fourth member gets id 4.
 */
function createMember({ is = "Okay", ...more }: MemberOptions, place = 0): MemberData {
  // NaN marks a member outside hospital, because 0 is a valid number of seconds: "Hospital 0" is a
  // stay that ends right now.
  const seconds = Number(/^Hospital (\d+)/.exec(is)?.[1] ?? Number.NaN);
  const isInHospital = Number.isFinite(seconds);
  const state = isInHospital ? "Hospital" : is.startsWith("Trav") ? "Traveling" : is.startsWith("In ") ? "Abroad" : is;
  const until = isInHospital ? now + seconds : 0;
  const color = isInHospital || is === "Jail" ? "red" : is === "Okay" ? "green" : "blue";
  // Drops the state and the seconds, so "Hospital 1800 In a Swiss hospital for 30 minutes" keeps
  // only the text from "In" on, which tells the country.
  const description = isInHospital ? is.replace(/^\w+ \d+ ?/, "") : is;
  const status = { state, until, color, description, details: null };
  // The order of the spreads matters: a case can override the defaults, the id and `hospitalSort`,
  // but `status` comes last and is always the one built here.
  return collectMemberData({ ...emptyMember, memberId: place + 1, hospitalSort: until, ...more, status }, context);
}
const getNames = (members: readonly MemberData[]) => members.map(({ member }) => member.name).join(" ");

const createMembers = () =>
  [
    { name: "ann", level: 3, is: "Hospital 50", statsEstimated: "> 200M" },
    { name: "Bob", level: 9, bountyAmount: 5 },
    { name: "cid", level: 5, is: "Hospital 20", statsEstimated: "< 2k" },
    { name: "Dot", level: 7, is: "In Mexico" },
    { name: "eve", level: 1 },
    { name: "fox", level: 2, is: "In Atlantis" },
  ].map(createMember);

// Members who tie keep the order ann to fox in either direction: by distance, ann, Bob, cid and
// eve stay in sequence both ways. The unknown place Atlantis counts as farther than Mexico. With
// okay members at the top, Bob and eve lead and follow the secondary order, so "levelAsc" puts eve
// (1) before Bob (9).
test.each<[WarSortType, string, Partial<WarSettings>?]>([
  ["levelDes", "Bob Dot cid ann fox eve"],
  ["statsDes", "Dot ann cid Bob eve fox"],
  ["statsAsc", "Dot cid ann Bob eve fox"],
  ["bounty", "Bob ann cid Dot eve fox"],
  ["travelDistanceAsc", "ann Bob cid eve Dot fox"],
  ["travelDistanceDesc", "fox Dot ann Bob cid eve"],
  ["hospitalDes", "ann cid Bob Dot eve fox"],
  ["hospitalDes", "eve Bob ann cid Dot fox", { okayTargetsAtTop: true, secondarySortForOkay: "levelAsc" }],
  ["hospitalAsc", "cid ann Dot fox Bob eve"],
  ["hospitalAsc", "Bob eve cid ann Dot fox", { okayTargetsAtTop: true, secondarySortForOkay: "hospitalDes" }],
])("sorts members by %s: %s", (sort, expected, settings) => {
  // Only Dot, with id 4, is spied. Her total of 1000 is far below ann's estimate of over 200M, yet
  // she leads in both directions, which shows that the source outranks the value.
  const spy = { total: { value: 1000 }, strength: { value: 250 }, speed: { value: 250 } };
  const fullSpy = { ...spy, defense: { value: 250 }, dexterity: { value: 250 }, updatedAt: now };
  registerAndInitInstance("SpiesController", { findSpy: (id: string) => (id === "4" ? fullSpy : undefined) } as never);
  expect(
    getNames(
      sortMembers(createMembers(), sort, { ...WarSettings.createEmptyRecord(), ...settings }, { score: () => 0, now }),
    ),
  ).toBe(expected);
});

// A negative weight rewards low values: level 1 of 100 gives 1 - 0.01 = 0.99. A member outside
// hospital gets no points for hospital time, while a stay that ends now gets the full 0.5. Points
// per attribute are capped before they are added: fair fight 5 gives 1, and level 50 adds 0.5 ×
// 0.5 = 0.25.
test.each<[Partial<WarSettings>, MemberOptions, number]>([
  [{ weightLevel: -1 }, { name: "", level: 1 }, 0.99],
  [{ weightLevel: -1 }, { name: "", level: 100 }, 0],
  [{ weightHospitalTime: -0.5 }, { name: "", is: "Hospital 0" }, 0.5],
  [{ weightHospitalTime: -0.5 }, { name: "" }, 0],
  [{ weightFairFight: 1 }, { name: "", fairFight: 2 }, 0.5],
  [{ weightFairFight: 1, weightLevel: 0.5 }, { name: "", fairFight: 5, level: 50 }, 1.25],
  [{ weightLife: 0.4 }, { name: "", lifeCurrent: 50, lifeMaximum: 100 }, 0.2],
  // With a single member, the range of values is widened upwards. The member's value is then the lowest, which a
  // negative weight rewards with all points.
  [{ weightEstimatedStats: -1 }, { name: "", statsEstimated: "< 2k" }, 1],
])("with the weights %j, the member %j scores %d", (weights, memberOptions, total) => {
  const member = createMember(memberOptions);
  const scoreContext = { ranges: calculateAttributeRanges([member]), nowSeconds: now };
  expect(
    calculateSmartScore(member, { ...WarSettings.createEmptyRecord(), ...weights }, scoreContext).total,
  ).toBeCloseTo(total, 5);
});

// The value -1 stands for unknown. If the unknown total were taken as a number, this member would
// look like the weakest one and get the full point for `weightStats`. The known strength still
// earns its point, being the lowest in a range made from this member alone.
test("doesn't count a member with one spied battle stat as weak", () => {
  const unknownValue = { value: -1 };
  const spy = {
    strength: { value: 900 },
    speed: unknownValue,
    defense: unknownValue,
    dexterity: unknownValue,
    total: unknownValue,
  };
  registerAndInitInstance("SpiesController", { findSpy: () => spy } as never);
  const member = createMember({ name: "ann" });
  const scoreContext = { ranges: calculateAttributeRanges([member]), nowSeconds: now };
  const getScore = (weights: Partial<WarSettings>) =>
    calculateSmartScore(member, { ...WarSettings.createEmptyRecord(), ...weights }, scoreContext).total;
  expect([getScore({ weightStats: -1 }), getScore({ weightStrength: -1 })]).toEqual([0, 1]);
});

/**
 * 0 switches a filter off, while 1 and 2 select opposite sides, such as okay and red, or away and
 * at home.
 */
const noQuickFilters: QuickFilterStates = {
  onlineFilterStatus: 0,
  okayRedFilterStatus: 0,
  countryFilterActive: false,
  travelingFilterStatus: 0,
};
// The hidden, jailed and fallen members fail in every case. A flight to Switzerland doesn't count
// as being there. The hospital range is in minutes: 1800 seconds are 30, between 29 and 31. Even a
// wide life range drops members of unknown life, and a fair fight of 4.2 passes a range that ends
// at 3, its open upper end.
test.each<[string, Partial<QuickFilterStates>, Partial<WarSettings>, string]>([
  ["no filter, without unreachable members", {}, {}, "home abroad flying swiss"],
  ["okay", { okayRedFilterStatus: 1 }, {}, "home abroad flying"],
  ["red", { okayRedFilterStatus: 2 }, {}, "swiss"],
  ["away", { travelingFilterStatus: 1 }, {}, "abroad flying swiss"],
  ["at home", { travelingFilterStatus: 2 }, {}, "home"],
  ["where the player is", { countryFilterActive: true }, {}, "swiss"],
  ["in hospital for half an hour", {}, { hospitalTimeRange: { start: 29, end: 31 } }, "swiss"],
  ["of known life", {}, { lifeRange: { start: 0, end: 9999 } }, "home"],
  ["as fair as it gets", {}, { fairFightRange: { start: 2.5, end: 3 } }, "home"],
  ["the weakest bands", {}, { estimatedStatsRange: { start: 0, end: 0.4 } }, "home"],
])("filters members: %s", (_, filters, ranges, expected) => {
  const members = [
    { name: "home", lifeCurrent: 5, fairFight: 4.2, statsEstimated: "< 2k" },
    { name: "abroad", is: "In Mexico", statsEstimated: "2k - 25k" },
    { name: "flying", is: "Traveling to Switzerland" },
    { name: "swiss", is: "Hospital 1800 In a Swiss hospital for 30 minutes" },
    { name: "hidden", hidden: true },
    { name: "jailed", is: "Federal" },
    { name: "gone", is: "Fallen" },
  ].map(createMember);
  const settings = { ...WarSettings.createEmptyRecord(), filtersEnabled: true, ...ranges };
  // Filtering keeps the list order, so the expected names follow the order above.
  const passingMembers = members.filter((member) =>
    isMemberVisible(member, { ...noQuickFilters, ...filters }, settings, { playerLocation: "Switzerland", now }),
  );
  expect(getNames(passingMembers)).toBe(expected);
});
