import type { SettingsStore, SettingValue } from "./stores.ts";

/** A change that the host hasn't stored for certain. Undefined: the key was removed. */
export type UnconfirmedChange = [key: string, value: SettingValue | undefined];

type Values = Map<string, unknown>;

function applyChanges(values: Values, changes: readonly UnconfirmedChange[]) {
  for (const [key, value] of changes) {
    if (value === undefined) values.delete(key);
    else values.set(key, value);
  }
}

/**
 * The client's cache of the settings. It loads all settings once and answers reads from memory. Changes are sent at
 * once and in call order, as a change that waits for an answer would be lost if the client closes.
 */
export class SettingsCache implements SettingsStore {
  private readonly _remote: SettingsStore;
  private _values: Values | undefined;
  private _loading: Promise<Values> | undefined;
  /** Changes that the host hasn't confirmed, oldest first. */
  private readonly _unconfirmed = new Set<readonly UnconfirmedChange[]>();
  /** Changes that the host has accepted but not written to disk. They would be lost if the host ended now. */
  private readonly _unstored = new Map<string, SettingValue | undefined>();
  private _isStoring = true;

  constructor(remote: SettingsStore) {
    this._remote = remote;
  }

  /** Returns the newest change of each key that may not be stored. These are sent again after a restart of the host. */
  getUnconfirmedChanges(): UnconfirmedChange[] {
    return [...new Map([...this._unstored, ...[...this._unconfirmed].flat()])];
  }

  /** Whether the host can write changes to its disk. */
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
    return this._change([[key, value]], this._remote.put(key, value));
  }
  remove(key: string) {
    return this._change([[key, undefined]], this._remote.remove(key));
  }
  putAll(entries: [string, SettingValue][]) {
    return this._change(entries, this._remote.putAll(entries));
  }

  private async _load(): Promise<Values> {
    if (this._values) return this._values;
    this._loading ??= this._remote
      .all()
      .then((all) => {
        const values = new Map(all);
        // The host may have read its values before it got these changes. It answers in call order, so none of them is
        // confirmed yet.
        for (const changes of this._unconfirmed) applyChanges(values, changes);
        this._values = values;
        return values;
      })
      .finally(() => {
        this._loading = undefined;
      });
    return this._loading;
  }

  private async _change(changes: readonly UnconfirmedChange[], confirmed: Promise<void>) {
    if (this._values) applyChanges(this._values, changes);
    this._unconfirmed.add(changes);
    try {
      await confirmed;
      if (!this._isStoring) for (const [key, value] of changes) this._unstored.set(key, value);
    } catch (error) {
      // Clears the cache, which contains the refused change. The next read loads the stored values.
      this._values = undefined;
      throw error;
    } finally {
      this._unconfirmed.delete(changes);
    }
  }
}
