/**
 * Reads and writes JSON without loss. `JSON.parse` sorts numeric keys, can't tell 10 from 10.0 and rounds integers
 * above 2^53. Replies keyed by player ids need the order of their keys, and stored records must be written back
 * unchanged.
 */

export type JsonValue = null | boolean | string | number | bigint | RealNumber | JsonValue[] | JsonObject;

/** A number written with a fraction or an exponent. `new RealNumber(10)` is written as "10.0". */
export class RealNumber {
  readonly value: number;
  constructor(value: number) {
    this.value = value;
  }
}

/**
 * An error with the path of a missing or wrong value. The message never contains the value, as replies may hold
 * secrets.
 */
export class JsonError extends Error {
  override readonly name = "JsonError";
  /** Index of the first character that can't be read, in a text that isn't JSON. */
  readonly position: number | undefined;

  constructor(message: string, position?: number) {
    super(message);
    this.position = position;
  }
}

const numberOrUndefined = (value: JsonValue | undefined): number | undefined =>
  typeof value === "number"
    ? value
    : value instanceof RealNumber
      ? value.value
      : typeof value === "bigint"
        ? Number(value)
        : undefined;

/** Lenient readers: each returns the value if it has the wanted type, else `undefined`. */
export const intOrUndefined = (v: JsonValue | undefined) =>
  v instanceof RealNumber ? undefined : numberOrUndefined(v);
export const textOrUndefined = (v: JsonValue | undefined) => (typeof v === "string" ? v : undefined);
export const boolOrUndefined = (v: JsonValue | undefined) => (typeof v === "boolean" ? v : undefined);
export const objectOrUndefined = (v: JsonValue | undefined) => (v instanceof JsonObject ? v : undefined);
export const listOrUndefined = (v: JsonValue | undefined) => (Array.isArray(v) ? v : undefined);

/**
 * A JSON object that keeps the order of its keys. The typed readers (`int`, `text`, ...) throw an error with the path
 * if the value has another type. They also throw for a missing key or null, unless a second argument gives the value to
 * return instead.
 */
export class JsonObject {
  readonly entries: Map<string, JsonValue>;
  private _parentForErrors: JsonObject | undefined;
  private _keyInParent = "";

  constructor(entries?: Iterable<readonly [string, JsonValue]>) {
    this.entries = new Map(entries);
  }

  get size() {
    return this.entries.size;
  }
  get(key: string): JsonValue | undefined {
    return this.entries.get(key);
  }
  /** Whether the key exists with a value other than null. */
  hasValue(key: string) {
    return this.entries.get(key) != null;
  }
  set(key: string, value: JsonValue): this {
    this.entries.set(key, value);
    return this;
  }
  [Symbol.iterator]() {
    return this.entries[Symbol.iterator]();
  }

  /** Sets where this object stands in its document, for the paths in error messages. The parser calls this method. */
  setParentAndKey(parent: JsonObject | undefined, key: string): this {
    this._parentForErrors = parent;
    this._keyInParent = key;
    return this;
  }
  getPathForErrors(key?: string): string {
    const ownPath = this._parentForErrors
      ? this._parentForErrors.getPathForErrors(this._keyInParent)
      : this._keyInParent;
    return key === undefined ? ownPath : ownPath ? `${ownPath}.${key}` : key;
  }

