/*
 * Renders the share dialog for one target against a test platform whose copy and HTTP functions
 * are mocks, then checks the copied text, the stored choices and that no request went out. Each
 * test starts with a stopped clock and newly registered providers, because the dialog finds them
 * through the registry and derives data ages from the clock. The cleanup unmounts the dialog
 * before it resets the clock and ends the platform.
 */
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../host/testing.ts";
import { registerAndInitInstance } from "../../config/registry.ts";
import { SettingsProvider } from "../../providers/settings_provider.ts";
import { UserController } from "../../providers/user_controller.ts";
import { clock } from "../../utils/clock.ts";
import ShareAttackDialog from "./share_attack_dialog.tsx";

/**
 * In epoch seconds, like the spy's time below; the clock is stopped in milliseconds, hence the
 * factor of 1000.
 */
const now = 1_900_000_000;
const copyText = vi.fn(async () => undefined);
const sendRequest = vi.fn();
let platform: TestPlatform;
let settings: SettingsProvider;
beforeEach(async () => {
  platform = await createTestPlatform();
  clock.stopAt(now * 1000);
  platform.clientDevice.copyText = copyText;
  platform.http.request = sendRequest;
  settings = registerAndInitInstance("SettingsProvider", new SettingsProvider());
  registerAndInitInstance("UserController", new UserController());
});
afterEach(async () => {
  cleanup();
  clock.reset();
  await platform.end();
});

test("includes the selected details, and sends no request to services that aren't enabled", async () => {
  const unknownStat = { value: -1 };
  const spy = {
    total: { value: 1_500_000 },
    strength: unknownStat,
    speed: unknownStat,
    defense: unknownStat,
    dexterity: unknownStat,
  };
  // An age of 45 days is over the 30-day limit for counting in days, so it reads floor(45 / 30) =
  // 1 month.
  registerAndInitInstance("SpiesController", { findSpy: () => ({ ...spy, updatedAt: now - 45 * 86_400 }) } as never);
  // Spies start switched off, so the click below has to add them.
  settings.shareOptions(["ffscouter", "estimates"]);
  render(<ShareAttackDialog targetId={7} targetName="Otter" estimate="2M - 25M" />);
  fireEvent.click(screen.getByLabelText("Spied: 1.5M (1 month ago)"));
  fireEvent.click(screen.getByRole("button", { name: "Copy" }));
  await vi.waitFor(() => expect(copyText).toHaveBeenCalled());
  expect(copyText.mock.lastCall).toEqual([
    expect.stringMatching(
      /^Target: Otter \[7\]\nEstimated: 2M - 25M\nSpied: 1.5M \(1 month ago\)\nURL: \S+page\.php\?sid=attack&user2ID=7\n$/,
    ),
  ]);
  // The newly chosen option goes to the end of the stored list, while the copied text keeps the
  // dialog's own line order.
  expect([settings.shareAttackOptions, sendRequest.mock.calls]).toEqual([["ffscouter", "estimates", "spies"], []]);
});
