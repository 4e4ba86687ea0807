import type { StorageState } from "../../src/platform/stores.ts";
import { log } from "../../src/utils/log.ts";
import { ValueStream } from "../../src/utils/value_stream.ts";

/** Why data can't be stored at the moment, and which files were damaged, for all files of this process. */
export const storageState = new ValueStream<StorageState>({ writeErrorCause: null, damagedFiles: [] });

export function setStorageTrouble(trouble: StorageState["writeErrorCause"]) {
  if (trouble === storageState.value.writeErrorCause) return;
  log(trouble ? `What changes can't be stored for now: ${trouble}` : "Everything is stored again", "host");
  storageState.set({ ...storageState.value, writeErrorCause: trouble });
}

/** Reports a damaged file to the user. `path`: where its copy is kept. */
export function reportCopyOfDamagedFile(path: string) {
  log(`A damaged file was put aside: ${path}`, "host");
  const { damagedFiles } = storageState.value;
  if (!damagedFiles.includes(path)) storageState.set({ ...storageState.value, damagedFiles: [...damagedFiles, path] });
}
