import type { UserVirus } from "../../models/api_v2/user_replies.ts";
import type { RankedWar } from "../../models/chaining/ranked_wars_model.ts";
import type { OwnProfileExtended } from "../../models/profile/own_profile_extended.ts";
import type { OwnProfileMisc } from "../../models/profile/own_profile_misc.ts";
import type { PersonalBars } from "../../models/profile/shared_blocks.ts";
import type { ZendraIcons } from "../../models/profile/zendra_icons.ts";
import { parseRelativeSeconds } from "../../services/racing_texts.ts";
import type { ProfileNotification } from "./profile_notification.ts";

/** What events go by, in whichever of the game's replies about the player it came. */
type OwnState = Pick<
  OwnProfileExtended,
  "serverTime" | "travel" | "status" | "states" | "cooldowns" | "energy" | "nerve" | "life"
> & { icons: Pick<ZendraIcons, "icon17"> | null };

/** What is known of the player's life. Undefined: not yet asked. */
export interface Known {
  profile: OwnState | null;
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

/** Seconds of the game's replies: 0 means that nothing lies ahead, null that the reply doesn't tell. */
type Told = number | null | undefined;

function secondsToLevel(bar: PersonalBars | null, trigger: number): Told {
  if (!bar) return null;
  if ((bar.current ?? 0) >= (bar.maximum ?? 0)) return 0;
  const level = levelAhead(bar, trigger);
  const { current, increment, interval, ticktime, fulltime } = bar;
  if (level === bar.maximum || !increment || !interval) return fulltime;
  return (ticktime ?? 0) + (Math.ceil((level - (current ?? 0)) / increment) - 1) * interval;
}

function secondsToRace({ icons }: OwnState): Told {
  if (!icons) return null;
  return icons.icon17?.includes("Waiting for a race to start") ? parseRelativeSeconds(icons.icon17) : 0;
}

/**
 * When it happens, in milliseconds since the epoch. Null: the game says that nothing of that kind lies ahead; undefined:
 * it hasn't said. Spans count from the moment at which the game told them.
 */
export function dueTime(event: ProfileNotification, known: Known, now: number): number | null | undefined {
  const { profile, misc, virus, rankedWar, triggers } = known;
  if (!profile) return undefined;
  const { travel, status, states, cooldowns } = profile;
  const told = profile.serverTime ?? now / 1000;
  const after = (start: number, seconds: Told) => {
    if (seconds === null || seconds === undefined) return undefined;
    return seconds > 0 ? (start + seconds) * 1000 : null;
  };
  const moment = (seconds: Told) => after(0, seconds);
  const span = (seconds: Told) => after(told, seconds);
  const release = (state: string, until: Told) => moment(status?.state && status.state !== state ? 0 : until);
  const times: Record<ProfileNotification, () => number | null | undefined> = {
    travel: () => moment(travel?.timeLeft === 0 ? 0 : travel?.timestamp),
    energy: () => span(secondsToLevel(profile.energy, triggers.energy)),
    nerve: () => span(secondsToLevel(profile.nerve, triggers.nerve)),
    life: () => span(secondsToLevel(profile.life, 0)),
    hospital: () => release("Hospital", states?.hospitalTimestamp),
    jail: () => release("Jail", states?.jailTimestamp),
    drugs: () => span(cooldowns?.drug),
    medical: () => span(cooldowns?.medical),
    booster: () => span(cooldowns?.booster),
    education: () => moment(misc && (misc.education.current?.until ?? 0)),
    virus: () => (virus === undefined ? undefined : moment(virus?.until ?? 0)),
    rankedWar: () => (rankedWar === undefined ? undefined : moment(rankedWar?.war?.start ?? 0)),
    raceStart: () => span(secondsToRace(profile)),
  };
  const time = times[event]();
  return time && time <= now ? null : time;
}
