/**
 * JSON as the game and the stored files mean it. Plain `JSON.parse` sorts numeric keys, can't tell 10 from 10.0 and
 * rounds integers above 2^53; replies keyed by player ids and records that are written back need all three.
 */

export type JsonValue = null | boolean | string | number | bigint | Real | JsonValue[] | JsonObject;

/** A number written with a fraction or an exponent. Write `new Real(10)` to get "10.0". */
export class Real {
  readonly value: number;
  constructor(value: number) {
    this.value = value;
  }
}

/** Says where a value is not what its reader needs. It never holds the value: replies carry secrets. */
export class JsonError extends Error {
  override readonly name = "JsonError";
}

const numberOf = (value: JsonValue | undefined): number | undefined =>
  typeof value === "number"
    ? value
    : value instanceof Real
      ? value.value
      : typeof value === "bigint"
        ? Number(value)
        : undefined;

/** Lenient readers: the value when it is of that kind, else undefined. */
export const asInt = (v: JsonValue | undefined) => (v instanceof Real ? undefined : numberOf(v));
export const asText = (v: JsonValue | undefined) => (typeof v === "string" ? v : undefined);
export const asBool = (v: JsonValue | undefined) => (typeof v === "boolean" ? v : undefined);
export const asObject = (v: JsonValue | undefined) => (v instanceof JsonObject ? v : undefined);
export const asList = (v: JsonValue | undefined) => (Array.isArray(v) ? v : undefined);

/**
 * An object whose keys stay in their order. The typed readers (`int`, `text`, ...) are strict: a value of another kind
 * throws, with its path. A missing key or a null throws too, unless a second argument says what to return then.
 */
export class JsonObject {
  readonly entries: Map<string, JsonValue>;
  private _up: JsonObject | undefined;
  private _slot = "";

  constructor(entries?: Iterable<readonly [string, JsonValue]>) {
    this.entries = new Map(entries);
  }

  get size() {
    return this.entries.size;
  }
  get(key: string): JsonValue | undefined {
    return this.entries.get(key);
  }
  /** True for a key with any value but null. */
  has(key: string) {
    return this.entries.get(key) != null;
  }
  set(key: string, value: JsonValue): this {
    this.entries.set(key, value);
    return this;
  }
  [Symbol.iterator]() {
    return this.entries[Symbol.iterator]();
  }

  /** Remembers where this object stands, so that errors can say it. The parser calls it. */
  within(up: JsonObject | undefined, slot: string): this {
    this._up = up;
    this._slot = slot;
    return this;
  }
  path(key?: string): string {
    const own = this._up ? this._up.path(this._slot) : this._slot;
    return key === undefined ? own : own ? `${own}.${key}` : key;
  }

  int(key: string): number;
  int<D>(key: string, missing: D): number | D;
  int(key: string, ...missing: unknown[]) {
    return this._read(key, "an integer", asInt, missing);
  }
  /** Any number, whole or not. */
  number(key: string): number;
  number<D>(key: string, missing: D): number | D;
  number(key: string, ...missing: unknown[]) {
    return this._read(key, "a number", numberOf, missing);
  }
  text(key: string): string;
  text<D>(key: string, missing: D): string | D;
  text(key: string, ...missing: unknown[]) {
    return this._read(key, "a text", asText, missing);
  }
  bool(key: string): boolean;
  bool<D>(key: string, missing: D): boolean | D;
  bool(key: string, ...missing: unknown[]) {
    return this._read(key, "true or false", asBool, missing);
  }
  object(key: string): JsonObject;
  object<D>(key: string, missing: D): JsonObject | D;
  object(key: string, ...missing: unknown[]) {
    return this._read(key, "an object", asObject, missing);
  }
  list(key: string): JsonValue[];
  list<D>(key: string, missing: D): JsonValue[] | D;
  list(key: string, ...missing: unknown[]) {
    return this._read(key, "a list", asList, missing);
  }
  texts(key: string): string[];
  texts<D>(key: string, missing: D): string[] | D;
  texts(key: string, ...missing: unknown[]) {
    return this._read(key, "a list of texts", (v) => allOf(v, asText), missing);
  }
  objects(key: string): JsonObject[];
  objects<D>(key: string, missing: D): JsonObject[] | D;
  objects(key: string, ...missing: unknown[]) {
    return this._read(key, "a list of objects", (v) => allOf(v, asObject), missing);
  }

  private _read(key: string, kind: string, as: (v: JsonValue) => unknown, missing: unknown[]) {
    const raw = this.entries.get(key);
    if (raw == null) {
      if (missing.length > 0) return missing[0] as never;
      throw new JsonError(`${this.path(key)}: missing, must be ${kind}`);
    }
    const value = as(raw);
    if (value === undefined) throw new JsonError(`${this.path(key)}: not ${kind}`);
    return value as never;
  }
}

function allOf<T>(value: JsonValue, as: (v: JsonValue) => T | undefined): T[] | undefined {
  if (!Array.isArray(value)) return undefined;
  const result: T[] = [];
  for (const element of value) {
    const read = as(element);
    if (read === undefined) return undefined;
    result.push(read);
  }
  return result;
}