  int(key: string): number;
  int<D>(key: string, defaultValue: D): number | D;
  int(key: string, ...defaults: unknown[]) {
    return this._readValue(key, "an integer", intOrUndefined, defaults);
  }
  /** Returns a number, with or without a fraction. */
  number(key: string): number;
  number<D>(key: string, defaultValue: D): number | D;
  number(key: string, ...defaults: unknown[]) {
    return this._readValue(key, "a number", numberOrUndefined, defaults);
  }
  text(key: string): string;
  text<D>(key: string, defaultValue: D): string | D;
  text(key: string, ...defaults: unknown[]) {
    return this._readValue(key, "a text", textOrUndefined, defaults);
  }
  bool(key: string): boolean;
  bool<D>(key: string, defaultValue: D): boolean | D;
  bool(key: string, ...defaults: unknown[]) {
    return this._readValue(key, "true or false", boolOrUndefined, defaults);
  }
  object(key: string): JsonObject;
  object<D>(key: string, defaultValue: D): JsonObject | D;
  object(key: string, ...defaults: unknown[]) {
    return this._readValue(key, "an object", objectOrUndefined, defaults);
  }
  list(key: string): JsonValue[];
  list<D>(key: string, defaultValue: D): JsonValue[] | D;
  list(key: string, ...defaults: unknown[]) {
    return this._readValue(key, "a list", listOrUndefined, defaults);
  }
  textList(key: string): string[];
  textList<D>(key: string, defaultValue: D): string[] | D;
  textList(key: string, ...defaults: unknown[]) {
    return this._readValue(key, "a list of texts", (v) => convertElementsOrUndefined(v, textOrUndefined), defaults);
  }
  objectList(key: string): JsonObject[];
  objectList<D>(key: string, defaultValue: D): JsonObject[] | D;
  objectList(key: string, ...defaults: unknown[]) {
    return this._readValue(key, "a list of objects", (v) => convertElementsOrUndefined(v, objectOrUndefined), defaults);
  }

  private _readValue(key: string, expectedType: string, convert: (v: JsonValue) => unknown, defaults: unknown[]) {
    const storedValue = this.entries.get(key);
    if (storedValue == null) {
      if (defaults.length > 0) return defaults[0] as never;
      throw new JsonError(`${this.getPathForErrors(key)}: missing, must be ${expectedType}`);
    }
    const value = convert(storedValue);
    if (value === undefined) throw new JsonError(`${this.getPathForErrors(key)}: not ${expectedType}`);
    return value as never;
  }
}

function convertElementsOrUndefined<T>(value: JsonValue, convert: (v: JsonValue) => T | undefined): T[] | undefined {
  if (!Array.isArray(value)) return undefined;
  const convertedElements: T[] = [];
  for (const element of value) {
    const convertedElement = convert(element);
    if (convertedElement === undefined) return undefined;
    convertedElements.push(convertedElement);
  }
  return convertedElements;
}

