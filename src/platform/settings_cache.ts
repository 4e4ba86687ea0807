import type { SettingsStore, SettingValue } from "./stores.ts";

/** Undefined: the key is removed. */
export type UnconfirmedChange = [key: string, value: SettingValue | undefined];

type Values = Map<string, unknown>;

function apply(values: Values, changes: readonly UnconfirmedChange[]) {
  for (const [key, value] of changes) {
    if (value === undefined) values.delete(key);
    else values.set(key, value);
  }
}

/**
 * The page's side of the settings database. It reads all once and answers from memory. Changes leave at once and in call
 * order: what waited for an answer would be lost with a page that closes before it comes.
 */
export class SettingsCache implements SettingsStore {
  private readonly _remote: SettingsStore;
  private _values: Values | undefined;
  private _loading: Promise<Values> | undefined;
  /** What the host hasn't confirmed, oldest first. */
  private readonly _sent = new Set<readonly UnconfirmedChange[]>();
  /** What the host took but can't store yet: gone if it ends now. */
  private readonly _unstored = new Map<string, SettingValue | undefined>();
  private _isStoring = true;

  constructor(remote: SettingsStore) {
    this._remote = remote;
  }

  /** The newest of each key that may not be stored: sent again after the host was restarted. */
  unconfirmed(): UnconfirmedChange[] {
    return [...new Map([...this._unstored, ...[...this._sent].flat()])];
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
        // The host may have read them before these came. It answers in turn, so none of them is confirmed yet.
        for (const changes of this._sent) apply(values, changes);
        this._values = values;
        return values;
      })
      .finally(() => {
        this._loading = undefined;
      });
    return this._loading;
  }

  private async _change(changes: readonly UnconfirmedChange[], confirmed: Promise<void>) {
    if (this._values) apply(this._values, changes);
    this._sent.add(changes);
    try {
      await confirmed;
      if (!this._isStoring) for (const [key, value] of changes) this._unstored.set(key, value);
    } catch (error) {
      // What the host refused must not stay in memory: the next reading asks it again.
      this._values = undefined;
      throw error;
    } finally {
      this._sent.delete(changes);
    }
  }
}
