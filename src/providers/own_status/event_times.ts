import type { UserVirus } from "../../models/api_v2/user_responses.ts";
import type { RankedWar } from "../../models/chaining/ranked_wars_model.ts";
import type { OwnProfileExtended } from "../../models/profile/own_profile_extended.ts";
import type { OwnProfileMisc } from "../../models/profile/own_profile_misc.ts";
import type { PersonalBars } from "../../models/profile/shared_blocks.ts";
import type { ZendraIcons } from "../../models/profile/zendra_icons.ts";
import { parseRelativeSeconds } from "../../services/racing_texts.ts";
import { clock } from "../../utils/clock.ts";

/** The parts of the game's API responses that contain the times of the user's events. */
export type ProfileWithEventTimes = Pick<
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
export type SecondsOrUnknown = number | null | undefined;

export function getSecondsToBarLevelForReminder(bar: PersonalBars | null, chosenLevel: number): SecondsOrUnknown {
  if (!bar) return null;
  if ((bar.current ?? 0) >= (bar.maximum ?? 0)) return 0;
  const level = getNextBarLevelForReminder(bar, chosenLevel);
  const { current, increment, interval, ticktime, fulltime } = bar;
  if (level === bar.maximum || !increment || !interval) return fulltime;
  return (ticktime ?? 0) + (Math.ceil((level - (current ?? 0)) / increment) - 1) * interval;
}

export function getSecondsToRaceStart({ icons }: ProfileWithEventTimes): SecondsOrUnknown {
  if (!icons) return null;
  return icons.icon17?.includes("Waiting for a race to start") ? parseRelativeSeconds(icons.icon17) : 0;
}

/** Returns when a duration in the game's response ends, in epoch seconds. 0, null and undefined stay as they are. */
export const addToResponseTime = ({ serverTime }: ProfileWithEventTimes, seconds: SecondsOrUnknown): SecondsOrUnknown =>
  seconds && (serverTime ?? clock.now() / 1000) + seconds;

/** Returns when the user leaves hospital or jail, in epoch seconds. `state` is their state until then. */
export const getReleaseTime = ({ status }: ProfileWithEventTimes, state: string, until: SecondsOrUnknown) =>
  status?.state && status.state !== state ? 0 : until;
