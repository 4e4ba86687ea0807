import { cleanup, render, screen } from "@testing-library/react";
import { expect, onTestFinished, test } from "vitest";
import type { BrowsedPage } from "../../../models/browser/web_view_page.ts";
import type { Shortcut } from "../../../models/shortcuts/shortcut.ts";
import { standIn, testApp } from "../../../testing.ts";
import WebviewUrlDialog from "./webview_url_dialog.tsx";

test("shortcuts can be browsed once there are some", async () => {
  const app = await testApp();
  onTestFinished(app.end);
  const page: Partial<BrowsedPage> = { currentUrl: "https://example.org/" };
  const isOff = (...activeShortcuts: Shortcut[]) => {
    standIn("ShortcutsProvider", { activeShortcuts });
    render(<WebviewUrlDialog page={page as BrowsedPage} />);
    const { disabled } = screen.getByRole<HTMLButtonElement>("button", { name: "Browse shortcuts" });
    cleanup();
    return disabled;
  };
  expect([isOff(), isOff({} as Shortcut)]).toEqual([true, false]);
});
