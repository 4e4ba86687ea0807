export type SettingValue = boolean | number | bigint | string | string[];

/** Problems with the host's stored data. */
export interface StorageState {
  /**
   * Why the newest changes are only in the host's memory: the disk is full, refuses writing or doesn't respond
   * ("away"). Null: everything is on disk.
   */
  writeErrorCause: "full" | "refused" | "away" | null;
  /** Paths of files with damaged data, which are kept for repair. Emptied once the user has been informed. */
  damagedFiles: string[];
}

/**
 * Reports problems with the host's disk. A change that the disk refuses still succeeds for its caller: the host keeps
 * it in memory, writes it as soon as possible and informs the user.
 */
export interface StorageProblemReporter {
  /** Emits the current state as the event "storage", as happens at each change of the state. */
  emitState(): Promise<void>;
  /**
   * Appends unreadable data to "backup/NAME.txt" in the documents folder and reports the file as damaged. Does nothing
   * if the file already contains the data.
   */
  backUpUnreadableData(name: string, text: string): Promise<void>;
  /** Clears the list of damaged files, as the user has been informed. */
  clearDamagedFilesList(): Promise<void>;
}

/** The settings database. Calls take effect in call order. A write resolves when it is stored. */
export interface SettingsStore {
  /** Returns the stored value of any type, or undefined. */
  get(key: string): Promise<unknown>;
  put(key: string, value: SettingValue): Promise<void>;
  remove(key: string): Promise<void>;
  getAll(): Promise<[string, unknown][]>;
  /** Stores all entries or none. Other keys stay unchanged. */
  putAll(entries: [string, SettingValue][]): Promise<void>;
}

export type KeyValueStoreValue = boolean | string | string[];

/** Small values that background work reads. `get` returns undefined for a missing key. */
export interface KeyValueStore {
  get(key: string): Promise<KeyValueStoreValue | undefined>;
  set(key: string, value: KeyValueStoreValue): Promise<void>;
  remove(key: string): Promise<void>;
  /** Adds a text to the list under this key. Creates the list if it doesn't exist. */
  appendToList(key: string, text: string): Promise<void>;
  /** Returns and removes the value in one step. */
  take(key: string): Promise<KeyValueStoreValue | undefined>;
}
