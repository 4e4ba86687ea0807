/*
 * Checks which live update is chosen for a flight or a race, and that a controller runs its steps
 * in order. The flight and race tests call the choosing functions directly and pass an earlier
 * result back in as the shown update, so `toBe` proves that the same object is kept. The last test
 * runs whole controllers against the test app's `liveUpdates`, with `show` held back. The clock is
 * stopped before each test, which makes the expected times exact.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { the } from "../../config/registry.ts";
import { BarsStatusCooldownsModel } from "../../models/chaining/bars_status_cooldowns_model.ts";
import type { PlayerStatusColor } from "../../models/chaining/status_observable.ts";
import { createTestApp, type TestApp } from "../../testing.ts";
import { clock } from "../../utils/clock.ts";
import { readJsonObject } from "../../utils/exact_json.ts";
import { LiveActivityController } from "./live_activity_controller.ts";
import { chooseRacingUpdate } from "./racing_update.ts";
import { chooseTravelUpdate } from "./travel_update.ts";

const nowSeconds = 1_700_000_000;
let app: TestApp;
beforeEach(async () => {
  app = await createTestApp();
  clock.stopAt(nowSeconds * 1000);
});
afterEach(() => app.end());

/**
 * `server_time` equals the stopped clock, so times counted from the response match those counted
 * from now. `profile` is spread last and can replace the default fields.
 */
function createStatus(statusColor: PlayerStatusColor, profile: object) {
  const cooldowns = { drug: 0, medical: 0, booster: 0 };
  const json = readJsonObject(JSON.stringify({ server_time: nowSeconds, cooldowns, ...profile }));
  return { statusColor, barsAndStatusModel: BarsStatusCooldownsModel.fromJson(json) };
}
/**
 * A negative `secondsLeft` means that the flight has landed: -800 gives a landing 800 seconds ago
 * and a `time_left` of 0.
 */
const createFlight = (destination: string, secondsLeft: number) => ({
  travel: {
    destination,
    timestamp: nowSeconds + secondsLeft,
    departed: nowSeconds + secondsLeft - 3600,
    time_left: Math.max(0, secondsLeft),
  },
});
const createRaceStatus = (icon17?: string, icon18?: string) => createStatus("ok", { icons: { icon17, icon18 } });

const inHospital = { status: { state: "Hospital", until: nowSeconds + 99, color: "red", description: "" } };

// The two hospital rows differ only in the landing time, 60 seconds ahead or 60 seconds ago. The
// rows with -800 and -901 enclose the moment from which an arrival is no longer shown.
test.each<[string, PlayerStatusColor, object, string | undefined]>([
  ["abroad", "travel", createFlight("United Arab Emirates", 60), "Traveling to United Arab Emirates"],
  ["home", "travel", createFlight("Zendra", 60), "Returning to Zendra"],
  [
    "home from a foreign hospital",
    "hospital",
    { ...createFlight("Zendra", 60), ...inHospital },
    "Repatriating to Zendra",
  ],
  ["home, before the player was hurt there", "hospital", { ...createFlight("Zendra", -60), ...inHospital }, undefined],
  ["just landed", "travel", createFlight("Japan", -800), "Arrived in Japan"],
  ["landed long ago", "travel", createFlight("Japan", -901), undefined],
  ["at home since the last flight", "ok", createFlight("Zendra", -60), undefined],
])("shows the right title for a flight %s", (_, color, profile, title) => {
  expect(chooseTravelUpdate(createStatus(color, profile), null)?.title).toBe(title);
});

test("keeps a flight's live update until the landing time or the player's clock settings change", () => {
  const shown = chooseTravelUpdate(createStatus("travel", createFlight("Japan", 60)), null);
  expect(shown).toMatchObject({ subject: "JAPAN", afterwards: { title: "Arrived in Japan" } });
  expect(chooseTravelUpdate(createStatus("travel", createFlight("Japan", 60)), shown)).toBe(shown);
  expect(chooseTravelUpdate(createStatus("travel", createFlight("Japan", 70)), shown)).toMatchObject({
    to: (nowSeconds + 70) * 1000,
  });
  // The landing time stays the same here, but the body contains it as text, so a changed time zone
  // needs a new update.
  the("SettingsProvider").changeTimeZone("zendraTime");
  expect(chooseTravelUpdate(createStatus("travel", createFlight("Japan", 60)), shown)?.body).toContain("ZCT");
  // Keeps the live update after a landing at home, because the host still has to show the landing.
  clock.step(60_000);
  expect(chooseTravelUpdate(createStatus("ok", createFlight("Japan", 60)), shown)).toBe(shown);
});

test("shows a race from its waiting time to its result", () => {
  const waiting = chooseRacingUpdate(
    createRaceStatus("Racing - Waiting for a race to start - 0 hours, 5 minutes and 4 seconds"),
    null,
  );
  expect(waiting).toMatchObject({ title: "Waiting to race", to: (nowSeconds + 304) * 1000 });
  const running = chooseRacingUpdate(
    createRaceStatus("Racing - Currently racing - 0 hours, 2 minutes and 5 seconds"),
    waiting,
  );
  expect(running).toMatchObject({ title: "Currently racing", from: nowSeconds * 1000, to: (nowSeconds + 125) * 1000 });
  // This response puts the end at 120 seconds instead of 125. The difference of 5 seconds is below
  // the limit of 120, so it counts as the same race.
  expect(chooseRacingUpdate(createRaceStatus("Racing - Currently racing - 2 minutes"), running)).toBe(running);
  const result = createRaceStatus("Racing - Currently racing - 0 seconds", "Racing - You came 3rd of 6 racers");
  expect(chooseRacingUpdate(result, running)).toMatchObject({
    title: "Race finished",
    body: "You came 3rd of 6 racers",
  });
  expect(chooseRacingUpdate(result, null)).toBeNull();
  expect(chooseRacingUpdate(createRaceStatus("Waiting for a race to start"), null)?.body).toBe("Start time pending");
});

test("doesn't bring back a live update that was switched off, and takes over a running one after a reload", async () => {
  const controller = the("LiveActivityTravelController");
  the("OwnStatusController").statusObservable = createStatus("travel", createFlight("Japan", 600));
  const { show } = app.liveUpdates;
  const delayedShow = Promise.withResolvers<void>();
  const onShowRequested = vi.fn();
  app.liveUpdates.show = async (...given) => {
    onShowRequested();
    await delayedShow.promise;
    return show.apply(app.liveUpdates, given);
  };
  const activation = controller.activate();
  // Waits until `show` is pending. If `deactivate` came earlier, the queued step would return
  // before calling `show`, and the order of a late `show` and `end` would go untested.
  await vi.waitFor(() => expect(onShowRequested).toHaveBeenCalled());
  const deactivation = controller.deactivate();
  delayedShow.resolve();
  await Promise.all([activation, deactivation]);
  expect(await app.liveUpdates.getShownUpdate("travel")).toBeNull();

  await controller.activate();
  expect(await app.liveUpdates.getShownUpdate("travel")).toMatchObject({ title: "Traveling to Japan" });
  onShowRequested.mockClear();
  // A new controller knows no update, as after a reload. It must load the shown one before
  // choosing, or it would call `show` again.
  await new LiveActivityController("travel", chooseTravelUpdate).activate();
  expect(onShowRequested).not.toHaveBeenCalled();
});
