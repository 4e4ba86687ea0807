import { logErrorToCrashlytics } from "../platform/crash_reports.ts";
import type { JsonObject, JsonValue } from "../utils/exact_json.ts";
import { errorText } from "../utils/log.ts";
import type { RecordKind } from "./record.ts";

/** A record that reports on the spot what it can't read, and then fails with the line given. */
export function reported<T>(
  kind: RecordKind<T>,
  line: string,
  report = (error: Error) => logErrorToCrashlytics(line, `Error: ${errorText(error)}`, error.stack),
): RecordKind<T> {
  const guarded =
    <V, R>(read: (value: V) => R) =>
    (value: V) => {
      try {
        return read(value);
      } catch (error) {
        report(error as Error);
        throw new Error(line);
      }
    };
  return {
    ...kind,
    read: guarded<JsonValue, T | undefined>(kind.read),
    fromJson: guarded<JsonObject, T>(kind.fromJson),
  };
}
