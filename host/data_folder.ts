import { mkdtempSync, readFileSync, statSync } from "node:fs";
import { rm } from "node:fs/promises";
import { connect, createServer } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { StartError } from "./configuration.ts";
import { makePrivateFolder, replaceFile } from "./files/atomic.ts";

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

/** Makes the folder and its parts; only the player's own account may look into them. */
export function prepareFolder(folder: string) {
  // To make it private would lock everybody else out.
  if (isShared(folder)) throw new StartError(`The data folder can't be used: ${folder} (everybody else uses it too)`);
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
    lock.exec("PRAGMA locking_mode = EXCLUSIVE; BEGIN EXCLUSIVE");
    locks.push(lock);
    return true;
  } catch (error) {
    if (/locked/.test(String(error))) return false;
    throw new StartError(`The data folder can't be used: ${folder} (it isn't writable)`);
  }
}
// A lock that nobody holds would be collected and so given back.
const locks: DatabaseSync[] = [];

const doorFile = (folder: string) => join(folder, "host", "door.json");

/** Through the door a second start gets a fresh way in to the running app. Only this account can open it. */
export async function openDoor(folder: string, wayIn: () => string): Promise<() => Promise<void>> {
  const isWindows = process.platform === "win32";
  let path = isWindows ? `\\\\.\\pipe\\kuvo-${process.pid}` : join(folder, "host", "door");
  // Systems limit the length of a socket's path.
  if (!isWindows && Buffer.byteLength(path) > mostPathBytes) path = join(mkdtempSync(join(tmpdir(), "kuvo-")), "door");
  await rm(path, { force: true });
  const server = createServer((socket) => {
    socket.on("error", () => socket.destroy());
    socket.end(wayIn());
  });
  await new Promise<void>((done, fail) => server.once("error", fail).listen(path, done));
  await replaceFile(doorFile(folder), JSON.stringify(path));
  return async () => {
    server.close();
    await rm(doorFile(folder), { force: true });
  };
}

/** The way into the host that has the folder; it may only just be starting. */
export async function wayIntoRunning(folder: string): Promise<string> {
  for (const until = Date.now() + patienceMs; Date.now() < until; ) {
    const address = await knock(folder);
    if (address) return address;
    await new Promise((next) => setTimeout(next, 200));
  }
  throw new StartError(`Another Zendra Kuvo uses the data folder ${folder} but doesn't answer`);
}

function knock(folder: string): Promise<string> {
  return new Promise((done) => {
    try {
      const socket = connect(JSON.parse(readFileSync(doorFile(folder), "utf8")));
      let text = "";
      socket.setTimeout(1000, () => socket.destroy());
      socket.on("data", (part) => {
        text += part;
      });
      socket.on("error", () => done(""));
      socket.on("close", () => done(text));
    } catch {
      done("");
    }
  });
}
