/*
 * Renders the search page in a test app to check that a tap on the stop button right after the
 * start is ignored, while one after a pause ends the refresh.
 */
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { the } from "../../config/registry.ts";
import { ApiCallsV1 } from "../../providers/api/api_calls_v1.ts";
import { prefs } from "../../services/prefs.ts";
import { createTestApp, type TestApp } from "../../testing.ts";
import { pauseAfterButtonChange } from "../../utils/pause.ts";
import FFScouterPage from "./ffscouter_page.tsx";

let app: TestApp;
beforeEach(async () => {
  app = await createTestApp();
});
afterEach(async () => {
  cleanup();
  vi.restoreAllMocks();
  await app.end();
});

test("keeps refreshing all targets when the player taps the refresh button twice", async () => {
  the("SettingsProvider").ffScouterEnabledStatus = 1;
  // Saves one target in advance, because the refresh button appears only while the list has
  // targets.
  await prefs.setFFScouterTargetsCache('[{"player_id":5,"name":"Otter"}]');
  // The profile request never settles, so the refresh can't finish by itself and the stop button
  // can disappear only through a tap.
  vi.spyOn(ApiCallsV1, "getTarget").mockReturnValue(new Promise(() => undefined));
  render(<FFScouterPage />);
  fireEvent.click(await screen.findByRole("button", { name: "Refresh all statuses" }));
  const stopButton = await screen.findByRole("button", { name: "Stop refreshing" });
  await act(async () => void fireEvent.click(stopButton));
  expect(stopButton.isConnected).toBe(true);
  await act(pauseAfterButtonChange);
  await act(async () => void fireEvent.click(stopButton));
  expect(stopButton.isConnected).toBe(false);
});
