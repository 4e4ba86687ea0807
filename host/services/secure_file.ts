import { join } from "node:path";
import type { SecureStore } from "../../src/platform/stores.ts";
import { keepOutOfLogs } from "../../src/utils/log.ts";
import type { HostContext } from "../context.ts";
import { SmallStore } from "../files/small_store.ts";

const stores = new WeakMap<HostContext, SecureStore>();

/** Passwords, tokens and cookies, in a file of their own that no backup takes. One store for all who ask. */
export function createSecure(context: HostContext): SecureStore {
  const known = stores.get(context);
  if (known) return known;
  const file = new SmallStore<string>(join(context.folder, "host", "secrets.json"));
  const store: SecureStore = {
    async get(key) {
      const value = (await file.read()).get(key) ?? null;
      if (value !== null) keepOutOfLogs(value);
      return value;
    },
    set(key, value) {
      keepOutOfLogs(value);
      return file.change((values) => void values.set(key, value));
    },
    delete: (key) => file.change((values) => void values.delete(key)),
  };
  stores.set(context, store);
  return store;
}
