import { observable, runInAction } from "mobx";
import { getRawAccessors } from "../services/prefs.ts";
import { defaultSettings, type SettingKey, type ValueTypeOfSetting } from "../services/prefs_table.ts";
import { errorText, log } from "../utils/log.ts";
import { unawaited } from "../utils/unawaited.ts";

/** Defines how one setting is loaded, stored and set. */
export interface SettingField<T, S extends string | null | undefined> {
  defaultValue: T;
  loadValue(): Promise<T>;
  storeValue(value: T): Promise<void>;
  /**
   * Name of the method that sets the value. `undefined`: the field itself is writable. `null`: read-only, except for
   * methods of the class that extends the holder.
   */
  setterName: S;
  /** Key in the store, if the setting is stored as one plain value. */
  key?: SettingKey;
}

/** Defines a setting with its own functions to load and store the value. */
export function createCustomField<T, S extends string | null | undefined = undefined>(
  defaultValue: T,
  read: () => Promise<T>,
  write: (value: T) => Promise<void>,
  setterName?: S,
): SettingField<T, S> {
  return { defaultValue, loadValue: read, storeValue: write, setterName: setterName as S };
}

/** Defines a setting whose value is the same in memory and in the store. */
export function createStoredField<K extends SettingKey, S extends string | null | undefined = undefined>(
  key: K,
  setterName?: S,
) {
  const { read, write } = getRawAccessors(key);
  return { ...createCustomField<ValueTypeOfSetting<K>, S>(defaultSettings[key], read, write, setterName), key };
}

/** Defines a setting that allows only certain texts. Any other stored text is replaced by the default value. */
export function createChoiceField<T extends string, S extends string | undefined = undefined>(
  defaultValue: T,
  allowedValues: readonly T[],
  read: () => Promise<string>,
  write: (value: string) => Promise<void>,
  setterName?: S,
) {
  const readAllowedValue = async () => {
    const text = await read();
    return allowedValues.find((one) => one === text) ?? defaultValue;
  };
  return createCustomField<T, S>(defaultValue, readAllowedValue, write, setterName);
}

// biome-ignore lint/suspicious/noExplicitAny: a table has rows of every type
type SettingFields = Record<string, SettingField<any, string | null | undefined>>;
type AssignableSettingValues<R extends SettingFields> = {
  [F in keyof R as R[F]["setterName"] extends undefined ? F : never]: R[F]["defaultValue"];
};
type NonAssignableSettingValues<R extends SettingFields> = {
  readonly [F in keyof R as R[F]["setterName"] extends undefined ? never : F]: R[F]["defaultValue"];
};
type SetterMethods<R extends SettingFields> = {
  [F in keyof R as NonNullable<R[F]["setterName"]>]: (value: R[F]["defaultValue"]) => void;
};

/** The names of the boolean settings that aren't read-only. */
export type SettableBooleanFieldName<R extends SettingFields> = {
  [F in keyof R & string]: R[F]["defaultValue"] extends boolean ? (R[F]["setterName"] extends null ? never : F) : never;
}[keyof R & string];

/** Holds the values of a table of settings. Views are redrawn only when a field that they read changes. */
export class SettingsHolder<R extends SettingFields> {
  protected readonly _values: Record<string, unknown>;
  private readonly _fields: R;
  /** Fields that were set since loading began. Their loaded values are outdated and ignored. */
  private readonly _fieldsSetDuringLoad = new Set<string>();

  constructor(fields: R) {
    this._fields = fields;
    const defaults = Object.entries(fields).map(([field, { defaultValue }]) => [field, defaultValue]);
    this._values = observable(Object.fromEntries(defaults), {}, { deep: false });
  }

  /** Sets a value in memory without storing it. */
  protected _setInMemory<F extends keyof R & string>(field: F, value: R[F]["defaultValue"]) {
    this._fieldsSetDuringLoad.add(field);
    runInAction(() => {
      this._values[field] = value;
    });
  }

  /** Sets a value and starts storing it, without waiting for the store. */
  protected _setAndStore<F extends keyof R & string>(field: F, value: R[F]["defaultValue"]) {
    this._setInMemory(field, value);
    unawaited(this._fields[field]!.storeValue(value), field);
  }

  /**
   * Resets the fields with these store keys to their default values, in memory only. The keys must have been removed
   * from the store before.
   */
  protected _resetFieldsInMemory(keys: object) {
    for (const [field, { key, defaultValue }] of Object.entries(this._fields))
      if (key && key in keys) this._setInMemory(field, defaultValue);
  }

  /** Turns a boolean setting on or off by its field name, through its setter method if it has one. */
  setBooleanSetting(field: SettableBooleanFieldName<R>, on: boolean) {
    const { setterName } = this._fields[field]!;
    const self = this as unknown as Record<string, unknown>;
    if (setterName) (self[setterName] as (on: boolean) => void).call(this, on);
    else self[field] = on;
  }

  /** Loads every field, then notifies observers once. A field that can't be read keeps its default value. */
  protected async _load() {
    this._fieldsSetDuringLoad.clear();
    const loadedFields: [string, unknown][] = [];
    for (const [field, { loadValue }] of Object.entries(this._fields)) {
      try {
        loadedFields.push([field, await loadValue()]);
      } catch (error) {
        log(`The setting ${field} can't be read: ${errorText(error)}`);
      }
    }
    runInAction(() => {
      for (const [field, value] of loadedFields) if (!this._fieldsSetDuringLoad.has(field)) this._values[field] = value;
    });
  }
}

/** Returns a class to extend, with the fields and setter methods that this table defines. */
export function createSettingsHolderClass<R extends SettingFields>(fields: R) {
  class Holder extends SettingsHolder<R> {
    constructor() {
      super(fields);
    }
  }
  for (const [field, { setterName }] of Object.entries(fields)) {
    const setValue = function (this: Holder, value: never) {
      this._setAndStore(field, value);
    };
    Object.defineProperty(Holder.prototype, field, {
      configurable: true,
      get(this: Holder) {
        return this._values[field];
      },
      set: setterName === undefined ? setValue : undefined,
    });
    if (setterName) Object.defineProperty(Holder.prototype, setterName, { configurable: true, value: setValue });
  }
  return Holder as unknown as new () => SettingsHolder<R> &
    AssignableSettingValues<R> &
    NonAssignableSettingValues<R> &
    SetterMethods<R>;
}
