import { accessSync, constants, existsSync, mkdtempSync, readdirSync, readFileSync, statSync } from "node:fs";
import { rm } from "node:fs/promises";
import { connect, createServer } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { errorText, log } from "../src/utils/log.ts";
import { StartError } from "./configuration.ts";
import { makePrivateFolder, removeFile, replaceFile } from "./files/atomic.ts";
import type { WayIn } from "./ways_in.ts";

const mostPathBytes = 100;
const patienceMs = 10_000;

/** True for folders like /tmp, which have the sticky bit. */
function isShared(folder: string): boolean {
  try {
    return (statSync(folder).mode & 0o1000) !== 0;
  } catch {
    return false;
  }
}

function isShut(path: string): boolean {
  try {
    accessSync(path, constants.R_OK);
    return false;
  } catch {
    return existsSync(path);
  }
}

/**
 * What this account may not read there, such as all that a start with sudo has written. What else lies in the folder
 * itself is none of ours: it may be a whole disk.
 */
function findShut(folder: string): string | undefined {
  if (isShut(folder)) return folder;
  for (const part of ["host", "documents", join("documents", "database"), "sandbox"]) {
    const place = join(folder, part);
    if (isShut(place)) return place;
    const shut = existsSync(place) && readdirSync(place).find((name) => isShut(join(place, name)));
    if (shut) return join(place, shut);
  }
  return undefined;
}

/** Makes the folder and its parts; only the player's own account may look into them. */
export function prepareFolder(folder: string) {
  // To make it private would lock everybody else out.
  if (isShared(folder)) throw new StartError(`The data folder can't be used: ${folder} (everybody else uses it too)`);
  // There a folder can't be made, and Node.js goes on trying for good.
  if (/^\/proc(\/|$)/.test(folder))
    throw new StartError(`The data folder can't be used: ${folder} (nothing lasts there)`);
  const shut = findShut(folder);
  // The app would come up as if it were new, and keep nothing of what the player enters.
  if (shut)
    throw new StartError(
      `The data folder can't be used: you may not read ${shut}, perhaps since a start with sudo. This gives all of it back to you: sudo chown -R "$(whoami)" "${folder}"`,
    );
  try {
    for (const part of ["", "documents", "temporary", "host"]) makePrivateFolder(join(folder, part));
  } catch (error) {
    throw new StartError(`The data folder can't be used: ${folder} (${(error as NodeJS.ErrnoException).code})`);
  }
}

/**
 * The right to write into the folder, for one host at a time. The operating system takes the lock back however the
 * process ends. False: another host has it.
 */
export function lockFolder(folder: string): boolean {
  try {
    const lock = new DatabaseSync(join(folder, "host", "lock"));
    // Without a journal on disk it needs no room there.
    lock.exec("PRAGMA journal_mode = MEMORY; PRAGMA locking_mode = EXCLUSIVE; BEGIN EXCLUSIVE");
    locks.push(lock);
    return true;
  } catch (error) {
    if (/locked/.test(String(error))) return false;
    throw new StartError(`The data folder can't be used: ${folder} (it isn't writable)`);
  }
}
// A lock that nobody holds would be collected and so given back.
const locks: DatabaseSync[] = [];

/** What a second start asks the running host for. */
export interface Visit {
  /** The way in comes with a page for the browser. */
  open: boolean;
  /** No browser that was let in before is let in any more. */
  signOut: boolean;
}

const doorFile = (folder: string) => join(folder, "host", "door.json");
const isWindows = process.platform === "win32";
const usualDoor = (folder: string) => join(folder, "host", "door");

/** Through the door a second start gets a fresh way in to the running app. Only this account can open it. */
export async function openDoor(
  folder: string,
  welcome: (visit: Visit) => Promise<WayIn>,
): Promise<() => Promise<void>> {
  let path = isWindows ? `\\\\.\\pipe\\kuvo-${process.pid}` : usualDoor(folder);
  // Systems limit the length of a socket's path.
  if (!isWindows && Buffer.byteLength(path) > mostPathBytes) path = join(mkdtempSync(join(tmpdir(), "kuvo-")), "door");
  await rm(path, { force: true });
  const server = createServer((socket) => {
    socket.on("error", () => socket.destroy());
    // Whoever can only listen is told nothing: on Windows that is everybody.
    let text = "";
    socket.on("data", (part) => {
      text += part;
      if (!text.endsWith("\n")) return;
      welcome(JSON.parse(text)).then(
        (way) => socket.end(JSON.stringify(way)),
        (error) => socket.destroy(error),
      );
    });
  });
  await new Promise<void>((done, fail) => server.once("error", fail).listen(path, done));
  // On a full disk the door is still found at its usual place.
  await replaceFile(doorFile(folder), JSON.stringify(path)).catch((error) => log(`door: ${errorText(error)}`, "host"));
  return async () => {
    server.close();
    await removeFile(doorFile(folder));
  };
}

/**
 * The way into the host that has the folder; it may only just be starting. Null: it was ending, and the folder is ours
 * now.
 */
export async function wayIntoRunning(folder: string, visit: Visit): Promise<WayIn | null> {
  for (const until = Date.now() + patienceMs; Date.now() < until; ) {
    const way = await knock(folder, visit);
    if (way) return way;
    if (lockFolder(folder)) return null;
    await new Promise((next) => setTimeout(next, 200));
  }
  throw new StartError(`Another Zendra Kuvo uses the data folder ${folder} but doesn't answer`);
}

function doorOf(folder: string): string {
  try {
    return JSON.parse(readFileSync(doorFile(folder), "utf8"));
  } catch {
    return usualDoor(folder);
  }
}

function knock(folder: string, visit: Visit): Promise<WayIn | undefined> {
  return new Promise((done) => {
    const socket = connect(doorOf(folder), () => socket.write(`${JSON.stringify(visit)}\n`));
    let text = "";
    socket.setTimeout(3000, () => socket.destroy());
    socket.on("data", (part) => {
      text += part;
    });
    socket.on("error", () => done(undefined));
    socket.on("close", () => done(text ? JSON.parse(text) : undefined));
  });
}
