import { Event } from "../../models/profile/own_profile_extended.ts";
import { ApiCallsV1 } from "../../providers/api/api_calls_v1.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import { samePlayer } from "../../providers/same_player.ts";
import { prefs } from "../../services/prefs.ts";
import { clock } from "../../utils/clock.ts";
import { readJsonObject, writeJson } from "../../utils/exact_json.ts";

/** The most that the dashboard shows, and the most that the game sends. */
const most = 100;

const newestFirst = (events: Event[]) =>
  events.toSorted((a, b) => (b.timestamp ?? 0) - (a.timestamp ?? 0)).slice(0, most);

/** The events as they were when the app last ran. */
export async function savedEvents(): Promise<Event[]> {
  return (await prefs.getEventsSave()).flatMap((text) => {
    try {
      return [Event.fromJson(readJsonObject(text))];
    } catch {
      return [];
    }
  });
}

/** Asks only for what came since the newest known event; the same list: nothing did. */
export async function freshEvents(known: Event[]): Promise<Event[] | ApiError> {
  const isSame = samePlayer();
  const from = known[0]?.timestamp ?? null;
  const fresh = await ApiCallsV1.getEvents(from);
  if (fresh instanceof ApiError) return fresh;
  if (!isSame()) return known;
  await prefs.setEventsLastRetrieved(clock.now());
  // The reply holds all events of that second again, so those that are known give way to it. A full reply may have
  // left out older ones: with a gap between them, the known ones would mislead.
  const kept = fresh.length >= most ? [] : known.filter(({ timestamp }) => from !== null && (timestamp ?? 0) < from);
  const events = newestFirst([...fresh, ...kept]);
  if (events.length === known.length && events.every((event, place) => same(event, known[place]!))) return known;
  await prefs.setEventsSave(events.map((event) => writeJson(Event.toJson(event))));
  return events;
}

const same = (a: Event, b: Event) => a.timestamp === b.timestamp && a.event === b.event;
