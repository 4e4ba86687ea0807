/**
 * Finds out whether a due reminder would come too early. The app plans reminders by the game's last response, but the
 * user may have spent the energy afterwards, e.g. in another browser.
 */
import { setTimeout as pause } from "node:timers/promises";
import type { BarsStatusCooldownsModel } from "../src/models/chaining/bars_status_cooldowns_model.ts";
import type { EventWithReminder } from "../src/platform/notifications.ts";
import { ApiCallsV1 } from "../src/providers/api/api_calls_v1.ts";
import { ApiError } from "../src/providers/api/api_error.ts";
import { getPostponedEventTime, hasStayEnded } from "../src/services/event_times.ts";
import { clock } from "../src/utils/clock.ts";
import { withTimeout } from "../src/utils/with_timeout.ts";
import { readStoredPlayer } from "./home_screen/refresh_widgets.ts";

/** Maximum wait for the game. Without a response, the reminder comes at its planned time. */
const maxGameWaitMs = 8000;
/** Pause before the next attempt if the game can't be reached. A computer that has just woken needs some seconds. */
const retryDelayMs = 2000;
/** Reminders that are due within this time share one request. */
const sharedResponseMs = 10_000;
/** A reminder isn't moved by less than this. */
const minPostponementMs = 10_000;

interface StatusRequest {
  apiKey: string;
  sentAt: number;
  response: Promise<BarsStatusCooldownsModel | null>;
}
let latestStatusRequest: StatusRequest | undefined;

/** Resolves to null if the game refuses the request or doesn't respond in time. */
async function fetchStatusWithRetries(apiKey: string): Promise<BarsStatusCooldownsModel | null> {
  const deadline = performance.now() + maxGameWaitMs;
  while (performance.now() < deadline) {
    const response = await ApiCallsV1.getBarsAndPlayerStatus(apiKey);
    if (!(response instanceof ApiError)) return response;
    if (response.isFromGame) return null;
    await pause(retryDelayMs, undefined, { ref: false });
  }
  return null;
}

function getOrFetchStatus(apiKey: string): StatusRequest["response"] {
  if (latestStatusRequest?.apiKey !== apiKey || clock.getMsSince(latestStatusRequest.sentAt) > sharedResponseMs) {
    const response = withTimeout(fetchStatusWithRetries(apiKey), maxGameWaitMs, new Error("late")).catch(() => null);
    latestStatusRequest = { apiKey, sentAt: clock.now(), response };
  }
  return latestStatusRequest.response;
}

/**
 * Asks the game when the event of a due reminder happens. Resolves to the reminder with its new time, to "obsolete"
 * if the event has ended early, or to null if the reminder should be shown now.
 */
export async function findPostponedReminder<T extends { at: number; reminder?: EventWithReminder }>(
  dueReminder: T,
): Promise<T | "obsolete" | null> {
  const { at, reminder } = dueReminder;
  if (!reminder?.checkedEvent) return null;
  const { playerId, userApiKey } = await readStoredPlayer();
  // Only the player who has set the reminder can be asked for. They may have signed out since.
  if (userApiKey === "" || playerId !== reminder.player) return null;
  const status = await getOrFetchStatus(userApiKey);
  if (!status) return null;
  const minNewTime = clock.now() + minPostponementMs;
  // The user may have left hospital or jail in another browser, and must not read that they are about to leave.
  if (reminder.due > minNewTime && hasStayEnded(reminder.checkedEvent, status)) return "obsolete";
  const due = getPostponedEventTime(reminder.checkedEvent, status) * 1000;
  const newTime = due - (reminder.due - at);
  return newTime < minNewTime ? null : { ...dueReminder, at: newTime, reminder: { ...reminder, due } };
}
