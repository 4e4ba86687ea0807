import { find } from "../../config/registry.ts";
import type { Member } from "../../models/faction/faction_model.ts";
import { countryCheck, homeCity } from "../../services/player_location.ts";
import { TravelTimes } from "../../services/travel/travel_times.ts";
import type { PlayerNote } from "../notes/player_note.ts";
import type { Spy } from "../spies/spy.ts";
import {
  getEstimateValue,
  getExactOrEstimatedFairFight,
  getPlayerStrength,
  type OwnStatsAndPreferences,
  type PlayerStrength,
} from "../strength/strength.ts";

/**
 * A faction member with all data for sorting, filters and the smart score. Calculated once per change, because sorting
 * reads it many times.
 */
export interface MemberData {
  member: Member;
  strengthAndSource: PlayerStrength;
  /**
   * Total of the battle stats from a spy, else FFScouter's battle score; 0 if unknown. A spy that saw only some of the
   * stats doesn't count.
   */
  spiedTotalOrBattleScore: number;
  /** The app's own estimate of the total battle stats, else FFScouter's battle score; 0 if unknown. */
  estimatedTotalStats: number;
  spy: Spy | undefined;
  /** Fair fight bonus from the user's last attack, else FFScouter's estimate; -1 if unknown. */
  fairFight: number;
  note: PlayerNote | undefined;
  /** The country where the member is or to which they travel; `homeCity` at home. */
  currentCountryOrDestination: string;
}

export function collectMemberData(member: Member, context: OwnStatsAndPreferences): MemberData {
  const { memberId: playerId, name: playerName, statsEstimated: estimate, status } = member;
  const strength = getPlayerStrength({ playerId, playerName, estimate }, context);
  const score =
    (context.prefersBattleScoresToEstimates && find("FFScouterCacheController")?.get(playerId)?.estimatedTotalStats) ||
    0;
  const spy = find("SpiesController")?.findSpy(String(playerId), playerName ?? undefined);
  const hasReliableSpy = strength.source === "spy" && (!strength.isPartial || spy!.total.value > 0);
  return {
    member,
    strengthAndSource: strength,
    spiedTotalOrBattleScore: hasReliableSpy ? strength.totalStats : score,
    estimatedTotalStats: getEstimateValue(estimate) || score,
    spy,
    fairFight: getExactOrEstimatedFairFight(playerId, member.fairFight, context),
    note: find("PlayerNotesController")?.getNoteForPlayer(String(playerId)),
    currentCountryOrDestination: countryCheck(status.description, status.state),
  };
}

/** Returns the seconds until a member leaves hospital, or 0 if they aren't in hospital. */
export const getHospitalSecondsLeft = ({ status: { state, until } }: Member, nowSeconds: number): number =>
  state === "Hospital" ? Math.max(0, (until ?? 0) - nowSeconds) : 0;

/** Travel time for an unknown place. Longer than any flight, so that such members are sorted last. */
const unknownFlightMinutes = 9999;

/** Returns how many minutes a standard flight from home to the member's location takes; 0 if the member is at home. */
export const getFlightMinutesFromHomeToMember = ({ currentCountryOrDestination }: MemberData): number =>
  currentCountryOrDestination === homeCity
    ? 0
    : TravelTimes.travelTimeMinutesOneWay("standard", { countryName: currentCountryOrDestination }) ||
      unknownFlightMinutes;
