import type { SettingsStore, SettingValue } from "./stores.ts";

interface Change {
  key: string;
  /** Undefined: the key is removed. */
  value: SettingValue | undefined;
  done: (() => void)[];
  fail: ((error: unknown) => void)[];
}

export type UnconfirmedChange = [key: string, value: SettingValue | undefined];

/**
 * The page's side of the settings database. It reads all once and answers from memory; changes leave at once, one after
 * another over all keys. While one is under way, neighbours on the same key merge into the newest.
 */
export class SettingsCache implements SettingsStore {
  private readonly _remote: SettingsStore;
  private _loaded: Promise<Map<string, unknown>> | undefined;
  private _changes: Change[] = [];
  private _sending = false;

  constructor(remote: SettingsStore) {
    this._remote = remote;
  }

  /** Every change that the host hasn't confirmed, oldest first: sent again after the host was restarted. */
  unconfirmed(): UnconfirmedChange[] {
    return this._changes.map(({ key, value }) => [key, value]);
  }

  async get(key: string) {
    return (await this._values()).get(key);
  }
  async all(): Promise<[string, unknown][]> {
    return [...(await this._values())];
  }
  async put(key: string, value: SettingValue) {
    const written = this._change(key, value);
    const values = await this._values();
    // A newer change may have been made while the first load was under way.
    if (this._latest(key, value)) values.set(key, value);
    await written;
  }
  async remove(key: string) {
    const written = this._change(key, undefined);
    const values = await this._values();
    if (this._latest(key, undefined)) values.delete(key);
    await written;
  }
  async putAll(entries: [string, SettingValue][]) {
    while (this._changes.length > 0) await this._idle();
    await this._remote.putAll(entries);
    const values = await this._values();
    for (const [key, value] of entries) values.set(key, value);
  }

  private _latest(key: string, value: SettingValue | undefined) {
    const newest = this._changes.findLast((change) => change.key === key);
    return !newest || newest.value === value;
  }

  private _idle() {
    const last = this._changes.at(-1);
    return new Promise<void>((done) => {
      if (!last) return done();
      last.done.push(done);
      last.fail.push(() => done());
    });
  }

  private _values() {
    if (!this._loaded) {
      this._loaded = this._remote.all().then((all) => new Map(all));
      this._loaded.catch(() => {
        this._loaded = undefined;
      });
    }
    return this._loaded;
  }

  private _change(key: string, value: SettingValue | undefined): Promise<void> {
    return new Promise((done, fail) => {
      const last = this._changes.at(-1);
      if (last?.key === key && !(this._sending && this._changes.length === 1)) {
        last.value = value;
        last.done.push(done);
        last.fail.push(fail);
      } else {
        this._changes.push({ key, value, done: [done], fail: [fail] });
      }
      if (!this._sending) void this._send();
    });
  }

  private async _send() {
    this._sending = true;
    for (let change = this._changes[0]; change; change = this._changes[0]) {
      try {
        if (change.value === undefined) await this._remote.remove(change.key);
        else await this._remote.put(change.key, change.value);
        this._changes.shift();
        for (const done of change.done) done();
      } catch (error) {
        this._changes.shift();
        // What is in memory was not written: the next read asks the host again.
        this._loaded = undefined;
        for (const fail of change.fail) fail(error);
      }
    }
    this._sending = false;
  }
}
