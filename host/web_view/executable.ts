import { execFile } from "node:child_process";
import { existsSync, realpathSync } from "node:fs";
import { homedir } from "node:os";
import { delimiter, isAbsolute, join } from "node:path";
import { readFileBytesIfExists } from "../files/atomic_files.ts";

/**
 * Names of the supported browsers, in order of preference. The headless shell comes last, as it lacks some features.
 */
const executableNames = [
  "google-chrome-stable",
  "google-chrome",
  "chromium",
  "chromium-browser",
  "microsoft-edge",
  "chromium-headless-shell",
];

/** Returns the usual installation paths on macOS and Windows, where browsers aren't on the search path. */
function getInstallationPaths(): string[] {
  if (process.platform === "darwin") {
    return ["Google Chrome", "Chromium", "Microsoft Edge"].map(
      (app) => `/Applications/${app}.app/Contents/MacOS/${app}`,
    );
  }
  if (process.platform !== "win32") return [];
  const { PROGRAMFILES = "", "PROGRAMFILES(X86)": programs32 = "", LOCALAPPDATA = "" } = process.env;
  return ["Google\\Chrome", "Chromium", "Microsoft\\Edge"].flatMap((vendor) =>
    [PROGRAMFILES, programs32, LOCALAPPDATA].map((root) =>
      join(root, vendor, "Application", vendor.endsWith("Edge") ? "msedge.exe" : "chrome.exe"),
    ),
  );
}

/** Returns the path where `scripts/chromium.mjs` installs Chromium on machines without a browser. */
export const getChromiumDownloadTargetPath = () =>
  join(process.env.XDG_CACHE_HOME || join(homedir(), ".cache"), "zendra-kuvo", "chromium", "chromium");

/** Finds the path of the browser, or null. Searches anew each time, as the user may install one while the host runs. */
export function findChromium(configuredPath: string): string | null {
  const searchFolders = (process.env.PATH ?? "").split(delimiter).filter(Boolean);
  const findOnSearchPath = (name: string) =>
    searchFolders.map((folder) => join(folder, name)).find((path) => existsSync(path));
  if (configuredPath)
    return isAbsolute(configuredPath)
      ? existsSync(configuredPath)
        ? configuredPath
        : null
      : (findOnSearchPath(configuredPath) ?? null);
  for (const name of executableNames) {
    const path = findOnSearchPath(name);
    // Skips Snap packages, which are confined and can't use a profile in the app's folder.
    if (path && !realpathSync(path).includes("/snap")) return path;
  }
  return [...getInstallationPaths(), getChromiumDownloadTargetPath()].find((path) => existsSync(path)) ?? null;
}

export function getInstallationAdvice(configuredPath: string): string {
  if (configuredPath) return `There is no browser at ${configuredPath}, where the configuration's "chromium" points to`;
  const debianAdvice = process.platform === "linux" ? " (on Debian also: sudo apt install chromium)" : "";
  return `The browser needs Google Chrome on the computer that runs Zendra Kuvo. Get it from google.com/chrome${debianAdvice}`;
}

/**
 * Returns the browser's version, or null if it is unknown. Prefers the file that the last run left in the profile, as
 * `--version` takes a third of a second and prints nothing on Windows.
 */
export async function findChromiumVersionBeforeLaunch(path: string, profile: string): Promise<string | null> {
  const versionFile = await readFileBytesIfExists(join(profile, "Last Version"));
  if (versionFile) return Buffer.from(versionFile).toString().trim();
  if (process.platform === "win32") return null;
  return new Promise((done) => {
    execFile(path, ["--version"], { timeout: 5000 }, (_, text) =>
      done(/\d+(\.\d+){3}/.exec(String(text))?.[0] ?? null),
    );
  });
}
