import { execFile } from "node:child_process";
import { existsSync, realpathSync } from "node:fs";
import { homedir } from "node:os";
import { delimiter, isAbsolute, join } from "node:path";
import { readIfThere } from "../files/atomic.ts";

/** In order of preference. The headless shell comes last: it draws the same pages, but lacks some comforts. */
const names = [
  "google-chrome-stable",
  "google-chrome",
  "chromium",
  "chromium-browser",
  "microsoft-edge",
  "chromium-headless-shell",
];

/** Where systems put browsers that are on no search path. */
function usualPlaces(): string[] {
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

/** Where `scripts/chromium.mjs` puts the one that it fetches when the machine has none. */
export const fetchedChromium = () =>
  join(process.env.XDG_CACHE_HOME || join(homedir(), ".cache"), "zendra-kuvo", "chromium", "chromium");

/** Looked up each time: the player may install one while the host runs. */
export function findChromium(configured: string): string | null {
  const folders = (process.env.PATH ?? "").split(delimiter).filter(Boolean);
  const find = (name: string) => folders.map((folder) => join(folder, name)).find((path) => existsSync(path));
  if (configured)
    return isAbsolute(configured) ? (existsSync(configured) ? configured : null) : (find(configured) ?? null);
  for (const name of names) {
    const path = find(name);
    // Packages that are shut in can't use a profile in the app's folder.
    if (path && !realpathSync(path).includes("/snap")) return path;
  }
  return [...usualPlaces(), fetchedChromium()].find((path) => existsSync(path)) ?? null;
}

export function howToInstall(configured: string): string {
  if (configured) return `There is no browser at ${configured}, where the configuration's "chromium" points to`;
  const debian = process.platform === "linux" ? " (on Debian also: sudo apt install chromium)" : "";
  return `The browser needs Google Chrome on the computer that runs Zendra Kuvo. Get it from google.com/chrome${debian}`;
}

/** Asking the program itself takes a third of a second, and on Windows it says nothing: its last run knows too. */
export async function versionOf(path: string, profile: string): Promise<string | null> {
  const known = await readIfThere(join(profile, "Last Version"));
  if (known) return Buffer.from(known).toString().trim();
  if (process.platform === "win32") return null;
  return new Promise((done) => {
    execFile(path, ["--version"], { timeout: 5000 }, (_, text) =>
      done(/\d+(\.\d+){3}/.exec(String(text))?.[0] ?? null),
    );
  });
}
