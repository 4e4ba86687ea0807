import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { testPlatform } from "../../../host/testing.ts";
import { OpenPageContext } from "../common/open_page.ts";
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

test("an import that is on its way to the host is neither sent twice nor seemingly cancelled", async () => {
  const platform = await testPlatform();
  const set = vi.spyOn(platform.keyValue, "set").mockReturnValue(new Promise(() => undefined));
  const close = vi.fn();
  const bytes = new TextEncoder().encode('{"kuvo_defaultTimeFormat":"12","_backup_protection":"none"}');
  render(
    <OpenPageContext value={{ id: 1, close }}>
      <PreferencesImportDialog bytes={bytes} />
    </OpenPageContext>,
  );
  fireEvent.click(screen.getByRole("button", { name: "Import" }));
  fireEvent.click(screen.getByRole("button", { name: "Cancel" }));
  fireEvent.keyDown(screen.getByRole("dialog"), { key: "Escape" });
  expect([set.mock.calls.length, close.mock.calls.length]).toEqual([1, 0]);
  await platform.end();
});
