/*
 * Translates between plain values and the cloud's typed JSON, in which each value is an object
 * with one entry named after its type. Encoding and decoding recurse through arrays and maps. The
 * path and null helpers prepare a merge: one lists what it replaces, the other thins out the data
 * sent with that list.
 */
import type { CloudFields, CloudValue } from "../../src/platform/cloud.ts";
import { JsonObject, type JsonValue, type JsonWritable, toPlainValue } from "../../src/utils/exact_json.ts";

/** Encodes a document's fields for the cloud, where each value names its type. */
export function encodeFields(fields: CloudFields): Record<string, JsonWritable> {
  return Object.fromEntries(Object.entries(fields).map(([name, value]) => [name, encodeValue(value)]));
}

function encodeValue(value: CloudValue): JsonWritable {
  if (value === null) return { nullValue: "NULL_VALUE" };
  if (typeof value === "string") return { stringValue: value };
  if (typeof value === "boolean") return { booleanValue: value };
  if (typeof value === "number") {
    // The integer travels as text: 5 becomes integerValue "5", while 0.5, NaN and integers beyond
    // 2^53 - 1 go out as doubleValue.
    return Number.isSafeInteger(value) ? { integerValue: String(value) } : { doubleValue: value };
  }
  if (value instanceof Date) return { timestampValue: value.toISOString() };
  if (Array.isArray(value)) return { arrayValue: { values: value.map(encodeValue) } };
  return { mapValue: { fields: encodeFields(value) } };
}

export function decodeFields(fields: JsonObject | undefined): CloudFields {
  return Object.fromEntries([...(fields ?? [])].map(([name, value]) => [name, decodeValue(value)]));
}

function decodeValue(value: JsonValue): CloudValue {
  // Takes the first entry as type and content. Anything but an object, or an empty one, leaves the
  // type undefined and decodes to null.
  const [valueType, content] = value instanceof JsonObject ? ([...value][0] ?? []) : [];
  switch (valueType) {
    case "integerValue":
    case "doubleValue":
      return Number(toPlainValue(content!));
    case "timestampValue":
      return new Date(String(content));
    case "arrayValue":
      return (content as JsonObject).list("values", []).map(decodeValue);
    case "mapValue":
      return decodeFields((content as JsonObject).object("fields", undefined));
    case "stringValue":
    case "booleanValue":
      return content as string | boolean;
    default:
      return null;
  }
}

/**
 * Doubles backslashes before escaping backquotes; the other way round, the escapes themselves
 * would be doubled. Quoting keeps the dot in a field named "a.b" from separating path segments.
 */
const quoteFieldName = (name: string) =>
  /^[A-Za-z_]\w*$/.test(name) ? name : `\`${name.replaceAll("\\", "\\\\").replaceAll("`", "\\`")}\``;

const isMap = (value: CloudValue): value is CloudFields =>
  typeof value === "object" && value !== null && !Array.isArray(value) && !(value instanceof Date);

/** Returns the paths of all values except maps with entries. A merge only replaces the values at these paths. */
export function getLeafFieldPaths(fields: CloudFields, parentPath = ""): string[] {
  return Object.entries(fields).flatMap(([name, value]) => {
    const path = parentPath + quoteFieldName(name);
    // For { a: { b: 1, c: {} }, d: [2] } the paths are a.b, a.c and d. An empty map needs its own
    // path, since it has no entry that could stand for it.
    return isMap(value) && Object.keys(value).length > 0 ? getLeafFieldPaths(value, `${path}.`) : [path];
  });
}

/**
 * Leaves out the null values inside the top-level maps. Their paths are still sent, so the cloud deletes these entries.
 */
export const omitNullsInTopLevelMaps = (fields: CloudFields): CloudFields =>
  Object.fromEntries(
    Object.entries(fields).map(([name, value]) => [
      name,
      isMap(value) ? Object.fromEntries(Object.entries(value).filter(([, entry]) => entry !== null)) : value,
    ]),
  );
