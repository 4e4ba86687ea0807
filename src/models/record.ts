/**
 * Typed readers and writers for JSON objects from servers and storage, called records. `record()` takes a table of
 * fields by JSON key. The table also defines the TypeScript type, with the keys in camel case ("forum_posts" becomes
 * `forumPosts`).
 *
 *     export const Married = record({ spouse_id: nullable(int), spouse_name: nullable(text) });
 *     export type Married = RecordOf<typeof Married>;
 *     Married.fromJson(json).spouseId;  writeJson(Married.toJson(married));
 */
import {
  JsonError,
  JsonObject,
  type JsonValue,
  type JsonWritable,
  RealNumber,
  writeJson,
} from "../utils/exact_json.ts";

/** Reads and writes one type of value. `typeName` describes the type in error messages. */
export interface ValueType<T> {
  typeName: string;
  /** Returns undefined if the JSON value has another type. A record throws instead if one of its fields is invalid. */
  readValueOrUndefined(value: JsonValue): T | undefined;
  writeValue(value: T): JsonWritable;
}

/** Reads and writes one field of a record. Unlike a `ValueType`, it defines what a missing value means. */
export interface Field<T> {
  readField(json: JsonObject, key: string): T;
  /** Converts the value to JSON. Returns undefined if the written JSON shall not contain the field's key. */
  convertFieldToJson(value: T): JsonWritable;
  /** Returns the field's value in an empty record. */
  createValueForEmptyRecord(): T;
}

type CamelCase<K extends string> = K extends `_${infer R}`
  ? CamelCase<R>
  : K extends `${infer A}${"_" | "-"}${infer B}`
    ? `${A}${Capitalize<CamelCase<B>>}`
    : K;

type FieldsByKey = Record<string, Field<unknown>>;
type RecordValues<F extends FieldsByKey> = {
  [K in keyof F & string as CamelCase<K>]: F[K] extends Field<infer T> ? T : never;
};

export interface RecordType<T> extends ValueType<T> {
  /** Throws a `JsonError` with the path of the first invalid value. */
  fromJson(json: JsonObject): T;
  toJson(value: T): Map<string, JsonWritable>;
  /** Returns a record whose fields all have their default value or null. */
  createEmptyRecord(): T;
}

export type RecordOf<R> = R extends { fromJson(json: JsonObject): infer T } ? T : never;

const toCamelCase = (key: string) =>
  key.replace(/^_/, "").replace(/[_-]+(.)/g, (_, next: string) => next.toUpperCase());

export function record<F extends FieldsByKey>(fields: F): RecordType<RecordValues<F>> & { fields: F } {
  type T = RecordValues<F>;
  const fieldDescriptions = Object.entries(fields).map(([key, field]) => ({ key, name: toCamelCase(key), field }));
  const fromJson = (json: JsonObject) => {
    const values: Record<string, unknown> = {};
    for (const { key, name, field } of fieldDescriptions) values[name] = field.readField(json, key);
    return values as T;
  };
  const toJson = (value: T) => {
    const members = new Map<string, JsonWritable>();
    for (const { key, name, field } of fieldDescriptions) {
      const member = field.convertFieldToJson((value as Record<string, unknown>)[name]);
      if (member !== undefined) members.set(key, member);
    }
    return members;
  };
  return {
    fields,
    typeName: "an object",
    readValueOrUndefined: (value) => (value instanceof JsonObject ? fromJson(value) : undefined),
    writeValue: toJson,
    fromJson,
    toJson,
    createEmptyRecord: () =>
      Object.fromEntries(fieldDescriptions.map(({ name, field }) => [name, field.createValueForEmptyRecord()])) as T,
  };
}

/**
 * Returns a function that converts a record to JSON text and caches the text for each object. Speeds up storing long
 * lists of which few elements have changed. Records must be replaced, not changed in place, or the text is outdated.
 */
export function createCachedSerializer<T extends object>({ toJson }: RecordType<T>): (value: T) => string {
  const cachedTexts = new WeakMap<T, string>();
  return (value) => {
    const text = cachedTexts.get(value) ?? writeJson(toJson(value));
    cachedTexts.set(value, text);
    return text;
  };
}

/**
 * Returns the same fields, except that a value of the wrong type counts as missing. Otherwise one such value would make
 * the whole record unreadable.
 */
export function makeFieldsIgnoreInvalidValues<F extends FieldsByKey>(fields: F): F {
  const ignoreErrors = (field: Field<unknown>): Field<unknown> => ({
    ...field,
    readField(json, key) {
      try {
        return field.readField(json, key);
      } catch {
        return field.createValueForEmptyRecord();
      }
    },
  });
  return Object.fromEntries(Object.entries(fields).map(([key, field]) => [key, ignoreErrors(field)])) as F;
}

