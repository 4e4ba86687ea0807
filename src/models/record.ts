/**
 * Records are plain objects described by a table of fields: one table reads the game's reply, writes the stored form and
 * gives the type. Fields are named after their keys in lower camel case ("forum_posts" is `forumPosts`).
 *
 *     export const Married = record({ spouse_id: maybe(int), spouse_name: maybe(text) });
 *     export type Married = RecordOf<typeof Married>;
 *     Married.fromJson(json).spouseId;  writeJson(Married.toJson(married));
 */
import { JsonError, JsonObject, type JsonValue, Real, type Writable, writeJson } from "../utils/exact_json.ts";

/** How one value is read and written. `kind` is for the error text. */
export interface Kind<T> {
  kind: string;
  /** Undefined: not of this kind. A nested record may throw with its own place. */
  read(value: JsonValue): T | undefined;
  write(value: T): Writable;
}

export interface Field<T> {
  read(json: JsonObject, key: string): T;
  /** Undefined: the key is left out. */
  write(value: T): Writable;
  /** What the field holds in an empty record. */
  empty(): T;
}

type Camel<K extends string> = K extends `_${infer R}`
  ? Camel<R>
  : K extends `${infer A}${"_" | "-"}${infer B}`
    ? `${A}${Capitalize<Camel<B>>}`
    : K;

type Fields = Record<string, Field<unknown>>;
type Values<F extends Fields> = { [K in keyof F & string as Camel<K>]: F[K] extends Field<infer T> ? T : never };

export interface RecordKind<T> extends Kind<T> {
  /** Throws a JsonError that names the place of the first value that breaks its rule. */
  fromJson(json: JsonObject): T;
  toJson(value: T): Map<string, Writable>;
  /** Every field missing or at its default. */
  empty(): T;
}

export type RecordOf<R> = R extends { fromJson(json: JsonObject): infer T } ? T : never;

const camel = (key: string) => key.replace(/^_/, "").replace(/[_-]+(.)/g, (_, next: string) => next.toUpperCase());

export function record<F extends Fields>(fields: F): RecordKind<Values<F>> & { fields: F } {
  type T = Values<F>;
  const table = Object.entries(fields).map(([key, field]) => ({ key, name: camel(key), field }));
  const fromJson = (json: JsonObject) => {
    const values: Record<string, unknown> = {};
    for (const { key, name, field } of table) values[name] = field.read(json, key);
    return values as T;
  };
  const toJson = (value: T) => {
    const members = new Map<string, Writable>();
    for (const { key, name, field } of table) {
      const member = field.write((value as Record<string, unknown>)[name]);
      if (member !== undefined) members.set(key, member);
    }
    return members;
  };
  return {
    fields,
    kind: "an object",
    read: (value) => (value instanceof JsonObject ? fromJson(value) : undefined),
    write: toJson,
    fromJson,
    toJson,
    empty: () => Object.fromEntries(table.map(({ name, field }) => [name, field.empty()])) as T,
  };
}

/** Writes the records of a long list that is stored often, each once: a change must give another record. */
export function writtenOnce<T extends object>({ toJson }: RecordKind<T>): (value: T) => string {
  const written = new WeakMap<T, string>();
  return (value) => {
    const text = written.get(value) ?? writeJson(toJson(value));
    written.set(value, text);
    return text;
  };
}

/** The same fields, but a value of another kind counts as missing instead of failing the read. */
export function lenient<F extends Fields>(fields: F): F {
  const forgiving = (field: Field<unknown>): Field<unknown> => ({
    ...field,
    read(json, key) {
      try {
        return field.read(json, key);
      } catch {
        return field.empty();
      }
    },
  });
  return Object.fromEntries(Object.entries(fields).map(([key, field]) => [key, forgiving(field)])) as F;
}

// Kinds of value.

const same = <T extends Writable>(value: T): Writable => value;

export const text: Kind<string> = {
  kind: "a text",
  read: (value) => (typeof value === "string" ? value : undefined),
  write: same,
};
export const bool: Kind<boolean> = {
  kind: "true or false",
  read: (value) => (typeof value === "boolean" ? value : undefined),
  write: same,
};
/** Written without fraction or exponent: 10.0 is none. */
export const int: Kind<number> = {
  kind: "an integer",
  read: (value) => (typeof value === "number" ? value : typeof value === "bigint" ? Number(value) : undefined),
  write: same,
};
/** One that is out of bounds, as it may come from a stranger's backup, counts as the nearest within them. */
export const within = (least: number, most: number): Kind<number> => ({
  ...int,
  read(value) {
    const number = int.read(value);
    return number === undefined ? undefined : Math.min(most, Math.max(least, number));
  },
});
const anyNumber = (value: JsonValue) => (value instanceof Real ? value.value : int.read(value));
/** Any number; written so that it reads back as a real. */
export const real: Kind<number> = { kind: "a number", read: anyNumber, write: (value) => new Real(value) };
/** Only a number written with a fraction or an exponent. */
export const strictReal: Kind<number> = {
  kind: "a number with a fraction",
  read: (value) => (value instanceof Real ? value.value : undefined),
  write: (value) => new Real(value),
};
/** Any number, cut to its whole part. */
export const wholeOf: Kind<number> = {
  kind: "a number",
  read: (value) => {
    const number = anyNumber(value);
    return number === undefined ? undefined : Math.trunc(number);
  },
  write: same,
};
/** The text form of whatever is there: the game sends a name like "42" as a number. */
export const asText: Kind<string> = {
  kind: "a value",
  read: (value) => (typeof value === "string" ? value : writeJson(value)),
  write: same,
};
export const anyList: Kind<JsonValue[]> = {
  kind: "a list",
  read: (value) => (Array.isArray(value) ? value : undefined),
  write: same,
};
/** A `Date` ends at the millisecond; the three digits below it are kept here for when it is written again. */
const microseconds = new WeakMap<Date, string>();

