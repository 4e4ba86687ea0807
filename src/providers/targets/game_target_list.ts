import type { UserList } from "../../models/api_v2/user_responses.ts";
import { TargetModel } from "../../models/chaining/target_model.ts";
import { clock } from "../../utils/clock.ts";
import { ApiCallsV2 } from "../api/api_calls_v2.ts";
import { ApiError } from "../api/api_error.ts";

const pageSize = 50;
const maxFetchedTargets = 500;

/**
 * Fetches the target list that the user keeps in the game itself. Resolves to null if a request fails or
 * `shouldContinue` returns false.
 */
export async function fetchGameTargetList(
  onProgress: (count: number) => void,
  shouldContinue: () => boolean,
): Promise<UserList[] | null> {
  const entries: UserList[] = [];
  while (entries.length < maxFetchedTargets) {
    const page = await ApiCallsV2.getUserTargetsList_v2(entries.length);
    if (page === null || page instanceof ApiError || !shouldContinue()) return null;
    entries.push(...page.list);
    onProgress(entries.length);
    if (page.list.length < pageSize) break;
  }
  return entries;
}

const toIntegerOrZero = (value: unknown): number => {
  const number = Math.floor(Number(value));
  return Number.isFinite(number) ? number : 0;
};

/**
 * Merges a list entry into a known target. Fields that the game's list lacks keep their values, or stay empty for a new
 * target until its first refresh.
 */
function mergeListEntry(entry: UserList, timeAdded: number, knownTarget?: TargetModel): TargetModel {
  const { id, name, level, status, lastAction } = entry;
  const factionId = toIntegerOrZero(entry.factionId);
  const until = toIntegerOrZero(status.until);
  const hasSameFaction = knownTarget?.faction?.factionId === factionId;
  return {
    ...(knownTarget ?? {
      ...TargetModel.createEmptyRecord(),
      userWonOrDefended: true,
      timeAdded,
      lastUpdated: clock.date(),
    }),
    playerId: id,
    name,
    level,
    status: {
      description: status.description,
      details: typeof status.details === "string" ? status.details : null,
      state: status.state,
      color: null,
      until,
    },
    lastAction,
    hasFaction: factionId !== 0,
    faction: hasSameFaction
      ? knownTarget.faction
      : { factionId, factionName: null, position: null, daysInFaction: null },
    hospitalSort: status.state === "Hospital" ? until : 0,
  };
}

/** Merges the game's list into the app's targets. The game's entries come first, in the game's order. */
export function mergeGameTargetList(entries: readonly UserList[], targets: readonly TargetModel[]): TargetModel[] {
  const knownTargets = new Map(targets.map((target) => [target.playerId, target]));
  const now = clock.now();
  const listedTargets = entries.map((entry, index) => mergeListEntry(entry, now + index, knownTargets.get(entry.id)));
  const ids = new Set(listedTargets.map(({ playerId }) => playerId));
  return [...listedTargets, ...targets.filter(({ playerId }) => !ids.has(playerId))];
}
