/**
 * Finds out right before a reminder is due whether its text is still true. The app plans reminders by the last data that
 * it has fetched. Afterwards, the user may have spent the energy in another browser, or an enemy has been beaten again.
 */
import { setTimeout as pause } from "node:timers/promises";
import type { BarsStatusCooldownsModel } from "../src/models/chaining/bars_status_cooldowns_model.ts";
import type {
  Alarm,
  CheckedReminderEvent,
  EventWithReminder,
  PostponableOwnEvent,
  ScheduledNotification,
} from "../src/platform/notifications.ts";
import { ApiCallsV1 } from "../src/providers/api/api_calls_v1.ts";
import { ApiError } from "../src/providers/api/api_error.ts";
import { FirebaseRtdbHelper } from "../src/providers/cloud/firebase_rtdb_helper.ts";
import { getPostponedEventTime, isAnnouncedEventOver } from "../src/services/event_times.ts";
import { getBossReleaseTime, getLevelStartMs } from "../src/services/loot_levels.ts";
import { fetchRangersSchedule, getRangersAttackTexts } from "../src/services/loot_rangers.ts";
import { TimeFormatter } from "../src/services/time_formatter.ts";
import { clock } from "../src/utils/clock.ts";
import { withTimeout } from "../src/utils/with_timeout.ts";
import { readStoredPlayer, readTimeSettings } from "./home_screen/refresh_widgets.ts";

/** Maximum wait for the game. Without a response, the reminder comes at its planned time. */
const maxGameWaitMs = 8000;
/** Pause before the next attempt if the game can't be reached. A computer that has just woken needs some seconds. */
const retryDelayMs = 2000;
/** Reminders of the user's own events that are due within this time share one request. */
const sharedResponseMs = 10_000;
/** A reminder isn't moved by less than this. */
const minPostponementMs = 10_000;

/** What is known about a reminder's event shortly before the reminder is due. */
interface CurrentEvent {
  /**
   * When the event happens, in epoch milliseconds. Moves the reminder if that is later than planned, so that 0 or a
   * missing time changes nothing.
   */
  due?: number;
  /** Whether the event has ended early or was called off, so that there is nothing to remind of. */
  isOver?: boolean;
  /** Texts that replace those of the reminder. */
  texts?: Partial<Pick<ScheduledNotification, "body" | "payload">>;
}

/** Repeats the request while the game can't be reached. Rejects if the game refuses the request. */
async function fetchWithRetries<T>(sendRequest: () => Promise<T | ApiError>): Promise<T> {
  const deadline = performance.now() + maxGameWaitMs;
  for (;;) {
    const response = await sendRequest();
    if (!(response instanceof ApiError)) return response;
    if (response.isFromGame || performance.now() > deadline) throw new Error(response.zendraErrorDetails);
    await pause(retryDelayMs, undefined, { ref: false });
  }
}

let latestStatusRequest: { apiKey: string; sentAt: number; response: Promise<BarsStatusCooldownsModel> } | undefined;

async function fetchOwnEvent(event: PostponableOwnEvent, apiKey: string): Promise<CurrentEvent> {
  if (latestStatusRequest?.apiKey !== apiKey || clock.getMsSince(latestStatusRequest.sentAt) > sharedResponseMs) {
    const response = fetchWithRetries(() => ApiCallsV1.getBarsAndPlayerStatus(apiKey));
    latestStatusRequest = { apiKey, sentAt: clock.now(), response };
  }
  const status = await latestStatusRequest.response;
  return { due: getPostponedEventTime(event, status) * 1000, isOver: isAnnouncedEventOver(event, status) };
}

async function fetchRelease(playerId: number, from: "Hospital" | "Jail", apiKey: string): Promise<CurrentEvent> {
  const { name, status } = await fetchWithRetries(() => ApiCallsV1.getTarget(String(playerId), apiKey));
  if (!status?.state) throw new Error("The response has no status");
  if (status.state === from) return { due: (status.until ?? 0) * 1000 };
  // The user is waiting for this release. The host can't know of an early one sooner without asking all the time.
  const body = `${name} has already left ${from.toLowerCase()}. Now: ${status.description ?? status.state}`;
  return { texts: { body } };
}

