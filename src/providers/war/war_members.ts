import { find } from "../../config/registry.ts";
import type { AttackModel } from "../../models/chaining/attack_model.ts";
import { FactionModel, type Member } from "../../models/faction/faction_model.ts";
import { OtherProfileKuvo } from "../../models/profile/other_profile_kuvo.ts";
import type { OwnPersonalStatsModel } from "../../models/profile/own_personal_stats_model.ts";
import { clock } from "../../utils/clock.ts";
import { readJsonObject } from "../../utils/exact_json.ts";
import { isPlayerId } from "../../utils/player_id.ts";
import { ApiError } from "../api/api_error.ts";
import { getHospitalEndSeconds } from "../sort_players.ts";
import {
  estimateStatsFromProfile,
  getOwnCountsForComparison,
  getUsedItemAndAwardCounts,
} from "../strength/training.ts";
import { getExpectedRespectAndLatestResult, parseBountyAmountFromIcon } from "../targets/fights.ts";

/**
 * Returns a copy of the faction with the given members. Copies the faction's name and leaders to each member, because a
 * member's card can appear without the faction.
 */
export function copyFactionReplacingMembers(faction: FactionModel, members: readonly Member[]): FactionModel {
  const factionDetails = {
    factionName: faction.name ?? "",
    factionLeader: faction.leader ?? 0,
    factionColeader: faction.coLeader ?? 0,
  };
  return {
    ...faction,
    members: new Map(members.map((member) => [String(member.memberId), { ...member, ...factionDetails }])),
  };
}

/** Parses a stored faction. Returns undefined if the record has no faction id. */
export function parseStoredFaction(text: string): FactionModel | undefined {
  const faction = FactionModel.fromJson(readJsonObject(text));
  return faction.ID ? copyFactionReplacingMembers(faction, listMembersWithIds(faction)) : undefined;
}

/** Returns the members as a list, and sets their ids, which the game's response contains only as keys. */
export const listMembersWithIds = ({ members }: FactionModel): Member[] =>
  [...members].filter(([id]) => isPlayerId(id)).map(([id, member]) => ({ ...member, memberId: Number(id) }));

/**
 * Completes a member whom the app didn't know yet: adds the user's own fight results, from the attacks and the target
 * list, and the values for sorting.
 */
export function completeNewMember(member: Member, attacks: AttackModel | ApiError): Member {
  const { memberId: playerId, level, status } = member;
  const knownTarget = find("TargetsProvider")?.findTarget(playerId) ?? member;
  const fights =
    attacks instanceof ApiError ? {} : getExpectedRespectAndLatestResult(attacks, { playerId, level }, knownTarget);
  const { respectGain, fairFight, userWonOrDefended } = knownTarget;
  return {
    ...member,
    respectGain,
    fairFight,
    userWonOrDefended,
    ...fights,
    hospitalSort: getHospitalEndSeconds(status),
    lastUpdated: clock.date(),
  };
}

const calculateRespectAndLatestResult = (member: Member, attacks: AttackModel | ApiError | null) =>
  attacks === null || attacks instanceof ApiError
    ? {}
    : getExpectedRespectAndLatestResult(attacks, { playerId: member.memberId, level: member.level }, member);

/**
 * Maximum age of a member's life and bounty. Life rises every five minutes, and within that time, a stay in hospital
 * rarely begins and ends unnoticed.
 */
const maxDetailsAgeMs = 5 * 60_000;

/**
 * Updates a member from a response about the whole faction. That response lacks life and bounty: clears them, or only
 * outdated ones if `keepsDetails` is set. `attacks`: null keeps the user's last fight against the member.
 */
export function updateMemberFromFaction(
  oldMember: Member,
  newMember: Member,
  attacks: AttackModel | ApiError | null,
  keepsDetails = false,
): Member {
  const { name, level, position, status, lastAction } = newMember;
  const hospitalSort = getHospitalEndSeconds(status);
  // Clears life and bounty when the member's state changes, because a stay in hospital makes them invalid.
  const areDetailsValid =
    keepsDetails &&
    clock.getMsSince(oldMember.detailsUpdated?.getTime() ?? 0) <= maxDetailsAgeMs &&
    status.state === oldMember.status.state &&
    hospitalSort === oldMember.hospitalSort;
  return {
    ...oldMember,
    name,
    level,
    position,
    status,
    lastAction,
    ...(areDetailsValid ? {} : { overrideEasyLife: false, bounty: "", bountyAmount: null }),
    hospitalSort,
    lastUpdated: clock.date(),
    ...calculateRespectAndLatestResult(oldMember, attacks),
  };
}

/** Updates a member from the response about their own profile, which contains all details. */
export function updateMemberFromProfile(
  member: Member,
  profile: OtherProfileKuvo,
  attacks: AttackModel | ApiError,
  ownStats: OwnPersonalStatsModel | null,
): Member {
  const status = { ...OtherProfileKuvo.getStatus(profile), details: member.status.details };
  const memberItemCounts = getUsedItemAndAwardCounts(profile);
  const ownItemCounts = ownStats && getOwnCountsForComparison(ownStats);
  return {
    ...member,
    name: profile.name,
    level: profile.level,
    position: profile.factionPosition,
    lifeCurrent: profile.lifeCurrent ?? -1,
    lifeMaximum: profile.lifeMaximum ?? -1,
    overrideEasyLife: true,
    detailsUpdated: clock.date(),
    lastAction: { ...OtherProfileKuvo.getLastActionWithNullTimestamp(profile), timestamp: member.lastAction.timestamp },
    status,
    bounty: profile.bountyText ?? "",
    bountyAmount: parseBountyAmountFromIcon(profile.bountyText),
    hospitalSort: getHospitalEndSeconds(status),
    lastUpdated: clock.date(),
    // Without access to the member's statistics, e.g. with a new API key, the former ones stay.
    ...(memberItemCounts && {
      statsEstimated: estimateStatsFromProfile(profile),
      statsComparisonSuccess: ownItemCounts !== null,
      memberXanax: memberItemCounts.xanax,
      memberRefill: memberItemCounts.refills,
      memberEnhancement: memberItemCounts.statEnhancers,
      memberCans: memberItemCounts.energyDrinks,
      memberEcstasy: memberItemCounts.ecstasy,
      memberLsd: memberItemCounts.lsd,
    }),
    ...(ownItemCounts && {
      myXanax: ownItemCounts.xanax,
      myRefill: ownItemCounts.refills,
      myEnhancement: ownItemCounts.statEnhancers,
      myCans: ownItemCounts.energyDrinks,
    }),
    ...calculateRespectAndLatestResult(member, attacks),
  };
}
