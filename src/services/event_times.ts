import type { UserVirus } from "../models/api_v2/user_responses.ts";
import type { RankedWar } from "../models/chaining/ranked_wars_model.ts";
import type { OwnProfileExtended } from "../models/profile/own_profile_extended.ts";
import type { OwnProfileMisc } from "../models/profile/own_profile_misc.ts";
import type { PersonalBars } from "../models/profile/shared_blocks.ts";
import type { ZendraIcons } from "../models/profile/zendra_icons.ts";
import type { PostponableOwnEvent } from "../platform/notifications.ts";
import { clock } from "../utils/clock.ts";
import { parseRelativeSeconds } from "./racing_texts.ts";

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
  /** Bar levels at which the user wants a reminder; 0 or missing means when the bar is full. */
  chosenReminderLevels: Partial<Record<PostponableOwnEvent["name"], number>>;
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
const getReleaseTime = ({ status }: ProfileWithEventTimes, state: string, until: SecondsOrUnknown) =>
  status?.state && status.state !== state ? 0 : until;

const createBarTimeGetter =
  (bar: "energy" | "nerve" | "life") =>
  (profile: ProfileWithEventTimes, chosenLevel = 0) =>
    addToResponseTime(profile, getSecondsToBarLevelForReminder(profile[bar], chosenLevel));
const createCooldownTimeGetter = (cooldown: "drug" | "medical" | "booster") => (profile: ProfileWithEventTimes) =>
  addToResponseTime(profile, profile.cooldowns?.[cooldown]);

/**
 * Functions that return when an event happens, in epoch seconds. Contains the events that can move to a later time
 * while no client is open, e.g. because the user spends energy in another browser.
 */
export const postponableEventTimeGetters = {
  energy: createBarTimeGetter("energy"),
  nerve: createBarTimeGetter("nerve"),
  life: createBarTimeGetter("life"),
  hospital: (profile) => getReleaseTime(profile, "Hospital", profile.states?.hospitalTimestamp),
  jail: (profile) => getReleaseTime(profile, "Jail", profile.states?.jailTimestamp),
  drugs: createCooldownTimeGetter("drug"),
  medical: createCooldownTimeGetter("medical"),
  booster: createCooldownTimeGetter("booster"),
  raceStart: (profile) => addToResponseTime(profile, getSecondsToRaceStart(profile)),
} satisfies Record<
  PostponableOwnEvent["name"],
  (profile: ProfileWithEventTimes, chosenLevel?: number) => SecondsOrUnknown
>;

/**
 * Returns whether a reminder would announce something that is over: the user has left hospital or jail, or no longer
 * waits for a race.
 */
export const isAnnouncedEventOver = ({ name }: PostponableOwnEvent, profile: ProfileWithEventTimes) =>
  (name === "hospital" || name === "jail" || name === "raceStart") && postponableEventTimeGetters[name](profile) === 0;

/**
 * How long a reminder waits if its bar is above the maximum, e.g. after an energy drink. The bar can only fill up again
 * after the user has spent some of it, and nobody tells when that happens.
 */
const overfullBarRecheckSeconds = 1800;

/**
 * Returns when the event of a due reminder really happens, in epoch seconds: 0 if it has happened or its time isn't
 * known.
 */
export function getPostponedEventTime({ name, barLevel = 0 }: PostponableOwnEvent, profile: ProfileWithEventTimes) {
  if (name === "energy" || name === "nerve" || name === "life") {
    const { current, maximum } = profile[name] ?? {};
    if ((current ?? 0) > (maximum ?? 0)) return addToResponseTime(profile, overfullBarRecheckSeconds) ?? 0;
    if (barLevel > 0 && (current ?? 0) >= barLevel) return 0;
  }
  return postponableEventTimeGetters[name](profile, barLevel) ?? 0;
}
