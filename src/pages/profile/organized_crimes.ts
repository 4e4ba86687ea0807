import { the } from "../../config/registry.ts";
import type { UserOrganizedCrimeResponse } from "../../models/api_v2/user_responses.ts";
import type { Crime } from "../../models/faction/faction_crimes_model.ts";
import type { Event } from "../../models/profile/own_profile_extended.ts";
import { ApiCallsV1 } from "../../providers/api/api_calls_v1.ts";
import { ApiCallsV2 } from "../../providers/api/api_calls_v2.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import { createSamePlayerCheck } from "../../providers/same_player_check.ts";
import { clock } from "../../utils/clock.ts";
import { msToClampedDate } from "../../utils/days.ts";
import type { CardQueryFunction, ProfilePageState } from "./profile_page_state.ts";

/**
 * Status texts about the user's organized crime in the game's older crime system. They come from the faction's crime
 * list, or are estimated from the user's events if the user may not see that list.
 */
export interface OldSystemCrimeStatus {
  /** When the crime is ready. */
  ocTime: Date;
  /** Whether `ocTime` is an estimate from events instead of the faction's crime list. */
  ocEventsKnown: boolean;
  /** Text for an estimate from events, else "". */
  ocEventsText: string;
  /** Text based on the faction's crime list, else "". */
  ocStatusText: string;
  ocNameAndStatusText: string;
  /** Whether `ocTime` has passed according to the crime list. Participants may still be in hospital, for example. */
  ocReadyInCrimeList: boolean;
  /** Whether `ocTime` has passed according to an estimate from events. */
  ocReadyAccordingToEvents: boolean;
}

const createEmptyCrimeStatus = (now: number): OldSystemCrimeStatus => ({
  ocTime: new Date(now),
  ocEventsKnown: false,
  ocEventsText: "",
  ocStatusText: "",
  ocNameAndStatusText: "",
  ocReadyInCrimeList: false,
  ocReadyAccordingToEvents: false,
});

type CrimeList = Iterable<Crime>;
type FormatTime = (time: Date) => string;

/**
 * Creates the status texts from the faction's crime list, which only some members may see. Returns null if the user
 * has no upcoming crime.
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
  const readyTime = msToClampedDate((upcomingCrime.timeReady ?? 0) * 1000);
  const isReady = readyTime.getTime() <= now;
  const unreadyCount = (upcomingCrime.participants ?? [])
    .flatMap((members) => [...members.values()])
    .filter((member) => member?.state !== "Okay").length;
  const statusText = isReady
    ? formatUnreadyParticipantCount(unreadyCount)
    : `OC will be ready @ ${formatTime(readyTime)}`;
  const statusTextWithCrimeName = `${upcomingCrime.crimeName ?? "OC"}: ${statusText}`;
  return {
    ...createEmptyCrimeStatus(now),
    ocTime: readyTime,
    ocReadyInCrimeList: isReady,
    ocStatusText: statusText,
    ocNameAndStatusText: statusTextWithCrimeName,
  };
}

function formatUnreadyParticipantCount(unreadyCount: number): string {
  if (unreadyCount === 0) return "OC and all participants are ready!";
  return unreadyCount === 1
    ? "OC is ready, but 1 participant is not!"
    : `OC is ready, but ${unreadyCount} participants are not!`;
}

type CrimeTimeEstimateResult = { dueAt: number } | "over" | null;

/**
 * Finds the user's latest crime in their events. Returns when it is due in epoch milliseconds, "over", or null if no
 * event mentions a crime.
 */
export function estimateCrimeTimeFromEvents(events: readonly Event[]): CrimeTimeEstimateResult {
  for (const { event, timestamp } of events) {
    if (event?.includes("You and your team") || event?.includes("canceled the")) return "over";
    const hours = event?.includes("You have been selected") ? /(\d+) hours/.exec(event)?.[1] : undefined;
    if (hours && timestamp !== null) return { dueAt: (timestamp + Number(hours) * 3600) * 1000 };
  }
  return null;
}

/** Creates the status texts from the estimated time, for users who may not see the faction's crime list. */
function createCrimeStatusFromEstimate(crimeAt: number, now: number, formatTime: FormatTime): OldSystemCrimeStatus {
  const isProbablyReady = crimeAt <= now;
  const readyTime = msToClampedDate(crimeAt);
  const estimateText = isProbablyReady
    ? "A faction organized crime might be ready!"
    : `A faction organized crime will be ready @ ${formatTime(readyTime)}`;
  return {
    ...createEmptyCrimeStatus(now),
    ocTime: readyTime,
    ocEventsKnown: true,
    ocEventsText: estimateText,
    ocReadyAccordingToEvents: isProbablyReady,
  };
}

/**
 * Fetches the status of the user's crime. Stores its estimated time in the settings, because the user may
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
  // Keeps the last texts from the faction's list during a temporary API error: they are more reliable than an
  // estimate from events.
  if (crimesResponse instanceof ApiError && !crimesResponse.isAccessDenied && lastStatus?.ocNameAndStatusText)
    return lastStatus;
  // Waits for new events, because right after the app's start the page only has those that were saved last time.
  await page.waitForRunningEventsRefresh();
  if (!isSamePlayer()) return createEmptyCrimeStatus(now);
  const crimeInEvents = estimateCrimeTimeFromEvents(page.events.value);
  const estimatedCrimeAt = crimeInEvents === "over" ? 0 : (crimeInEvents?.dueAt ?? settings.oCrimeLastKnown);
  if (estimatedCrimeAt !== settings.oCrimeLastKnown) settings.oCrimeLastKnown = estimatedCrimeAt;
  return estimatedCrimeAt === 0 || estimatedCrimeAt === settings.oCrimeDisregarded
    ? createEmptyCrimeStatus(now)
    : createCrimeStatusFromEstimate(estimatedCrimeAt, now, formatTime);
}

/** Hides the estimated crime that is due at this time, because the user says that the estimate is wrong. */
export const disregardCrime = (time: Date) => the("SettingsProvider").changeOCrimeDisregarded(time.getTime());
export const isCrimeDisregarded = ({ ocEventsKnown, ocTime }: OldSystemCrimeStatus): boolean =>
  ocEventsKnown && ocTime.getTime() === the("SettingsProvider").oCrimeDisregarded;

interface FetchedUserCrime {
  /** The crime in the game's newer crime system. */
  newSystemCrimeResponse?: UserOrganizedCrimeResponse;
  /** Status of the crime in the game's older crime system. */
  oldSystemStatus?: OldSystemCrimeStatus;
}

/** Fetches the user's organized crime from the crime system that their faction uses. */
export const fetchUserCrime: CardQueryFunction<FetchedUserCrime> = async (page, lastResult) => {
  const settings = the("SettingsProvider");
  if (!settings.oCrimesEnabled || !page.profile?.faction?.factionId) return null;
  // Repeats this check, as the faction may change to the newer system, or the user to another faction.
  if (!settings.playerInOCv2) await settings.checkIfUserIsOnOCv2();
  if (!settings.playerInOCv2)
    return { oldSystemStatus: await fetchOldSystemCrimeStatus(page, lastResult?.oldSystemStatus) };
  const organizedCrime = await ApiCallsV2.getUserOC2Crime_v2();
  return organizedCrime ? { newSystemCrimeResponse: organizedCrime } : undefined;
};
