import { randomUUID } from "node:crypto";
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

/** Writes to a new file beside the old one, which then takes its place: a crash leaves the old or the new, never half. */
export async function replaceFile(path: string, content: string | Uint8Array): Promise<void> {
  makePrivateFolder(dirname(path));
  const fresh = `${path}.${randomUUID()}.new`;
  try {
    const file = await open(fresh, "wx", privateFile);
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
