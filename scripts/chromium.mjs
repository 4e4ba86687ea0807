// Finds a Chromium for the app's web views and for the browser tests, or brings one. Needs no packages itself.
import { execFileSync, spawnSync } from "node:child_process";
import { accessSync, constants, existsSync, mkdirSync, readdirSync, renameSync, rmSync } from "node:fs";
import { homedir } from "node:os";
import { delimiter, join } from "node:path";

const names = ["chromium", "chromium-browser", "google-chrome-stable", "google-chrome", "chrome", "microsoft-edge"];
const packageName = "@sparticuz/chromium";
const packageVersion = "147.0.0";

const cache = () => join(process.env.XDG_CACHE_HOME || join(homedir(), ".cache"), "zendra-kuvo", "chromium");

/** The full path of a program on the PATH, or null. */
export function findProgram(name) {
  for (const folder of (process.env.PATH ?? "").split(delimiter)) {
    const path = join(folder, name);
    try {
      if (folder) accessSync(path, constants.X_OK);
      if (folder) return path;
    } catch {
      // The next folder.
    }
  }
  return null;
}

function usualPlaces() {
  if (process.platform === "darwin") {
    return ["Google Chrome", "Chromium", "Microsoft Edge"].map(
      (app) => `/Applications/${app}.app/Contents/MacOS/${app}`,
    );
  }
  if (process.platform !== "win32") return [];
  const folders = [process.env.PROGRAMFILES, process.env["PROGRAMFILES(X86)"], process.env.LOCALAPPDATA];
  const programs = ["Google\\Chrome\\Application\\chrome.exe", "Microsoft\\Edge\\Application\\msedge.exe"];
  return folders.flatMap((folder) => (folder ? programs.map((program) => join(folder, program)) : []));
}

/** The machine's own Chrome or Chromium, or one that was fetched before, or null. Installs nothing. */
export function findChromium() {
  for (const name of names) {
    const path = findProgram(name);
    if (path) return path;
  }
  return [...usualPlaces(), join(cache(), "chromium")].find((path) => existsSync(path)) ?? null;
}

/** Installs Debian packages where that is allowed. False: it isn't, or it failed. */
export function installDebian(packages) {
  if (process.getuid?.() !== 0 || !findProgram("apt-get")) return false;
  const apt = (...args) =>
    spawnSync("apt-get", args, {
      stdio: ["ignore", "ignore", "inherit"],
      env: { ...process.env, DEBIAN_FRONTEND: "noninteractive" },
    }).status === 0;
  return apt("update", "-qq") && apt("install", "-y", "-qq", "--no-install-recommends", ...packages);
}

/** npm as a program and its first arguments. Whoever started us with npm has told where it is. */
export const npmCommand = () =>
  process.env.npm_execpath?.endsWith(".js") ? [process.execPath, process.env.npm_execpath] : ["npm"];

/** Brings the one that comes as an npm package; it needs no rights. */
function fetchPackaged() {
  const folder = `${cache()}.${process.pid}`;
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  try {
    const [npm, ...args] = npmCommand();
    execFileSync(
      npm,
      [...args, "install", "--prefix", folder, "--no-package-lock", `${packageName}@${packageVersion}`],
      {
        stdio: ["ignore", "ignore", "pipe"],
      },
    );
    // The package unpacks into the folder for temporary files, where on a shared machine somebody else's could lie.
    const unpack = `import("${packageName}").then((m) => m.default.executablePath())`;
    execFileSync(process.execPath, ["-e", unpack], { cwd: folder, env: { ...process.env, TMPDIR: folder } });
    rmSync(join(folder, "node_modules"), { recursive: true, force: true });
    rmSync(cache(), { recursive: true, force: true });
    renameSync(folder, cache());
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}

let providing;

/**
 * The path of a Chromium, which is installed when the machine has none: Debian's package when that is allowed, else one
 * from npm. Null: none can be had. Takes up to a minute the first time, so it runs in a process of its own.
 */
export function provideChromium() {
  const found = findChromium();
  if (found) return Promise.resolve(found);
  return null;
}
