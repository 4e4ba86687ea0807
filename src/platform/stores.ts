export type SettingValue = boolean | number | bigint | string | string[];

/** The settings database. Calls take effect in the order in which they were made; a write is on disk when it resolves. */
export interface SettingsStore {
  /** The stored value, or undefined. A value of a kind that no setting has comes as it is. */
  get(key: string): Promise<unknown>;
  put(key: string, value: SettingValue): Promise<void>;
  remove(key: string): Promise<void>;
  all(): Promise<[string, unknown][]>;
  /** Writes all of them or none. Keys that are not in the list stay. */
  putAll(entries: [string, SettingValue][]): Promise<void>;
}

export type StoredValue = boolean | string | string[];

/** Small values that background work reads. `get` tells absent (undefined) from empty. */
export interface KeyValueStore {
  get(key: string): Promise<StoredValue | undefined>;
  set(key: string, value: StoredValue): Promise<void>;
  remove(key: string): Promise<void>;
  /** Adds a text to the list under the key, which need not exist yet. */
  append(key: string, text: string): Promise<void>;
  /** Reads and removes in one step. */
  take(key: string): Promise<StoredValue | undefined>;
}

/** Passwords, session tokens and cookies: a file of its own that no backup takes. */
export interface SecureStore {
  get(key: string): Promise<string | null>;
  set(key: string, value: string): Promise<void>;
  delete(key: string): Promise<void>;
}
