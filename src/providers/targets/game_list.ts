import type { UserList } from "../../models/api_v2/user_replies.ts";
import { TargetModel } from "../../models/chaining/target_model.ts";
import { clock } from "../../utils/clock.ts";
import { ApiCallsV2 } from "../api/api_calls_v2.ts";
import { ApiError } from "../api/api_error.ts";

const perPage = 50;
const most = 500;

/** The targets that the player keeps in the game itself. Null: the game didn't tell, or `isWanted` says no more. */
export async function readGameList(
  onRead: (count: number) => void,
  isWanted: () => boolean,
): Promise<UserList[] | null> {
  const read: UserList[] = [];
  while (read.length < most) {
    const page = await ApiCallsV2.getUserTargetsList_v2(read.length);
    if (page === null || page instanceof ApiError || !isWanted()) return null;
    read.push(...page.list);
    onRead(read.length);
    if (page.list.length < perPage) break;
  }
  return read;
}

const whole = (value: unknown): number => {
  const number = Math.floor(Number(value));
  return Number.isFinite(number) ? number : 0;
};

/** What the game's list doesn't tell of somebody stays as it was; who is new lacks it until the first refresh. */
function merged(entry: UserList, timeAdded: number, known?: TargetModel): TargetModel {
  const { id, name, level, status, lastAction } = entry;
  const factionId = whole(entry.factionId);
  const until = whole(status.until);
  const hasSameFaction = known?.faction?.factionId === factionId;
  return {
    ...(known ?? { ...TargetModel.empty(), userWonOrDefended: true, timeAdded, lastUpdated: clock.date() }),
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
    faction: hasSameFaction ? known.faction : { factionId, factionName: null, position: null, daysInFaction: null },
    hospitalSort: status.state === "Hospital" ? until : 0,
  };
}

/** In the game's order; whom only the app has comes after them. */
export function mergeGameList(entries: readonly UserList[], targets: readonly TargetModel[]): TargetModel[] {
  const known = new Map(targets.map((target) => [target.playerId, target]));
  const now = clock.now();
  const listed = entries.map((entry, place) => merged(entry, now + place, known.get(entry.id)));
  const ids = new Set(listed.map(({ playerId }) => playerId));
  return [...listed, ...targets.filter(({ playerId }) => !ids.has(playerId))];
}
