/*
 * Renders the import dialog with bytes of various files and checks what it offers, what it warns
 * about, and what a tap on Import sets off. The first three tests only read the screen before any
 * key is entered. The last two start a test platform, spy on its `keyValue.set` as the sign that a
 * restore has begun, and end the platform when they are done.
 */
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { createTestPlatform } from "../../../host/testing.ts";
import { createBackupText } from "../../services/backup/backup_format.ts";
import { registerMock } from "../../testing.ts";
import { PageHandleContext } from "../common/page_handle.ts";
import ConfirmRestoreDialog from "./confirm_restore_dialog.tsx";
import type { BackupSummary } from "./local_backup.ts";
import PreferencesImportDialog from "./preferences_import_dialog.tsx";

afterEach(cleanup);

/**
 * The list is JSON text inside the JSON object. Its script has no `enabled` field, and the second
 * row below still expects a warning for it.
 */
const scriptSettings = { kuvo_userScriptsList: '[{"name":"Theirs"}]' };

// Each row gives the content, whether Import is offered, and whether scripts are warned about. The
// first row expects no warning, because an encrypted file gives no summary until there is a key.
test.each([
  ["a private backup", "c29tZSBieXRlcw==", true, false],
  [
    "an unencrypted backup with scripts that claims to be private",
    { ...scriptSettings, _backup_protection: "none" },
    true,
    true,
  ],
  ["a shareable backup without scripts", { _backup_scope: "shareable", _backup_protection: "none" }, true, false],
  ["a text that isn't a backup", "Dear Mara, ...", false, false],
])("offers an import and warns about scripts only where needed: %s", (_, content, isBackup, warns) => {
  // Strings go in as they are, since quotes from `JSON.stringify` would turn them into other
  // files.
  const text = typeof content === "string" ? content : JSON.stringify(content);
  render(<PreferencesImportDialog bytes={new TextEncoder().encode(text)} />);
  expect(screen.queryByRole("button", { name: "Import" }) !== null).toBe(isBackup);
  expect(screen.queryByText(/take the place of yours/) !== null).toBe(warns);
});

test.each([
  ["an old private backup", { kuvo_ownDetails: '{"userApiKey":"x"}' }, true],
  ["a backup without personal data", { kuvo_theme: "dark", kuvo_ownDetails: "", kuvo_newToCloud: false }, false],
])("says before the import that personal data of an unencrypted file stay out: %s", (_, settings, hasPersonalData) => {
  render(<PreferencesImportDialog bytes={new TextEncoder().encode(JSON.stringify(settings))} />);
  expect(screen.queryByText(/Personal data in it/) !== null).toBe(hasPersonalData);
});

test("names the lists that a shareable backup replaces", () => {
  // One entry gives "1 target", and the empty list is still named as "0 friends". The notes are in
  // the file too, yet the text has to say that the user's own stay.
  const settings = { kuvo_targetsList: ["{}"], kuvo_friendsList: [], kuvo_playerNotes: "[{}]", kuvo_theme: "dark" };
  const text = JSON.stringify({ ...settings, _backup_scope: "shareable", _backup_protection: "none" });
  render(<PreferencesImportDialog bytes={new TextEncoder().encode(text)} />);
  screen.getByText("The file has settings, 1 target and 0 friends. They replace yours. Your notes stay.");
});

test("warns about scripts in an encrypted backup after decrypting it, before anything is restored", async () => {
  const platform = await createTestPlatform();
  // Answers the confirmation with "no", so the import has to end before it writes.
  const openDialog = vi.fn(async () => false);
  registerMock("Navigation", { openDialog: openDialog as never });
  const setValue = vi.spyOn(platform.keyValue, "set");
  const storedSettings = new Map([["kuvo_userScriptsList", '[{"name":"Theirs","enabled":true}]']]);
  const bytes = new TextEncoder().encode(createBackupText(storedSettings, "key", "private", 5));
  render(<PreferencesImportDialog bytes={bytes} />);
  fireEvent.change(screen.getByLabelText("Decryption key"), { target: { value: "key" } });
  fireEvent.click(screen.getByRole("button", { name: "Import" }));
  await vi.waitFor(() => expect(openDialog).toHaveBeenCalledOnce());
  const [, backupSummary] = openDialog.mock.calls[0] as unknown as [string, BackupSummary];
  // Removes the import dialog, so that the text found next can only come from the confirmation.
  cleanup();
  render(<ConfirmRestoreDialog {...backupSummary} />);
  expect(screen.getByText(/^1 user script in it will run/)).toBeTruthy();
  expect(setValue).not.toHaveBeenCalled();
  await platform.end();
});

test("can't be cancelled or started twice while the host is receiving the import", async () => {
  const platform = await createTestPlatform();
  // This promise never settles, which keeps the dialog busy for the rest of the test.
  const setValue = vi.spyOn(platform.keyValue, "set").mockReturnValue(new Promise(() => undefined));
  const close = vi.fn();
  const bytes = new TextEncoder().encode('{"kuvo_defaultTimeFormat":"12","_backup_protection":"none"}');
  render(
    <PageHandleContext value={{ id: 1, close }}>
      <PreferencesImportDialog bytes={bytes} />
    </PageHandleContext>,
  );
  fireEvent.click(screen.getByRole("button", { name: "Import" }));
  fireEvent.click(screen.getByRole("button", { name: "Cancel" }));
  fireEvent.keyDown(screen.getByRole("dialog"), { key: "Escape" });
  // Nothing is awaited after the clicks, so the one write must already have begun within the tap
  // on Import.
  expect([setValue.mock.calls.length, close.mock.calls.length]).toEqual([1, 0]);
  await platform.end();
});
