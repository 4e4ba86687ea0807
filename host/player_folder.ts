import { existsSync, readdirSync, readFileSync, renameSync, rmSync } from "node:fs";
import { join } from "node:path";
import { ownProfileBasicFromJson } from "../src/models/profile/own_profile_basic.ts";
import type { SettingKey } from "../src/services/prefs_table.ts";
import { StartError } from "./configuration.ts";
import { makePrivateFolder } from "./files/atomic_files.ts";
import { createSettingsStore } from "./services/settings_file.ts";

/**
 * Returns the folder with the player's data. The local game's player has a separate one, so that their targets,
 * stakeouts and tabs never reach the real game.
 */
export const getPlayerFolder = (dataFolder: string, isLocalGame: boolean) =>
  isLocalGame ? join(dataFolder, "local-game") : dataFolder;

/** Creates the folder with the player's data, and returns its path. */
export async function createPlayerFolder(dataFolder: string, isLocalGame: boolean): Promise<string> {
  const folder = getPlayerFolder(dataFolder, isLocalGame);
  try {
    await separateLocalGameData(dataFolder);
    for (const part of ["", "documents", "temporary", "host"]) makePrivateFolder(join(folder, part));
  } catch (error) {
    throw new StartError(
      `The data folder can't be used: ${folder} (${(error as NodeJS.ErrnoException).code ?? error})`,
    );
  }
  return folder;
}

/** Files in "host" that belong to the computer and its browsers, whichever game is played. */
const sharedHostFileNames = [
  "authority.json",
  "certificate.json",
  "door",
  "door.json",
  "listen.json",
  "lock",
  "push_subscriptions.json",
  "sessions.json",
  "time_zone",
  "ways_in",
];

/**
 * Moves the local game's data to their own folder if an earlier version has stored them in the data folder itself. Only
 * renames files, so that this is instant, and continues after a crash.
 */
async function separateLocalGameData(dataFolder: string) {
  const newFolder = getPlayerFolder(dataFolder, true);
  /** Has this name until everything is moved. */
  const unfinishedFolder = `${newFolder}.unfinished`;
  const isContinued = existsSync(unfinishedFolder);
  const hasOldData = existsSync(join(dataFolder, "sandbox")) && !existsSync(newFolder);
  if (!isContinued && !hasOldData) return;
  // Makes room for the new folders on a full disk, by deleting logs and files that don't last.
  for (const name of ["temporary", "host.log", join("host", "telemetry.log")])
    rmSync(join(dataFolder, name), { recursive: true, force: true });
  const moveIfExists = (name: string, targetFolder: string) => {
    if (existsSync(join(dataFolder, name))) renameSync(join(dataFolder, name), join(targetFolder, name));
  };
  if (!isContinued && !(await isPlayerOfLocalGame(dataFolder))) {
    // The user has gone on to the real game and keeps their settings there. The local game keeps its world.
    makePrivateFolder(newFolder);
    moveIfExists("sandbox", newFolder);
    return;
  }
  makePrivateFolder(join(unfinishedFolder, "host"));
  const hostFiles = readdirSync(join(dataFolder, "host")).filter((name) => !sharedHostFileNames.includes(name));
  for (const name of ["documents", "browser", "sandbox", ...hostFiles.map((file) => join("host", file))])
    moveIfExists(name, unfinishedFolder);
  renameSync(unfinishedFolder, newFolder);
}

function readLocalGamePlayers(dataFolder: string): { id: number; key: string }[] {
  try {
    return JSON.parse(readFileSync(join(dataFolder, "sandbox", "world.json"), "utf8")).players;
  } catch {
    return [];
  }
}

/** Returns whether the stored data belong to a player of the local game, or to nobody yet. */
async function isPlayerOfLocalGame(folder: string): Promise<boolean> {
  const players = readLocalGamePlayers(folder);
  const apiKey = await readStoredApiKey(folder);
  if (apiKey !== "") return players.some(({ key }) => key === apiKey);
  // Nobody is signed in, but the data still belong to the last player.
  const lastPlayerId = await createSettingsStore({ folder }).get("kuvo_alternativeKeysPlayer" satisfies SettingKey);
  return !lastPlayerId || players.some(({ id }) => id === lastPlayerId);
}

/** Returns the API key that the app has stored in this player's folder. Empty: nobody is signed in. */
export async function readStoredApiKey(folder: string): Promise<string> {
  if (!existsSync(join(folder, "documents"))) return "";
  const storedProfile = await createSettingsStore({ folder }).get("kuvo_ownDetails" satisfies SettingKey);
  if (typeof storedProfile !== "string" || storedProfile === "") return "";
  try {
    return ownProfileBasicFromJson(storedProfile).userApiKey;
  } catch {
    return "";
  }
}
