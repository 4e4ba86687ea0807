import { join } from "node:path";
import type { KeyValueStore, StoredValue } from "../../src/platform/stores.ts";
import type { HostContext } from "../context.ts";
import { SmallStore } from "../files/small_store.ts";

/** Creates one of the two key/value stores. Their values are separate. */
export function createKeyValue(context: HostContext, name: "key_value" | "inbox"): KeyValueStore {
  const store = new SmallStore<StoredValue>(join(context.folder, "host", `${name}.json`));
  return {
    get: async (key) => (await store.read()).get(key),
    set: (key, value) => store.change((values) => void values.set(key, value)),
    remove: (key) => store.change((values) => void values.delete(key)),
    append: (key, text) =>
      store.change((values) => {
        const list = values.get(key);
        values.set(key, Array.isArray(list) ? [...list, text] : [text]);
      }),
    take: (key) =>
      store.change((values) => {
        const value = values.get(key);
        values.delete(key);
        return value;
      }),
  };
}
