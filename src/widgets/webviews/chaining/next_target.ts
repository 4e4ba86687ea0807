import { the } from "../../../config/registry.ts";
import type { ChainingPayload } from "../../../models/browser/chaining_payload.ts";
import type { TargetModel } from "../../../models/chaining/target_model.ts";
import { ApiCallsV1 } from "../../../providers/api/api_calls_v1.ts";
import { ApiError } from "../../../providers/api/api_error.ts";
import { inTime } from "../../../utils/in_time.ts";

/** The chain's clock runs: whom the game says nothing about for so long is attacked all the same. */
const patienceMs = 5000;

export interface NextTarget {
  /** In the series; null: nobody that is left can be attacked now. */
  place: number | null;
  /** Names of those before, who can't. */
  skipped: string[];
  /** Null: the game didn't tell, or wasn't asked. */
  profile: TargetModel | null;
}

/** Nothing when the game fails or takes too long. */
export async function profileOf(id: string): Promise<TargetModel | null> {
  const reply = await inTime(ApiCallsV1.getTarget(id), patienceMs, new Error("late")).catch(() => null);
  return reply instanceof ApiError ? null : reply;
}

export const nameAt = ({ attackNameList, attackIdList }: ChainingPayload, place: number): string =>
  attackNameList[place] || `Player ${attackIdList[place]}`;

/** Looks for the first one, from a place on, who can be attacked. After so many who can't, the next is taken as is. */
export async function nextTarget(
  series: ChainingPayload,
  from: number,
  tries: number,
  isOver: () => boolean,
): Promise<NextTarget> {
  const skipped: string[] = [];
  let own: Promise<TargetModel | null> | undefined;
  for (const [place, id] of series.attackIdList.entries()) {
    if (place < from) continue;
    if (isOver()) break;
    if (skipped.length === tries) return { place, skipped, profile: null };
    const profile = await profileOf(id);
    const { color, description } = profile?.status ?? {};
    let isOutOfReach = color === "red";
    if (color === "blue") {
      // Abroad they can meet.
      own ??= profileOf(String(the("UserController").playerId));
      const here = await own;
      isOutOfReach = here !== null && here.status?.description !== description;
    }
    if (!isOutOfReach) return { place, skipped, profile };
    skipped.push(nameAt(series, place));
  }
  return { place: null, skipped, profile: null };
}
