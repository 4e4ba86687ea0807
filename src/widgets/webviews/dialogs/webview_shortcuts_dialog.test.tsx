import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { clearRegistry, register } from "../../../config/registry.ts";
import WebviewShortcutsDialog from "./webview_shortcuts_dialog.tsx";

afterEach(cleanup);

test("from the shortcuts' page the way leads back to the browser that the player came from", async () => {
  for (const browserShowInForeground of [true, false]) {
    clearRegistry();
    const browser = register("WebViewProvider", { browserShowInForeground } as never);
    register("SettingsProvider", { useTabsFullBrowser: true } as never);
    register("ShortcutsProvider", { activeShortcuts: [] } as never);
    register("DrawerPageState", { section: "profile" } as never);
    const inFront: boolean[] = [];
    const look = async () => void inFront.push(browser.browserShowInForeground);
    register("Navigation", { open: look, ask: look } as never);
    render(<WebviewShortcutsDialog />);
    fireEvent.click(screen.getByText("Tap the icon to configure"));
    await vi.waitFor(() => expect(inFront).toEqual([false, browserShowInForeground]));
    cleanup();
  }
});
