/*
 * Describes FFScouter's responses as records and converts the JSON of its endpoints into them. The
 * battle stats response is itself a list, so it's read by `readValueOrThrow`. The activity
 * response is read in two steps: its `meta` through a record, its buckets as a list. Flights
 * become records from which `estimatedArrival` derives one landing time.
 */
import { JsonError, type JsonObject, type JsonValue, listOrUndefined } from "../../utils/exact_json.ts";
import {
  bool,
  int,
  listOf,
  nullable,
  type RecordOf,
  real,
  record,
  text,
  type ValueType,
  withDefault,
} from "../record.ts";
import { FFScouterPlayerStats } from "./player_stats.ts";

/** FFScouter's response to a request that it refuses. */
export const FFScouterErrorResponse = record({ code: nullable(int), error: nullable(text) });

export const FFScouterCheckKeyResponse = record({
  key: nullable(text),
  is_registered: withDefault(bool, false),
  registered_at: nullable(int),
  last_used: nullable(int),
});
export const FFScouterRegisterResponse = record({
  key: nullable(text),
  message: nullable(text),
  success: withDefault(bool, false),
});

/**
 * Value types return `undefined` for input they can't read. Here that becomes a `JsonError` with
 * the type's name, so that an unreadable list isn't mistaken for an empty one.
 */
const readValueOrThrow = <T>(value: JsonValue, valueType: ValueType<T>): T => {
  const parsedValue = valueType.readValueOrUndefined(value);
  if (parsedValue === undefined) throw new JsonError(`not ${valueType.typeName}`);
  return parsedValue;
};

const playerStatsListType = listOf(FFScouterPlayerStats);
export const ffScouterStatsFromJson = (reply: JsonValue): FFScouterPlayerStats[] =>
  readValueOrThrow(reply, playerStatsListType);

const ActivityMeta = record({
  subject_type: nullable(text),
  subject_id: nullable(int),
  start: nullable(int),
  end: nullable(int),
  bucket_seconds: nullable(int),
  bucket_count: nullable(int),
  truncated: nullable(bool),
  member_count: nullable(int),
});
/**
 * Covers just the part of the activity response that holds the bucket length. The buckets
 * themselves are read by `ffScouterActivityFromJson`.
 */
const ResponseWithActivityMeta = record({ meta: nullable(ActivityMeta) });
const ActivityBucket = record({
  ts: withDefault(int, 0),
  activity_score: withDefault(int, 0),
  active_players: nullable(int),
  active_ratio: nullable(real),
});
export type FFScouterActivityBucket = RecordOf<typeof ActivityBucket>;
const bucketListType = listOf(ActivityBucket);

/** How active a player or faction was, in time spans of equal length. */
export interface FFScouterActivityResponse {
  /**
   * Null if the response has no `meta`, or if `meta` lacks the length.
   */
  bucketSeconds: number | null;
  buckets: FFScouterActivityBucket[];
}
/**
 * Missing buckets count as an empty list, because `?? []` applies before the read that can throw.
 */
export const ffScouterActivityFromJson = (reply: JsonObject): FFScouterActivityResponse => ({
  bucketSeconds: ResponseWithActivityMeta.fromJson(reply).meta?.bucketSeconds ?? null,
  buckets: readValueOrThrow(listOrUndefined(reply.get("buckets")) ?? [], bucketListType),
});

export const FFScouterFlight = record({
  takeoff_time: nullable(int),
  status_description: nullable(text),
  earliest_arrival_time: nullable(int),
  latest_arrival_time: nullable(int),
  travel_method: nullable(text),
  book_likely_being_used: nullable(bool),
  approx_landing_time: nullable(int),
});
export type FFScouterFlight = RecordOf<typeof FFScouterFlight>;

/** Returns when a player's flight lands by FFScouter's estimate, in epoch seconds; null if unknown. */
export function estimatedArrival(flightRecord: FFScouterFlight): number | null {
  const { approxLandingTime, earliestArrivalTime: earliest, latestArrivalTime: latest } = flightRecord;
  // Compares with null rather than testing truthiness, so a time of 0 would still count as known.
  if (approxLandingTime !== null) return approxLandingTime;
  // Takes the middle of the arrival window if both ends are known: 2000 and 2600 give 2300.
  // Otherwise it returns whichever end is known, or null if neither is.
  return earliest !== null && latest !== null ? Math.round((earliest + latest) / 2) : (latest ?? earliest);
}

/**
 * The default for `recent_flights` is a function, which builds a new array on each call instead of
 * handing out one shared array.
 */
export const FFScouterFlightsResponse = record({
  player_id: nullable(int),
  current: nullable(FFScouterFlight),
  recent_flights: withDefault(listOf(FFScouterFlight), () => []),
});
