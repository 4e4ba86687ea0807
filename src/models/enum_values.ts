import type { Field } from "./record.ts";

/** Maps texts to values and back. */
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

/** A text field with a fixed set of values. Unknown texts become null. */
export const enumField = <T>(values: EnumValues<T>): Field<T | null> => ({
  readField(json, key) {
    const value = json.get(key);
    return typeof value === "string" ? (values.map.get(value) ?? null) : null;
  },
  writeField: (value) => (value === null ? null : (values.reverse.get(value) ?? null)),
  createEmptyValue: () => null,
});
