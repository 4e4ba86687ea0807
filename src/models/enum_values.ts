import type { Field } from "./record.ts";

/**
 * Pairs of a text in the game's JSON and the app's value for it. `textToValueMap` finds the value, `reverse` the text.
 */
export class EnumValues<T> {
  readonly textToValueMap: ReadonlyMap<string, T>;
  private _valueToTextMap: ReadonlyMap<T, string> | undefined;

  constructor(map: Iterable<readonly [string, T]>) {
    this.textToValueMap = new Map(map);
  }

  get reverse(): ReadonlyMap<T, string> {
    this._valueToTextMap ??= new Map([...this.textToValueMap].map(([text, value]) => [value, text]));
    return this._valueToTextMap;
  }
}

/** A record's field whose JSON text stands for one of these values. Unknown texts are read as null. */
export const enumField = <T>(values: EnumValues<T>): Field<T | null> => ({
  readField(json, key) {
    const value = json.get(key);
    return typeof value === "string" ? (values.textToValueMap.get(value) ?? null) : null;
  },
  convertFieldToJson: (value) => (value === null ? null : (values.reverse.get(value) ?? null)),
  createValueForEmptyRecord: () => null,
});
