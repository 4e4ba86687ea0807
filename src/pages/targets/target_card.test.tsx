/*
 * Renders target cards against the real providers on a test platform, with a stopped clock and a
 * mocked browser opener, and checks what a card shows and what taps on it do. The tests share one
 * path: `beforeEach` registers the providers, `showTarget` stores targets as JSON in the
 * preferences, waits until `TargetsProvider` has loaded them and renders one of them. Later
 * changes to a target are simulated by rendering the same card again with a new model. Toasts are
 * observed through the log, which `beforeEach` redirects to an array.
 */
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { runInAction } from "mobx";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../host/testing.ts";
import { provide, registerAndInitInstance, the } from "../../config/registry.ts";
import { TargetModel } from "../../models/chaining/target_model.ts";
import { FFScouterFlight } from "../../models/ffscouter/responses.ts";
import { ChainStatusController } from "../../providers/chain/chain_status_controller.ts";
import { PlayerNotesController } from "../../providers/notes/player_notes_controller.ts";
import { SettingsProvider } from "../../providers/settings_provider.ts";
import { TargetsProvider } from "../../providers/targets/targets_provider.ts";
import { UserController } from "../../providers/user_controller.ts";
import { prefs } from "../../services/prefs.ts";
import { registerMock } from "../../testing.ts";
import { clock, taskTicker } from "../../utils/clock.ts";
import { type JsonWritable, readJsonObject, writeJson } from "../../utils/exact_json.ts";
import { redirectLogTo } from "../../utils/log.ts";
import { TargetCard } from "./target_card.tsx";

/**
 * Epoch seconds, the unit of the times in target data. The clock is set in milliseconds, hence the
 * factor of 1000 wherever the two meet.
 */
const now = 1_700_000_000;
const openBrowserPreference = vi.fn();
const onRemove = vi.fn();
let platform: TestPlatform;
const toastTexts: string[] = [];
let removeLogListener: () => void;
beforeEach(async () => {
  // Emptied in place, since the array is a shared constant that the log listener and the tests
  // both refer to.
  toastTexts.length = 0;
  removeLogListener = redirectLogTo(({ text }) => toastTexts.push(text));
  platform = await createTestPlatform();
  clock.stopAt(now * 1000);
  registerAndInitInstance("SettingsProvider", new SettingsProvider());
  registerAndInitInstance("UserController", new UserController());
  registerAndInitInstance("PlayerNotesController", new PlayerNotesController());
  registerAndInitInstance("ChainStatusController", new ChainStatusController());
  // Has just the one method that these tests expect to be called; the cast lets the partial object
  // pass the type check.
  registerAndInitInstance("WebViewProvider", { openBrowserPreference } as never);
  // Registered as a factory instead of an instance, because `showTarget` has to store the list
  // before the provider is first asked for and loads it.
  provide("TargetsProvider", () => new TargetsProvider());
  openBrowserPreference.mockReset();
});
// Unmounts the card before the platform ends, so that no component outlives what it uses. The log
// listener goes last and still receives what is logged in between.
afterEach(async () => {
  cleanup();
  clock.reset();
  await platform.end();
  removeLogListener();
});

/**
 * Stores one target per given object and renders the one at `targetIndex`, counted from 0.
 * Defaults come from the position: the third object becomes player 3, named P3, at level 48.
 * Fields in the object win, since it is spread last.
 */
async function showTarget(targetIndex: number, ...targets: Record<string, JsonWritable>[]) {
  const targetJsons = targets.map((target, n) =>
    writeJson({ player_id: n + 1, name: `P${n + 1}`, level: 50 - n, ...target }),
  );
  await prefs.setTargetsList(targetJsons);
  await the("TargetsProvider").whenLoaded;
  const target = the("TargetsProvider").targets[targetIndex]!;
  return render(<TargetCard target={target} positionInFullListText="1/1" onRemove={onRemove} />);
}
const tapName = (name: string) => fireEvent.click(screen.getByText(name));

test("starts an attack series at the tapped player, including players hidden by the search", async () => {
  await showTarget(2, {}, {}, {}, {});
  // The search hides P4, yet the series below is expected to hold both 3 and 4: it follows the
  // full list from the tapped player downwards and leaves out 1 and 2.
  the("TargetsProvider").listSettings.setFilterText("P3");
  tapName("P3");
  // The tap handler starts the series without waiting for it, so the call has to be waited for
  // here.
  await vi.waitFor(() => expect(openBrowserPreference).toHaveBeenCalled());
  const [tapKind, url, options] = openBrowserPreference.mock.lastCall!;
  expect([tapKind, url]).toEqual(["chainShort", expect.stringMatching(/page\.php\?sid=attack&user2ID=3$/)]);
  expect(options).toMatchObject({
    chainingPayload: {
      attackIdList: ["3", "4"],
      attackNameList: ["P3", "P4"],
      showNotes: true,
      showBlankNotes: false,
    },
  });
});

test.each([
  ["Federal", "This player is in federal jail and cannot be attacked!"],
  ["Fallen", "This player is fallen and cannot be attacked!"],
])("refuses to attack a player whose state is %s", async (state, text) => {
  await showTarget(0, { status: { state, description: state } });
  tapName("P1");
  expect(toastTexts.join()).toContain(text);
  expect(openBrowserPreference).not.toHaveBeenCalled();
});

test("recognizes a faction mate without a faction name", async () => {
  // The user and the target share faction ID 5, and the target's faction has no name. The pattern
  // below ends in `$`, so no text may follow "same faction" in the toast.
  runInAction(() => Object.assign(the("UserController"), { factionId: 5 }));
  await showTarget(0, { hasFaction: true, faction: { faction_id: 5 } });
  fireEvent.click(screen.getByRole("button", { name: "Faction of P1" }));
  expect(toastTexts.join()).toMatch(/P1 belongs to your same faction$/);
});

