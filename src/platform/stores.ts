export type SettingValue = boolean | number | bigint | string | string[];

/** How storing goes. */
export interface StorageState {
  /** Why the newest changes wait in the host instead of being on disk. Null: everything is stored. */
  trouble: "full" | "refused" | "away" | null;
  /** Files with what was damaged and could not be read, kept for repair, until the player has heard of them. */
  unreadable: string[];
}

/**
 * What the disk doesn't take is no failure for whoever stores it: the change counts, the host keeps it and stores it as
 * soon as it can, and the player is told meanwhile.
 */
export interface StorageWatch {
  /** Has the state told now, as at each change of it: the event "storage". */
  tell(): Promise<void>;
  /** Adds a text that can't be read to "backup/NAME.txt" of the documents, unless it is there. */
  keepUnreadable(name: string, text: string): Promise<void>;
  /** The player has heard of it. */
  forgetUnreadable(): Promise<void>;
}

/** The settings database. Calls take effect in the order in which they were made; a write is stored when it resolves. */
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
