/*
 * Runs the notes list state against a real notes controller that loads three stored notes, and
 * checks sorting, reversing, searching and restoring the saved sort order. The set-up must store
 * the notes before it creates the controller and wait until they are loaded, as the state reads
 * them from there.
 */
import { afterEach, beforeEach, expect, test } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../host/testing.ts";
import { registerAndInitInstance } from "../../config/registry.ts";
import { PlayerNotesController } from "../../providers/notes/player_notes_controller.ts";
import { NotesListState } from "./notes_list_state.ts";

let platform: TestPlatform;
beforeEach(async () => {
  platform = await createTestPlatform();
  // `day` serves as the whole timestamp: the tests depend just on which note is newer.
  const createNote = (playerId: string, playerName: string | null, color: string, day: number) => ({
    playerId,
    playerName,
    color,
    note: "x",
    createdAt: 0,
    updatedAt: day,
  });
  // Covers the special cases: a capital letter, a missing name, and "pink", which isn't among the
  // ranked colours.
  const notes = [
    createNote("12", "bee", "z", 3),
    createNote("3", "Ant", "pink", 1),
    createNote("124", null, "green", 2),
  ];
  await platform.settings.put("kuvo_playerNotes", JSON.stringify(notes));
  await registerAndInitInstance("PlayerNotesController", new PlayerNotesController()).whenLoaded;
});
afterEach(() => platform.end());

const getVisibleIds = (state: NotesListState) => state.sortedNotesOfMatchingPlayers.map(({ playerId }) => playerId);

test("sorts notes in the stored order, reverses it on a second tap, and finds notes by name or id", async () => {
  const state = new NotesListState();
  // By name, the note without one is sorted by its id: "124", "ant", "bee".
  expect(getVisibleIds(state)).toEqual(["124", "3", "12"]);
  // Ranks are 3 for "green", 4 for "z" and 5 for the unlisted "pink".
  state.sortOrReverseAndSave("color");
  expect(getVisibleIds(state)).toEqual(["124", "12", "3"]);
  // The first call switches to dates, oldest first; the second reverses them.
  state.sortOrReverseAndSave("date");
  state.sortOrReverseAndSave("date");
  expect(getVisibleIds(state)).toEqual(["12", "124", "3"]);
  // A new state starts with the default order and reads the saved one asynchronously, hence the
  // polling.
  const restoredState = new NotesListState();
  await expect.poll(() => [restoredState.sortCriterion, restoredState.isAscending]).toEqual(["date", false]);
  // "12" is part of two ids, and the restored order puts the newer note first.
  restoredState.setQuery("12");
  expect(getVisibleIds(restoredState)).toEqual(["12", "124"]);
  restoredState.setQuery("BE");
  expect(getVisibleIds(restoredState)).toEqual(["12"]);
});