async function fetchLootLevel(bossId: string, level: number, apiKey: string): Promise<CurrentEvent> {
  const [{ releaseTimeById }, { status }] = await Promise.all([
    FirebaseRtdbHelper.getNpcReleasesAndLootRangersState(),
    fetchWithRetries(() => ApiCallsV1.getTarget(bossId, apiKey)),
  ]);
  const releaseTime = releaseTimeById.get(bossId);
  if (releaseTime === undefined) throw new Error("The database has no time for this boss");
  const due = getLevelStartMs(getBossReleaseTime(releaseTime, status), level);
  return due > clock.now() ? { due } : { texts: { body: `Level ${level} has already begun!` } };
}

async function fetchRangersAttack(): Promise<CurrentEvent> {
  const schedule = await fetchRangersSchedule();
  if (!schedule) throw new Error("The service refuses the request");
  const { scheduledAttackAtMs, isUnscheduledAttackOngoing } = schedule;
  if (isUnscheduledAttackOngoing) {
    const texts = getRangersAttackTexts(schedule, "");
    return { texts: { ...texts, body: `Already under way! ${texts.body}` } };
  }
  if (scheduledAttackAtMs === 0) return { isOver: true };
  const { timeFormat, timeZone } = await readTimeSettings();
  const { formatHour } = new TimeFormatter(new Date(scheduledAttackAtMs), timeFormat, timeZone);
  return { due: scheduledAttackAtMs, texts: getRangersAttackTexts(schedule, formatHour) };
}

async function fetchCurrentEvent(event: CheckedReminderEvent, { subject, player }: EventWithReminder) {
  const { playerId, userApiKey } = await readStoredPlayer();
  // Only the player who has set the reminder can be asked for. They may have signed out since.
  if (userApiKey === "" || playerId !== player) throw new Error("The player has signed out");
  if (event.name === "release") return fetchRelease(subject, event.from, userApiKey);
  if (event.name === "lootLevel") return fetchLootLevel(event.bossId, event.level, userApiKey);
  if (event.name === "rangersAttack") return fetchRangersAttack();
  return fetchOwnEvent(event, userApiKey);
}

/** Replaces a notification's texts, except an empty one of a discreet notification. An alarm only names its event. */
const replaceTexts = <T extends ScheduledNotification | Alarm>(reminder: T, texts: CurrentEvent["texts"]): T =>
  "body" in reminder
    ? { ...reminder, ...texts, body: (reminder.body.trim() && texts?.body) || reminder.body }
    : reminder;

/**
 * Asks when the event of a reminder happens that is about to be due. Resolves to the reminder with its present time and
 * text, or to null if it is obsolete.
 */
export async function updateDueReminder<T extends ScheduledNotification | Alarm>(dueReminder: T): Promise<T | null> {
  const { at } = dueReminder;
  const reminder = dueReminder.reminder!;
  const eventPromise = fetchCurrentEvent(reminder.checkedEvent!, reminder);
  const unconfirmedEvent: CurrentEvent =
    "body" in dueReminder ? { texts: { body: `${dueReminder.body} (not confirmed)` } } : {};
  const currentEvent = await withTimeout(eventPromise, maxGameWaitMs, new Error("late")).catch(() => unconfirmedEvent);
  const { due = 0, isOver, texts } = currentEvent;
  const now = clock.now();
  // Keeps a late reminder, as its event has happened as planned.
  if (isOver && reminder.due > now) return null;
  const updatedReminder = replaceTexts(dueReminder, texts);
  const newTime = due - (reminder.due - at);
  if (newTime < Math.max(at, now) + minPostponementMs) return updatedReminder;
  return { ...updatedReminder, at: newTime, reminder: { ...reminder, due } };
}
