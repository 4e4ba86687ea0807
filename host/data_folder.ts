import { accessSync, constants, existsSync, mkdtempSync, readdirSync, readFileSync, statSync } from "node:fs";
import { rm } from "node:fs/promises";
import { connect, createServer } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { errorText, log } from "../src/utils/log.ts";
import { StartError } from "./configuration.ts";
import { makePrivateFolder, removeFile, replaceFileOrRetryLater } from "./files/atomic_files.ts";
import { getPlayerFolder } from "./player_folder.ts";
import type { SignInLink } from "./sign_in_links.ts";

const maxSocketPathBytes = 100;
const runningHostTimeoutMs = 10_000;

/** Returns whether all accounts share the folder, as with /tmp, which has the sticky bit. */
function isFolderSharedByEveryone(folder: string): boolean {
  try {
    return (statSync(folder).mode & 0o1000) !== 0;
  } catch {
    return false;
  }
}

function isExistingPathUnreadable(path: string): boolean {
  try {
    accessSync(path, constants.R_OK);
    return false;
  } catch {
    return existsSync(path);
  }
}

/**
 * Returns a file or folder of the app that this account can't read, e.g. after a start with sudo. Foreign files in the
 * data folder are ignored: it may be a whole disk.
 */
function findUnreadableAppPath(folder: string): string | undefined {
  if (isExistingPathUnreadable(folder)) return folder;
  const localGameFolder = getPlayerFolder(folder, true);
  const foldersInPlayerFolder = ["host", "documents", join("documents", "database"), "sandbox"];
  const appFolders = [folder, localGameFolder].flatMap((one) => foldersInPlayerFolder.map((name) => join(one, name)));
  for (const path of [localGameFolder, ...appFolders]) {
    if (isExistingPathUnreadable(path)) return path;
    const unreadableFile =
      existsSync(path) && readdirSync(path).find((name) => isExistingPathUnreadable(join(path, name)));
    if (unreadableFile) return join(path, unreadableFile);
  }
  return undefined;
}

/** Creates the data folder, readable only by the user's own account. */
export function createDataFolder(folder: string) {
  // Refuses a shared folder, as making it private would lock other accounts out.
  if (isFolderSharedByEveryone(folder))
    throw new StartError(`The data folder can't be used: ${folder} (everybody else uses it too)`);
  // Refuses folders under /proc, which Node.js would try to create forever.
  if (/^\/proc(\/|$)/.test(folder))
    throw new StartError(`The data folder can't be used: ${folder} (nothing lasts there)`);
  const unreadablePath = findUnreadableAppPath(folder);
  // Refuses a folder with unreadable files, as the app would start as if it were new, and store nothing.
  if (unreadablePath)
    throw new StartError(
      `The data folder can't be used: you may not read ${unreadablePath}, perhaps since a start with sudo. This gives all of it back to you: sudo chown -R "$(whoami)" "${folder}"`,
    );
  try {
    for (const part of ["", "host"]) makePrivateFolder(join(folder, part));
  } catch (error) {
    throw new StartError(`The data folder can't be used: ${folder} (${(error as NodeJS.ErrnoException).code})`);
  }
}

/**
 * Locks the data folder for this host. Returns false if another host holds the lock. The operating system releases the
 * lock when the process ends.
 */
export function tryLockDataFolder(folder: string): boolean {
  try {
    const lock = new DatabaseSync(join(folder, "host", "lock"));
    // Keeps the journal in memory, so that locking also works on a full disk.
    lock.exec("PRAGMA journal_mode = MEMORY; PRAGMA locking_mode = EXCLUSIVE; BEGIN EXCLUSIVE");
    heldLocks.push(lock);
    return true;
  } catch (error) {
    if (/locked/.test(String(error))) return false;
    throw new StartError(`The data folder can't be used: ${folder} (it isn't writable)`);
  }
}
// References to the locks. Garbage collection would release them.
const heldLocks: DatabaseSync[] = [];

/** What a second start requests from the host that is already running. */
export interface SecondStartRequest {
  /** Whether to open the app in the browser. */
  open: boolean;
  /** Whether to sign out all browsers first. */
  signOut: boolean;
}

const getSocketPathFile = (folder: string) => join(folder, "host", "door.json");
const isWindows = process.platform === "win32";
const getDefaultSocketPath = (folder: string) => join(folder, "host", "door");

/**
 * Opens a local socket on which a second start requests a sign-in link from this host. Only this account can use it.
 * Returns a function that closes the socket.
 */
export async function openControlSocket(
  folder: string,
  createLink: (startRequest: SecondStartRequest) => Promise<SignInLink>,
): Promise<() => Promise<void>> {
  let path = isWindows ? `\\\\.\\pipe\\kuvo-${process.pid}` : getDefaultSocketPath(folder);
  // Uses a temporary folder if the path is too long, as operating systems limit the length of a socket's path.
  if (!isWindows && Buffer.byteLength(path) > maxSocketPathBytes)
    path = join(mkdtempSync(join(tmpdir(), "kuvo-")), "door");
  await rm(path, { force: true });
  const server = createServer((socket) => {
    socket.on("error", () => socket.destroy());
    // Sends the link only after a complete request. On Windows, other accounts can connect and read, but not write.
    let text = "";
    socket.on("data", (chunk) => {
      text += chunk;
      if (!text.endsWith("\n")) return;
      createLink(JSON.parse(text)).then(
        (link) => socket.end(JSON.stringify(link)),
        (error) => socket.destroy(error),
      );
    });
  });
  await new Promise<void>((done, fail) => server.once("error", fail).listen(path, done));
  // Stores the socket's path for a second start, which otherwise uses the default path.
  await replaceFileOrRetryLater(getSocketPathFile(folder), JSON.stringify(path)).catch((error) =>
    log(`control socket: ${errorText(error)}`, "host"),
  );
  return async () => {
    server.close();
    await removeFile(getSocketPathFile(folder));
  };
}

/**
 * Requests a sign-in link from the host that holds the lock on the data folder, and retries while that host is
 * starting. Returns null if the other host has ended and this process holds the lock now.
 */
export async function requestLinkOrLockFolder(
  folder: string,
  startRequest: SecondStartRequest,
): Promise<SignInLink | null> {
  for (const deadline = Date.now() + runningHostTimeoutMs; Date.now() < deadline; ) {
    const link = await requestLinkFromRunningHost(folder, startRequest);
    if (link) return link;
    if (tryLockDataFolder(folder)) return null;
    await new Promise((next) => setTimeout(next, 200));
  }
  throw new StartError(`Another Zendra Kuvo uses the data folder ${folder} but doesn't answer`);
}

function readSocketPath(folder: string): string {
  try {
    return JSON.parse(readFileSync(getSocketPathFile(folder), "utf8"));
  } catch {
    return getDefaultSocketPath(folder);
  }
}

function requestLinkFromRunningHost(folder: string, startRequest: SecondStartRequest): Promise<SignInLink | undefined> {
  return new Promise((done) => {
    const socket = connect(readSocketPath(folder), () => socket.write(`${JSON.stringify(startRequest)}\n`));
    let text = "";
    socket.setTimeout(3000, () => socket.destroy());
    socket.on("data", (chunk) => {
      text += chunk;
    });
    socket.on("error", () => done(undefined));
    socket.on("close", () => {
      try {
        done(JSON.parse(text));
      } catch {
        // The running host has ended before or while it answered.
        done(undefined);
      }
    });
  });
}
