import { chmodSync, mkdirSync } from "node:fs";
import { appendFile, open, readFile, rename, rm } from "node:fs/promises";
import { constants } from "node:os";
import { dirname } from "node:path";
import type { StorageState } from "../../src/platform/stores.ts";
import { KeyedQueue } from "../keyed_queue.ts";
import { setWriteErrorCause } from "./storage_state.ts";

/** Permissions of private folders and files: only the user's own account has access. */
const privateFolderMode = 0o700;
export const privateFileMode = 0o600;

export function makePrivateFolder(path: string) {
  mkdirSync(path, { recursive: true, mode: privateFolderMode });
  chmodSync(path, privateFolderMode);
}

const fileQueue = new KeyedQueue();

/**
 * Finishes all file writes before the process ends, including those that stores start after their current write. Tries
 * once more to write what a full or unavailable disk has refused.
 */
export async function waitUntilFilesWritten() {
  retryFailedFileWrites();
  do {
    await fileQueue.waitForTasksOfAllKeys();
    await new Promise((next) => setImmediate(next));
  } while (fileQueue.hasTasksOfAnyKey);
}

/** Storage problems that can pass, by error code: a full disk, missing permissions, or an unavailable drive. */
const writeErrorCausesByCode: Record<string, StorageState["writeErrorCause"]> = {
  ENOSPC: "full",
  EDQUOT: "full",
  EROFS: "refused",
  EACCES: "refused",
  EPERM: "refused",
  EIO: "away",
  ENODEV: "away",
  ENXIO: "away",
  ENOTCONN: "away",
  EHOSTDOWN: "away",
  ETIMEDOUT: "away",
  ESTALE: "away",
  // Another program uses the file, or too many files are open.
  EBUSY: "away",
  EMFILE: "away",
  ENFILE: "away",
};

/**
 * Returns the storage problem behind this error, or undefined. Compares numbers, as Node.js has no name for some codes:
 * an exhausted quota is an "Unknown system error -122".
 */
function findWriteErrorCause({ code = "", errno = 0 }: NodeJS.ErrnoException) {
  const [name = code] = Object.entries(constants.errno).find(([, number]) => number === -errno) ?? [];
  return writeErrorCausesByCode[name];
}

const writeRetryIntervalMs = 3000;

/**
 * Contents that can't be written at the moment, by path. Reads return these contents, and writing is tried again
 * regularly.
 */
const unwrittenContents = new Map<string, string | Uint8Array>();
let writeRetryTimer: NodeJS.Timeout | undefined;

function retryFailedFileWrites() {
  for (const path of unwrittenContents.keys()) {
    void fileQueue
      .runTask(path, async () => {
        const content = unwrittenContents.get(path);
        if (content !== undefined) await writeOrKeepInMemory(path, content);
      })
      .catch(() => undefined);
  }
}

async function writeOrKeepInMemory(path: string, content: string | Uint8Array) {
  try {
    await writeAndRename(path, content);
  } catch (error) {
    const cause = findWriteErrorCause(error as NodeJS.ErrnoException);
    if (!cause) throw error;
    unwrittenContents.set(path, content);
    writeRetryTimer ??= setInterval(retryFailedFileWrites, writeRetryIntervalMs).unref();
    setWriteErrorCause(cause);
  }
}

function forgetUnwrittenContent(path: string) {
  if (!unwrittenContents.delete(path) || unwrittenContents.size > 0) return;
  clearInterval(writeRetryTimer);
  writeRetryTimer = undefined;
  setWriteErrorCause(null);
}

/**
 * Writes a new file beside the old one and then replaces the old one, so that a crash never leaves half a file. While
 * the disk is full or unavailable, the content stays in memory and writing is retried.
 */
export const replaceFileOrRetryLater = (path: string, content: string | Uint8Array): Promise<void> =>
  fileQueue.runTask(path, () => writeOrKeepInMemory(path, content));

/**
 * Replaces a file, but rejects at once if that fails, e.g. on a full disk. For callers that can do without the new
 * file, such as one that stores the same content in another form.
 */
export const replaceFileOrThrow = (path: string, content: string | Uint8Array): Promise<void> =>
  fileQueue.runTask(path, () => writeAndRename(path, content));

/**
 * Appends to a file. Rejects on a full disk, when a part may have been written, and while an earlier write to this file
 * has failed and is being retried.
 */
export const appendToFile = (path: string, text: string): Promise<void> =>
  fileQueue.runTask(path, async () => {
    if (unwrittenContents.has(path)) throw new Error("The file waits for room");
    await appendFile(path, text, { mode: privateFileMode });
  });

export const removeFile = (path: string): Promise<void> =>
  fileQueue.runTask(path, async () => {
    forgetUnwrittenContent(path);
    await rm(path, { force: true });
  });

/** Returns the file's content, or null if the file doesn't exist. */
export const readFileBytesIfExists = (path: string): Promise<Uint8Array | null> =>
  fileQueue.runTask(path, async () => {
    const unwrittenContent = unwrittenContents.get(path);
    if (unwrittenContent !== undefined) return Buffer.from(unwrittenContent);
    try {
      return await readFile(path);
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === "ENOENT") return null;
      throw error;
    }
  });

async function writeAndRename(path: string, content: string | Uint8Array) {
  makePrivateFolder(dirname(path));
  // The temporary file always has the same name, so that a half-written one of a killed process, with secrets in it, is
  // overwritten.
  const temporaryPath = `${path}.being-written`;
  try {
    const file = await open(temporaryPath, "w", privateFileMode);
    try {
      await file.writeFile(content);
      await file.sync();
    } finally {
      await file.close();
    }
    await rename(temporaryPath, path);
    forgetUnwrittenContent(path);
  } catch (error) {
    await rm(temporaryPath, { force: true });
    throw error;
  }
}
