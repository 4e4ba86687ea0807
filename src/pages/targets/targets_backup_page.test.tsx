/*
 * Drives the backup page through export and import with real providers, replacing just the API
 * calls. Backup text is produced and read with the same functions that define its format, so the
 * tests don't depend on its exact layout. Promises that stay open hold an import at a chosen
 * point, which makes it possible to test a second import attempt and a page reload in the middle.
 */
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../host/testing.ts";
import { registerAndInitInstance, the } from "../../config/registry.ts";
import type { AttackModel } from "../../models/chaining/attack_model.ts";
import { TargetModel } from "../../models/chaining/target_model.ts";
import { ApiCallsV1 } from "../../providers/api/api_calls_v1.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import { parsePlayerBackupsOrEmpty, serializePlayerBackups } from "../../providers/kept_players/players_backup.ts";
import { PlayerNotesController } from "../../providers/notes/player_notes_controller.ts";
import { SettingsProvider } from "../../providers/settings_provider.ts";
import { TargetsProvider } from "../../providers/targets/targets_provider.ts";
import { UserController } from "../../providers/user_controller.ts";
import { recordToasts, stubSessionStorage } from "../../utils/testing.ts";
import { targetsFeature } from "./register.ts";
import TargetsBackupPage from "./targets_backup_page.tsx";

let platform: TestPlatform;
// The platform comes first, so that the providers are built on this test's own storage and device.
beforeEach(async () => {
  platform = await createTestPlatform();
  registerAndInitInstance("SettingsProvider", new SettingsProvider());
  registerAndInitInstance("UserController", new UserController());
  registerAndInitInstance("PlayerNotesController", new PlayerNotesController());
  registerAndInitInstance("TargetsProvider", new TargetsProvider());
});
afterEach(async () => {
  cleanup();
  // The API spies sit on a class shared by all tests, so they have to be undone after each one.
  vi.restoreAllMocks();
  await platform.end();
});

test("blocks a second import during the first, and keeps failed players in the text field", async () => {
  // Resolved by hand further down. Until then the import waits for the attacks and counts as
  // running.
  const attackResponse = Promise.withResolvers<AttackModel>();
  vi.spyOn(ApiCallsV1, "getAttacks").mockReturnValue(attackResponse.promise);
  // Player 7 exists; any other ID gets an API error.
  const getTarget = vi
    .spyOn(ApiCallsV1, "getTarget")
    .mockImplementation(async (id) =>
      id === "7" ? { ...TargetModel.createEmptyRecord(), playerId: 7, name: "Seven" } : new ApiError({ errorId: 6 }),
    );
  render(<TargetsBackupPage />);
  // A function rather than an element, so that each use queries the page as it is at that moment.
  const getDataField = () => screen.getByLabelText<HTMLTextAreaElement>("Exported data");
  const pasteTargets = (playerIds: number[]) => {
    const value = serializePlayerBackups(
      "target_backup",
      playerIds.map((id) => ({ id, notes: "Easy", notesColor: "" })),
    );
    fireEvent.change(getDataField(), { target: { value } });
  };
  pasteTargets([7]);
  const getImportButton = () => screen.getByRole<HTMLButtonElement>("button", { name: "Import" });
  const getKeptNotesHint = () => screen.queryByText(/^Your own notes stay/);
  fireEvent.click(getImportButton());
  // No player has a note yet. The first import gives player 7 the note "Easy", which is why the
  // hint appears when 7 is pasted again.
  expect(getKeptNotesHint()).toBeNull();
  fireEvent.click(screen.getByText("Add"));
  // The attacks are still pending, so a second import can't be started.
  expect(getImportButton().disabled).toBe(true);
  attackResponse.resolve({ attacks: null });
  await screen.findByText("Imported 1 new targets to the existing list!");
  expect(getImportButton().disabled).toBe(false);
  expect(getDataField().value).toBe("");

  // One failure is expected, and it is 8: player 7 is in the list already but isn't counted as
  // failed. The text of 8 stays in the field for another try.
  pasteTargets([7, 8]);
  fireEvent.click(getImportButton());
  expect(getKeptNotesHint()).not.toBeNull();
  fireEvent.click(screen.getByText("Add"));
  await screen.findByText(/but 1 targets failed! Probably repeated or incorrect IDs\?$/);
  expect(getDataField().value).toContain("8");

  // Simulates a connection failure during the next import.
  getTarget.mockResolvedValue(new ApiError());
  // Nothing is pasted here, as the field still holds what failed before. An error without an ID is
  // reported as a lost connection, not as a wrong player.
  fireEvent.click(getImportButton());
  fireEvent.click(screen.getByText("Add"));
  await screen.findByText("Nothing was imported, your list is as it was: no connection");
});

