import { join } from "node:path";
import { keepOutOfLogs } from "../../src/utils/log.ts";
import { createPerHostSingletonGetter } from "../context.ts";
import { JsonFileStore } from "../files/json_file_store.ts";

/**
 * Store for secrets, which also removes their values from all logs. Its file isn't encrypted, but only the user's
 * account can read it. Only services of the host can use this store, as it isn't part of the platform interface.
 */
interface PrivateFileSecretStore {
  get(key: string): Promise<string | null>;
  set(key: string, value: string): Promise<void>;
  /** Stores all values or none. Null deletes a value. */
  setOrDeleteSecrets(values: Record<string, string | null>): Promise<void>;
  delete(key: string): Promise<void>;
}

function createStore(folder: string): PrivateFileSecretStore {
  const secretsFile = new JsonFileStore<string>(join(folder, "host", "secrets.json"));
  const store: PrivateFileSecretStore = {
    async get(key) {
      const value = (await secretsFile.readValues()).get(key) ?? null;
      if (value !== null) keepOutOfLogs(value);
      return value;
    },
    set: (key, value) => store.setOrDeleteSecrets({ [key]: value }),
    delete: (key) => store.setOrDeleteSecrets({ [key]: null }),
    setOrDeleteSecrets: (changed) =>
      secretsFile.updateValues((values) => {
        for (const [key, value] of Object.entries(changed)) {
          if (value === null) values.delete(key);
          else {
            keepOutOfLogs(value);
            values.set(key, value);
          }
        }
      }),
  };
  return store;
}

/** Returns the host's only store for the player's passwords, tokens and cookies. Backups don't include its file. */
export const getPrivateFileSecretStore = createPerHostSingletonGetter(({ folder }) => createStore(folder));

/** Returns the host's only store for secrets that stay the same in another game. */
export const getSharedSecretStore = createPerHostSingletonGetter((context) =>
  // Both stores share an instance if they share the file, as each instance keeps the file's values in memory.
  context.sharedFolder === context.folder ? getPrivateFileSecretStore(context) : createStore(context.sharedFolder),
);
