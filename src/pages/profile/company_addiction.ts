import { ApiCallsV1 } from "../../providers/api/api_calls_v1.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import { createSamePlayerCheck } from "../../providers/same_player_check.ts";
import { prefs } from "../../services/prefs.ts";
import { clock } from "../../utils/clock.ts";
import type { CardQueryFunction } from "./profile_page_state.ts";

const hourMs = 3_600_000;
const dayMs = 24 * hourMs;

/**
 * Fetches how much addiction reduces the user's effectiveness at work. The value changes once a day, so the game is
 * asked once per game day.
 */
export const fetchAddictionPenalty: CardQueryFunction<number> = async ({ profile }) => {
  const playerId = profile?.playerId ?? null;
  if (!profile?.job?.companyId || playerId === null) return null;
  const now = clock.now();
  if (now < (await prefs.getJobAddictionNextCallTime())) return prefs.getJobAddictionValue();
  const isSamePlayer = createSamePlayerCheck();
  const employeesResponse = await ApiCallsV1.getCompanyEmployees();
  if (!isSamePlayer()) return undefined;
  const playerAsEmployee =
    employeesResponse instanceof ApiError ? undefined : employeesResponse.companyEmployees.get(String(playerId));
  if (!playerAsEmployee) {
    // Delays the next request by an hour, unless the error is temporary.
    const isTemporaryError = employeesResponse instanceof ApiError && !employeesResponse.isAccessDenied;
    if (!isTemporaryError) await prefs.setJobAddictionNextCallTime(now + hourMs);
    return prefs.getJobAddictionValue();
  }
  const addictionPenalty = playerAsEmployee.effectiveness.addiction ?? 0;
  await prefs.setJobAdditionValue(addictionPenalty);
  await prefs.setJobAddictionNextCallTime((Math.floor(now / dayMs) + 1) * dayMs);
  return addictionPenalty;
};