// Value types: each reads and writes one type of JSON value.

const writeUnchanged = <T extends JsonWritable>(value: T): JsonWritable => value;

export const text: ValueType<string> = {
  typeName: "a text",
  readValueOrUndefined: (value) => (typeof value === "string" ? value : undefined),
  writeValue: writeUnchanged,
};
export const bool: ValueType<boolean> = {
  typeName: "true or false",
  readValueOrUndefined: (value) => (typeof value === "boolean" ? value : undefined),
  writeValue: writeUnchanged,
};
/** An integer. Numbers written with a fraction or exponent, such as 10.0, are refused. */
export const int: ValueType<number> = {
  typeName: "an integer",
  readValueOrUndefined: (value) =>
    typeof value === "number" ? value : typeof value === "bigint" ? Number(value) : undefined,
  writeValue: writeUnchanged,
};
/** An integer that is moved into this range when read. Imported backups may contain values outside of it. */
export const clampedInt = (min: number, max: number): ValueType<number> => ({
  ...int,
  readValueOrUndefined(value) {
    const parsedNumber = int.readValueOrUndefined(value);
    return parsedNumber === undefined ? undefined : Math.min(max, Math.max(min, parsedNumber));
  },
});
const readJsonNumberOrUndefined = (value: JsonValue) =>
  value instanceof RealNumber ? value.value : int.readValueOrUndefined(value);
/** Any number. It is always written with a fraction, e.g. 3 as 3.0. */
export const real: ValueType<number> = {
  typeName: "a number",
  readValueOrUndefined: readJsonNumberOrUndefined,
  writeValue: (value) => new RealNumber(value),
};
/** A number written with a fraction or an exponent, such as 3.0. Integers such as 3 are refused. */
export const realWithRequiredFraction: ValueType<number> = {
  typeName: "a number with a fraction",
  readValueOrUndefined: (value) => (value instanceof RealNumber ? value.value : undefined),
  writeValue: (value) => new RealNumber(value),
};
/** Any number, read without its fraction: 2.9 becomes 2. */
export const truncatedInt: ValueType<number> = {
  typeName: "a number",
  readValueOrUndefined: (value) => {
    const number = readJsonNumberOrUndefined(value);
    return number === undefined ? undefined : Math.trunc(number);
  },
  writeValue: writeUnchanged,
};
/** Any value, read as text. The game sends a name such as "42" as a number. */
export const anyAsText: ValueType<string> = {
  typeName: "a value",
  readValueOrUndefined: (value) => (typeof value === "string" ? value : writeJson(value)),
  writeValue: writeUnchanged,
};
export const anyList: ValueType<JsonValue[]> = {
  typeName: "a list",
  readValueOrUndefined: (value) => (Array.isArray(value) ? value : undefined),
  writeValue: writeUnchanged,
};
/**
 * The digits for microseconds in dates that were read. A `Date` can't hold them, but dates have to be written
 * unchanged.
 */
const microsecondDigitsByDate = new WeakMap<Date, string>();

/**
 * A date and time such as "2019-01-14 19:38:48", also with a "T" between them. Local time unless a time zone is given.
 */
export const isoDateTime: ValueType<Date> = {
  typeName: "a date and time",
  readValueOrUndefined: (value) => {
    if (
      typeof value !== "string" ||
      !/^\d{4}-\d\d-\d\d([ T]\d\d(:\d\d(:\d\d(\.\d+)?)?)?(Z|[+-]\d\d:?\d\d)?)?$/.test(value)
    ) {
      return undefined;
    }
    const date = new Date(value.length === 10 ? `${value}T00:00:00` : value.replace(" ", "T"));
    if (Number.isNaN(date.getTime())) return undefined;
    const microsecondDigits = /\.\d{3}(\d{1,3})/.exec(value)?.[1]?.padEnd(3, "0") ?? "000";
    if (microsecondDigits !== "000") microsecondDigitsByDate.set(date, microsecondDigits);
    return date;
  },
  writeValue: (value) => formatLocalIso(value) + (microsecondDigitsByDate.get(value) ?? ""),
};

/** A date that JSON contains as epoch milliseconds. */
export const epochMilliseconds: ValueType<Date> = {
  typeName: "an integer",
  readValueOrUndefined: (value) =>
    typeof value === "number" && Math.abs(value) <= 8.64e15 ? new Date(value) : undefined,
  writeValue: (value) => Math.floor(value.getTime()),
};

/** Formats a date in local time with milliseconds, without a time zone. */
function formatLocalIso(date: Date): string {
  const localDate = new Date(date.getTime() - date.getTimezoneOffset() * 60_000);
  return localDate.toISOString().slice(0, -1);
}