// biome-ignore lint/suspicious/noControlCharactersInRegex: JSON forbids them in texts
const unescapedTextPattern = /[^"\\\u0000-\u001f]*/y;
const numberPattern = /-?(?:0|[1-9]\d*)(\.\d+)?([eE][+-]?\d+)?/y;
const maxNestingDepth = 500;

class Parser {
  private readonly _text: string;
  private _position = 0;

  constructor(text: string) {
    this._text = text;
  }

  parseDocument(): JsonValue {
    const value = this._parseValue(undefined, "", 0);
    this._skipWhitespace();
    if (this._position < this._text.length) this._throwError();
    return value;
  }

  private _throwError(position = this._position): never {
    throw new JsonError(`not JSON at character ${position}`, position);
  }

  private _skipWhitespace() {
    for (;;) {
      const c = this._text.charCodeAt(this._position);
      if (c !== 32 && c !== 10 && c !== 13 && c !== 9) return;
      this._position++;
    }
  }

  private _parseValue(parent: JsonObject | undefined, parentKey: string, depth: number): JsonValue {
    if (depth > maxNestingDepth) this._throwError();
    this._skipWhitespace();
    const c = this._text[this._position];
    if (c === '"') return this._parseString();
    if (c === "{") return this._parseObject(parent, parentKey, depth);
    if (c === "[") return this._parseList(parent, parentKey, depth);
    if (c === "t") return this._parseLiteral("true", true);
    if (c === "f") return this._parseLiteral("false", false);
    if (c === "n") return this._parseLiteral("null", null);
    return this._parseNumber();
  }

  private _parseLiteral<T>(word: string, value: T): T {
    if (!this._text.startsWith(word, this._position)) this._throwError();
    this._position += word.length;
    return value;
  }

  private _parseNumber(): JsonValue {
    numberPattern.lastIndex = this._position;
    const numberMatch = numberPattern.exec(this._text);
    if (!numberMatch) this._throwError();
    this._position = numberPattern.lastIndex;
    const value = Number(numberMatch[0]);
    if (numberMatch[1] !== undefined || numberMatch[2] !== undefined) return new RealNumber(value);
    return Number.isSafeInteger(value) ? value : BigInt(numberMatch[0]);
  }

  private _parseString(): string {
    const startPosition = this._position++;
    unescapedTextPattern.lastIndex = this._position;
    unescapedTextPattern.test(this._text);
    this._position = unescapedTextPattern.lastIndex;
    if (this._text[this._position] === '"') return this._text.slice(startPosition + 1, this._position++);
    while (this._text[this._position] === "\\") {
      unescapedTextPattern.lastIndex = this._position + 2;
      unescapedTextPattern.test(this._text);
      this._position = unescapedTextPattern.lastIndex;
    }
    if (this._text[this._position] !== '"') this._throwError();
    this._position++;
    try {
      return JSON.parse(this._text.slice(startPosition, this._position));
    } catch {
      return this._throwError();
    }
  }

  private _parseObject(parent: JsonObject | undefined, parentKey: string, depth: number): JsonObject {
    const object = new JsonObject().setParentAndKey(parent, parentKey);
    this._position++;
    this._skipWhitespace();
    if (this._text[this._position] === "}") {
      this._position++;
      return object;
    }
    for (;;) {
      this._skipWhitespace();
      if (this._text[this._position] !== '"') this._throwError();
      const key = this._parseString();
      this._skipWhitespace();
      if (this._text[this._position++] !== ":") this._throwError(this._position - 1);
      object.entries.set(key, this._parseValue(object, key, depth + 1));
      this._skipWhitespace();
      const c = this._text[this._position++];
      if (c === "}") return object;
      if (c !== ",") this._throwError(this._position - 1);
    }
  }

  private _parseList(parent: JsonObject | undefined, parentKey: string, depth: number): JsonValue[] {
    const list: JsonValue[] = [];
    this._position++;
    this._skipWhitespace();
    if (this._text[this._position] === "]") {
      this._position++;
      return list;
    }
    for (;;) {
      list.push(this._parseValue(parent, `${parentKey}[${list.length}]`, depth + 1));
      this._skipWhitespace();
      const c = this._text[this._position++];
      if (c === "]") return list;
      if (c !== ",") this._throwError(this._position - 1);
    }
  }
}

export const readJson = (text: string): JsonValue => new Parser(text).parseDocument();

export function readJsonObject(text: string): JsonObject {
  const value = readJson(text);
  if (value instanceof JsonObject) return value;
  throw new JsonError("not an object");
}

/**
 * Every value that `writeJson` accepts. Members that are `undefined` are left out; an object with `toJson` is written
 * as the result of that method.
 */
export type JsonWritable =
  | JsonValue
  | undefined
  | { toJson(): JsonWritable }
  | ReadonlyMap<string, JsonWritable>
  | readonly JsonWritable[]
  | { readonly [key: string]: JsonWritable };

/**
 * Writes compact JSON and keeps the order of keys. Objects with numeric keys must be a `Map` or a `JsonObject`, because
 * plain objects sort such keys.
 */
export function writeJson(value: JsonWritable): string {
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
  if (value instanceof RealNumber) return writeReal(value.value);
  if (Array.isArray(value)) return `[${value.map(writeJson).join(",")}]`;
  if (typeof (value as { toJson?: unknown }).toJson === "function") {
    return writeJson((value as { toJson(): JsonWritable }).toJson());
  }
  const members =
    value instanceof JsonObject ? value.entries : value instanceof Map ? value : Object.entries(value as object);
  const jsonParts: string[] = [];
  for (const [key, member] of members as Iterable<[string, JsonWritable]>) {
    if (member !== undefined) jsonParts.push(`${JSON.stringify(key)}:${writeJson(member)}`);
  }
  return `{${jsonParts.join(",")}}`;
}

function writeReal(value: number): string {
  if (!Number.isFinite(value)) throw new JsonError("not a finite number");
  const text = Object.is(value, -0) ? "-0" : String(value);
  return /[.e]/.test(text) ? text : `${text}.0`;
}

/**
 * Converts to plain JavaScript values, for code that needs neither the order of numeric keys nor the difference between
 * 10 and 10.0.
 */
export function toPlainValue(value: JsonValue): unknown {
  if (value instanceof RealNumber) return value.value;
  if (Array.isArray(value)) return value.map(toPlainValue);
  if (!(value instanceof JsonObject)) return value;
  return Object.fromEntries([...value.entries].map(([key, member]) => [key, toPlainValue(member)]));
}
