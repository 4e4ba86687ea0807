/*
 * Checks which file names a restore accepts, and which contents are announced before a backup is
 * created. Both tests replace "Navigation" with a mock whose dialogs return undefined, as if the
 * user had cancelled, so nothing is restored or saved.
 */
import { afterEach, expect, test, vi } from "vitest";
import { createTestApp, registerMock, type TestApp } from "../../testing.ts";
import { recordToasts } from "../../utils/testing.ts";
import { askOptionsAndCreateBackup, restoreBackupFromFile } from "./local_backup.ts";

let app: TestApp;
afterEach(() => app.end());

test.each([
  ["settings.KUVO", true],
  ["settings.kuvo.txt", true],
  ["settings.kuvo (1).txt", true],
  ["letter.txt", false],
])("recognizes a backup file by its name: %s (%s)", async (name, isBackupName) => {
  app = await createTestApp();
  const toasts = recordToasts(({ text }) => text);
  const openDialog = vi.fn(async () => undefined);
  registerMock("Navigation", { openDialog: openDialog as never });
  vi.spyOn(app.clientDevice, "pickFiles").mockResolvedValue([{ name, bytes: new TextEncoder().encode("c29tZQ==") }]);
  await restoreBackupFromFile();
  // An accepted name opens one dialog and shows no toast, [1, 0]. "letter.txt" is turned down with
  // a toast before any dialog, [0, 1].
  expect([openDialog.mock.calls.length, toasts.length]).toEqual(isBackupName ? [1, 0] : [0, 1]);
});

test("names the lists that a new backup will contain, also those that the user has never filled", async () => {
  app = await createTestApp();
  // Stores one friend and no targets: the private text must still say "0 targets", while the
  // shareable one leaves them out.
  await app.settings.putAll([["kuvo_friendsList", ["{}"]]]);
  const openDialog = vi.fn(async () => undefined);
  registerMock("Navigation", { openDialog: openDialog as never });
  await askOptionsAndCreateBackup();
  expect(openDialog).toHaveBeenCalledWith("LocalBackupOptionsDialog", {
    contentsByMode: {
      // A private backup resets missing settings, too.
      private: expect.stringMatching(/^settings, 0\stargets, 1\sfriend, /),
      shareable: "settings and 1\u00a0friend",
    },
  });
});
