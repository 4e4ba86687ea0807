import type { StorageState } from "../../src/platform/stores.ts";
import { log } from "../../src/utils/log.ts";
import { ValueStream } from "../../src/utils/value_stream.ts";

/** Why data can't be stored at the moment, and which files were damaged, for all files of this process. */
export const storageProblemStream = new ValueStream<StorageState>({ writeErrorCause: null, damagedFiles: [] });

export function setWriteErrorCause(cause: StorageState["writeErrorCause"]) {
  if (cause === storageProblemStream.value.writeErrorCause) return;
  log(cause ? `What changes can't be stored for now: ${cause}` : "Everything is stored again", "host");
  storageProblemStream.set({ ...storageProblemStream.value, writeErrorCause: cause });
}

/** Reports a damaged file to the user. `path`: where its copy is kept. */
export function reportCopyOfDamagedFile(path: string) {
  log(`A damaged file was put aside: ${path}`, "host");
  const { damagedFiles } = storageProblemStream.value;
  if (!damagedFiles.includes(path))
    storageProblemStream.set({ ...storageProblemStream.value, damagedFiles: [...damagedFiles, path] });
}
