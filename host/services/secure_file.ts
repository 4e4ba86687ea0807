import { join } from "node:path";
import { keepOutOfLogs } from "../../src/utils/log.ts";
import { type HostContext, oneForEach } from "../context.ts";
import { SmallStore } from "../files/small_store.ts";

/** It answers the host's own services only: no secret reaches the page by its name. */
interface SecureStore {
  get(key: string): Promise<string | null>;
  set(key: string, value: string): Promise<void>;
  /** All of them or none; null takes one out. */
  setAll(values: Record<string, string | null>): Promise<void>;
  delete(key: string): Promise<void>;
}

/** Passwords, tokens and cookies, in a file of their own that no backup takes. One store for all who ask. */
export const createSecure = oneForEach((context: HostContext): SecureStore => {
  const file = new SmallStore<string>(join(context.folder, "host", "secrets.json"));
  const store: SecureStore = {
    async get(key) {
      const value = (await file.read()).get(key) ?? null;
      if (value !== null) keepOutOfLogs(value);
      return value;
    },
    set: (key, value) => store.setAll({ [key]: value }),
    delete: (key) => store.setAll({ [key]: null }),
    setAll: (changed) =>
      file.change((values) => {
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
});
