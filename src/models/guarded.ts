import { JsonObject, type Writable } from "../utils/exact_json.ts";
import { errorText, log } from "../utils/log.ts";
import type { RecordKind } from "./record.ts";

/** A record whose reader never fails: it logs what is wrong and gives the fallback. */
export function guarded<T>(name: string, kind: RecordKind<T>, fallback = kind.empty): RecordKind<T> {
  const fromJson = (json: JsonObject) => guard(name, () => kind.fromJson(json), fallback);
  return { ...kind, fromJson, read: (value) => (value instanceof JsonObject ? fromJson(value) : undefined) };
}

export function guard<T>(name: string, read: () => T, fallback: () => T): T {
  try {
    return read();
  } catch (error) {
    log(`Error parsing ${name}: ${errorText(error)}`);
    return fallback();
  }
}

/** Leaves out what is null, for records whose writers do so. */
export const withoutNulls = (members: Map<string, Writable>): Map<string, Writable> =>
  new Map([...members].filter(([, value]) => value !== null));
