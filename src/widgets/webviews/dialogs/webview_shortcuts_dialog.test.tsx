import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { clearRegistry } from "../../../config/registry.ts";
import { registerMock } from "../../../testing.ts";
import WebviewShortcutsDialog from "./webview_shortcuts_dialog.tsx";

afterEach(cleanup);

test("returns from the shortcuts page to the browser that the user came from", async () => {
  for (const browserShowInForeground of [true, false]) {
    clearRegistry();
    const browser = registerMock("WebViewProvider", { browserShowInForeground });
    registerMock("SettingsProvider", { useTabsFullBrowser: true });
    registerMock("ShortcutsProvider", { activeShortcuts: [] });
    registerMock("DrawerPageState", { currentSection: "profile" });
    const foregroundStates: boolean[] = [];
    // Reads the flag at the moment of the call, so the recorded list shows the order of steps:
    // hidden when the page opens, back to the starting value when the dialog reopens.
    const recordForeground = async () => void foregroundStates.push(browser.browserShowInForeground);
    registerMock("Navigation", { openPage: recordForeground, openDialog: recordForeground });
    render(<WebviewShortcutsDialog />);
    fireEvent.click(screen.getByText("Tap the icon to configure"));
    await vi.waitFor(() => expect(foregroundStates).toEqual([false, browserShowInForeground]));
    cleanup();
  }
});
