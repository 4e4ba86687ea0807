// Steps that every command needs before it can start. Works with any version of Node.js and without installed packages.
import { spawn } from "node:child_process";
import { createHash } from "node:crypto";
import { existsSync, readdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { join, resolve } from "node:path";

export const projectRoot = resolve(import.meta.dirname ?? new URL(".", import.meta.url).pathname, "..");
const getProjectPath = (...names) => join(projectRoot, ...names);
const isWindows = process.platform === "win32";

/** Path of the project's own Node.js, which npm installs. */
export const projectNodePath = getProjectPath("node_modules", "node", "bin", isWindows ? "node.exe" : "node");

/**
 * Program and first arguments that run npm. If npm has started this script, its own path is used, which npm passes in
 * an environment variable.
 */
export const npmCommandAndArgs = /\.c?js$/.test(process.env.npm_execpath ?? "")
  ? [process.execPath, process.env.npm_execpath]
  : [isWindows ? "npm.cmd" : "npm"];

/** Returns the exit code of an ended program. After a SIGKILL, also prints that the memory was probably full. */
export function getExitCodeExplainingKill(code, signal) {
  if (signal === "SIGKILL") {
    process.stderr.write(
      "Zendra Kuvo was ended from outside (SIGKILL). Systems do that when the memory is full: close other programs, then start it again.\n",
    );
  }
  return code ?? 1;
}

/** Runs a program in this terminal until it ends, and returns its exit code. */
export function runProgramAndGetExitCode(command, args, options = {}) {
  return new Promise((done) => {
    const child = spawn(command, args, { cwd: projectRoot, stdio: "inherit", ...options });
    child.on("error", (error) => {
      // An aborted program may still be running. The "exit" event follows.
      if (error.name === "AbortError") return;
      process.stderr.write(`${command} can't be started (${error.code})\n`);
      done(127);
    });
    child.on("exit", (code, signal) => done(getExitCodeExplainingKill(code, signal)));
  });
}

const hostCompileCacheFolder = getProjectPath("node_modules", ".cache", "host");

/**
 * Starts the host with these arguments. Compiled TypeScript comes from a cache and the heap reserves little room for
 * new objects, which together saves 50 MB of memory.
 *
 * @param {string[]} args
 * @param {import("node:child_process").StdioOptions} stdio
 * @param {string[]} nodeArgs
 * @param {Record<string, string>} extraEnvironment
 */
export function startHost(args, stdio, nodeArgs = [], extraEnvironment = {}) {
  const env = { ...process.env, NODE_COMPILE_CACHE: hostCompileCacheFolder, ...extraEnvironment };
  return spawn(projectNodePath, ["--max-semi-space-size=2", ...nodeArgs, getProjectPath("host", "main.ts"), ...args], {
    stdio,
    env,
  });
}

const parentProcessId = process.ppid;

/** Calls `stopPrograms` when this script is told to end, so that the programs which it has started can be ended too. */
export function listenForStopSignals(stopPrograms) {
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"]) process.on(signal, () => stopPrograms(signal));
  // npm runs this script through a shell. A SIGTERM may end only that shell, and this process then gets another parent.
  if (process.env.npm_lifecycle_event)
    setInterval(() => process.ppid !== parentProcessId && stopPrograms("SIGTERM"), 300).unref();
}

function readLockedPackages(path) {
  try {
    return JSON.parse(readFileSync(path, "utf8")).packages;
  } catch {
    return undefined;
  }
}

/** Returns whether the installed packages are those in the lock file. File times aren't reliable after a checkout. */
function arePackagesInstalled() {
  const wantedPackages = readLockedPackages(getProjectPath("package-lock.json"));
  const installedPackages = readLockedPackages(getProjectPath("node_modules", ".package-lock.json"));
  if (!wantedPackages || !installedPackages || !existsSync(projectNodePath)) return false;
  return Object.entries(wantedPackages).every(
    ([name, { version, optional }]) => name === "" || optional || installedPackages[name]?.version === version,
  );
}

/**
 * Returns whether this Node.js is new enough. With an older one, npm silently omits the programs that build the client.
 */
function isNodeVersionSupported() {
  const [major, minor] = process.versions.node.split(".").map(Number);
  return major > 22 || (major === 22 && minor >= 12) || (major === 20 && minor >= 19);
}

/** Installs the packages if some are missing or outdated. Returns an exit code. */
export async function installPackages() {
  if (arePackagesInstalled()) return 0;
  if (!isNodeVersionSupported()) {
    process.stderr.write(
      `Zendra Kuvo needs Node.js 20.19, 22.12 or newer, and this is ${process.version}. Get the newest from nodejs.org\n`,
    );
    return 1;
  }
  process.stdout.write("Installing what Zendra Kuvo needs. The first time this takes about half a minute...\n");
  const [command, ...args] = npmCommandAndArgs;
  const code = await runProgramAndGetExitCode(command, [
    ...args,
    "ci",
    "--include=dev",
    "--no-audit",
    "--no-fund",
    "--loglevel=error",
  ]);
  if (code !== 0) process.stderr.write("The packages could not be installed; is there an internet connection?\n");
  else if (!existsSync(projectNodePath)) {
    process.stderr.write(
      "The app's own Node.js comes by an install script, and npm runs none here (ignore-scripts). Allow it once, by this " +
        "command in this folder, then start again: npm ci --ignore-scripts=false\n",
    );
    return 1;
  }
  return code;
}

const hostSources = ["host", "sandbox", "src", "package-lock.json"];
const clientSources = [
  "src",
  "public",
  "index.html",
  "trust.html",
  "widgets.html",
  "vite.config.ts",
  "package-lock.json",
];

/** Returns a hash of the sizes and modification times of these files and folders, without tests. */
function hashSourceSizesAndTimes(sources) {
  const hash = createHash("sha256");
  const hashFile = (path) => {
    const { size, mtimeMs } = statSync(path);
    hash.update(`${path} ${size} ${mtimeMs}\n`);
  };
  for (const name of sources) {
    if (!existsSync(getProjectPath(name))) continue;
    if (!statSync(getProjectPath(name)).isDirectory()) hashFile(getProjectPath(name));
    else {
      for (const entry of readdirSync(getProjectPath(name), { recursive: true }).sort()) {
        if (!/\.test\.tsx?$/.test(entry)) hashFile(getProjectPath(name, entry));
      }
    }
  }
  return hash.digest("hex");
}

/**
 * Compiles the host's TypeScript if it has changed. A host that compiles its own code keeps 20 MB of memory for that
 * until it ends, which may take weeks.
 */
export async function fillHostCompileCache() {
  const stampFile = join(hostCompileCacheFolder, ".translated");
  const sourcesHash = hashSourceSizesAndTimes(hostSources);
  if (existsSync(stampFile) && readFileSync(stampFile, "utf8") === sourcesHash) return;
  // With --help, the host loads all its code and then ends.
  await new Promise((done) => startHost(["--help"], "ignore").on("error", done).on("exit", done));
  try {
    writeFileSync(stampFile, sourcesHash);
  } catch {
    // Ignored, because the host also works without a cache: it then compiles its code at each start.
  }
}

/** Builds the client if its sources have changed. Returns an exit code. */
export async function buildClient() {
  const stampFile = getProjectPath("dist", ".built");
  const sourcesHash = hashSourceSizesAndTimes(clientSources);
  if (existsSync(stampFile) && readFileSync(stampFile, "utf8") === sourcesHash) return 0;
  const code = await runProgramAndGetExitCode(projectNodePath, [
    getProjectPath("node_modules", "vite", "bin", "vite.js"),
    "build",
    "--logLevel",
    "warn",
  ]);
  if (code === 0) writeFileSync(stampFile, sourcesHash);
  return code;
}
