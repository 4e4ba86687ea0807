import { JsonObject, type JsonWritable } from "../utils/exact_json.ts";
import { errorText, log } from "../utils/log.ts";
import type { RecordType } from "./record.ts";

/** Returns a record type whose reader never throws: it logs the error and returns the fallback. */
export function recordWithFallback<T>(
  name: string,
  recordType: RecordType<T>,
  fallback = recordType.createEmptyRecord,
): RecordType<T> {
  const fromJson = (json: JsonObject) => readOrFallback(name, () => recordType.fromJson(json), fallback);
  return {
    ...recordType,
    fromJson,
    readValueOrUndefined: (value) => (value instanceof JsonObject ? fromJson(value) : undefined),
  };
}

export function readOrFallback<T>(name: string, read: () => T, fallback: () => T): T {
  try {
    return read();
  } catch (error) {
    log(`Error parsing ${name}: ${errorText(error)}`);
    return fallback();
  }
}

/** Returns the members whose value isn't null. */
export const omitNulls = (members: Map<string, JsonWritable>): Map<string, JsonWritable> =>
  new Map([...members].filter(([, value]) => value !== null));