export const listOf = <T>(element: ValueType<T>): ValueType<T[]> => ({
  typeName: `a list, each ${element.typeName}`,
  readValueOrUndefined(value) {
    if (!Array.isArray(value)) return undefined;
    const list: T[] = [];
    for (const one of value) {
      const readElement = one === null ? undefined : element.readValueOrUndefined(one);
      if (readElement === undefined) return undefined;
      list.push(readElement);
    }
    return list;
  },
  writeValue: (value) => value.map((one) => element.writeValue(one)),
});

/** An object with arbitrary keys, read as a map in the order of the response. */
export const mapOf = <T>(member: ValueType<T>): ValueType<Map<string, T>> => ({
  typeName: `an object, each member ${member.typeName}`,
  readValueOrUndefined(value) {
    if (!(value instanceof JsonObject)) return undefined;
    const map = new Map<string, T>();
    for (const [key, element] of value) {
      const readMember = element === null ? undefined : member.readValueOrUndefined(element);
      if (readMember === undefined) return undefined;
      map.set(key, readMember);
    }
    return map;
  },
  writeValue: (value) => new Map([...value].map(([key, element]) => [key, member.writeValue(element)])),
});

/** Like `mapOf`, but also accepts the empty list that the game sends instead of an empty object. */
export const mapTypeAcceptingEmptyList = <T>(member: ValueType<T>): ValueType<Map<string, T>> => {
  const mapType = mapOf(member);
  const isEmptyList = (value: JsonValue) => Array.isArray(value) && value.length === 0;
  return {
    ...mapType,
    readValueOrUndefined: (value) => (isEmptyList(value) ? new Map() : mapType.readValueOrUndefined(value)),
  };
};

/** Like the record type `valueType`, but also accepts a list, which the game sends instead of an empty object. */
export const recordOrEmptyIfList = <T>(valueType: ValueType<T>, createEmptyRecord: () => T): ValueType<T> => ({
  ...valueType,
  readValueOrUndefined: (value) => (Array.isArray(value) ? createEmptyRecord() : valueType.readValueOrUndefined(value)),
});

// Fields. In all of them, a JSON null counts as missing.

function createFieldFromValueType<T, M>(
  valueType: ValueType<T>,
  getDefaultValue: (json: JsonObject, key: string) => M,
  createValueForEmptyRecord: () => T | M,
): Field<T | M> {
  return {
    readField(json, key) {
      const value = json.get(key);
      if (value === undefined || value === null) return getDefaultValue(json, key);
      const fieldValue = valueType.readValueOrUndefined(value);
      if (fieldValue === undefined) throw new JsonError(`${json.getPathForErrors(key)}: not ${valueType.typeName}`);
      return fieldValue;
    },
    convertFieldToJson: (value) => (value === null || value === undefined ? null : valueType.writeValue(value as T)),
    createValueForEmptyRecord,
  };
}

/** A field that must exist. Reading throws if it is missing or of the wrong type. */
export const required = <T>(valueType: ValueType<T>): Field<T> =>
  createFieldFromValueType<T, never>(
    valueType,
    (json, key) => {
      throw new JsonError(`${json.getPathForErrors(key)}: missing, must be ${valueType.typeName}`);
    },
    () => null as T,
  );

/** A field that is read as null if missing. Reading throws if the value has the wrong type. */
export const nullable = <T>(valueType: ValueType<T>): Field<T | null> =>
  createFieldFromValueType(
    valueType,
    () => null,
    () => null,
  );

/** A field that gets a default value if missing. Reading throws if the value has the wrong type. */
export const withDefault = <T>(valueType: ValueType<T>, defaultValue: T | (() => T)): Field<T> => {
  const createDefault = defaultValue instanceof Function ? defaultValue : () => defaultValue;
  return createFieldFromValueType(valueType, createDefault, createDefault);
};

/** A field that is read as null if missing or of the wrong type. */
export const nullIfInvalid = <T>(valueType: ValueType<T>): Field<T | null> => ({
  readField(json, key) {
    const value = json.get(key);
    return value === undefined || value === null ? null : (valueType.readValueOrUndefined(value) ?? null);
  },
  convertFieldToJson: (value) => (value === null || value === undefined ? null : valueType.writeValue(value)),
  createValueForEmptyRecord: () => null,
});

/** A field that keeps whatever JSON value it has, or null if missing. */
export const anyJsonOrNull: Field<JsonValue> = {
  readField: (json, key) => json.get(key) ?? null,
  convertFieldToJson: (value) => value ?? null,
  createValueForEmptyRecord: () => null,
};

/** A field that is neither read from JSON nor written. The app fills it in. */
export const memoryOnly = <T>(createInitial: () => T): Field<T> => ({
  readField: createInitial,
  convertFieldToJson: () => undefined,
  createValueForEmptyRecord: createInitial,
});
