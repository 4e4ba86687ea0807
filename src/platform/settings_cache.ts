import type { SettingsStore, SettingValue } from "./stores.ts";

/** A changed setting. An undefined value means that the setting was removed. */
export type SettingChange = [key: string, value: SettingValue | undefined];

type SettingValues = Map<string, unknown>;

function applyChanges(values: SettingValues, changes: readonly SettingChange[]) {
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
  private readonly _hostStore: SettingsStore;
  private _values: SettingValues | undefined;
  private _pendingLoad: Promise<SettingValues> | undefined;
  /** Changes that the host hasn't confirmed, oldest first. */
  private readonly _unconfirmedChanges = new Set<readonly SettingChange[]>();
  /** Changes that the host has accepted but not written to disk. They would be lost if the host ended now. */
  private readonly _changesNotOnDisk = new Map<string, SettingValue | undefined>();
  private _canHostWriteToDisk = true;

  constructor(hostStore: SettingsStore) {
    this._hostStore = hostStore;
  }

  /** Returns the newest change of each setting that the host may not have stored. A restarted host gets them again. */
  getUnsavedChanges(): SettingChange[] {
    return [...new Map([...this._changesNotOnDisk, ...[...this._unconfirmedChanges].flat()])];
  }

  /** Whether the host can write changes to its disk. */
  set canHostWriteToDisk(canStore: boolean) {
    this._canHostWriteToDisk = canStore;
    if (canStore) this._changesNotOnDisk.clear();
  }

  async get(key: string) {
    return (await this._getOrLoadValues()).get(key);
  }
  async getAll(): Promise<[string, unknown][]> {
    return [...(await this._getOrLoadValues())];
  }
  put(key: string, value: SettingValue) {
    return this._applyAndAwaitConfirmation([[key, value]], this._hostStore.put(key, value));
  }
  remove(key: string) {
    return this._applyAndAwaitConfirmation([[key, undefined]], this._hostStore.remove(key));
  }
  putAll(entries: [string, SettingValue][]) {
    return this._applyAndAwaitConfirmation(entries, this._hostStore.putAll(entries));
  }

  private async _getOrLoadValues(): Promise<SettingValues> {
    if (this._values) return this._values;
    this._pendingLoad ??= this._hostStore
      .getAll()
      .then((all) => {
        const values = new Map(all);
        // The host may have read its values before it got these changes. It answers in call order, so none of them is
        // confirmed yet.
        for (const changes of this._unconfirmedChanges) applyChanges(values, changes);
        this._values = values;
        return values;
      })
      .finally(() => {
        this._pendingLoad = undefined;
      });
    return this._pendingLoad;
  }

  private async _applyAndAwaitConfirmation(changes: readonly SettingChange[], confirmation: Promise<void>) {
    if (this._values) applyChanges(this._values, changes);
    this._unconfirmedChanges.add(changes);
    try {
      await confirmation;
      if (!this._canHostWriteToDisk) for (const [key, value] of changes) this._changesNotOnDisk.set(key, value);
    } catch (error) {
      // Clears the cache, which contains the refused change. The next read loads the stored values.
      this._values = undefined;
      throw error;
    } finally {
      this._unconfirmedChanges.delete(changes);
    }
  }
}
