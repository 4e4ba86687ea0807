import type { SettingsStore, SettingValue } from "./stores.ts";

/** Undefined: the key is removed. */
export type UnconfirmedChange = [key: string, value: SettingValue | undefined];

interface Change {
  entries: UnconfirmedChange[];
  /** All of its entries or none. */
  whole: boolean;
  done: (() => void)[];
  fail: ((error: unknown) => void)[];
}

type Values = Map<string, unknown>;

function apply(values: Values, { entries }: Change) {
  for (const [key, value] of entries) {
    if (value === undefined) values.delete(key);
    else values.set(key, value);
  }
}

/**
 * The page's side of the settings database. It reads all once and answers from memory. Changes leave at once and in
 * call order; those that come while others are under way leave together when these are confirmed, neighbours on the same
 * key merged into the newest.
 */
export class SettingsCache implements SettingsStore {
  private readonly _remote: SettingsStore;
  private _values: Values | undefined;
  private _loading: Promise<Values> | undefined;
  private _sent: Change[] = [];
  private _waiting: Change[] = [];
  private _sending = false;
  /** What the host took but can't store yet: gone if it ends now. */
  private readonly _unstored = new Map<string, SettingValue | undefined>();
  private _isStoring = true;

  constructor(remote: SettingsStore) {
    this._remote = remote;
  }

  /** Every change that may not be stored, oldest first: sent again after the host was restarted. */
  unconfirmed(): UnconfirmedChange[] {
    return [...this._unstored, ...[...this._sent, ...this._waiting].flatMap(({ entries }) => entries)];
  }

  /** The host tells whether its disk takes what it gets. */
  set isStoring(isStoring: boolean) {
    this._isStoring = isStoring;
    if (isStoring) this._unstored.clear();
  }

  async get(key: string) {
    return (await this._load()).get(key);
  }
  async all(): Promise<[string, unknown][]> {
    return [...(await this._load())];
  }
  put(key: string, value: SettingValue) {
    return this._change([[key, value]], false);
  }
  remove(key: string) {
    return this._change([[key, undefined]], false);
  }
  putAll(entries: [string, SettingValue][]) {
    return this._change(entries, true);
  }

  private async _load(): Promise<Values> {
    if (this._values) return this._values;
    this._loading ??= this._remote
      .all()
      .then((all) => {
        const values = new Map(all);
        for (const change of this._waiting) apply(values, change);
        this._values = values;
        return values;
      })
      .finally(() => {
        this._loading = undefined;
      });
    return this._loading;
  }

  private _change(entries: UnconfirmedChange[], whole: boolean): Promise<void> {
    return new Promise((done, fail) => {
      const change: Change = { entries, whole, done: [done], fail: [fail] };
      if (this._values) apply(this._values, change);
      const last = this._waiting.at(-1);
      if (last && !last.whole && !whole && last.entries[0]?.[0] === entries[0]?.[0]) {
        last.entries = entries;
        last.done.push(done);
        last.fail.push(fail);
      } else {
        this._waiting.push(change);
      }
      if (!this._sending) void this._send();
    });
  }

  private async _send() {
    this._sending = true;
    while (this._waiting.length > 0) {
      // A reading of the host's values is overlaid with what waits, so nothing may leave while it is under way.
      await this._load().catch(() => undefined);
      this._sent = this._waiting.splice(0);
      await Promise.all(this._sent.map((change) => this._deliver(change)));
      this._sent = [];
    }
    this._sending = false;
  }

  private async _deliver({ entries, whole, done, fail }: Change) {
    try {
      const [key, value] = entries[0] ?? [""];
      if (whole) await this._remote.putAll(entries as [string, SettingValue][]);
      else if (value === undefined) await this._remote.remove(key);
      else await this._remote.put(key, value);
      if (!this._isStoring) for (const [key, value] of entries) this._unstored.set(key, value);
      for (const tell of done) tell();
    } catch (error) {
      // What the host refused must not stay in memory: the next reading asks it again.
      this._values = undefined;
      for (const tell of fail) tell(error);
    }
  }
}
