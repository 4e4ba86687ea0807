import { inRange } from "../../models/chaining/range.ts";
import { type WarRange, WarSettings, type WarSortType, warWeights } from "../../models/chaining/war_settings.ts";
import { home, isTraveling, lostTo } from "../../services/places.ts";
import { estimateBands, mostFairFight } from "../strength/strength.ts";
import { isOut } from "./releases.ts";
import { hospitalSeconds, type Scouted } from "./scouted.ts";

/** 0: off; else which of the switch's two halves is on. */
export type Half = 0 | 1 | 2;

/** The switches above the roster. */
export interface QuickFilters {
  /** 1: online or idle, 2: offline. */
  onlineFilterStatus: Half;
  /** 1: who isn't in hospital or jail, 2: who is. */
  okayRedFilterStatus: Half;
  /** Only who is where the player is, not who is still on the way there. Nobody is left out until that is known. */
  countryFilterActive: boolean;
  /** 1: abroad or on the way, 2: at home. */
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
  const isAway = place !== home || isFlying;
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
    inRange(settings.levelRange, member.level) &&
    inRange(settings.lifeRange, known(member.lifeCurrent)) &&
    inRange(settings.respectRange, member.respectGain) &&
    inRange(settings.fairFightRange, known(Math.min(fairFight, mostFairFight))) &&
    inRange(settings.hospitalTimeRange, hospitalSeconds(member, now) / 60) &&
    inRange(settings.statsRange, total) &&
    inRange(
      bands && { start: Math.round(bands.start), end: Math.round(bands.end) },
      known(band(member.statsEstimated)),
    ) &&
    inRange(settings.strengthRange, known(spy?.strength.value)) &&
    inRange(settings.defenseRange, known(spy?.defense.value)) &&
    inRange(settings.speedRange, known(spy?.speed.value)) &&
    inRange(settings.dexterityRange, known(spy?.dexterity.value))
  );
}

const everything = { start: Number.NEGATIVE_INFINITY, end: Number.POSITIVE_INFINITY };

/** How many a range leaves out only because the app doesn't know how they stand to it. */
export function unknownTo(range: WarRange, members: readonly Scouted[]): number {
  const settings = { ...WarSettings.empty(), filtersEnabled: true, [range]: everything };
  return members.filter((one) => !passesRanges(one, settings, 0)).length;
}

/** Ranges whose end depends on whom the player is at war with. */
const battleStats = {
  statsRange: ({ total }: Scouted) => total,
  strengthRange: ({ spy }: Scouted) => spy?.strength.value ?? 0,
  defenseRange: ({ spy }: Scouted) => spy?.defense.value ?? 0,
  speedRange: ({ spy }: Scouted) => spy?.speed.value ?? 0,
  dexterityRange: ({ spy }: Scouted) => spy?.dexterity.value ?? 0,
};
export type BattleStatRange = keyof typeof battleStats;
export const battleStatRanges = Object.keys(battleStats) as BattleStatRange[];

/** 0: it is known of nobody. */
export const highest = (range: BattleStatRange, members: readonly Scouted[]): number =>
  members.reduce((most, one) => Math.max(most, battleStats[range](one)), 0);

/** A battle stat that is known of nobody filters nobody: its row in the sheet is off, and nothing else would show why. */
export function usable(settings: WarSettings, members: readonly Scouted[]): WarSettings {
  const unknown = battleStatRanges.filter((name) => settings[name] && highest(name, members) === 0);
  return { ...settings, ...Object.fromEntries(unknown.map((name) => [name, null])) };
}

/** `lastActionRange` is only stored. */
const ranges = Object.keys(WarSettings.fields).filter(
  (name) => name.endsWith("Range") && name !== "lastActionRange",
) as WarRange[];

/** Whether the sheet's settings can hide somebody. */
export const canHide = (settings: WarSettings): boolean =>
  settings.filtersEnabled && ranges.some((name) => settings[name]);

/** Whether they do that or order by score. */
export const areInForce = (settings: WarSettings, sort: WarSortType): boolean =>
  (sort === "smartScore" && warWeights.some((name) => settings[name] !== 0)) || canHide(settings);

export const passes = (
  one: Scouted,
  filters: QuickFilters,
  settings: WarSettings,
  { playerLocation, now }: { playerLocation: string; now: number },
): boolean =>
  !one.member.hidden &&
  !lostTo(one.member.status.state) &&
  passesSwitches(one, filters, { playerLocation, now }) &&
  passesRanges(one, settings, now);
