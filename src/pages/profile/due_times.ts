import type { UserVirus } from "../../models/api_v2/user_replies.ts";
import type { RankedWar } from "../../models/chaining/ranked_wars_model.ts";
import type { OwnProfileExtended } from "../../models/profile/own_profile_extended.ts";
import type { OwnProfileMisc } from "../../models/profile/own_profile_misc.ts";
import type { PersonalBars } from "../../models/profile/shared_blocks.ts";
import type { ProfileNotification } from "./profile_notification.ts";

/** What is known of the player's life. Undefined: not yet asked. */
export interface Known {
  profile: OwnProfileExtended | null;
  misc: OwnProfileMisc | null;
  virus: UserVirus | null | undefined;
  rankedWar: RankedWar | null | undefined;
  /** Levels that the player waits for; 0: a full bar. */
  triggers: { energy: number; nerve: number };
}

/** The level that the alert waits for: the player's own while it lies ahead, else the full bar. */
export function levelAhead(bar: PersonalBars, trigger: number): number {
  const maximum = bar.maximum ?? 0;
  return trigger > (bar.current ?? 0) && trigger < maximum ? trigger : maximum;
}

function secondsToLevel(bar: PersonalBars | null, trigger: number): number | null {
  if (!bar || (bar.current ?? 0) >= (bar.maximum ?? 0)) return null;
  const level = levelAhead(bar, trigger);
  const { current, increment, interval, ticktime, fulltime } = bar;
  if (level === bar.maximum || !increment || !interval) return fulltime;
  return (ticktime ?? 0) + (Math.ceil((level - (current ?? 0)) / increment) - 1) * interval;
}

/** The seconds that a text of the game names: "0 days, 1 hour and 5 minutes". Null: none. */
export function parseRelativeSeconds(text: string): number | null {
  const units: Record<string, number> = { day: 86_400, hour: 3600, minute: 60, second: 1 };
  const parts = [...text.matchAll(/(\d+)\s+(day|hour|minute|second)s?/gi)];
  if (parts.length === 0) return null;
  return parts.reduce((sum, [, number, unit]) => sum + Number(number) * units[unit!.toLowerCase()]!, 0);
}

function secondsToRace(profile: OwnProfileExtended): number | null {
  const text = profile.icons?.icon17 ?? "";
  return text.includes("Waiting for a race to start") ? parseRelativeSeconds(text) : null;
}

/**
 * When it happens, in milliseconds since the epoch. Null: nothing of that kind lies ahead; undefined: it isn't known
 * yet. Spans count from the moment at which the game told them.
 */
export function dueTime(event: ProfileNotification, known: Known, now: number): number | null | undefined {
  const { profile, misc, virus, rankedWar, triggers } = known;
  if (!profile) return undefined;
  const told = profile.serverTime ?? now / 1000;
  const moment = (seconds: number | null | undefined) => (seconds ? seconds * 1000 : null);
  const span = (seconds: number | null | undefined) => (seconds ? (told + seconds) * 1000 : null);
  const times: Record<ProfileNotification, () => number | null | undefined> = {
    travel: () => ((profile.travel?.timeLeft ?? 0) > 0 ? moment(profile.travel?.timestamp) : null),
    energy: () => span(secondsToLevel(profile.energy, triggers.energy)),
    nerve: () => span(secondsToLevel(profile.nerve, triggers.nerve)),
    life: () => span(secondsToLevel(profile.life, 0)),
    hospital: () => (profile.status?.state === "Hospital" ? moment(profile.states?.hospitalTimestamp) : null),
    jail: () => (profile.status?.state === "Jail" ? moment(profile.states?.jailTimestamp) : null),
    drugs: () => span(profile.cooldowns?.drug),
    medical: () => span(profile.cooldowns?.medical),
    booster: () => span(profile.cooldowns?.booster),
    education: () => (misc ? moment(misc.education.current?.until) : undefined),
    virus: () => (virus === undefined ? undefined : moment(virus?.until)),
    rankedWar: () => (rankedWar === undefined ? undefined : moment(rankedWar?.war?.start)),
    raceStart: () => span(secondsToRace(profile)),
  };
  const time = times[event]();
  return time && time <= now ? null : time;
}