test("saves an export as a file if the browser can't share", async () => {
  await the("TargetsProvider").restoreTarget({ ...TargetModel.createEmptyRecord(), playerId: 7, name: "Seven" });
  // Makes sharing report that it isn't possible, which sends the export down the path that saves a
  // file.
  platform.clientDevice.shareText = async () => "unavailable";
  render(<TargetsBackupPage />);
  fireEvent.click(screen.getByText("Export"));
  await vi.waitFor(() => expect(platform.deviceCalls.savedFiles).toHaveLength(1));
  // Reads the file with the backup parser, which shows that the saved text can be imported again.
  expect(parsePlayerBackupsOrEmpty("target_backup", String(platform.deviceCalls.savedFiles[0]!.content))).toMatchObject(
    [{ id: 7 }],
  );
});

test("reports an import interrupted by a page reload, restores its text, and then imports missing players first", async () => {
  // Keeps what the page stores for the session available across the simulated reloads.
  stubSessionStorage();
  const toasts = recordToasts(({ text }) => text);
  vi.spyOn(ApiCallsV1, "getAttacks").mockResolvedValue({ attacks: null });
  const getTarget = vi.spyOn(ApiCallsV1, "getTarget").mockReturnValue(new Promise(() => undefined));
  // Answers the first call only; later ones get the promise that never settles. So 7 is imported,
  // 8 hangs and 9 is never asked for, which gives "1 of 3".
  getTarget.mockResolvedValueOnce({ ...TargetModel.createEmptyRecord(), playerId: 7, name: "Seven" });
  const getDataField = () => screen.getByLabelText<HTMLTextAreaElement>("Exported data");
  const value = serializePlayerBackups(
    "target_backup",
    [7, 8, 9].map((id) => ({ id, notes: "Slow", notesColor: "red" })),
  );
  const startImport = () => {
    fireEvent.click(screen.getByRole("button", { name: "Import" }));
    fireEvent.click(screen.getByText("Add"));
  };
  // Imitates a reload: the page is unmounted, `pagehide` is sent, a new provider takes the old
  // one's place, and the start hook runs. The hook has to finish before the page is rendered,
  // because the report and the restored text are checked right afterwards.
  const reloadApp = async () => {
    cleanup();
    dispatchEvent(new Event("pagehide"));
    registerAndInitInstance("TargetsProvider", new TargetsProvider());
    await targetsFeature.onAppStarted!();
    render(<TargetsBackupPage />);
  };
  render(<TargetsBackupPage />);
  fireEvent.change(getDataField(), { target: { value } });
  startImport();
  // The second call shows that 7 is done and 8 is under way, the moment at which to interrupt.
  await vi.waitFor(() => expect(getTarget).toHaveBeenCalledTimes(2));
  await reloadApp();
  expect(toasts).toEqual([expect.stringContaining("1 of 3 targets are in your list")]);
  expect(getDataField().value).toBe(value);

  // Forgets the earlier calls, so that the order checked below belongs to the second import alone.
  getTarget.mockClear();
  getTarget.mockImplementation(async (id) => ({ ...TargetModel.createEmptyRecord(), playerId: Number(id), name: id }));
  startImport();
  await screen.findByText("Imported 3 new targets to the existing list!");
  // The players still missing, 8 and 9, come before 7, who is in the list already. Another
  // interruption would thus cost less.
  expect(getTarget.mock.calls).toEqual([["8"], ["9"], ["7"]]);
  await reloadApp();
  // A reload after a finished import adds no second report and restores no text.
  expect([toasts.length, getDataField().value]).toEqual([1, ""]);
});
