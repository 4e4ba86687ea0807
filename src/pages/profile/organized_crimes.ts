import { the } from "../../config/registry.ts";
import type { UserOrganizedCrimeResponse } from "../../models/api_v2/user_replies.ts";
import type { Crime } from "../../models/faction/faction_crimes_model.ts";
import type { Event } from "../../models/profile/own_profile_extended.ts";
import { ApiCallsV1 } from "../../providers/api/api_calls_v1.ts";
import { ApiCallsV2 } from "../../providers/api/api_calls_v2.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import { samePlayer } from "../../providers/same_player.ts";
import { clock } from "../../utils/clock.ts";
import { dateAt } from "../../utils/days.ts";
import type { ProfilePageState, Question } from "./profile_page_state.ts";

/** What the dashboard says about the player's crime in the older crime system. */
export interface CrimeAdvisory {
  ocTime: Date;
  ocEventsKnown: boolean;
  ocEventsText: string;
  ocStatusText: string;
  ocNamedStatusText: string;
  ocReady: boolean;
  ocEventsReady: boolean;
}

const none = (now: number): CrimeAdvisory => ({
  ocTime: new Date(now),
  ocEventsKnown: false,
  ocEventsText: "",
  ocStatusText: "",
  ocNamedStatusText: "",
  ocReady: false,
  ocEventsReady: false,
});

type Crimes = Iterable<Crime>;
type TimeText = (time: Date) => string;

/** From the faction's own list, for those who may see it. Null: the player is in no crime that is still to come. */
export function advisoryOfCrimes(
  crimes: Crimes,
  playerId: number,
  now: number,
  timeText: TimeText,
): CrimeAdvisory | null {
  const id = String(playerId);
  const crime = [...crimes].find(
    ({ initiated, participants }) => initiated === 0 && participants?.some((members) => members.has(id)),
  );
  if (!crime) return null;
  const ocTime = dateAt((crime.timeReady ?? 0) * 1000);
  const ocReady = ocTime.getTime() <= now;
  const missing = (crime.participants ?? [])
    .flatMap((members) => [...members.values()])
    .filter((member) => member?.state !== "Okay").length;
  const ocStatusText = ocReady ? readyText(missing) : `OC will be ready @ ${timeText(ocTime)}`;
  const ocNamedStatusText = `${crime.crimeName ?? "OC"}: ${ocStatusText}`;
  return { ...none(now), ocTime, ocReady, ocStatusText, ocNamedStatusText };
}

function readyText(missing: number): string {
  if (missing === 0) return "OC and all participants are ready!";
  return missing === 1 ? "OC is ready, but 1 participant is not!" : `OC is ready, but ${missing} participants are not!`;
}

type FromEvents = { due: number } | "over" | null;

/** What the events tell of the last crime: when it is due, that it is over, or nothing. */
export function crimeOfEvents(events: readonly Event[]): FromEvents {
  for (const { event, timestamp } of events) {
    if (event?.includes("You and your team") || event?.includes("canceled the")) return "over";
    const hours = event?.includes("You have been selected") ? /(\d+) hours/.exec(event)?.[1] : undefined;
    if (hours && timestamp !== null) return { due: (timestamp + Number(hours) * 3600) * 1000 };
  }
  return null;
}

/** For players who can't see the faction's list: estimated from their events. */
function advisoryOfEvents(time: number, now: number, timeText: TimeText): CrimeAdvisory {
  const ocEventsReady = time <= now;
  const ocTime = dateAt(time);
  const ocEventsText = ocEventsReady
    ? "A faction organized crime might be ready!"
    : `A faction organized crime will be ready @ ${timeText(ocTime)}`;
  return { ...none(now), ocTime, ocEventsKnown: true, ocEventsText, ocEventsReady };
}

/** What to tell the player about their crime. Events may have been deleted, so the last known time is kept. */
async function findCrimeAdvisory(page: ProfilePageState, last: CrimeAdvisory | undefined): Promise<CrimeAdvisory> {
  const { timeText } = page;
  const settings = the("SettingsProvider");
  const isSame = samePlayer();
  const crimes = await ApiCallsV1.getFactionCrimes();
  const now = clock.now();
  if (!isSame()) return none(now);
  if (crimes && !(crimes instanceof ApiError)) {
    const own = advisoryOfCrimes(crimes.crimes?.values() ?? [], the("UserController").playerId, now, timeText);
    if (own) return own;
  }
  // What the faction's list told is better than a guess.
  if (crimes instanceof ApiError && !crimes.isRefusal && last?.ocNamedStatusText) return last;
  // Only now: at the start the newest have come meanwhile.
  const told = crimeOfEvents(page.events);
  const due = told === "over" ? 0 : (told?.due ?? settings.oCrimeLastKnown);
  if (due !== settings.oCrimeLastKnown) settings.oCrimeLastKnown = due;
  return due === 0 || due === settings.oCrimeDisregarded ? none(now) : advisoryOfEvents(due, now, timeText);
}

/** The player doesn't want to hear of the crime of that time again. */
export const disregard = (time: Date) => the("SettingsProvider").changeOCrimeDisregarded(time.getTime());
export const isDisregarded = ({ ocEventsKnown, ocTime }: CrimeAdvisory): boolean =>
  ocEventsKnown && ocTime.getTime() === the("SettingsProvider").oCrimeDisregarded;

interface OwnCrime {
  /** From the newer crime system. */
  organizedCrime?: UserOrganizedCrimeResponse;
  /** From the older one. */
  advisory?: CrimeAdvisory;
  /** The game has told which of the two it is. */
  isSure: boolean;
}

/** The player's organized crime, in whichever of the two systems their faction is. */
export const ownCrime: Question<OwnCrime> = async (page, last) => {
  const settings = the("SettingsProvider");
  if (!settings.oCrimesEnabled || !page.profile?.faction?.factionId) return null;
  const isSure = last?.isSure || (await settings.checkIfUserIsOnOCv2());
  if (!settings.playerInOCv2) return { advisory: await findCrimeAdvisory(page, last?.advisory), isSure };
  const organizedCrime = await ApiCallsV2.getUserOC2Crime_v2();
  return organizedCrime ? { organizedCrime, isSure } : undefined;
};
