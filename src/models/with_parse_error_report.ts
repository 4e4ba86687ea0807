import { logErrorToCrashlytics } from "../platform/crash_reports.ts";
import type { JsonObject, JsonValue } from "../utils/exact_json.ts";
import { errorText } from "../utils/log.ts";
import type { RecordType } from "./record.ts";

/** Returns a record type that sends a crash report for unreadable data, and then throws an error with `message`. */
export function makeRecordReportParseErrors<T>(
  recordType: RecordType<T>,
  message: string,
  reportError = (error: Error) => logErrorToCrashlytics(message, `Error: ${errorText(error)}`, error.stack),
): RecordType<T> {
  const withErrorReport =
    <V, R>(read: (value: V) => R) =>
    (value: V) => {
      try {
        return read(value);
      } catch (error) {
        reportError(error as Error);
        throw new Error(message);
      }
    };
  return {
    ...recordType,
    readValueOrUndefined: withErrorReport<JsonValue, T | undefined>(recordType.readValueOrUndefined),
    fromJson: withErrorReport<JsonObject, T>(recordType.fromJson),
  };
}
