/*
 * Reads FFScouter's JSON replies into typed records whose snake_case keys become camelCase
 * properties. Replies that are objects go through the records, while the lists of stats and
 * activity buckets go through `wanted`, which throws when the list can't be read.
 * `estimatedArrival` works on a flight that has already been read.
 */
import { asList, JsonError, type JsonObject, type JsonValue } from "../../utils/exact_json.ts";
import { bool, int, type Kind, listOf, maybe, or, type RecordOf, real, record, text } from "../record.ts";
import { FFScouterPlayerStats } from "./player_stats.ts";

/** A refusal's own words. */
export const FFScouterErrorResponse = record({ code: maybe(int), error: maybe(text) });

export const FFScouterCheckKeyResponse = record({
  key: maybe(text),
  is_registered: or(bool, false),
  registered_at: maybe(int),
  last_used: maybe(int),
});
export const FFScouterRegisterResponse = record({ key: maybe(text), message: maybe(text), success: or(bool, false) });

/**
 * A reader signals a value that doesn't fit with `undefined`. This turns that signal into a
 * `JsonError` naming the expected kind, so callers never receive `undefined` from a failed read.
 */
const wanted = <T>(value: JsonValue, kind: Kind<T>): T => {
  const read = kind.read(value);
  if (read === undefined) throw new JsonError(`not ${kind.kind}`);
  return read;
};

const stats = listOf(FFScouterPlayerStats);
export const ffScouterStatsFromJson = (reply: JsonValue): FFScouterPlayerStats[] => wanted(reply, stats);

const ActivityMeta = record({
  subject_type: maybe(text),
  subject_id: maybe(int),
  start: maybe(int),
  end: maybe(int),
  bucket_seconds: maybe(int),
  bucket_count: maybe(int),
  truncated: maybe(bool),
  member_count: maybe(int),
});
const ActivityHead = record({ meta: maybe(ActivityMeta) });
const ActivityBucket = record({
  ts: or(int, 0),
  activity_score: or(int, 0),
  active_players: maybe(int),
  active_ratio: maybe(real),
});
export type FFScouterActivityBucket = RecordOf<typeof ActivityBucket>;
const buckets = listOf(ActivityBucket);

/** How active somebody was, in spans of equal length. */
export interface FFScouterActivityResponse {
  bucketSeconds: number | null;
  buckets: FFScouterActivityBucket[];
}
/**
 * The fallback to an empty list comes before `wanted`, so a reply without `buckets` gives no
 * buckets, whereas a list that the reader rejects throws.
 */
export const ffScouterActivityFromJson = (reply: JsonObject): FFScouterActivityResponse => ({
  bucketSeconds: ActivityHead.fromJson(reply).meta?.bucketSeconds ?? null,
  buckets: wanted(asList(reply.get("buckets")) ?? [], buckets),
});

export const FFScouterFlight = record({
  takeoff_time: maybe(int),
  status_description: maybe(text),
  earliest_arrival_time: maybe(int),
  latest_arrival_time: maybe(int),
  travel_method: maybe(text),
  book_likely_being_used: maybe(bool),
  approx_landing_time: maybe(int),
});
export type FFScouterFlight = RecordOf<typeof FFScouterFlight>;

/** In seconds since the epoch. */
export function estimatedArrival(flight: FFScouterFlight): number | null {
  const { approxLandingTime, earliestArrivalTime: earliest, latestArrivalTime: latest } = flight;
  // A single landing time takes precedence over the window of earliest and latest arrival.
  if (approxLandingTime !== null) return approxLandingTime;
  // With both bounds, the midpoint in whole seconds: 1000 and 1005 give 1002.5, rounded to 1003.
  // With one bound, that bound; with none, null.
  return earliest !== null && latest !== null ? Math.round((earliest + latest) / 2) : (latest ?? earliest);
}

export const FFScouterFlightsResponse = record({
  player_id: maybe(int),
  current: maybe(FFScouterFlight),
  recent_flights: or(listOf(FFScouterFlight), () => []),
});
