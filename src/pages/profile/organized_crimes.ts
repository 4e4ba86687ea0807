import { the } from "../../config/registry.ts";
import type { UserOrganizedCrimeResponse } from "../../models/api_v2/user_responses.ts";
import type { Crime } from "../../models/faction/faction_crimes_model.ts";
import type { Event } from "../../models/profile/own_profile_extended.ts";
import { ApiCallsV1 } from "../../providers/api/api_calls_v1.ts";
import { ApiCallsV2 } from "../../providers/api/api_calls_v2.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import { createSamePlayerCheck } from "../../providers/same_player_check.ts";
import { clock } from "../../utils/clock.ts";
import { toDate } from "../../utils/days.ts";
import type { CardQuery, ProfilePageState } from "./profile_page_state.ts";

/** Messages about the player's organized crime in the game's older crime system. "oc" means organized crime. */
export interface OldSystemCrimeStatus {
  ocTime: Date;
  ocEventsKnown: boolean;
  ocEventsText: string;
  ocStatusText: string;
  ocNamedStatusText: string;
  ocReady: boolean;
  ocEventsReady: boolean;
}

const createEmptyCrimeStatus = (now: number): OldSystemCrimeStatus => ({
  ocTime: new Date(now),
  ocEventsKnown: false,
  ocEventsText: "",
  ocStatusText: "",
  ocNamedStatusText: "",
  ocReady: false,
  ocEventsReady: false,
});

type CrimeList = Iterable<Crime>;
type FormatTime = (time: Date) => string;

/**
 * Builds the messages from the faction's crime list, which only some members may see. Returns null if the player has no
 * upcoming crime.
 */
export function createCrimeStatusFromFaction(
  crimes: CrimeList,
  playerId: number,
  now: number,
  formatTime: FormatTime,
): OldSystemCrimeStatus | null {
  const id = String(playerId);
  const upcomingCrime = [...crimes].find(
    ({ initiated, participants }) => initiated === 0 && participants?.some((members) => members.has(id)),
  );
  if (!upcomingCrime) return null;
  const ocTime = toDate((upcomingCrime.timeReady ?? 0) * 1000);
  const ocReady = ocTime.getTime() <= now;
  const unreadyCount = (upcomingCrime.participants ?? [])
    .flatMap((members) => [...members.values()])
    .filter((member) => member?.state !== "Okay").length;
  const ocStatusText = ocReady ? formatReadyText(unreadyCount) : `OC will be ready @ ${formatTime(ocTime)}`;
  const ocNamedStatusText = `${upcomingCrime.crimeName ?? "OC"}: ${ocStatusText}`;
  return { ...createEmptyCrimeStatus(now), ocTime, ocReady, ocStatusText, ocNamedStatusText };
}

function formatReadyText(unreadyCount: number): string {
  if (unreadyCount === 0) return "OC and all participants are ready!";
  return unreadyCount === 1
    ? "OC is ready, but 1 participant is not!"
    : `OC is ready, but ${unreadyCount} participants are not!`;
}

type CrimeEstimate = { due: number } | "over" | null;

/**
 * Finds the player's latest crime in their events. Returns when it is due in epoch milliseconds, "over", or null if no
 * event mentions a crime.
 */
export function estimateCrimeFromEvents(events: readonly Event[]): CrimeEstimate {
  for (const { event, timestamp } of events) {
    if (event?.includes("You and your team") || event?.includes("canceled the")) return "over";
    const hours = event?.includes("You have been selected") ? /(\d+) hours/.exec(event)?.[1] : undefined;
    if (hours && timestamp !== null) return { due: (timestamp + Number(hours) * 3600) * 1000 };
  }
  return null;
}

/** Builds the messages from the time estimated from events, for players who can't see the faction's crime list. */
function createCrimeStatusFromEvents(crimeAt: number, now: number, formatTime: FormatTime): OldSystemCrimeStatus {
  const ocEventsReady = crimeAt <= now;
  const ocTime = toDate(crimeAt);
  const ocEventsText = ocEventsReady
    ? "A faction organized crime might be ready!"
    : `A faction organized crime will be ready @ ${formatTime(ocTime)}`;
  return { ...createEmptyCrimeStatus(now), ocTime, ocEventsKnown: true, ocEventsText, ocEventsReady };
}

/**
 * Returns the messages about the player's crime. Remembers its estimated time in the settings, because the player may
 * delete the events.
 */
async function fetchOldSystemCrimeStatus(
  page: ProfilePageState,
  lastStatus: OldSystemCrimeStatus | undefined,
): Promise<OldSystemCrimeStatus> {
  const { formatTime } = page;
  const settings = the("SettingsProvider");
  const isSamePlayer = createSamePlayerCheck();
  const crimesResponse = await ApiCallsV1.getFactionCrimes();
  const now = clock.now();
  if (!isSamePlayer()) return createEmptyCrimeStatus(now);
  if (crimesResponse && !(crimesResponse instanceof ApiError)) {
    const factionStatus = createCrimeStatusFromFaction(
      crimesResponse.crimes?.values() ?? [],
      the("UserController").playerId,
      now,
      formatTime,
    );
    if (factionStatus) return factionStatus;
  }
  // Keeps the last messages from the faction's list during a temporary API error: they are more reliable than an
  // estimate from events.
  if (crimesResponse instanceof ApiError && !crimesResponse.isAccessDenied && lastStatus?.ocNamedStatusText)
    return lastStatus;
  // Reads the events after the request, because newer ones may have arrived during it.
  const crimeInEvents = estimateCrimeFromEvents(page.events);
  const estimatedCrimeAt = crimeInEvents === "over" ? 0 : (crimeInEvents?.due ?? settings.oCrimeLastKnown);
  if (estimatedCrimeAt !== settings.oCrimeLastKnown) settings.oCrimeLastKnown = estimatedCrimeAt;
  return estimatedCrimeAt === 0 || estimatedCrimeAt === settings.oCrimeDisregarded
    ? createEmptyCrimeStatus(now)
    : createCrimeStatusFromEvents(estimatedCrimeAt, now, formatTime);
}

/** Hides all messages about the crime that is due at this time. */
export const disregardCrime = (time: Date) => the("SettingsProvider").changeOCrimeDisregarded(time.getTime());
export const isCrimeDisregarded = ({ ocEventsKnown, ocTime }: OldSystemCrimeStatus): boolean =>
  ocEventsKnown && ocTime.getTime() === the("SettingsProvider").oCrimeDisregarded;

interface UserCrimeResult {
  /** The crime in the game's newer crime system. */
  organizedCrime?: UserOrganizedCrimeResponse;
  /** Messages about the crime in the game's older crime system. */
  oldSystemStatus?: OldSystemCrimeStatus;
  /** Whether the game has confirmed which of the two systems the faction uses. */
  isCrimeSystemKnown: boolean;
}

/** Fetches the player's organized crime from the crime system that their faction uses. */
export const fetchUserCrime: CardQuery<UserCrimeResult> = async (page, lastResult) => {
  const settings = the("SettingsProvider");
  if (!settings.oCrimesEnabled || !page.profile?.faction?.factionId) return null;
  const isCrimeSystemKnown = lastResult?.isCrimeSystemKnown || (await settings.checkIfUserIsOnOCv2());
  if (!settings.playerInOCv2)
    return { oldSystemStatus: await fetchOldSystemCrimeStatus(page, lastResult?.oldSystemStatus), isCrimeSystemKnown };
  const organizedCrime = await ApiCallsV2.getUserOC2Crime_v2();
  return organizedCrime ? { organizedCrime, isCrimeSystemKnown } : undefined;
};
