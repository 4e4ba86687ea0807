/*
 * Reads, writes, deletes and lists files in the app's "documents" and "temporary" folders. Each
 * call turns its folder and name into a path through `resolvePath`, which refuses names that lead
 * outside, before it touches the disk. Partial reads and listings report something missing as
 * null, while other errors reach the caller.
 */
import { open, readdir, stat } from "node:fs/promises";
import { isAbsolute, join, relative, resolve, sep } from "node:path";
import type { AppFolderFiles } from "../../src/platform/files.ts";
import { PlatformError } from "../../src/platform/platform_error.ts";
import { computeChecksum } from "../../src/utils/checksum.ts";
import type { HostContext } from "../context.ts";
import { readFileBytesIfExists, removeFile, replaceFileOrRetryLater } from "../files/atomic_files.ts";

/** Returns the path of a file inside the folder. Refuses names that lead out of the folder. */
export function resolvePathInside(folder: string, name: string): string {
  // Resolving removes inner "..", so "a/../b" is accepted as "b", while "../b" stays outside and
  // is refused. An empty name gives the folder itself.
  const path = resolve(folder, name);
  const relativePath = relative(folder, path);
  // Compares with ".." plus a separator, so that a file called "..notes" is still allowed. On
  // Windows, the relative path is absolute if the name leads to another drive.
  if (
    name.includes("\0") ||
    isAbsolute(name) ||
    isAbsolute(relativePath) ||
    relativePath === ".." ||
    relativePath.startsWith(`..${sep}`)
  ) {
    throw new PlatformError("refused", "The name leads out of its folder");
  }
  return path;
}

/**
 * Only a missing file becomes null. Others, such as missing permissions, are thrown again so that
 * they don't look like an absent file.
 */
const convertMissingFileErrorToNull = (error: NodeJS.ErrnoException) => {
  if (error.code === "ENOENT") return null;
  throw error;
};

/**
 * Returns the folder for files that don't last. It is inside "host", as the player's folder may be a whole disk with a
 * folder "temporary" of the user, whose files must not be deleted.
 */
export const getTemporaryFolder = ({ folder }: Pick<HostContext, "folder">) => join(folder, "host", "temporary");

export function createFileService(context: HostContext): AppFolderFiles {
  const getFolderPath = (folder: "documents" | "temporary") =>
    folder === "temporary" ? getTemporaryFolder(context) : join(context.folder, folder);
  const resolvePath = (folder: "documents" | "temporary", name: string) => {
    // Checks at run time what the type already says, as a value from outside the type checker
    // would otherwise become part of the path.
    if (folder !== "documents" && folder !== "temporary") throw new PlatformError("refused", "There is no such folder");
    return resolvePathInside(getFolderPath(folder), name);
  };
  return {
    read: async (folder, name) => readFileBytesIfExists(resolvePath(folder, name)),
    async readPart(folder, name, from, length) {
      const file = await open(resolvePath(folder, name)).catch(convertMissingFileErrorToNull);
      if (!file) return null;
      try {
        // Near the end of the file, fewer bytes arrive than requested: with 10 bytes, a read of 4
        // from position 8 gives 2. The unused rest of the buffer is cut off.
        const { buffer, bytesRead } = await file.read(Buffer.alloc(length), 0, length, from);
        return buffer.subarray(0, bytesRead);
      } finally {
        await file.close();
      }
    },
    async getChecksum(folder, name) {
      const bytes = await readFileBytesIfExists(resolvePath(folder, name));
      // An empty file still gets a checksum, as an empty byte array is truthy.
      return bytes && computeChecksum(new TextDecoder().decode(bytes));
    },
    write: async (folder, name, content) => replaceFileOrRetryLater(resolvePath(folder, name), content),
    delete: async (folder, name) => removeFile(resolvePath(folder, name)),
    async listFilesRecursively(folder, name) {
      const folderPath = resolvePath(folder, name);
      const entries = await readdir(folderPath, { recursive: true, withFileTypes: true }).catch(
        convertMissingFileErrorToNull,
      );
      const fileInfos = entries
        ?.filter((entry) => entry.isFile())
        .map(async (entry) => {
          const path = join(entry.parentPath, entry.name);
          const { size, mtimeMs } = await stat(path);
          // The name is relative to the top folder, not to the listed one, so it can be passed
          // back to `read` or `delete` as it is.
          return { name: relative(getFolderPath(folder), path), size, changedAt: mtimeMs };
        });
      // A missing folder gives null, an empty one an empty list.
      return fileInfos ? Promise.all(fileInfos).catch(convertMissingFileErrorToNull) : null;
    },
  };
}
