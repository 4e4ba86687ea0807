import { readdir, stat } from "node:fs/promises";
import { isAbsolute, join, relative, resolve, sep } from "node:path";
import type { Files } from "../../src/platform/files.ts";
import { PlatformError } from "../../src/platform/platform_error.ts";
import type { HostContext } from "../context.ts";
import { readIfThere, removeFile, replaceFile } from "../files/atomic.ts";

/** The path of a name inside the folder; a name that leads out of it is refused, whatever it says. */
export function pathInside(folder: string, name: string): string {
  const path = resolve(folder, name);
  const way = relative(folder, path);
  if (name.includes("\0") || isAbsolute(name) || isAbsolute(way) || way === ".." || way.startsWith(`..${sep}`)) {
    throw new PlatformError("refused", "The name leads out of its folder");
  }
  return path;
}

export function createFiles(context: HostContext): Files {
  const place = (folder: "documents" | "temporary", name: string) => {
    if (folder !== "documents" && folder !== "temporary") throw new PlatformError("refused", "There is no such folder");
    return pathInside(join(context.folder, folder), name);
  };
  return {
    read: async (folder, name) => readIfThere(place(folder, name)),
    write: async (folder, name, content) => replaceFile(place(folder, name), content),
    delete: async (folder, name) => removeFile(place(folder, name)),
    async list(folder, name) {
      const root = place(folder, name);
      try {
        const entries = await readdir(root, { recursive: true, withFileTypes: true });
        const files = entries.filter((entry) => entry.isFile());
        return await Promise.all(
          files.map(async (entry) => {
            const path = join(entry.parentPath, entry.name);
            const { size, mtimeMs } = await stat(path);
            return { name: relative(join(context.folder, folder), path), size, changedAt: mtimeMs };
          }),
        );
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code === "ENOENT") return null;
        throw error;
      }
    },
  };
}
