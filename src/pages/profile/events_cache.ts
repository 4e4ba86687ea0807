import { Event } from "../../models/profile/own_profile_extended.ts";
import { ApiCallsV1 } from "../../providers/api/api_calls_v1.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import { createSamePlayerCheck } from "../../providers/same_player_check.ts";
import { prefs } from "../../services/prefs.ts";
import { clock } from "../../utils/clock.ts";
import { readJsonObject, writeJson } from "../../utils/exact_json.ts";

/** Maximum number of events that the app keeps. The game sends at most as many per request. */
const maxSavedEvents = 100;

const sortAndLimitEvents = (events: Event[]) =>
  events.toSorted((a, b) => (b.timestamp ?? 0) - (a.timestamp ?? 0)).slice(0, maxSavedEvents);

/** Loads the events that the app saved last time. Skips unreadable ones. */
export async function loadSavedEvents(): Promise<Event[]> {
  return (await prefs.getEventsSave()).flatMap((text) => {
    try {
      return [Event.fromJson(readJsonObject(text))];
    } catch {
      return [];
    }
  });
}

/**
 * Fetches the events since the newest known one, and returns and saves them together with the known ones, newest first.
 * Returns the array `knownEvents` itself if there are no new events.
 */
export async function fetchMergeAndSaveEvents(knownEvents: Event[]): Promise<Event[] | ApiError> {
  const isSamePlayer = createSamePlayerCheck();
  const newestTimestamp = knownEvents[0]?.timestamp ?? null;
  // Requests one second more, because the game may leave out the events of the requested second itself.
  const newEvents = await ApiCallsV1.getEvents(newestTimestamp && newestTimestamp - 1);
  if (newEvents instanceof ApiError) return newEvents;
  if (!isSamePlayer()) return knownEvents;
  await prefs.setEventsLastRetrieved(clock.now());
  // A full response may lack older events; the known ones are then dropped, because they would follow a gap.
  const olderEvents =
    newEvents.length >= maxSavedEvents
      ? []
      : knownEvents.filter((event) => !newEvents.some((newEvent) => isSameEvent(newEvent, event)));
  const mergedEvents = sortAndLimitEvents([...newEvents, ...olderEvents]);
  if (
    mergedEvents.length === knownEvents.length &&
    mergedEvents.every((event, index) => isSameEvent(event, knownEvents[index]!))
  )
    return knownEvents;
  await prefs.setEventsSave(mergedEvents.map((event) => writeJson(Event.toJson(event))));
  return mergedEvents;
}

const isSameEvent = (a: Event, b: Event) => a.timestamp === b.timestamp && a.event === b.event;
