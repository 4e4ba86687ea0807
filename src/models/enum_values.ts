import type { Field } from "./record.ts";

/** Pairs of a text in the game's JSON and the app's value for it. `map` finds the value, `reverse` the text. */
export class EnumValues<T> {
  readonly map: ReadonlyMap<string, T>;
  private _reverse: ReadonlyMap<T, string> | undefined;

  constructor(map: Iterable<readonly [string, T]>) {
    this.map = new Map(map);
  }

  get reverse(): ReadonlyMap<T, string> {
    this._reverse ??= new Map([...this.map].map(([text, value]) => [value, text]));
    return this._reverse;
  }
}

/** A record's field whose JSON text stands for one of these values. Unknown texts are read as null. */
export const enumField = <T>(values: EnumValues<T>): Field<T | null> => ({
  readField(json, key) {
    const value = json.get(key);
    return typeof value === "string" ? (values.map.get(value) ?? null) : null;
  },
  writeField: (value) => (value === null ? null : (values.reverse.get(value) ?? null)),
  createEmptyValue: () => null,
});
