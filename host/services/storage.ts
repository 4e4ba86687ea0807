import { join } from "node:path";
import type { StorageReporter, StorageState } from "../../src/platform/stores.ts";
import type { HostContext } from "../context.ts";
import { readFileIfExists, replaceFile } from "../files/atomic_files.ts";
import { reportCopyOfDamagedFile, storageState } from "../files/storage_state.ts";
import { resolvePathInside } from "./files.ts";

export function createStorageProblemService(context: HostContext): StorageReporter {
  const emitState = (state: StorageState) => context.emit("storage", state);
  context.onShutdown(storageState.listen(emitState));
  return {
    emitState: async () => emitState(storageState.value),
    async backUpUnreadableData(name, text) {
      const path = resolvePathInside(join(context.folder, "documents", "backup"), `${name}.txt`);
      const existingText = Buffer.from((await readFileIfExists(path)) ?? []).toString("utf8");
      if (existingText.includes(text)) return;
      await replaceFile(path, existingText ? `${existingText}\n${text}` : text);
      reportCopyOfDamagedFile(path);
    },
    async clearDamagedFiles() {
      storageState.set({ ...storageState.value, damagedFiles: [] });
    },
  };
}