/** A date and time, "2019-01-14 19:38:48" or with a "T"; without a zone it is local. */
export const dateTime: Kind<Date> = {
  kind: "a date and time",
  read: (value) => {
    if (
      typeof value !== "string" ||
      !/^\d{4}-\d\d-\d\d([ T]\d\d(:\d\d(:\d\d(\.\d+)?)?)?(Z|[+-]\d\d:?\d\d)?)?$/.test(value)
    ) {
      return undefined;
    }
    const date = new Date(value.length === 10 ? `${value}T00:00:00` : value.replace(" ", "T"));
    if (Number.isNaN(date.getTime())) return undefined;
    const finer = /\.\d{3}(\d{1,3})/.exec(value)?.[1]?.padEnd(3, "0") ?? "000";
    if (finer !== "000") microseconds.set(date, finer);
    return date;
  },
  write: (value) => localIso(value) + (microseconds.get(value) ?? ""),
};

/** Since the epoch. */
export const milliseconds: Kind<Date> = {
  kind: "an integer",
  read: (value) => (typeof value === "number" && Math.abs(value) <= 8.64e15 ? new Date(value) : undefined),
  write: (value) => Math.floor(value.getTime()),
};

/** As the date would be written by hand: local, with milliseconds. */
function localIso(date: Date): string {
  const local = new Date(date.getTime() - date.getTimezoneOffset() * 60_000);
  return local.toISOString().slice(0, -1);
}

export const listOf = <T>(element: Kind<T>): Kind<T[]> => ({
  kind: `a list, each ${element.kind}`,
  read(value) {
    if (!Array.isArray(value)) return undefined;
    const list: T[] = [];
    for (const one of value) {
      const read = one === null ? undefined : element.read(one);
      if (read === undefined) return undefined;
      list.push(read);
    }
    return list;
  },
  write: (value) => value.map((one) => element.write(one)),
});

/** Members by key, in the order of the reply. */
export const mapOf = <T>(member: Kind<T>): Kind<Map<string, T>> => ({
  kind: `an object, each member ${member.kind}`,
  read(value) {
    if (!(value instanceof JsonObject)) return undefined;
    const map = new Map<string, T>();
    for (const [key, one] of value) {
      const read = one === null ? undefined : member.read(one);
      if (read === undefined) return undefined;
      map.set(key, read);
    }
    return map;
  },
  write: (value) => new Map([...value].map(([key, one]) => [key, member.write(one)])),
});

/** The same where there may be none of them: the game then sends an empty list. */
export const mapOrNone = <T>(member: Kind<T>): Kind<Map<string, T>> => {
  const members = mapOf(member);
  const isNone = (value: JsonValue) => Array.isArray(value) && value.length === 0;
  return { ...members, read: (value) => (isNone(value) ? new Map() : members.read(value)) };
};

/** For an object that the game sends as a list when it has no members. */
export const orList = <T>(kind: Kind<T>, none: () => T): Kind<T> => ({
  ...kind,
  read: (value) => (Array.isArray(value) ? none() : kind.read(value)),
});

// What a missing value means. A JSON null counts as missing.

function strict<T, M>(kind: Kind<T>, missing: (json: JsonObject, key: string) => M, empty: () => T | M): Field<T | M> {
  return {
    read(json, key) {
      const value = json.get(key);
      if (value === undefined || value === null) return missing(json, key);
      const read = kind.read(value);
      if (read === undefined) throw new JsonError(`${json.path(key)}: not ${kind.kind}`);
      return read;
    },
    write: (value) => (value === null || value === undefined ? null : kind.write(value as T)),
    empty,
  };
}

/** Must be there. */
export const needed = <T>(kind: Kind<T>): Field<T> =>
  strict<T, never>(
    kind,
    (json, key) => {
      throw new JsonError(`${json.path(key)}: missing, must be ${kind.kind}`);
    },
    () => null as T,
  );

/** Null when it is missing; a value of another kind fails the whole read. */
export const maybe = <T>(kind: Kind<T>): Field<T | null> =>
  strict(
    kind,
    () => null,
    () => null,
  );

/** The default when it is missing; a value of another kind fails the whole read. */
export const or = <T>(kind: Kind<T>, missing: T | (() => T)): Field<T> => {
  const make = missing instanceof Function ? missing : () => missing;
  return strict(kind, make, make);
};

/** Null when it is missing or of another kind. */
export const tolerant = <T>(kind: Kind<T>): Field<T | null> => ({
  read(json, key) {
    const value = json.get(key);
    return value === undefined || value === null ? null : (kind.read(value) ?? null);
  },
  write: (value) => (value === null || value === undefined ? null : kind.write(value)),
  empty: () => null,
});

/** Held as it came and written back unchanged. */
export const asIs: Field<JsonValue> = {
  read: (json, key) => json.get(key) ?? null,
  write: (value) => value ?? null,
  empty: () => null,
};

/** Lives in memory only. */
export const notStored = <T>(start: () => T): Field<T> => ({ read: start, write: () => undefined, empty: start });
