import { matchesRangeFilter } from "../../models/chaining/range.ts";
import { type WarRangeKey, WarSettings, type WarSortType, warWeightKeys } from "../../models/chaining/war_settings.ts";
import { getNeverAttackableReason, homeCity, isTraveling } from "../../services/player_location.ts";
import { estimatedStatsBandsAndValues, maxFairFight } from "../strength/strength.ts";
import { getHospitalSecondsLeft, type MemberData } from "./member_data.ts";
import { isReleasedSinceUpdate } from "./release_reminders.ts";

/** State of a filter with two options: 0 means off, 1 and 2 are the options. */
export type TwoOptionFilterState = 0 | 1 | 2;

/** The states of the filter buttons above the list of members. */
export interface QuickFilterStates {
  /** 1 shows online and idle members, 2 shows offline ones. */
  onlineFilterStatus: TwoOptionFilterState;
  /** 1 shows members who aren't in hospital or jail, 2 shows those who are. */
  okayRedFilterStatus: TwoOptionFilterState;
  /**
   * Shows only members in the user's country, without those who are travelling there. Has no effect until the user's
   * country is known.
   */
  countryFilterActive: boolean;
  /** 1 shows members who are abroad or travelling, 2 shows those at home. */
  travelingFilterStatus: TwoOptionFilterState;
}

function passesQuickFilters(
  { member, currentCountryOrDestination }: MemberData,
  filters: QuickFilterStates,
  { playerLocation, now }: { playerLocation: string; now: number },
): boolean {
  const { onlineFilterStatus, okayRedFilterStatus, countryFilterActive, travelingFilterStatus } = filters;
  const { status, lastAction } = member;
  const isOffline = lastAction.status?.includes("Offline") ?? false;
  const isInHospitalOrJail = status.color === "red" && !isReleasedSinceUpdate(member, now);
  const isFlying = isTraveling(status.state);
  const isAway = currentCountryOrDestination !== homeCity || isFlying;
  return (
    (onlineFilterStatus === 0 || isOffline === (onlineFilterStatus === 2)) &&
    (okayRedFilterStatus === 0 || isInHospitalOrJail === (okayRedFilterStatus === 2)) &&
    (!countryFilterActive || playerLocation === "" || (currentCountryOrDestination === playerLocation && !isFlying)) &&
    (travelingFilterStatus === 0 || isAway === (travelingFilterStatus === 1))
  );
}

const getEstimateBandIndex = (estimate: string) =>
  estimatedStatsBandsAndValues.findIndex(([text]) => text === estimate);
const toNullIfUnknown = (value: number | undefined) => (value === undefined || value === -1 ? null : value);

export function passesRangeFilters(memberData: MemberData, settings: WarSettings, now: number): boolean {
  if (!settings.filtersEnabled) return true;
  const { member, spy, spiedTotalOrBattleScore, fairFight } = memberData;
  const { estimatedStatsRange: bands } = settings;
  return (
    matchesRangeFilter(settings.levelRange, member.level) &&
    matchesRangeFilter(settings.lifeRange, toNullIfUnknown(member.lifeCurrent)) &&
    matchesRangeFilter(settings.respectRange, member.respectGain) &&
    matchesRangeFilter(settings.fairFightRange, toNullIfUnknown(Math.min(fairFight, maxFairFight))) &&
    matchesRangeFilter(settings.hospitalTimeRange, getHospitalSecondsLeft(member, now) / 60) &&
    matchesRangeFilter(settings.statsRange, spiedTotalOrBattleScore) &&
    matchesRangeFilter(
      bands && { start: Math.round(bands.start), end: Math.round(bands.end) },
      toNullIfUnknown(getEstimateBandIndex(member.statsEstimated)),
    ) &&
    matchesRangeFilter(settings.strengthRange, toNullIfUnknown(spy?.strength.value)) &&
    matchesRangeFilter(settings.defenseRange, toNullIfUnknown(spy?.defense.value)) &&
    matchesRangeFilter(settings.speedRange, toNullIfUnknown(spy?.speed.value)) &&
    matchesRangeFilter(settings.dexterityRange, toNullIfUnknown(spy?.dexterity.value))
  );
}

const unlimitedRange = { start: Number.NEGATIVE_INFINITY, end: Number.POSITIVE_INFINITY };

/** Returns how many members a range filter hides only because their value is unknown. */
export function countMembersHiddenAsUnknown(range: WarRangeKey, members: readonly MemberData[]): number {
  const settings = { ...WarSettings.createEmptyRecord(), filtersEnabled: true, [range]: unlimitedRange };
  return members.filter((member) => !passesRangeFilters(member, settings, 0)).length;
}

/** For each filter by battle stats, a function that returns the filtered stat of a member; 0 or -1 if unknown. */
const statGettersByRangeFilter = {
  statsRange: ({ spiedTotalOrBattleScore }: MemberData) => spiedTotalOrBattleScore,
  strengthRange: ({ spy }: MemberData) => spy?.strength.value ?? 0,
  defenseRange: ({ spy }: MemberData) => spy?.defense.value ?? 0,
  speedRange: ({ spy }: MemberData) => spy?.speed.value ?? 0,
  dexterityRange: ({ spy }: MemberData) => spy?.dexterity.value ?? 0,
};
export type BattleStatRangeKey = keyof typeof statGettersByRangeFilter;
export const battleStatRangeKeys = Object.keys(statGettersByRangeFilter) as BattleStatRangeKey[];

/** Returns the highest value among the members, or 0 if it is unknown for all. */
export const getHighestValueOfStat = (range: BattleStatRangeKey, members: readonly MemberData[]): number =>
  members.reduce((maximum, member) => Math.max(maximum, statGettersByRangeFilter[range](member)), 0);

/**
 * Removes filters for battle stats that are unknown for all members. They would hide everybody, and their disabled row
 * in the settings couldn't explain that.
 */
export function removeUnusableStatFilters(settings: WarSettings, members: readonly MemberData[]): WarSettings {
  const unknownRanges = battleStatRangeKeys.filter(
    (name) => settings[name] && getHighestValueOfStat(name, members) === 0,
  );
  return { ...settings, ...Object.fromEntries(unknownRanges.map((name) => [name, null])) };
}

/** Names of the settings that hold a range filter. `lastActionRange` isn't listed, because it has no effect. */
const rangeFilterKeys = Object.keys(WarSettings.fields).filter(
  (name) => name.endsWith("Range") && name !== "lastActionRange",
) as WarRangeKey[];

/** Returns whether any range filter is active. The filter buttons above the list don't count. */
export const hasActiveRangeFilters = (settings: WarSettings): boolean =>
  settings.filtersEnabled && rangeFilterKeys.some((name) => settings[name]);

/** Returns whether the settings change the list of members: by range filters, or by the weights of the smart score. */
export const hasActiveRangeFiltersOrWeights = (settings: WarSettings, sort: WarSortType): boolean =>
  (sort === "smartScore" && warWeightKeys.some((name) => settings[name] !== 0)) || hasActiveRangeFilters(settings);

/** Returns whether the list shows a member: one who isn't hidden, can be attacked, and passes all filters. */
export const isMemberVisible = (
  memberData: MemberData,
  filters: QuickFilterStates,
  settings: WarSettings,
  { playerLocation, now }: { playerLocation: string; now: number },
): boolean =>
  !memberData.member.hidden &&
  !getNeverAttackableReason(memberData.member.status.state) &&
  passesQuickFilters(memberData, filters, { playerLocation, now }) &&
  passesRangeFilters(memberData, settings, now);
