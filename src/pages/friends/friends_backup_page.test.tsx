import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { expect, onTestFinished, test, vi } from "vitest";
import { FriendModel } from "../../models/friends/friend_model.ts";
import { ApiCallsV1 } from "../../providers/api/api_calls_v1.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import { serializePlayerBackups } from "../../providers/kept_players/players_backup.ts";
import { createTestApp } from "../../testing.ts";
import { readJsonObject } from "../../utils/exact_json.ts";
import FriendsBackupPage from "./friends_backup_page.tsx";

const wrongIdError = new ApiError({ errorId: 6 });

test.each([
  ["Imported 2 new friends to the existing list!", "green", [7, 8], wrongIdError, true],
  [
    /^Imported .*, but there were 1 friends that failed to import! Probably repeated/,
    "red",
    [7, 100],
    wrongIdError,
    true,
  ],
  [/^Import of all 1 friends failed! Probably repeated/, "red", [100], wrongIdError, true],
  ["Nothing was imported, your list is as it was: no connection", "red", [100], new ApiError(), false],
] as const)("ends an import with the message: %s", async (message, color, ids, refusal, clearsField) => {
  const app = await createTestApp();
  const getFriends = vi.spyOn(ApiCallsV1, "getFriends").mockImplementation(async (id) => {
    if (Number(id) > 99) return refusal;
    return FriendModel.fromJson(readJsonObject(`{"player_id":${id},"name":"P","level":1,"faction":{}}`));
  });
  onTestFinished(async () => {
    cleanup();
    getFriends.mockRestore();
    await app.end();
  });
  render(<FriendsBackupPage />);
  const backupField = screen.getByLabelText<HTMLTextAreaElement>("Exported data");
  const backupText = serializePlayerBackups(
    "friend_backup",
    ids.map((id) => ({ id, notes: "", notesColor: "" })),
  );
  fireEvent.change(backupField, { target: { value: backupText } });
  fireEvent.click(screen.getByRole("button", { name: "Import" }));
  fireEvent.click(screen.getByText("Add"));
  expect((await screen.findByText(message)).className).toBe(`k-${color}`);
  expect(backupField.value).toBe(clearsField ? "" : backupText);
});
