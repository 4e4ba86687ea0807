/*
 * Renders `RankedWarCard` with wars parsed from small JSON texts. The first test covers the roster
 * button, including its pause after a change, and the second the start and end times of a finished
 * war.
 */
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { the } from "../../config/registry.ts";
import { RankedWar } from "../../models/chaining/ranked_wars_model.ts";
import { FactionModel } from "../../models/faction/faction_model.ts";
import { ApiCallsV1 } from "../../providers/api/api_calls_v1.ts";
import { createTestApp, type TestApp } from "../../testing.ts";
import { readJsonObject } from "../../utils/exact_json.ts";
import { recordToasts } from "../../utils/testing.ts";
import { RankedWarCard } from "./ranked_war_card.tsx";

let app: TestApp;
beforeEach(async () => {
  app = await createTestApp();
});
afterEach(async () => {
  // Components are unmounted and the `getFaction` spy is undone before the app behind them ends.
  cleanup();
  vi.restoreAllMocks();
  await app.end();
});

// The first tap adds the faction, which turns the same button into a remove button. The second tap
// lands while that button is still disabled, so it must have no effect.
test("doesn't remove a faction from the war roster when its add button is tapped twice", async () => {
  const toastTexts = recordToasts(({ text }) => text);
  vi.spyOn(ApiCallsV1, "getFaction").mockResolvedValue(
    FactionModel.fromJson(readJsonObject('{"ID":5,"name":"Fox","members":{}}')),
  );
  const war = RankedWar.fromJson(readJsonObject('{"factions":{"5":{"name":"Fox"}},"war":{"start":1}}'));
  render(<RankedWarCard war={["1", war]} status="active" />);
  fireEvent.click(screen.getByRole("button", { name: "Add Fox to War page" }));
  await vi.waitFor(() => expect(toastTexts).not.toEqual([]));
  await act(async () => undefined);
  const removeButton = await screen.findByRole<HTMLButtonElement>("button", { name: "Remove Fox from War page" });
  fireEvent.click(removeButton);
  // Waiting for the button to be enabled again puts the roster check after the pause, not in the
  // middle of it.
  await vi.waitFor(() => expect(removeButton.disabled).toBe(false));
  expect(the("WarController").isFactionAdded(5)).toBe(true);
});

test("shows when a war started and ended", () => {
  // The times are noon UTC on 15 and 16 November 2023, one day (86,400 seconds) apart. Noon keeps
  // the expected dates the same in most time zones.
  const war = RankedWar.fromJson(readJsonObject('{"factions":{},"war":{"start":1700049600,"end":1700136000}}'));
  render(<RankedWarCard war={["1", war]} status="finished" />);
  screen.getByText(/^War #1, started on 15 Nov @ /);
  screen.getByText(/^Finished on 16 Nov @ /);
});
