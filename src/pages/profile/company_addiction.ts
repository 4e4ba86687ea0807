import { ApiCallsV1 } from "../../providers/api/api_calls_v1.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import { samePlayer } from "../../providers/same_player.ts";
import { prefs } from "../../services/prefs.ts";
import { clock } from "../../utils/clock.ts";
import type { Question } from "./profile_page_state.ts";

const hourMs = 3_600_000;
const dayMs = 24 * hourMs;

/** What addiction costs the player at work. The figure changes once a day, so it is asked for once a game day. */
export const companyAddiction: Question<number> = async ({ profile }) => {
  const playerId = profile?.playerId ?? null;
  if (!profile?.job?.companyId || playerId === null) return null;
  const now = clock.now();
  if (now < (await prefs.getJobAddictionNextCallTime())) return prefs.getJobAddictionValue();
  const isSame = samePlayer();
  const reply = await ApiCallsV1.getCompanyEmployees();
  if (!isSame()) return undefined;
  const own = reply instanceof ApiError ? undefined : reply.companyEmployees.get(String(playerId));
  if (!own) {
    // Without the player it is the list of a former company, or none at all.
    const isForNow = reply instanceof ApiError && !reply.isRefusal;
    if (!isForNow) await prefs.setJobAddictionNextCallTime(now + hourMs);
    return prefs.getJobAddictionValue();
  }
  const addiction = own.effectiveness.addiction ?? 0;
  await prefs.setJobAdditionValue(addiction);
  await prefs.setJobAddictionNextCallTime((Math.floor(now / dayMs) + 1) * dayMs);
  return addiction;
};
