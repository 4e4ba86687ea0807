// What every command needs before it can begin. Runs on whatever Node.js is there, and without any package.
import { spawn } from "node:child_process";
import { createHash } from "node:crypto";
import { existsSync, readdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { join, resolve } from "node:path";

export const root = resolve(import.meta.dirname ?? new URL(".", import.meta.url).pathname, "..");
const inRoot = (...names) => join(root, ...names);
const isWindows = process.platform === "win32";

/** The project's own Node.js, brought by npm. */
export const ownNode = inRoot("node_modules", "node", "bin", isWindows ? "node.exe" : "node");

/** npm as a program with its first arguments; whoever started us with npm has told where it is. */
export const npm = /\.c?js$/.test(process.env.npm_execpath ?? "")
  ? [process.execPath, process.env.npm_execpath]
  : [isWindows ? "npm.cmd" : "npm"];

/** The exit code of a program that has ended. One that the system ends for want of memory can't say so itself. */
export function codeOf(code, signal) {
  if (signal === "SIGKILL") {
    process.stderr.write(
      "Zendra Kuvo was ended from outside (SIGKILL). Systems do that when the memory is full: close other programs, then start it again.\n",
    );
  }
  return code ?? 1;
}

/** Runs a program to its end in this terminal and gives its exit code. */
export function run(command, args, options = {}) {
  return new Promise((done) => {
    const child = spawn(command, args, { cwd: root, stdio: "inherit", ...options });
    child.on("error", (error) => {
      // Ended by its signal, it still has to be gone.
      if (error.name === "AbortError") return;
      process.stderr.write(`${command} can't be started (${error.code})\n`);
      done(127);
    });
    child.on("exit", (code, signal) => done(codeOf(code, signal)));
  });
}

const hostCache = inRoot("node_modules", ".cache", "host");

/**
 * Starts the host with these arguments. Its TypeScript is translated once, not at each start, and its heap keeps no room
 * for more than it needs: together that spares 50 MB.
 *
 * @param {string[]} args
 * @param {import("node:child_process").StdioOptions} stdio
 * @param {string[]} forNode
 */
export function startHost(args, stdio, forNode = []) {
  const env = { ...process.env, NODE_COMPILE_CACHE: hostCache };
  return spawn(ownNode, ["--max-semi-space-size=2", ...forNode, inRoot("host", "main.ts"), ...args], { stdio, env });
}

const parent = process.ppid;

/** Who stops this script means also what it waits for. */
export function whenStopped(act) {
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"]) process.on(signal, () => act(signal));
  // npm runs this through a shell, which a SIGTERM ends without reaching us.
  if (process.env.npm_lifecycle_event) setInterval(() => process.ppid !== parent && act("SIGTERM"), 300).unref();
}

function readLock(path) {
  try {
    return JSON.parse(readFileSync(path, "utf8")).packages;
  } catch {
    return undefined;
  }
}

/** True when what is installed is what the lock file asks for; times say nothing after a checkout. */
function isInstalled() {
  const wanted = readLock(inRoot("package-lock.json"));
  const there = readLock(inRoot("node_modules", ".package-lock.json"));
  if (!wanted || !there || !existsSync(ownNode)) return false;
  return Object.entries(wanted).every(
    ([name, { version, optional }]) => name === "" || optional || there[name]?.version === version,
  );
}

/** Under an older one npm leaves out the programs that build the page, without a word. */
function canInstall() {
  const [major, minor] = process.versions.node.split(".").map(Number);
  return major > 22 || (major === 22 && minor >= 12) || (major === 20 && minor >= 19);
}

/** Installs the packages when some are missing or old. Gives an exit code. */
export async function install() {
  if (isInstalled()) return 0;
  if (!canInstall()) {
    process.stderr.write(
      `Zendra Kuvo needs Node.js 20.19, 22.12 or newer, and this is ${process.version}. Get the newest from nodejs.org\n`,
    );
    return 1;
  }
  process.stdout.write("Installing what Zendra Kuvo needs. The first time this takes about half a minute...\n");
  const [command, ...args] = npm;
  const code = await run(command, [...args, "ci", "--include=dev", "--no-audit", "--no-fund", "--loglevel=error"]);
  if (code !== 0) process.stderr.write("The packages could not be installed; is there an internet connection?\n");
  else if (!existsSync(ownNode)) {
    process.stderr.write(
      "The app's own Node.js comes by an install script, and npm runs none here (ignore-scripts). Allow it once, by this " +
        "command in this folder, then start again: npm ci --ignore-scripts=false\n",
    );
    return 1;
  }
  return code;
}

const hostSources = ["host", "sandbox", "src", "package-lock.json"];
const pageSources = [
  "src",
  "public",
  "index.html",
  "trust.html",
  "widgets.html",
  "vite.config.ts",
  "package-lock.json",
];

/** Changes with every change of one of these files. */
function stateOf(sources) {
  const hash = createHash("sha256");
  const add = (path) => {
    const { size, mtimeMs } = statSync(path);
    hash.update(`${path} ${size} ${mtimeMs}\n`);
  };
  for (const name of sources) {
    if (!existsSync(inRoot(name))) continue;
    if (!statSync(inRoot(name)).isDirectory()) add(inRoot(name));
    else {
      for (const entry of readdirSync(inRoot(name), { recursive: true }).sort()) {
        if (!/\.test\.tsx?$/.test(entry)) add(inRoot(name, entry));
      }
    }
  }
  return hash.digest("hex");
}

/**
 * Has the host's TypeScript translated when it changed since. A host that does that itself keeps 20 MB for it until it
 * ends, and after an update it may run for weeks.
 */
export async function translateHost() {
  const stamp = join(hostCache, ".translated");
  const state = stateOf(hostSources);
  if (existsSync(stamp) && readFileSync(stamp, "utf8") === state) return;
  // All its code is loaded, and nothing is done with it.
  await new Promise((done) => startHost(["--help"], "ignore").on("error", done).on("exit", done));
  try {
    writeFileSync(stamp, state);
  } catch {
    // Where nothing can be written, the host translates by itself.
  }
}

/** Builds the page when its sources changed since. Gives an exit code. */
export async function build() {
  const stamp = inRoot("dist", ".built");
  const state = stateOf(pageSources);
  if (existsSync(stamp) && readFileSync(stamp, "utf8") === state) return 0;
  const code = await run(ownNode, [inRoot("node_modules", "vite", "bin", "vite.js"), "build", "--logLevel", "warn"]);
  if (code === 0) writeFileSync(stamp, state);
  return code;
}
