/*
 * Renders the options dialog of a web page inside a test app and checks its button for shortcuts
 * and its zoom buttons. Each page is a partial object with just the fields that the test needs.
 */
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { expect, onTestFinished, test } from "vitest";
import { the } from "../../../config/registry.ts";
import type { WebPageInAnyBrowser } from "../../../models/browser/web_view_page.ts";
import type { Shortcut } from "../../../models/shortcuts/shortcut.ts";
import { createTestApp, registerMock } from "../../../testing.ts";
import WebviewUrlDialog from "./webview_url_dialog.tsx";

test(`enables "Browse shortcuts" only if there are shortcuts`, async () => {
  const app = await createTestApp();
  onTestFinished(app.end);
  const page: Partial<WebPageInAnyBrowser> = { currentUrl: "https://example.org/" };
  // Unmounts the dialog after reading the button's state, as a second dialog on the screen would
  // make the search by name ambiguous. An empty object will do as a shortcut, since the dialog
  // looks at the length of the list.
  const isShortcutsButtonDisabled = (...activeShortcuts: Shortcut[]) => {
    registerMock("ShortcutsProvider", { activeShortcuts });
    render(<WebviewUrlDialog page={page as WebPageInAnyBrowser} />);
    const { disabled } = screen.getByRole<HTMLButtonElement>("button", { name: "Browse shortcuts" });
    cleanup();
    return disabled;
  };
  expect([isShortcutsButtonDisabled(), isShortcutsButtonDisabled({} as Shortcut)]).toEqual([true, false]);
});

test("zooms web pages in and out, but never below their normal size", async () => {
  const app = await createTestApp();
  onTestFinished(app.end);
  const appliedScales: number[] = [];
  const tabOnlyActions = { setZoomPercent: (scale: number) => appliedScales.push(scale) };
  render(
    <WebviewUrlDialog
      page={{ currentUrl: "https://example.org/", tabOnlyActions } as unknown as WebPageInAnyBrowser}
    />,
  );
  for (const name of ["Smaller", "Larger", "Larger", "Smaller", "Smaller"]) {
    fireEvent.click(screen.getByRole("button", { name }));
  }
  // The scale starts at 0, where "Smaller" changes nothing. "Larger" then gives 100 and 105, and
  // "Smaller" goes back to 100 and stays there.
  expect(appliedScales).toEqual([0, 100, 105, 100, 100]);
  // Checks that new tabs start with the same scale.
  expect(the("SettingsProvider").androidBrowserScale).toBe(100);
});
