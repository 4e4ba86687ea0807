/*
 * Runs the separation of the local game's data on real temporary folders. Before each test, a
 * folder is laid out in which both games' data lie together. The tests add settings or files, call
 * createPlayerFolder, and then use the stored theme as a marker that shows which of the two player
 * folders holds the settings.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { beforeEach, expect, onTestFinished, test } from "vitest";
import { createPlayerFolder, getPlayerFolder } from "./player_folder.ts";
import { createSettingsStore } from "./services/settings_file.ts";

let folder: string;

function writeFiles(...names: string[]) {
  for (const name of names) {
    mkdirSync(dirname(join(folder, name)), { recursive: true });
    writeFileSync(join(folder, name), "{}");
  }
}

/** Creates a data folder of a version that stored everything together. */
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "kuvo-player-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  writeFiles("host/sessions.json", "host/secrets.json", "browser/Default/Cookies", "sandbox/world.json");
  // Replaces the "{}" from writeFiles, as finding the owner takes a list of players. Player 7 has
  // two keys, one of them in moreKeys.
  writeFileSync(
    join(folder, "sandbox/world.json"),
    JSON.stringify({ players: [{ id: 7, key: "localKey", moreKeys: ["newKey"] }] }),
  );
});

/**
 * Opens a store for each read, because createPlayerFolder may have moved the database in between.
 */
const readTheme = (isLocalGame: boolean) =>
  createSettingsStore({ folder: getPlayerFolder(folder, isLocalGame) }).get("kuvo_theme");

// A stored key decides alone: "realKey" is none of player 7's keys, so the data stay although the
// last player's id is 7. Without a key that id decides: 7 is in the world, 8 isn't, and no id
// counts as local.
test.each([
  ["the local game's player", { kuvo_ownDetails: '{"userApiKey":"localKey"}' }, true],
  ["the local game's player, with a key of their own", { kuvo_ownDetails: '{"userApiKey":"newKey"}' }, true],
  ["a player of the real game", { kuvo_ownDetails: '{"userApiKey":"realKey"}', kuvo_alternativeKeysPlayer: 7 }, false],
  ["the local game's player, who has signed out", { kuvo_ownDetails: "", kuvo_alternativeKeysPlayer: 7 }, true],
  ["a player of the real game, who has signed out", { kuvo_alternativeKeysPlayer: 8 }, false],
  ["nobody yet", {}, true],
])("leaves the real game's player only their own data: they belong to %s", async (_, settings, isLocalData) => {
  await createSettingsStore({ folder }).putAll(Object.entries({ ...settings, kuvo_theme: "dark" }));
  // This call already separates the data, even though it asks for the real game's folder. The next
  // one finds "local-game" and moves nothing.
  expect(await createPlayerFolder(folder, false)).toBe(folder);
  expect(await createPlayerFolder(folder, true)).toBe(join(folder, "local-game"));
  expect([await readTheme(true), await readTheme(false)]).toEqual(
    isLocalData ? ["dark", undefined] : [undefined, "dark"],
  );
  for (const name of ["host/secrets.json", "browser/Default/Cookies"])
    expect(existsSync(join(getPlayerFolder(folder, isLocalData), name))).toBe(true);
  expect(readdirSync(join(folder, "host"))).toContain("sessions.json");
  expect(existsSync(join(folder, "local-game", "sandbox", "world.json"))).toBe(true);
});

test("leaves the user's own files where they are if the data folder is a whole disk", async () => {
  // These lie in folders that the app uses too, so moving such a folder as a whole would take them
  // along.
  const userFiles = [
    "documents/backup/letter.txt",
    "browser/notes.txt",
    "sandbox/plan.txt",
    "host/list",
    "temporary/film",
  ];
  writeFiles(...userFiles);
  await createSettingsStore({ folder }).putAll([["kuvo_theme", "dark"]]);
  await createPlayerFolder(folder, false);
  expect(userFiles.filter((name) => !existsSync(join(folder, name)))).toEqual([]);
  expect([await readTheme(true), await readTheme(false)]).toEqual(["dark", undefined]);
});

test("continues to move the local game's data after a crash", async () => {
  await createSettingsStore({ folder }).putAll([["kuvo_theme", "dark"]]);
  const unfinishedFolder = join(folder, "local-game.unfinished");
  mkdirSync(unfinishedFolder);
  // Now world.json is gone from the data folder, so only the unfinished folder tells that the move
  // must go on.
  for (const name of ["documents", "sandbox"]) renameSync(join(folder, name), join(unfinishedFolder, name));
  await createPlayerFolder(folder, false);
  expect([await readTheme(true), await readTheme(false)]).toEqual(["dark", undefined]);
  expect(existsSync(join(folder, "local-game", "host", "secrets.json"))).toBe(true);
});
