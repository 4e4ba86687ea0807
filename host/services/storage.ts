/*
 * Forwards storage problems to the host and the client, and keeps unreadable data as text files in
 * the backup folder.
 */
import { join } from "node:path";
import type { StorageProblemReporter, StorageState } from "../../src/platform/stores.ts";
import type { HostContext } from "../context.ts";
import { readFileBytesIfExists, replaceFileOrRetryLater } from "../files/atomic_files.ts";
import { reportCopyOfDamagedFile, storageProblemStream } from "../files/storage_state.ts";
import { resolvePathInside } from "./files.ts";

export function createStorageProblemReporter(context: HostContext): StorageProblemReporter {
  const emitState = (state: StorageState) => context.emitToHostAndClient("storage", state);
  // What listening returns goes to `onShutdown`, which ties the listener to the host's lifetime.
  context.onShutdown(storageProblemStream.listenWithCurrentValue(emitState));
  return {
    emitState: async () => emitState(storageProblemStream.value),
    async backUpUnreadableData(name, text) {
      const path = resolvePathInside(join(context.folder, "documents", "backup"), `${name}.txt`);
      // A missing file counts as empty text, so the first backup gets no leading line break.
      const existingText = Buffer.from((await readFileBytesIfExists(path)) ?? []).toString("utf8");
      // Repeated reports of the same data don't make the file grow, and empty text never creates
      // one.
      if (existingText.includes(text)) return;
      await replaceFileOrRetryLater(path, existingText ? `${existingText}\n${text}` : text);
      reportCopyOfDamagedFile(path);
    },
    async clearDamagedFilesList() {
      storageProblemStream.set({ ...storageProblemStream.value, damagedFiles: [] });
    },
  };
}
