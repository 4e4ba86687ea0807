import { readFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../host/testing.ts";
import { PrefsBackupService } from "../../services/backup/prefs_backup_service.ts";
import { clock } from "../../utils/clock.ts";
import { PlayerNotesController } from "./player_notes_controller.ts";

let platform: TestPlatform;
beforeEach(async () => {
  platform = await createTestPlatform();
  clock.stopAt(1_700_000_000_000);
});
afterEach(async () => {
  clock.reset();
  await platform.end();
});

const loadStoredNotes = async () => JSON.parse(String((await platform.settings.get("kuvo_playerNotes")) ?? "[]"));
async function createController(notes?: object[]) {
  if (notes) await platform.settings.put("kuvo_playerNotes", JSON.stringify(notes));
  await platform.settings.put("kuvo_playerNotesMigrationCompleted", true);
  return new PlayerNotesController();
}

test("keeps a note's creation time and player name, and removes a note without text and colour", async () => {
  const notes = await createController();
  await notes.setPlayerNote("7", " hits back ", null, { playerName: " Otter " });
  clock.step(60_000);
  await notes.setPlayerNote("7", "", "red");
  const [created, updated] = [1_700_000_000_000, 1_700_000_060_000];
  expect(await loadStoredNotes()).toEqual([
    { playerId: "7", note: "", color: "red", playerName: "Otter", createdAt: created, updatedAt: updated },
  ]);
  await notes.setPlayerNote("7", "", "z");
  expect([notes.notes.size, await loadStoredNotes()]).toEqual([0, []]);
  await expect(notes.setPlayerNote("Otter", "x", null)).rejects.toThrow("id");
});

test("restores a removed note, unless a newer note was written meanwhile", async () => {
  const notes = await createController();
  const getNoteText = () => notes.getNoteForPlayer("7")?.note;
  await notes.setPlayerNote("7", "hits back", null);
  const removedNote = notes.getNoteForPlayer("7")!;
  await notes.removePlayerNote("7");
  await notes.restoreNote(removedNote);
  expect(getNoteText()).toBe("hits back");
  await notes.removePlayerNote("7");
  await notes.setPlayerNote("7", "sleeps", null);
  await notes.restoreNote(removedNote);
  expect(getNoteText()).toBe("sleeps");
});

test("adds a note written during loading to the stored notes, and sets unreadable notes aside", async () => {
  const notes = await createController([
    { playerId: "7", note: "old", color: "" },
    { playerId: "x7", note: "whose?" },
  ]);
  await notes.setPlayerNote("8", "new", null);
  expect(
    (await loadStoredNotes()).map(({ playerId, color }: { playerId: string; color: string }) => [playerId, color]),
  ).toEqual([
    ["7", "z"],
    ["8", "z"],
  ]);
  const unreadableFile = join(platform.folder, "documents/backup/player_notes_unreadable.txt");
  expect(readFileSync(unreadableFile, "utf8")).toContain("whose?");
});

test("migrates notes from the old lists once: the first list's note wins, and damaged records are skipped", async () => {
  const createOldNote = (id: number, personalNote: string) => ({ player_id: id, name: `P${id}`, personalNote });
  const createMember = (id: number, personalNotes: string) => ({
    memberId: id,
    personalNotes,
    personalNoteColor: "green",
  });
  const faction = { members: { 3: createMember(3, "of war"), 4: { memberId: 4 }, 1: createMember(1, "no") } };
  await platform.settings.putAll([
    [
      "kuvo_targetsList",
      ["{damaged", JSON.stringify(createOldNote(1, "target")), JSON.stringify(createOldNote(9, ""))],
    ],
    ["kuvo_friendsList", [JSON.stringify(createOldNote(1, "friend")), JSON.stringify(createOldNote(2, "friend"))]],
    ["kuvo_stakeouts", [JSON.stringify({ personalNote: "nobody's" })]],
    ["kuvo_warFactions", [JSON.stringify(faction)]],
  ]);
  const firstController = new PlayerNotesController();
  await firstController.whenLoaded;
  expect([...firstController.notes.values()].map(({ playerId, note, color }) => [playerId, note, color])).toEqual([
    ["1", "target", "z"],
    ["2", "friend", "z"],
    ["3", "of war", "green"],
  ]);
  await firstController.removePlayerNote("1");
  const secondController = new PlayerNotesController();
  await secondController.whenLoaded;
  expect([...secondController.notes.keys()]).toEqual(["2", "3"]);
});

test("loads the notes that a restored old backup has in its lists of players, and keeps notes on others", async () => {
  await createController([
    { playerId: "7", note: "new" },
    { playerId: "8", note: "kept" },
  ]);
  // A list that the backup lacks. Its note was migrated long ago and has been deleted since.
  await platform.settings.put("kuvo_friendsList", ['{"player_id":9,"personalNote":"deleted"}']);
  const oldBackup = { kuvo_targetsList: ['{"player_id":7,"personalNote":"old"}'] };
  for (let time = 0; time < 2; time++) {
    await PrefsBackupService.scheduleImport(JSON.stringify(oldBackup), "");
    await PrefsBackupService.importIfScheduled(platform);
  }
  const notes = new PlayerNotesController();
  await notes.whenLoaded;
  expect([...notes.notes.values()].map(({ playerId, note }) => [playerId, note])).toEqual([
    ["7", "old"],
    ["8", "kept"],
  ]);
});
