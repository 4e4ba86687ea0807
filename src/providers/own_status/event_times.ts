import type { UserVirus } from "../../models/api_v2/user_responses.ts";
import type { RankedWar } from "../../models/chaining/ranked_wars_model.ts";
import type { OwnProfileExtended } from "../../models/profile/own_profile_extended.ts";
import type { OwnProfileMisc } from "../../models/profile/own_profile_misc.ts";
import type { PersonalBars } from "../../models/profile/shared_blocks.ts";
import type { ZendraIcons } from "../../models/profile/zendra_icons.ts";
import { parseRelativeSeconds } from "../../services/racing_texts.ts";
import type { ProfileNotification } from "./profile_notification.ts";

/** The parts of the game's API responses that contain the times of the user's events. */
type ProfileWithEventTimes = Pick<
  OwnProfileExtended,
  "serverTime" | "travel" | "status" | "states" | "cooldowns" | "energy" | "nerve" | "life"
> & { icons: Pick<ZendraIcons, "icon17"> | null };

/**
 * What the app knows about the user's events. Profiles are null and the others undefined until they have been fetched.
 * A null `virus` or `rankedWar` means that there is none.
 */
export interface DataForEventTimes {
  profile: ProfileWithEventTimes | null;
  miscProfile: OwnProfileMisc | null;
  virus: UserVirus | null | undefined;
  rankedWar: RankedWar | null | undefined;
  /** Energy and nerve levels at which the user wants a reminder; 0 means when the bar is full. */
  chosenReminderLevels: { energy: number; nerve: number };
}

/**
 * Returns the level at which the next reminder comes: the user's chosen level if the bar is still below that, else the
 * full bar.
 */
export function getNextBarLevelForReminder(bar: PersonalBars, chosenLevel: number): number {
  const maximum = bar.maximum ?? 0;
  return chosenLevel > (bar.current ?? 0) && chosenLevel < maximum ? chosenLevel : maximum;
}

/**
 * Seconds from the game's API: 0 if no such event is coming, null or undefined if the response doesn't contain the
 * time.
 */
type SecondsOrUnknown = number | null | undefined;

function getSecondsToBarLevelForReminder(bar: PersonalBars | null, chosenLevel: number): SecondsOrUnknown {
  if (!bar) return null;
  if ((bar.current ?? 0) >= (bar.maximum ?? 0)) return 0;
  const level = getNextBarLevelForReminder(bar, chosenLevel);
  const { current, increment, interval, ticktime, fulltime } = bar;
  if (level === bar.maximum || !increment || !interval) return fulltime;
  return (ticktime ?? 0) + (Math.ceil((level - (current ?? 0)) / increment) - 1) * interval;
}

function getSecondsToRaceStart({ icons }: ProfileWithEventTimes): SecondsOrUnknown {
  if (!icons) return null;
  return icons.icon17?.includes("Waiting for a race to start") ? parseRelativeSeconds(icons.icon17) : 0;
}

/**
 * Returns when an event happens, in epoch milliseconds: null if no such event is coming, undefined if that isn't known.
 * Durations are counted from the game's time in the response.
 */
export function getEventTime(
  event: ProfileNotification,
  eventData: DataForEventTimes,
  now: number,
): number | null | undefined {
  const { profile, miscProfile: misc, virus, rankedWar, chosenReminderLevels } = eventData;
  if (!profile) return undefined;
  const { travel, status, states, cooldowns } = profile;
  const responseTime = profile.serverTime ?? now / 1000;
  const getTimeAfter = (start: number, seconds: SecondsOrUnknown) => {
    if (seconds === null || seconds === undefined) return undefined;
    return seconds > 0 ? (start + seconds) * 1000 : null;
  };
  const fromTimestamp = (seconds: SecondsOrUnknown) => getTimeAfter(0, seconds);
  const fromDuration = (seconds: SecondsOrUnknown) => getTimeAfter(responseTime, seconds);
  const fromReleaseTime = (state: string, until: SecondsOrUnknown) =>
    fromTimestamp(status?.state && status.state !== state ? 0 : until);
  const times: Record<ProfileNotification, () => number | null | undefined> = {
    travel: () => fromTimestamp(travel?.timeLeft === 0 ? 0 : travel?.timestamp),
    energy: () => fromDuration(getSecondsToBarLevelForReminder(profile.energy, chosenReminderLevels.energy)),
    nerve: () => fromDuration(getSecondsToBarLevelForReminder(profile.nerve, chosenReminderLevels.nerve)),
    life: () => fromDuration(getSecondsToBarLevelForReminder(profile.life, 0)),
    hospital: () => fromReleaseTime("Hospital", states?.hospitalTimestamp),
    jail: () => fromReleaseTime("Jail", states?.jailTimestamp),
    drugs: () => fromDuration(cooldowns?.drug),
    medical: () => fromDuration(cooldowns?.medical),
    booster: () => fromDuration(cooldowns?.booster),
    education: () => fromTimestamp(misc && (misc.education.current?.until ?? 0)),
    virus: () => (virus === undefined ? undefined : fromTimestamp(virus?.until ?? 0)),
    rankedWar: () => (rankedWar === undefined ? undefined : fromTimestamp(rankedWar?.war?.start ?? 0)),
    raceStart: () => fromDuration(getSecondsToRaceStart(profile)),
  };
  const eventTime = times[event]();
  return eventTime && eventTime <= now ? null : eventTime;
}
