import { chmodSync, mkdirSync } from "node:fs";
import { open, readFile, rename, rm } from "node:fs/promises";
import { dirname } from "node:path";

/** Only the player's own account may look into these folders and files. */
export const privateFolder = 0o700;
export const privateFile = 0o600;

export function makePrivateFolder(path: string) {
  mkdirSync(path, { recursive: true, mode: privateFolder });
  chmodSync(path, privateFolder);
}

const lastWrites = new Map<string, Promise<void>>();

/**
 * Writes to a new file beside the old one, which then takes its place: a crash leaves the old or the new, never half.
 * Writes to one path happen in call order.
 */
export function replaceFile(path: string, content: string | Uint8Array): Promise<void> {
  const write = () => replace(path, content);
  const work = lastWrites.get(path)?.then(write, write) ?? write();
  lastWrites.set(path, work);
  const forget = () => {
    if (lastWrites.get(path) === work) lastWrites.delete(path);
  };
  void work.then(forget, forget);
  return work;
}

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

/** Null: there is no such file. */
export async function readIfThere(path: string): Promise<Uint8Array | null> {
  try {
    return await readFile(path);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return null;
    throw error;
  }
}
