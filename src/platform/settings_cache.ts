import { onClientHiddenOrClosed } from "../utils/client_leave.ts";
import { hasErrorKind } from "./platform_error.ts";
import type { SettingsStore, SettingValue } from "./stores.ts";

/** A changed setting. An undefined value means that the setting doesn't exist. */
interface SettingChange {
  key: string;
  formerValue: unknown;
  value: SettingValue | undefined;
}

/** A setting whose newest value the host may not have stored. */
export interface UnsavedSetting extends Omit<SettingChange, "formerValue"> {
  /** The values before, oldest first. The host may have stored any of them. */
  formerValues: readonly unknown[];
}

type SettingValues = Map<string, unknown>;

/** Time after which a change that the host hasn't confirmed is kept in the browser. */
const maxConfirmationWaitMs = 500;

function applyChanges(values: SettingValues, changes: readonly SettingChange[]) {
  for (const { key, value } of changes) {
    if (value === undefined) values.delete(key);
    else values.set(key, value);
  }
}

/**
 * The client's cache of the settings. It loads all settings once and answers reads from memory. Changes are sent at
 * once and in call order, as a change that waits for an answer would be lost if the client closes.
 *
 * Changes that the host doesn't confirm soon are passed to `keepInBrowser`, so that this browser's next client can send
 * them.
 */
export class SettingsCache implements SettingsStore {
  private readonly _hostStore: SettingsStore;
  private readonly _keepInBrowser: (settings: readonly UnsavedSetting[]) => void;
  private _values: SettingValues | undefined;
  private _pendingLoad: Promise<SettingValues> | undefined;
  /** Changes that the host hasn't confirmed, oldest first. */
  private readonly _unconfirmedChanges = new Set<readonly SettingChange[]>();
  /**
   * Changes that the host has accepted but not written to disk, by key. They would be lost if the host ended now. Several
   * changes of a setting count as one, as a disk may stay full for hours.
   */
  private readonly _changesNotOnDisk = new Map<string, SettingChange>();
  private _canHostWriteToDisk = true;
  private _hasChangesInBrowser = false;
  private _keepTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(hostStore: SettingsStore, keepInBrowser: SettingsCache["_keepInBrowser"] = () => undefined) {
    this._hostStore = hostStore;
    this._keepInBrowser = keepInBrowser;
    onClientHiddenOrClosed(this._keepUnsavedChanges);
  }

  /** Whether the host can write changes to its disk. */
  set canHostWriteToDisk(canStore: boolean) {
    this._canHostWriteToDisk = canStore;
    if (!canStore || this._changesNotOnDisk.size === 0) return;
    this._changesNotOnDisk.clear();
    this._keepUnsavedChanges();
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

  /** Replaces values that another client has changed, while this one waits. */
  replaceValues(values: readonly [key: string, value: unknown][]) {
    for (const [key, value] of values) this._values?.set(key, value);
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

  private async _applyAndAwaitConfirmation(
    newValues: readonly [key: string, value: SettingValue | undefined][],
    confirmation: Promise<void>,
  ) {
    const changes = newValues.map(([key, value]) => ({ key, formerValue: this._values?.get(key), value }));
    if (this._values) applyChanges(this._values, changes);
    this._unconfirmedChanges.add(changes);
    if (globalThis.document?.hidden) this._keepUnsavedChanges();
    else this._keepTimer ??= setTimeout(this._keepUnsavedChanges, maxConfirmationWaitMs);
    try {
      await confirmation;
      if (!this._canHostWriteToDisk)
        for (const change of changes) {
          const { formerValue } = this._changesNotOnDisk.get(change.key) ?? change;
          this._changesNotOnDisk.set(change.key, { ...change, formerValue });
        }
    } catch (error) {
      // This client has to reload, and keeps the change until then.
      if (hasErrorKind(error, "gone")) return;
      // Clears the cache, which contains the refused change. The next read loads the stored values.
      this._values = undefined;
      this._forgetUnconfirmedChanges(changes);
      throw error;
    }
    this._forgetUnconfirmedChanges(changes);
  }

  private _forgetUnconfirmedChanges(changes: readonly SettingChange[]) {
    this._unconfirmedChanges.delete(changes);
    if (this._hasChangesInBrowser) this._keepUnsavedChanges();
  }

  private readonly _keepUnsavedChanges = () => {
    clearTimeout(this._keepTimer);
    this._keepTimer = undefined;
    const unsavedSettings = new Map<string, UnsavedSetting>();
    for (const { key, formerValue, value } of [
      ...this._changesNotOnDisk.values(),
      ...[...this._unconfirmedChanges].flat(),
    ]) {
      const { formerValues = [] } = unsavedSettings.get(key) ?? {};
      unsavedSettings.set(key, { key, formerValues: [...formerValues, formerValue], value });
    }
    if (unsavedSettings.size === 0 && !this._hasChangesInBrowser) return;
    this._hasChangesInBrowser = unsavedSettings.size > 0;
    this._keepInBrowser([...unsavedSettings.values()]);
  };
}
