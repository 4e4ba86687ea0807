/*
 * Tests the shortcuts card against real settings and shortcuts providers on a test platform, with
 * only the page's browser launcher mocked. Each test starts with a freshly rendered card whose
 * shortcuts have loaded, then changes the providers and checks the buttons, texts or launcher
 * calls that follow.
 */
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../../host/testing.ts";
import { provide, registerAndInitInstance, the } from "../../../config/registry.ts";
import { createCustomShortcut } from "../../../models/shortcuts/shortcut.ts";
import { SettingsProvider } from "../../../providers/settings_provider.ts";
import { ShortcutsProvider } from "../../../providers/shortcuts_provider.ts";
import { UserController } from "../../../providers/user_controller.ts";
import { redirectLogTo } from "../../../utils/log.ts";
import type { ProfilePageState } from "../profile_page_state.ts";
import { ShortcutsCard } from "./shortcuts_card.tsx";

/**
 * Shared by the tests, so its recorded calls are cleared before each one.
 */
const launchBrowser = vi.fn();
let platform: TestPlatform;
let removeLogListener: () => void;
beforeEach(async () => {
  removeLogListener = redirectLogTo(() => undefined);
  platform = await createTestPlatform();
  registerAndInitInstance("UserController", new UserController());
  provide("SettingsProvider", () => new SettingsProvider());
  provide("ShortcutsProvider", () => new ShortcutsProvider());
  launchBrowser.mockReset();
  // The page holds nothing but the launcher; a card that reads more of it would need more here.
  render(<ShortcutsCard page={{ launchBrowser } as unknown as ProfilePageState} />);
  // Loading is asynchronous, so the tests must not add shortcuts before the list is filled.
  await vi.waitFor(() => expect(the("ShortcutsProvider").allShortcuts.length).toBeGreaterThan(0));
});
// The card is unmounted before the platform under it ends, and log output stays redirected until
// both are done.
afterEach(async () => {
  cleanup();
  await platform.end();
  removeLogListener();
});

/**
 * Wrapped in act so that React has applied the change when the next line looks for the button.
 */
const addShortcut = (name: string, url: string) =>
  act(() =>
    the("ShortcutsProvider").activateShortcut(
      createCustomShortcut({ name, url, iconUrl: "", color: 0, iconColor: null }),
    ),
  );

test("opens a shortcut's page on tap and long press, but no address other than a web page", () => {
  addShortcut("Good", "https://example.com/a");
  addShortcut("Bad", "javascript:alert('https://')");
  const goodShortcut = screen.getByRole("button", { name: "Shortcut to Good" });
  fireEvent.click(goodShortcut);
  // Fake timers let the 600 ms of the long press pass at once. The click after the release
  // imitates the browser's own and must not count as another tap.
  vi.useFakeTimers();
  fireEvent.pointerDown(goodShortcut);
  vi.advanceTimersByTime(600);
  vi.useRealTimers();
  fireEvent.pointerUp(goodShortcut);
  fireEvent.click(goodShortcut);
  fireEvent.click(screen.getByRole("button", { name: "Shortcut to Bad" }));
  const url = "https://example.com/a";
  // Exactly two calls are expected, which also proves that the second shortcut launched nothing.
  expect(launchBrowser.mock.calls).toEqual([[{ url, shortTap: true }], [{ url, shortTap: false }]]);
});

test("applies changed settings immediately", () => {
  const settings = the("SettingsProvider");
  // A function, because the button has to be looked up again after the settings change.
  const findEditButton = () => screen.queryByRole("button", { name: "Open shortcuts menu" });
  expect(screen.getByText("Tap the icon to configure")).toBeTruthy();
  act(() => {
    settings.showShortcutEditIcon = false;
  });
  expect(screen.getByText("Use 'Configure shortcuts' in the settings")).toBeTruthy();
  expect(findEditButton()).toBeNull();

  addShortcut("Mine", "https://example.com");
  // The icon tile has no visible name, so the text disappears though the shortcut remains.
  act(() => the("ShortcutsProvider").changeShortcutTile("icon"));
  expect(screen.queryByText("Mine")).toBeNull();
  act(() => {
    settings.shortcutsEnabledProfile = false;
  });
  expect(screen.queryByRole("button")).toBeNull();
});
