import { isInRange } from "../../models/chaining/range.ts";
import { type WarRange, WarSettings, type WarSortType, warWeights } from "../../models/chaining/war_settings.ts";
import { getUnattackableReason, homeCity, isTraveling } from "../../services/places.ts";
import { estimateBands, maxFairFight } from "../strength/strength.ts";
import { isOut } from "./releases.ts";
import { hospitalSeconds, type Scouted } from "./scouted.ts";

/** State of a filter with two options: 0 means off, 1 and 2 are the options. */
export type Half = 0 | 1 | 2;

/** The filter buttons above the list of members. */
export interface QuickFilters {
  /** 1 shows online and idle members, 2 shows offline ones. */
  onlineFilterStatus: Half;
  /** 1 shows members who aren't in hospital or jail, 2 shows those who are. */
  okayRedFilterStatus: Half;
  /**
   * Shows only members in the user's country, without those who are travelling there. Has no effect until the user's
   * country is known.
   */
  countryFilterActive: boolean;
  /** 1 shows members who are abroad or travelling, 2 shows those at home. */
  travelingFilterStatus: Half;
}

function passesSwitches(
  { member, place }: Scouted,
  filters: QuickFilters,
  { playerLocation, now }: { playerLocation: string; now: number },
): boolean {
  const { onlineFilterStatus, okayRedFilterStatus, countryFilterActive, travelingFilterStatus } = filters;
  const { status, lastAction } = member;
  const isOffline = lastAction.status?.includes("Offline") ?? false;
  const isHurt = status.color === "red" && !isOut(member, now);
  const isFlying = isTraveling(status.state);
  const isAway = place !== homeCity || isFlying;
  return (
    (onlineFilterStatus === 0 || isOffline === (onlineFilterStatus === 2)) &&
    (okayRedFilterStatus === 0 || isHurt === (okayRedFilterStatus === 2)) &&
    (!countryFilterActive || playerLocation === "" || (place === playerLocation && !isFlying)) &&
    (travelingFilterStatus === 0 || isAway === (travelingFilterStatus === 1))
  );
}

const band = (estimate: string) => estimateBands.findIndex(([text]) => text === estimate);
const known = (value: number | undefined) => (value === undefined || value === -1 ? null : value);

export function passesRanges(one: Scouted, settings: WarSettings, now: number): boolean {
  if (!settings.filtersEnabled) return true;
  const { member, spy, total, fairFight } = one;
  const { estimatedStatsRange: bands } = settings;
  return (
    isInRange(settings.levelRange, member.level) &&
    isInRange(settings.lifeRange, known(member.lifeCurrent)) &&
    isInRange(settings.respectRange, member.respectGain) &&
    isInRange(settings.fairFightRange, known(Math.min(fairFight, maxFairFight))) &&
    isInRange(settings.hospitalTimeRange, hospitalSeconds(member, now) / 60) &&
    isInRange(settings.statsRange, total) &&
    isInRange(
      bands && { start: Math.round(bands.start), end: Math.round(bands.end) },
      known(band(member.statsEstimated)),
    ) &&
    isInRange(settings.strengthRange, known(spy?.strength.value)) &&
    isInRange(settings.defenseRange, known(spy?.defense.value)) &&
    isInRange(settings.speedRange, known(spy?.speed.value)) &&
    isInRange(settings.dexterityRange, known(spy?.dexterity.value))
  );
}

const everything = { start: Number.NEGATIVE_INFINITY, end: Number.POSITIVE_INFINITY };

/** Returns how many members a range filter hides only because their value is unknown. */
export function unknownTo(range: WarRange, members: readonly Scouted[]): number {
  const settings = { ...WarSettings.empty(), filtersEnabled: true, [range]: everything };
  return members.filter((one) => !passesRanges(one, settings, 0)).length;
}

/** Filters whose maximum depends on the enemy's members. */
const battleStats = {
  statsRange: ({ total }: Scouted) => total,
  strengthRange: ({ spy }: Scouted) => spy?.strength.value ?? 0,
  defenseRange: ({ spy }: Scouted) => spy?.defense.value ?? 0,
  speedRange: ({ spy }: Scouted) => spy?.speed.value ?? 0,
  dexterityRange: ({ spy }: Scouted) => spy?.dexterity.value ?? 0,
};
export type BattleStatRange = keyof typeof battleStats;
export const battleStatRanges = Object.keys(battleStats) as BattleStatRange[];

/** Returns the highest value among the members, or 0 if it is unknown for all. */
export const highest = (range: BattleStatRange, members: readonly Scouted[]): number =>
  members.reduce((most, one) => Math.max(most, battleStats[range](one)), 0);

/**
 * Removes filters for battle stats that are unknown for all members. They would hide everybody, and their disabled row
 * in the settings couldn't explain that.
 */
export function usable(settings: WarSettings, members: readonly Scouted[]): WarSettings {
  const unknown = battleStatRanges.filter((name) => settings[name] && highest(name, members) === 0);
  return { ...settings, ...Object.fromEntries(unknown.map((name) => [name, null])) };
}

/** The filters that are in use. `lastActionRange` is stored but unused. */
const ranges = Object.keys(WarSettings.fields).filter(
  (name) => name.endsWith("Range") && name !== "lastActionRange",
) as WarRange[];

/** Returns whether the filters in the settings can hide any member. */
export const canHide = (settings: WarSettings): boolean =>
  settings.filtersEnabled && ranges.some((name) => settings[name]);

/** Returns whether the settings change the list: by filters, or by the weights of the smart score. */
export const areInForce = (settings: WarSettings, sort: WarSortType): boolean =>
  (sort === "smartScore" && warWeights.some((name) => settings[name] !== 0)) || canHide(settings);

export const passes = (
  one: Scouted,
  filters: QuickFilters,
  settings: WarSettings,
  { playerLocation, now }: { playerLocation: string; now: number },
): boolean =>
  !one.member.hidden &&
  !getUnattackableReason(one.member.status.state) &&
  passesSwitches(one, filters, { playerLocation, now }) &&
  passesRanges(one, settings, now);
