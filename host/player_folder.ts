import { existsSync, readFileSync, renameSync, rmSync } from "node:fs";
import { dirname, join } from "node:path";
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
    for (const part of ["", "documents", "host"]) makePrivateFolder(join(folder, part));
  } catch (error) {
    throw new StartError(
      `The data folder can't be used: ${folder} (${(error as NodeJS.ErrnoException).code ?? error})`,
    );
  }
  return folder;
}

/** What the local game's world consists of, in the data folder of an earlier version. */
const localWorldPaths = [
  "sandbox/world.json",
  ...["backups", "documents", "pushes", "secrets", "sender", "users"].map((name) => `sandbox/cloud_${name}.json`),
];

/**
 * The player's data in the data folder of an earlier version, without what the browser creates again. Names files where
 * possible, because the data folder may be a whole disk, on which the user has a folder "Documents" of their own.
 */
const playerDataPaths = [
  "documents/database/zendra_kuvo_preferences.db",
  "documents/backup/userscripts_backup.json",
  "browser/Default",
  "browser/Local State",
  "host/clock",
  "host/game_port",
  ...[
    ...["channels", "cookies", "inbox", "installations", "key_value", "live_updates", "notifications"],
    ...["push_tokens", "remote_config", "schedule", "secrets", "widgets"],
  ].map((name) => `host/${name}.json`),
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
  const hasOldData = existsSync(join(dataFolder, "sandbox", "world.json")) && !existsSync(newFolder);
  if (!isContinued && !hasOldData) return;
  // Makes room for the new folders on a full disk.
  for (const name of ["host.log", join("host", "telemetry.log")]) rmSync(join(dataFolder, name), { force: true });
  const moveTo = (targetFolder: string, paths: string[]) => {
    makePrivateFolder(targetFolder);
    for (const path of paths.filter((one) => existsSync(join(dataFolder, one)))) {
      makePrivateFolder(join(targetFolder, dirname(path)));
      renameSync(join(dataFolder, path), join(targetFolder, path));
    }
  };
  if (!isContinued && !(await isPlayerOfLocalGame(dataFolder))) {
    // The user has gone on to the real game and keeps their settings there. The local game keeps its world.
    moveTo(newFolder, localWorldPaths);
    return;
  }
  moveTo(unfinishedFolder, [...playerDataPaths, ...localWorldPaths]);
  renameSync(unfinishedFolder, newFolder);
}

interface LocalPlayer {
  id: number;
  key: string;
  /** Keys that the player has created on the game's website. Missing in worlds of earlier versions. */
  moreKeys?: string[];
}

function readLocalGamePlayers(dataFolder: string): LocalPlayer[] {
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
  if (apiKey !== "") return players.some(({ key, moreKeys = [] }) => [key, ...moreKeys].includes(apiKey));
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
