import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../host/testing.ts";
import { registerAndInitInstance, the } from "../../config/registry.ts";
import { PlayerNotesController } from "../../providers/notes/player_notes_controller.ts";
import { textsToCopyStream } from "../../services/texts_to_copy.ts";
import { registerMock } from "../../testing.ts";
import PlayerNotesDialog from "./player_notes_dialog.tsx";

let platform: TestPlatform;
beforeEach(async () => {
  platform = await createTestPlatform();
  registerMock("UserController", { playerId: 1 });
  await registerAndInitInstance("PlayerNotesController", new PlayerNotesController()).whenLoaded;
});
afterEach(async () => {
  cleanup();
  await platform.end();
});

/** Renders the dialog anew, as after a reload of the app, and returns its text field. */
function openNoteField(playerId: string): HTMLTextAreaElement {
  cleanup();
  render(<PlayerNotesDialog playerId={playerId} playerName="Otter" />);
  return screen.getByLabelText("Insert note");
}
const tapButton = (name: string) => fireEvent.click(screen.getByRole("button", { name }));

test("restores an unsaved note after a reload, until it is saved or cancelled", async () => {
  fireEvent.change(openNoteField("7"), { target: { value: "Hits back" } });
  tapButton("red");
  expect(openNoteField("8").value).toBe("");
  registerMock("UserController", { playerId: 2 });
  expect(openNoteField("7").value).toBe("");
  registerMock("UserController", { playerId: 1 });
  tapButton("Cancel");
  expect(openNoteField("7").value).toBe("Hits back");
  tapButton("Save");
  await vi.waitFor(() =>
    expect(the("PlayerNotesController").getNoteForPlayer("7")).toMatchObject({ note: "Hits back", color: "red" }),
  );
  fireEvent.change(openNoteField("7"), { target: { value: "Never mind" } });
  tapButton("Cancel");
  expect(openNoteField("7").value).toBe("Hits back");
});

test("shows a note that another device has changed since the user began to write, and offers the user's text", async () => {
  const notes = the("PlayerNotesController");
  const write = (playerId: string, value: string) => fireEvent.change(openNoteField(playerId), { target: { value } });
  write("7", "half a not");
  write("8", "Sleeps");
  openNoteField("9");
  tapButton("red");
  await notes.setPlayerNote("7", "Hits back", "green");
  await notes.setPlayerNote("8", "Sleeps at noon", null);
  await notes.setPlayerNote("9", "Slow", null);
  expect(["7", "8", "9"].map((playerId) => openNoteField(playerId).value)).toEqual([
    "Hits back",
    "Sleeps at noon",
    "Slow",
  ]);
  await vi.waitFor(() =>
    expect(textsToCopyStream.value).toMatchObject([{ name: "Note on Otter", text: "half a not" }]),
  );
});
