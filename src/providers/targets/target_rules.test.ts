import { beforeEach, expect, test } from "vitest";
import { clearRegistry } from "../../config/registry.ts";
import { AttackModel } from "../../models/chaining/attack_model.ts";
import { TargetModel } from "../../models/chaining/target_model.ts";
import { type JsonWritable, readJsonObject, writeJson } from "../../utils/exact_json.ts";
import type { PlayerNote } from "../notes/player_note.ts";
import { getExpectedRespectAndLatestResult, parseBountyAmountFromIcon } from "./fights.ts";
import { passesTargetRangeFilters, TargetsFilters } from "./target_filters.ts";
import { sortTargets, type TargetSortContext, type TargetSortType } from "./target_order.ts";

// Removes the user of an earlier test.
beforeEach(clearRegistry);

const [userId, opponentId] = [1, 7];
const createFight = (attacker: number, result: string, gain: JsonWritable = 0, fairFight = 1) => {
  const sides = { attacker_id: attacker, defender_id: attacker === userId ? opponentId : userId };
  return { ...sides, result, respect_gain: gain, modifiers: { fair_fight: fairFight } };
};

test.each<[string, object[], [number, number, boolean]]>([
  ["no fight: what was known stays", [{ ...createFight(userId, "Lost"), defender_id: 8 }], [5, 2, false]],
  ["a fight for respect", [createFight(userId, "Hospitalized", 3.5, 3)], [2.9968, 3, true]],
  ["only lost ones", [createFight(userId, "Lost"), createFight(userId, "Stalemate")], [0, 1, false]],
  ["held off", [createFight(opponentId, "Lost")], [0, 1, true]],
  [
    "beaten by them, after an older win",
    [createFight(opponentId, "Mugged"), createFight(userId, "Mugged", "1.5", 2), createFight(userId, "Lost")],
    [1.9979, 2, false],
  ],
  [
    "several wins, of which the latest counts",
    [createFight(userId, "Attacked", 2, 1.2), createFight(userId, "Attacked", 4, 3), createFight(opponentId, "Mugged")],
    [1.1987, 1.2, true],
  ],
])("summarizes the fights with a player: %s", (_, latestFights, [respectGain, fairFight, userWonOrDefended]) => {
  const fights = latestFights.map((fight, index) => ({ ...fight, timestamp_ended: 100 - index }));
  const earlierResults = { respectGain: 5, fairFight: 2, userWonOrDefended: false };
  // The game may send the attacks in any order.
  for (const attackList of [fights, fights.toReversed()]) {
    const attacks = AttackModel.fromJson(readJsonObject(JSON.stringify({ attacks: { ...attackList } })));
    const opponent = { playerId: opponentId, level: 20 };
    const fightResults = getExpectedRespectAndLatestResult(attacks, opponent, earlierResults);
    expect(fightResults).toEqual({ respectGain: expect.closeTo(respectGain, 3), fairFight, userWonOrDefended });
  }
});

test.each([
  ["Bounty - $1,250,000 by Otter", 1_250_000],
  ["Bounty - $5.50", null],
  ["Bounty", null],
])("reads the bounty from %s", (text, amount) => expect(parseBountyAmountFromIcon(text)).toBe(amount));

const createHospitalStatus = (until: number) => ({ status: { state: "Hospital", until }, hospitalSort: until });
const targets = Object.entries<Record<string, JsonWritable>>({
  ann: { level: 3, fairFight: 2, bountyAmount: null },
  Bob: { level: 9, fairFight: -1, bountyAmount: 5, status: { state: "Okay" } },
  cid: { level: 5, fairFight: 1, ...createHospitalStatus(50) },
  Dot: { level: 7, fairFight: 3, ...createHospitalStatus(20) },
}).map(([name, more]) => TargetModel.fromJson(readJsonObject(writeJson({ name, ...more }))));
const notes: Record<string, Partial<PlayerNote>> = {
  Bob: { note: "Zebra", color: "z" },
  cid: { note: "", color: "green" },
  Dot: { note: "ape", color: "red" },
};

test.each<[TargetSortType, string, Partial<TargetSortContext>?]>([
  ["levelDes", "Bob Dot cid ann"],
  ["ffAsc", "Bob cid ann Dot"],
  ["nameDes", "Dot cid Bob ann"],
  ["colorAsc", "ann cid Dot Bob"],
  ["notesAsc", "Dot Bob ann cid"],
  ["notesDes", "Bob Dot ann cid"],
  ["bounty", "Bob ann cid Dot"],
  ["hospitalAsc", "Dot cid Bob ann"],
  ["hospitalAsc", "ann Bob Dot cid", { showsOkayFirstInHospitalSort: true, sortOrderAmongOkayPlayers: "levelAsc" }],
  ["hospitalDes", "cid Dot ann Bob"],
  ["hospitalDes", "Bob ann cid Dot", { showsOkayFirstInHospitalSort: true }],
])("sorts by %s: %s", (sort, order, more) => {
  const sortContext: TargetSortContext = {
    getNote: ({ name }) => notes[name!] as PlayerNote | undefined,
    getFairFight: ({ fairFight }) => fairFight,
    showsOkayFirstInHospitalSort: false,
    sortOrderAmongOkayPlayers: "levelDes",
    ...more,
  };
  const names = sortTargets(targets, sort, sortContext).map(({ name }) => name);
  expect(names.join(" ")).toBe(order);
});

test.each<[string, Partial<TargetsFilters>, string]>([
  ["no range", {}, "ann Bob cid Dot"],
  ["a level", { levelRange: { start: 5, end: 7 } }, "cid Dot"],
  ["all known fair fights, also above what the game pays for", { fairFightRange: { start: 1, end: 3 } }, "ann cid Dot"],
  ["out of hospital within half a minute", { hospitalTimeRange: { start: 0, end: 0.5 } }, "ann Bob Dot"],
  ["only who is in hospital", { hospitalTimeRange: { start: 0.1, end: 30 } }, "cid Dot"],
])("filters by %s", (_, ranges, expected) => {
  const filters = { ...TargetsFilters.createEmptyRecord(), enabled: true, ...ranges };
  const passingTargets = targets.filter((one) =>
    passesTargetRangeFilters(one, filters, one.fairFight === 3 ? 4.2 : one.fairFight, 0),
  );
  expect(passingTargets.map(({ name }) => name).join(" ")).toBe(expected);
});
