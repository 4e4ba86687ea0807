/*
 * Tests the alert server against a local world and a test cloud, with a clock that moves only when
 * a test steps it. Pushes are recorded as "title: body" instead of being sent. Each test writes
 * the player's settings to the cloud, changes the world, and runs single checks through
 * `getAlertsAfter`. The first check of a document only records the state for comparison, so it
 * yields no alerts.
 */
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { clock } from "../src/utils/clock.ts";
import { AlertServer } from "./alert_server.ts";
import { startCloud, type TestCloud } from "./cloud/testing.ts";
import { getNamedPlayersAndRivals } from "./population.ts";
import type { Player } from "./state.ts";
import { setBar } from "./subjects/bars.ts";
import { addEvent } from "./subjects/events.ts";
import { World } from "./world.ts";

let cloud: TestCloud;
let world: World;
let server: AlertServer;
let mara: Player;
let sentAlerts: string[];
beforeEach(async () => {
  clock.stopAt(Date.UTC(2026, 4, 4, 12, 0, 0));
  cloud = await startCloud();
  world = new World({ clock, file: join(cloud.folder, "world.json") });
  ({ mara } = getNamedPlayersAndRivals(world));
  server = new AlertServer(world, cloud.state);
  sentAlerts = [];
  // `push` returns the new length, which is at least 1, so the replacement reports each message as
  // sent.
  cloud.state.sendPush = async (_, { notification }) =>
    sentAlerts.push(`${notification?.title}: ${notification?.body}`) > 0;
});
afterEach(async () => {
  server.stopChecks();
  await cloud.close();
  clock.reset();
});

const on = { booleanValue: true };
/**
 * Replaces the whole document, so settings from an earlier call are gone. The path stays the same,
 * so the server still compares with its previous check.
 */
const setPlayerDocument = (fields: object) =>
  cloud.state.documents.updateValues((all) => {
    const playerFields = { apiKey: { stringValue: mara.key }, ...fields };
    all.set("players/uid", { fields: playerFields, createTime: "", updateTime: "" });
  });
async function getAlertsAfter(seconds: number) {
  clock.step(seconds * 1000);
  // Emptied before the check, so that the result holds only the alerts of this one.
  sentAlerts = [];
  await server.sendAlertsForChanges();
  return sentAlerts;
}

test("sends each enabled alert once, with a short text for users who want discreet ones", async () => {
  setBar(world, mara, "energy", 0);
  const now = world.nowSeconds();
  mara.storedStatusCauses = { flight: { from: "Zendra", to: "Japan", departed: now, arrives: now + 3600 } };
  await setPlayerDocument({ energyNotification: on, travelNotification: on, hospitalNotification: on });
  expect(await getAlertsAfter(1)).toEqual([]);
  // 3551 of the flight's 3600 seconds are over. The remaining 49 are within the last minute, in
  // which the landing is announced.
  expect(await getAlertsAfter(3550)).toEqual(["Travel: You are about to land in Japan!"]);
  expect(await getAlertsAfter(86_400)).toEqual(["Energy: Your energy is full!"]);
  mara.storedStatusCauses = {
    flight: { from: "Japan", to: "Zendra", departed: world.nowSeconds(), arrives: world.nowSeconds() + 3600 },
  };
  // No check ran during the last minute of this flight. It ended 3600 seconds ago, so the text
  // says that the player has landed.
  expect(await getAlertsAfter(7200)).toEqual(["Travel: You have landed in Zendra!"]);
  mara.storedStatusCauses = { hospital: { until: world.nowSeconds() + 600, place: "Zendra", details: "" } };
  expect(await getAlertsAfter(1)).toEqual(["Hospital: You are in hospital!"]);
  await setPlayerDocument({ hospitalNotification: on, discrete: on });
  // 601 seconds have passed since the stay of 600 began. With `discrete`, the server skips the
  // first two texts and sends "H" and "Out".
  expect(await getAlertsAfter(600)).toEqual(["H: Out"]);
  expect(await getAlertsAfter(600)).toEqual([]);
});

test("leaves out excluded kinds of events and foreign stocks that the player doesn't watch", async () => {
  const eventsFilter = { arrayValue: { values: [{ stringValue: "trades" }] } };
  await setPlayerDocument({ eventsNotification: on, eventsFilter });
  await getAlertsAfter(1);
  addEvent(world, mara, "<b>Piet</b> waves");
  addEvent(world, mara, "A trade is over");
  // The events belong to the current second, which a check leaves out as more may follow. One
  // second later they are due, and the filter drops the one about a trade.
  expect(await getAlertsAfter(0)).toEqual([]);
  expect(await getAlertsAfter(1)).toEqual(["Event: Piet waves"]);
  expect(await getAlertsAfter(1)).toEqual([]);

  const watchedStocks = { mapValue: { fields: { "jap-Plush Crane": { integerValue: "1" } } } };
  const restocks = { foreignRestockNotification: on, restockActiveAlerts: watchedStocks };
  await setPlayerDocument(restocks);
  const restockedNames = new Set<string>();
  // Covers 120,000 seconds of game time, enough for shops to restock repeatedly. The set merges
  // repeated alerts, so a single entry shows that no unwatched item was reported.
  for (let n = 0; n < 200; n++) for (const text of await getAlertsAfter(600)) restockedNames.add(text);
  expect([...restockedNames]).toEqual(["Foreign stock: Plush Crane has come in"]);

  await setPlayerDocument({ ...restocks, foreignRestockNotificationOnlyCurrentCountry: on });
  const hasRestockIn = async (to: string) => {
    // A flight that ended long ago places the player in the country `to`. The watched item has the
    // prefix "jap-", so only a stay in Japan lets its alerts through.
    mara.storedStatusCauses = { flight: { from: "Zendra", to, departed: 0, arrives: 1 } };
    let n = 0;
    for (let times = 0; times < 100; times++) n += (await getAlertsAfter(600)).length;
    return n > 0;
  };
  expect([await hasRestockIn("Mexico"), await hasRestockIn("Japan")]).toEqual([false, true]);
});
