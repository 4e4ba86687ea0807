import type { StorageState } from "../../src/platform/stores.ts";
import { log } from "../../src/utils/log.ts";
import { ValueStream } from "../../src/utils/value_stream.ts";

/** Whether data can be stored, for all files of this process. */
export const storageState = new ValueStream<StorageState>({ writeError: null, damagedFiles: [] });

export function setStorageTrouble(trouble: StorageState["writeError"]) {
  if (trouble === storageState.value.writeError) return;
  log(trouble ? `What changes can't be stored for now: ${trouble}` : "Everything is stored again", "host");
  storageState.set({ ...storageState.value, writeError: trouble });
}

/** Reports a damaged file to the user, with the path of its copy. */
export function reportDamagedFile(path: string) {
  log(`A damaged file was put aside: ${path}`, "host");
  const { damagedFiles } = storageState.value;
  if (!damagedFiles.includes(path)) storageState.set({ ...storageState.value, damagedFiles: [...damagedFiles, path] });
}
