import { chmodSync, mkdirSync } from "node:fs";
import { appendFile, open, readFile, rename, rm } from "node:fs/promises";
import { constants } from "node:os";
import { dirname } from "node:path";
import type { StorageState } from "../../src/platform/stores.ts";
import { Turns } from "../turns.ts";
import { setTrouble } from "./storage_state.ts";

/** Only the player's own account may look into these folders and files. */
const privateFolder = 0o700;
export const privateFile = 0o600;

export function makePrivateFolder(path: string) {
  mkdirSync(path, { recursive: true, mode: privateFolder });
  chmodSync(path, privateFolder);
}

const files = new Turns();

/** Resolves when all files are written, also what a store still had to write after its last write: the process may end. */
export async function allWritten() {
  storeWaiting();
  do {
    await files.taken();
    await new Promise((next) => setImmediate(next));
  } while (files.isBusy);
}

/** Failures that end: the player makes room or gives the folder back, or its drive is there again. */
const troubles: Record<string, StorageState["trouble"]> = {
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
  // Another program holds the file, or too many are open.
  EBUSY: "away",
  EMFILE: "away",
  ENFILE: "away",
};

/** Node.js names not all of them: an exhausted quota is an "Unknown system error -122". */
function troubleOf({ code = "", errno = 0 }: NodeJS.ErrnoException) {
  const [name = code] = Object.entries(constants.errno).find(([, number]) => number === -errno) ?? [];
  return troubles[name];
}

const retryMs = 3000;

/** What the disk doesn't take now, by path. It counts as the file's content, and is written as soon as that works. */
const waiting = new Map<string, string | Uint8Array>();
let retry: NodeJS.Timeout | undefined;

function storeWaiting() {
  for (const path of waiting.keys()) {
    void files
      .take(path, async () => {
        const content = waiting.get(path);
        if (content !== undefined) await keep(path, content);
      })
      .catch(() => undefined);
  }
}

async function keep(path: string, content: string | Uint8Array) {
  try {
    await replace(path, content);
  } catch (error) {
    const trouble = troubleOf(error as NodeJS.ErrnoException);
    if (!trouble) throw error;
    waiting.set(path, content);
    retry ??= setInterval(storeWaiting, retryMs).unref();
    setTrouble(trouble);
  }
}

function stopWaiting(path: string) {
  if (!waiting.delete(path) || waiting.size > 0) return;
  clearInterval(retry);
  retry = undefined;
  setTrouble(null);
}

/**
 * Writes to a new file beside the old one, which then takes its place: a crash leaves the old or the new, never half.
 * Without room on the disk the content waits for it here.
 */
export const replaceFile = (path: string, content: string | Uint8Array): Promise<void> =>
  files.take(path, () => keep(path, content));

/** For a file that says the same in another form: fails without room, and the old one stays. */
export const rewriteFile = (path: string, content: string | Uint8Array): Promise<void> =>
  files.take(path, () => replace(path, content));

/** Fails without room, when perhaps half of it is there, and while what was written before still waits. */
export const addToFile = (path: string, text: string): Promise<void> =>
  files.take(path, async () => {
    if (waiting.has(path)) throw new Error("The file waits for room");
    await appendFile(path, text, { mode: privateFile });
  });

export const removeFile = (path: string): Promise<void> =>
  files.take(path, async () => {
    stopWaiting(path);
    await rm(path, { force: true });
  });

/** Null: there is no such file. */
export const readIfThere = (path: string): Promise<Uint8Array | null> =>
  files.take(path, async () => {
    const kept = waiting.get(path);
    if (kept !== undefined) return Buffer.from(kept);
    try {
      return await readFile(path);
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === "ENOENT") return null;
      throw error;
    }
  });

async function replace(path: string, content: string | Uint8Array) {
  makePrivateFolder(dirname(path));
  // Always the same name: what a killed process left there is overwritten, not kept with the secrets in it.
  const fresh = `${path}.being-written`;
  try {
    const file = await open(fresh, "w", privateFile);
    try {
      await file.writeFile(content);
      await file.sync();
    } finally {
      await file.close();
    }
    await rename(fresh, path);
    stopWaiting(path);
  } catch (error) {
    await rm(fresh, { force: true });
    throw error;
  }
}
