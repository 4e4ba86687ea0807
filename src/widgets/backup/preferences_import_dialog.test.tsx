import { cleanup, render, screen } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import PreferencesImportDialog from "./preferences_import_dialog.tsx";

afterEach(cleanup);

const scripts = { kuvo_userScriptsList: '[{"name":"Theirs"}]' };

test.each([
  ["a private backup", "c29tZSBieXRlcw==", true, false],
  ["one without a key that calls itself private", { ...scripts, _backup_protection: "none" }, true, true],
  ["a shareable one without scripts", { _backup_scope: "shareable", _backup_protection: "none" }, true, false],
  ["a letter", "Dear Mara, ...", false, false],
])("an opened file says what it is and does: %s", (_, content, isBackup, warns) => {
  const text = typeof content === "string" ? content : JSON.stringify(content);
  render(<PreferencesImportDialog bytes={new TextEncoder().encode(text)} />);
  expect(screen.queryByRole("button", { name: "Import" }) !== null).toBe(isBackup);
  expect(screen.queryByText(/take the place of yours/) !== null).toBe(warns);
});