// biome-ignore lint/suspicious/noControlCharactersInRegex: JSON forbids them in texts
const plainText = /[^"\\\u0000-\u001f]*/y;
const numeral = /-?(?:0|[1-9]\d*)(\.\d+)?([eE][+-]?\d+)?/y;
const deepest = 500;

class Parser {
  private readonly _text: string;
  private _at = 0;

  constructor(text: string) {
    this._text = text;
  }

  document(): JsonValue {
    const value = this._value(undefined, "", 0);
    this._skip();
    if (this._at < this._text.length) this._fail();
    return value;
  }

  private _fail(): never {
    throw new JsonError(`not JSON at character ${this._at}`);
  }

  private _skip() {
    for (;;) {
      const c = this._text.charCodeAt(this._at);
      if (c !== 32 && c !== 10 && c !== 13 && c !== 9) return;
      this._at++;
    }
  }

  private _value(up: JsonObject | undefined, slot: string, depth: number): JsonValue {
    if (depth > deepest) this._fail();
    this._skip();
    const c = this._text[this._at];
    if (c === '"') return this._string();
    if (c === "{") return this._object(up, slot, depth);
    if (c === "[") return this._list(up, slot, depth);
    if (c === "t") return this._word("true", true);
    if (c === "f") return this._word("false", false);
    if (c === "n") return this._word("null", null);
    return this._number();
  }

  private _word<T>(word: string, value: T): T {
    if (!this._text.startsWith(word, this._at)) this._fail();
    this._at += word.length;
    return value;
  }

  private _number(): JsonValue {
    numeral.lastIndex = this._at;
    const match = numeral.exec(this._text);
    if (!match) this._fail();
    this._at = numeral.lastIndex;
    const value = Number(match[0]);
    if (match[1] !== undefined || match[2] !== undefined) return new Real(value);
    return Number.isSafeInteger(value) ? value : BigInt(match[0]);
  }

  private _string(): string {
    const start = this._at++;
    plainText.lastIndex = this._at;
    plainText.test(this._text);
    this._at = plainText.lastIndex;
    if (this._text[this._at] === '"') return this._text.slice(start + 1, this._at++);
    while (this._text[this._at] === "\\") {
      plainText.lastIndex = this._at + 2;
      plainText.test(this._text);
      this._at = plainText.lastIndex;
    }
    if (this._text[this._at] !== '"') this._fail();
    this._at++;
    try {
      return JSON.parse(this._text.slice(start, this._at));
    } catch {
      return this._fail();
    }
  }

  private _object(up: JsonObject | undefined, slot: string, depth: number): JsonObject {
    const object = new JsonObject().within(up, slot);
    this._at++;
    this._skip();
    if (this._text[this._at] === "}") {
      this._at++;
      return object;
    }
    for (;;) {
      this._skip();
      if (this._text[this._at] !== '"') this._fail();
      const key = this._string();
      this._skip();
      if (this._text[this._at++] !== ":") this._fail();
      object.entries.set(key, this._value(object, key, depth + 1));
      this._skip();
      const c = this._text[this._at++];
      if (c === "}") return object;
      if (c !== ",") this._fail();
    }
  }

  private _list(up: JsonObject | undefined, slot: string, depth: number): JsonValue[] {
    const list: JsonValue[] = [];
    this._at++;
    this._skip();
    if (this._text[this._at] === "]") {
      this._at++;
      return list;
    }
    for (;;) {
      list.push(this._value(up, `${slot}[${list.length}]`, depth + 1));
      this._skip();
      const c = this._text[this._at++];
      if (c === "]") return list;
      if (c !== ",") this._fail();
    }
  }
}

export const readJson = (text: string): JsonValue => new Parser(text).document();

export function readJsonObject(text: string): JsonObject {
  const value = readJson(text);
  if (value instanceof JsonObject) return value;
  throw new JsonError("not an object");
}

/** What can be written. An `undefined` member is left out; anything with `toJson` writes what that gives. */
export type Writable =
  | JsonValue
  | undefined
  | { toJson(): Writable }
  | ReadonlyMap<string, Writable>
  | readonly Writable[]
  | { readonly [key: string]: Writable };

/** Writes compact JSON in the order given. Objects keyed by numbers must come as a `Map` or a `JsonObject`. */
export function writeJson(value: Writable): string {
  if (value === null || value === undefined) return "null";
  switch (typeof value) {
    case "string":
      return JSON.stringify(value);
    case "boolean":
    case "bigint":
      return String(value);
    case "number":
      if (!Number.isFinite(value)) throw new JsonError("not a finite number");
      return value === 0 ? "0" : String(value);
  }
  if (value instanceof Real) return writeReal(value.value);
  if (Array.isArray(value)) return `[${value.map(writeJson).join(",")}]`;
  if (typeof (value as { toJson?: unknown }).toJson === "function") {
    return writeJson((value as { toJson(): Writable }).toJson());
  }
  const members =
    value instanceof JsonObject ? value.entries : value instanceof Map ? value : Object.entries(value as object);
  const parts: string[] = [];
  for (const [key, member] of members as Iterable<[string, Writable]>) {
    if (member !== undefined) parts.push(`${JSON.stringify(key)}:${writeJson(member)}`);
  }
  return `{${parts.join(",")}}`;
}

function writeReal(value: number): string {
  if (!Number.isFinite(value)) throw new JsonError("not a finite number");
  const text = Object.is(value, -0) ? "-0" : String(value);
  return /[.e]/.test(text) ? text : `${text}.0`;
}

/** Plain JavaScript values, for code that needs neither order nor the kind of a number. */
export function toPlain(value: JsonValue): unknown {
  if (value instanceof Real) return value.value;
  if (Array.isArray(value)) return value.map(toPlain);
  if (!(value instanceof JsonObject)) return value;
  return Object.fromEntries([...value.entries].map(([key, member]) => [key, toPlain(member)]));
}
