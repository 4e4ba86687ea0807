import { observable, runInAction } from "mobx";
import { plainAccess } from "../services/prefs.ts";
import { type SettingKey, type SettingType, settings } from "../services/prefs_table.ts";
import { errorText, log } from "../utils/log.ts";
import { unawaited } from "../utils/unawaited.ts";

/** How one setting is held: all tables of settings have such rows. */
export interface Row<T, S extends string | null | undefined> {
  start: T;
  read(): Promise<T>;
  write(value: T): Promise<void>;
  /** The name of the method that sets it. Undefined: the field itself can be set; null: the app never changes it. */
  setter: S;
  /** Where it is stored, if as one plain value. */
  key?: SettingKey;
}

export function own<T, S extends string | null | undefined = undefined>(
  start: T,
  read: () => Promise<T>,
  write: (value: T) => Promise<void>,
  setter?: S,
): Row<T, S> {
  return { start, read, write, setter: setter as S };
}

/** A setting that is held as it is stored. */
export function row<K extends SettingKey, S extends string | null | undefined = undefined>(key: K, setter?: S) {
  const { read, write } = plainAccess(key);
  return { ...own<SettingType<K>, S>(settings[key], read, write, setter), key };
}

/** One of some texts; any other stored text counts as the start value. */
export function choice<T extends string, S extends string | undefined = undefined>(
  start: T,
  all: readonly T[],
  read: () => Promise<string>,
  write: (value: string) => Promise<void>,
  setter?: S,
) {
  const known = async () => {
    const text = await read();
    return all.find((one) => one === text) ?? start;
  };
  return own<T, S>(start, known, write, setter);
}

// biome-ignore lint/suspicious/noExplicitAny: a table has rows of every type
type Rows = Record<string, Row<any, string | null | undefined>>;
type Writable<R extends Rows> = { [F in keyof R as R[F]["setter"] extends undefined ? F : never]: R[F]["start"] };
type ReadOnly<R extends Rows> = {
  readonly [F in keyof R as R[F]["setter"] extends undefined ? never : F]: R[F]["start"];
};
type Methods<R extends Rows> = { [F in keyof R as NonNullable<R[F]["setter"]>]: (value: R[F]["start"]) => void };

/** The fields that are switches. */
export type SwitchOf<R extends Rows> = {
  [F in keyof R & string]: R[F]["start"] extends boolean ? (R[F]["setter"] extends null ? never : F) : never;
}[keyof R & string];

/** The values of a table. Views are redrawn only for the fields that they read. */
export class SettingsHolder<R extends Rows> {
  protected readonly _values: Record<string, unknown>;
  private readonly _rows: R;
  /** Fields set since the load began: what it read of them is older. */
  private readonly _changed = new Set<string>();

  constructor(rows: R) {
    this._rows = rows;
    const start = Object.entries(rows).map(([field, { start }]) => [field, start]);
    this._values = observable(Object.fromEntries(start), {}, { deep: false });
  }

  /** Sets it for this run only. */
  protected _hold<F extends keyof R & string>(field: F, value: R[F]["start"]) {
    this._changed.add(field);
    runInAction(() => {
      this._values[field] = value;
    });
  }

  /** Holds the value and starts its write; nobody waits for the store. */
  protected _keep<F extends keyof R & string>(field: F, value: R[F]["start"]) {
    this._hold(field, value);
    unawaited(this._rows[field]!.write(value), field);
  }

  /** The store has emptied these keys already. */
  protected _reset(keys: object) {
    for (const [field, { key, start }] of Object.entries(this._rows)) if (key && key in keys) this._hold(field, start);
  }

  /** For rows of a page that stand in a table themselves: the same as the switch's own setter. */
  turn(field: SwitchOf<R>, on: boolean) {
    const { setter } = this._rows[field]!;
    const self = this as unknown as Record<string, unknown>;
    if (setter) (self[setter] as (on: boolean) => void).call(this, on);
    else self[field] = on;
  }

  /** Reads every field and tells its observers once. A value that can't be read leaves the start value. */
  protected async _load() {
    this._changed.clear();
    const loaded: [string, unknown][] = [];
    for (const [field, { read }] of Object.entries(this._rows)) {
      try {
        loaded.push([field, await read()]);
      } catch (error) {
        log(`The setting ${field} can't be read: ${errorText(error)}`);
      }
    }
    runInAction(() => {
      for (const [field, value] of loaded) if (!this._changed.has(field)) this._values[field] = value;
    });
  }
}

/** A class to extend, with the fields and setters of this table. */
export function holderOf<R extends Rows>(rows: R) {
  class Holder extends SettingsHolder<R> {
    constructor() {
      super(rows);
    }
  }
  for (const [field, { setter }] of Object.entries(rows)) {
    const keep = function (this: Holder, value: never) {
      this._keep(field, value);
    };
    Object.defineProperty(Holder.prototype, field, {
      configurable: true,
      get(this: Holder) {
        return this._values[field];
      },
      set: setter === undefined ? keep : undefined,
    });
    if (setter) Object.defineProperty(Holder.prototype, setter, { configurable: true, value: keep });
  }
  return Holder as unknown as new () => SettingsHolder<R> & Writable<R> & ReadOnly<R> & Methods<R>;
}
