import { afterEach, beforeEach, expect, test } from "vitest";
import { type TestPlatform, testPlatform } from "../../../host/testing.ts";
import { register } from "../../config/registry.ts";
import { PlayerNotesController } from "../../providers/notes/player_notes_controller.ts";
import { NotesListState } from "./notes_list_state.ts";

let platform: TestPlatform;
beforeEach(async () => {
  platform = await testPlatform();
  const note = (playerId: string, playerName: string | null, color: string, day: number) => ({
    playerId,
    playerName,
    color,
    note: "x",
    createdAt: 0,
    updatedAt: day,
  });
  const notes = [note("12", "bee", "z", 3), note("3", "Ant", "pink", 1), note("124", null, "green", 2)];
  await platform.settings.put("kuvo_playerNotes", JSON.stringify(notes));
  await register("PlayerNotesController", new PlayerNotesController()).whenLoaded;
});
afterEach(() => platform.end());

const ids = (state: NotesListState) => state.visibleNotes.map(({ playerId }) => playerId);

test("sorts notes in the stored order, reverses it on a second tap, and finds notes by name or id", async () => {
  const state = new NotesListState();
  expect(ids(state)).toEqual(["124", "3", "12"]);
  state.sortBy("color");
  expect(ids(state)).toEqual(["124", "12", "3"]);
  state.sortBy("date");
  state.sortBy("date");
  expect(ids(state)).toEqual(["12", "124", "3"]);
  const next = new NotesListState();
  await expect.poll(() => [next.sort, next.isAscending]).toEqual(["date", false]);
  next.setQuery("12");
  expect(ids(next)).toEqual(["12", "124"]);
  next.setQuery("BE");
  expect(ids(next)).toEqual(["12"]);
});
