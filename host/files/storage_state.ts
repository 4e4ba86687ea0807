import type { StorageState } from "../../src/platform/stores.ts";
import { log } from "../../src/utils/log.ts";
import { ValueStream } from "../../src/utils/value_stream.ts";

/** Whether data can be stored, for all files of this process. */
export const storageState = new ValueStream<StorageState>({ trouble: null, unreadable: [] });

export function setStorageTrouble(trouble: StorageState["trouble"]) {
  if (trouble === storageState.value.trouble) return;
  log(trouble ? `What changes can't be stored for now: ${trouble}` : "Everything is stored again", "host");
  storageState.set({ ...storageState.value, trouble });
}

/** Reports a damaged file to the user, with the path of its copy. */
export function reportDamagedFile(path: string) {
  log(`A damaged file was put aside: ${path}`, "host");
  const { unreadable } = storageState.value;
  if (!unreadable.includes(path)) storageState.set({ ...storageState.value, unreadable: [...unreadable, path] });
}
