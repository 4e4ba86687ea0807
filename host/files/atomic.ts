import { chmodSync, mkdirSync } from "node:fs";
import { appendFile, open, readFile, rename, rm } from "node:fs/promises";
import { dirname } from "node:path";

/** Only the player's own account may look into these folders and files. */
export const privateFolder = 0o700;
export const privateFile = 0o600;

export function makePrivateFolder(path: string) {
  mkdirSync(path, { recursive: true, mode: privateFolder });
  chmodSync(path, privateFolder);
}

const busy = new Map<string, Promise<unknown>>();

/** Works on one file in call order. */
function inTurn<T>(path: string, work: () => Promise<T>): Promise<T> {
  const turn = busy.get(path)?.then(work, work) ?? work();
  busy.set(path, turn);
  const leave = () => {
    if (busy.get(path) === turn) busy.delete(path);
  };
  void turn.then(leave, leave);
  return turn;
}

/** Resolves when all files are written, also what a store still had to write after its last write: the process may end. */
export async function allWritten() {
  do {
    await Promise.allSettled(busy.values());
    await new Promise((next) => setImmediate(next));
  } while (busy.size > 0);
}

/** Writes to a new file beside the old one, which then takes its place: a crash leaves the old or the new, never half. */
export const replaceFile = (path: string, content: string | Uint8Array): Promise<void> =>
  inTurn(path, () => replace(path, content));

export const addToFile = (path: string, text: string): Promise<void> =>
  inTurn(path, () => appendFile(path, text, { mode: privateFile }));

/** Null: there is no such file. */
export const readIfThere = (path: string): Promise<Uint8Array | null> =>
  inTurn(path, async () => {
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
  } catch (error) {
    await rm(fresh, { force: true });
    throw error;
  }
}
