import { find } from "../../config/registry.ts";
import type { AttackModel } from "../../models/chaining/attack_model.ts";
import { FactionModel, type Member } from "../../models/faction/faction_model.ts";
import { OtherProfileKuvo } from "../../models/profile/other_profile_kuvo.ts";
import type { OwnPersonalStatsModel } from "../../models/profile/own_personal_stats_model.ts";
import { clock } from "../../utils/clock.ts";
import { readJsonObject } from "../../utils/exact_json.ts";
import { isPlayerId } from "../../utils/player_id.ts";
import { ApiError } from "../api/api_error.ts";
import { hospitalEndOf } from "../player_order.ts";
import { estimateOf, ownUses, usesOf } from "../strength/training.ts";
import { bountyIn, judgeFights } from "../targets/fights.ts";

/** Each member knows its faction: cards show one without the other. */
export function withMembers(faction: FactionModel, members: readonly Member[]): FactionModel {
  const own = {
    factionName: faction.name ?? "",
    factionLeader: faction.leader ?? 0,
    factionColeader: faction.coLeader ?? 0,
  };
  return { ...faction, members: new Map(members.map((member) => [String(member.memberId), { ...member, ...own }])) };
}

/** Nothing for a record that belongs to no faction. */
export function readFaction(text: string): FactionModel | undefined {
  const faction = FactionModel.fromJson(readJsonObject(text));
  return faction.ID ? withMembers(faction, membersOf(faction)) : undefined;
}

/** The game names them by the keys alone. */
export const membersOf = ({ members }: FactionModel): Member[] =>
  [...members].filter(([id]) => isPlayerId(id)).map(([id, member]) => ({ ...member, memberId: Number(id) }));

/** A newcomer, with what the player's own fights and targets tell of them. */
export const known =
  (attacks: AttackModel | ApiError) =>
  (member: Member): Member => {
    const { memberId: playerId, level, status } = member;
    const before = find("TargetsProvider")?.targetOf(playerId) ?? member;
    const fights = attacks instanceof ApiError ? {} : judgeFights(attacks, { playerId, level }, before);
    const { respectGain, fairFight, userWonOrDefended } = before;
    return {
      ...member,
      respectGain,
      fairFight,
      userWonOrDefended,
      ...fights,
      hospitalSort: hospitalEndOf(status),
      lastUpdated: clock.date(),
    };
  };

const fightsOf = (member: Member, attacks: AttackModel | ApiError) =>
  attacks instanceof ApiError ? {} : judgeFights(attacks, { playerId: member.memberId, level: member.level }, member);

/** What a faction's reply tells of a member; what it doesn't stays. */
export function quickly(before: Member, fresh: Member, attacks: AttackModel | ApiError, keepsDetails = false): Member {
  const { name, level, position, status, lastAction } = fresh;
  // A fight or a stay in hospital changes life and bounty.
  const isAsBefore = keepsDetails && status.state === before.status.state;
  return {
    ...before,
    name,
    level,
    position,
    status,
    lastAction,
    ...(isAsBefore ? {} : { overrideEasyLife: false, bounty: "", bountyAmount: null }),
    hospitalSort: hospitalEndOf(status),
    lastUpdated: clock.date(),
    ...fightsOf(before, attacks),
  };
}

/** The member's own profile tells all. */
export function fully(
  member: Member,
  profile: OtherProfileKuvo,
  attacks: AttackModel | ApiError,
  counts: OwnPersonalStatsModel | ApiError,
): Member {
  const status = { ...OtherProfileKuvo.statusOf(profile), details: member.status.details };
  const theirs = usesOf(profile);
  const own = counts instanceof ApiError ? null : ownUses(counts);
  return {
    ...member,
    name: profile.name,
    level: profile.level,
    position: profile.factionPosition,
    lifeCurrent: profile.lifeCurrent ?? -1,
    lifeMaximum: profile.lifeMaximum ?? -1,
    overrideEasyLife: true,
    lastAction: { ...OtherProfileKuvo.lastActionOf(profile), timestamp: member.lastAction.timestamp },
    status,
    bounty: profile.bountyText ?? "",
    bountyAmount: bountyIn(profile.bountyText),
    hospitalSort: hospitalEndOf(status),
    lastUpdated: clock.date(),
    statsEstimated: estimateOf(profile),
    statsComparisonSuccess: theirs !== null && own !== null,
    ...(theirs && {
      memberXanax: theirs.xanax,
      memberRefill: theirs.refills,
      memberEnhancement: theirs.enhancers,
      memberCans: theirs.cans,
      memberEcstasy: theirs.ecstasy,
      memberLsd: theirs.lsd,
    }),
    ...(own && { myXanax: own.xanax, myRefill: own.refills, myEnhancement: own.enhancers, myCans: own.cans }),
    ...fightsOf(member, attacks),
  };
}
