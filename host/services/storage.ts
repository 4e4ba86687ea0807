import { join } from "node:path";
import type { StorageState, StorageWatch } from "../../src/platform/stores.ts";
import type { HostContext } from "../context.ts";
import { readIfThere, replaceFile } from "../files/atomic.ts";
import { storageState, tellUnreadable } from "../files/storage_state.ts";
import { pathInside } from "./files.ts";

export function createStorage(context: HostContext): StorageWatch {
  const tell = (state: StorageState) => context.emit("storage", state);
  context.onShutdown(storageState.listen(tell));
  return {
    tell: async () => tell(storageState.value),
    async keepUnreadable(name, text) {
      const path = pathInside(join(context.folder, "documents", "backup"), `${name}.txt`);
      const before = Buffer.from((await readIfThere(path)) ?? []).toString("utf8");
      if (before.includes(text)) return;
      await replaceFile(path, before ? `${before}\n${text}` : text);
      tellUnreadable(path);
    },
    async forgetUnreadable() {
      storageState.set({ ...storageState.value, unreadable: [] });
    },
  };
}