/**
 * Moves the stopped clock, then runs the tasks that have become due, since stepping alone isn't
 * relied on to start them. The wait with an empty callback gives pending promises a turn.
 */
const advanceClock = async (seconds: number) => {
  clock.step(seconds * 1000);
  taskTicker.runDueTasks();
  await vi.waitFor(() => undefined);
};

test("counts down a hospital stay, and restarts the countdown for a new one", async () => {
  // Both fields carry the release time, but the card's life bar takes it from `hospitalSort`.
  const createHospitalFields = (until: number) => ({ status: { state: "Hospital", until }, hospitalSort: until });
  const { rerender } = await showTarget(0, createHospitalFields(now + 7500));
  const getLifeText = () => screen.getByRole("meter", { name: "Life" }).textContent;
  const lifeTexts = [getLifeText()];
  // From 7500 seconds (2h 05m), these steps leave 61, 59, 1 and finally -5 seconds. They cover the
  // changes from hours to minutes, from minutes to bare seconds, and past the release, which reads
  // "OUT".
  for (const seconds of [7439, 2, 58, 6]) {
    await advanceClock(seconds);
    await vi.waitFor(() => expect(getLifeText()).not.toBe(lifeTexts.at(-1)));
    lifeTexts.push(getLifeText());
  }
  expect(lifeTexts).toEqual(["2h 05m", "01m 01s", "59 sec", "01 sec", "OUT"]);
  // The new stay ends 90 seconds after the advanced clock's time, not after `now`. Rendering it
  // into the same card proves that the countdown follows the new release time and doesn't stay at
  // "OUT".
  const updatedTarget = TargetModel.fromJson(
    readJsonObject(writeJson({ player_id: 1, ...createHospitalFields(clock.getEpochSeconds() + 90) })),
  );
  rerender(<TargetCard target={updatedTarget} positionInFullListText="1/1" onRemove={onRemove} />);
  expect(getLifeText()).toBe("01m 30s");
  expect(screen.getByRole("meter", { name: "Life" }).getAttribute("aria-valuetext")).toBe("01m 30s");
});

test.each([
  ["Traveling to Japan", "Traveling", "blue", "Japan"],
  ["Returning to Zendra from Mexico", "Traveling", "blue", "Mexico"],
  ["In a Swiss hospital for 5 minutes", "Hospital", "red", "Switzerland"],
  // Covers the game's own target list, which returns this text without a color.
  ["In Cayman Islands", "Abroad", null, "Cayman Islands"],
  ["In hospital for 5 minutes", "Hospital", "red", null],
  ["Okay", "Okay", "green", null],
])(`the description "%s" (%s, %s) shows the flag of %s`, async (description, state, color, country) => {
  await showTarget(0, { status: { description, state, color } });
  // A missing image gives undefined, which becomes null to match the rows that expect no flag. On
  // a return flight the flag is that of the country left, as in the Mexico row.
  expect(document.querySelector("img")?.alt ?? null).toBe(country);
});

test("updates the landing time when the player starts another flight", async () => {
  the("SettingsProvider").ffScouterEnabledStatus = 1;
  runInAction(() => Object.assign(the("UserController"), { apiKey: "key" }));
  // Each fetch takes the next landing time: 600 seconds ahead shows as "10m", 7200 as "2h 0m". The
  // second text can appear only if the changed status causes a second fetch.
  const landingTimes = [now + 600, now + 7200];
  const fetchFlight = async () => ({
    current: { ...FFScouterFlight.createEmptyRecord(), approxLandingTime: landingTimes.shift()! },
  });
  // The cache answers null, so the flight has to come from `fetchFlight`.
  registerMock("FFScouterFlightsController", {
    playerFlightsCache: { getCachedResponse: () => null, fetchResponse: fetchFlight },
  });
  const createFlightStatus = (description: string) => ({ status: { description, state: "Traveling", color: "blue" } });
  const { rerender } = await showTarget(0, createFlightStatus("Traveling to Mexico"));
  await screen.findByText("10m");
  const returnFlight = createFlightStatus("Returning to Zendra from Mexico");
  const target = TargetModel.fromJson(readJsonObject(writeJson({ player_id: 1, ...returnFlight })));
  rerender(<TargetCard target={target} positionInFullListText="1/1" onRemove={onRemove} />);
  await screen.findByText("2h 0m");
});

test("limits panic mode to ten targets", async () => {
  const { panicTargets, addPanicTarget } = the("ChainStatusController");
  expect(panicTargets).toEqual([]);
  // Adds IDs 10 to 19, which fills the list to its limit of ten, so the first tap for player 1 is
  // refused. Removing ID 10 makes room, the second tap appends player 1, and a tap on the changed
  // label takes them out again, leaving nine.
  runInAction(() => {
    for (let id = 10; id < 20; id++) addPanicTarget({ id, name: "x", level: 1, factionName: null });
  });
  await showTarget(0, {});
  fireEvent.click(screen.getByText("Add to panic!"));
  expect(toastTexts.join()).toContain("There are already 10 targets");
  the("ChainStatusController").removePanicTargetById(10);
  fireEvent.click(screen.getByText("Add to panic!"));
  expect(the("ChainStatusController").panicTargets.at(-1)).toMatchObject({ id: 1, name: "P1" });
  fireEvent.click(await screen.findByText("PANIC TARGET"));
  expect(the("ChainStatusController").panicTargets).toHaveLength(9);
});
