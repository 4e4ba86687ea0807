/*
 * Keeps key/value pairs in one JSON file for each store name, in the "host" subfolder of the
 * context's folder. Every change runs as a callback of `updateValues`, so that looking up the old
 * value and replacing it belong to one update.
 */
import { join } from "node:path";
import type { KeyValueStore, KeyValueStoreValue } from "../../src/platform/stores.ts";
import type { HostContext } from "../context.ts";
import { JsonFileStore } from "../files/json_file_store.ts";

/** Creates one of the two key/value stores, which share no values. "inbox" is for data that arrive by push. */
export function createKeyValueStore(context: HostContext, name: "key_value" | "inbox"): KeyValueStore {
  const store = new JsonFileStore<KeyValueStoreValue>(join(context.folder, "host", `${name}.json`));
  return {
    get: async (key) => (await store.readValues()).get(key),
    // `void` drops the map that `set` returns, so the callback yields nothing.
    set: (key, value) => store.updateValues((values) => void values.set(key, value)),
    remove: (key) => store.updateValues((values) => void values.delete(key)),
    appendToList: (key, text) =>
      store.updateValues((values) => {
        // A missing key or a value that isn't a list starts a new list: appending "b" to the plain
        // text "a" leaves ["b"].
        const existingTexts = values.get(key);
        values.set(key, Array.isArray(existingTexts) ? [...existingTexts, text] : [text]);
      }),
    take: (key) =>
      store.updateValues((values) => {
        // Must be read before the deletion, which removes it from the map.
        const value = values.get(key);
        values.delete(key);
        return value;
      }),
  };
}
