/*
 * Tests how alert settings and the player's profile travel between the helper's memory, this
 * device's stored copy and the cloud document, with emphasis on order, lost connections and
 * failures. A setter shows its change in the helper's user at once and returns a promise for
 * whether the cloud stored it. The tests therefore look at the state right after the call, the
 * awaited result, and the document, which they read past the helper. The setup signs in player 7
 * without writing a document, so tests write the fields they need or let the helper create them.
 */
import type { IncomingMessage, ServerResponse } from "node:http";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { startCloud, type TestCloud } from "../../../sandbox/cloud/testing.ts";
import { the } from "../../config/registry.ts";
import { FirebaseUserModel } from "../../models/profile/firebase_user_model.ts";
import { OwnProfileBasic } from "../../models/profile/own_profile_basic.ts";
import type { CloudFields } from "../../platform/cloud.ts";
import type { ConnectionState } from "../../platform/host_connection.ts";
import { PlatformError } from "../../platform/platform_error.ts";
import { prefs } from "../../services/prefs.ts";
import { createTestApp, registerMock, type TestApp } from "../../testing.ts";
import { clock } from "../../utils/clock.ts";
import { recordToasts, stubLocalStorage } from "../../utils/testing.ts";
import { ValueStream } from "../../utils/value_stream.ts";
import { FirebaseRtdbHelper } from "./firebase_rtdb_helper.ts";
import { FirestoreHelper } from "./firestore_helper.ts";

let cloud: TestCloud;
let device: TestApp;
let uid: string;
let firestoreHelper: FirestoreHelper;
let toasts: string[];
const apiKey = "KuvoLocalPlayer1";
const createProfile = (playerId: number): OwnProfileBasic => ({
  ...OwnProfileBasic.createEmptyRecord(),
  playerId,
  name: "Otter",
  userApiKey: apiKey,
  userApiKeyValid: true,
});

beforeEach(async () => {
  // The cloud has to run first, as the device gets its port and key. The sign-in gives the uid
  // that names the document for the two functions below.
  cloud = await startCloud();
  device = await createTestApp({ localGameServer: cloud.portAndKeyForApp });
  toasts = recordToasts(({ text }) => text);
  the("UserController").setUserDetails(createProfile(7));
  ({ uid } = await device.cloud.signInAnonymously());
  firestoreHelper = the("FirestoreHelper");
});
afterEach(async () => {
  await device.end();
  await cloud.close();
});

const readStoredDocument = () => device.cloud.readDocument("players", uid);
const writeStoredFields = (fields: CloudFields) => device.cloud.writeDocument("players", uid, fields, "merge");
/**
 * Denies a request with a 403 error. Tests set it as the cloud's interceptor to make the cloud
 * fail, and set undefined to let requests through again.
 */
const refuseRequest = (_: IncomingMessage, response: ServerResponse) => {
  response.writeHead(403).end('{"error":{"status":"PERMISSION_DENIED"}}');
  return true;
};

test("creates the document with profile and server fields, and keeps existing fields in later uploads", async () => {
  await firestoreHelper.uploadUsersProfileDetail({ ...createProfile(7), level: 3 });
  const initialFields = {
    energyLastCheckFull: true,
    drugsInfluence: false,
    refillsTime: 22,
    factionAssistMessage: true,
  };
  const token = await prefs.getFCMToken();
  expect(await readStoredDocument()).toMatchObject({
    uid,
    name: "Otter",
    level: 3,
    playerId: 7,
    apiKey,
    token,
    ...initialFields,
  });
  expect(token).not.toBe("");

  // Changes fields that the first upload filled with defaults: the second one must raise the level
  // from 3 to 4 but leave 18 and false alone instead of going back to 22 and true.
  await writeStoredFields({ energyLastCheckFull: false, refillsTime: 18, energyNotification: true });
  // A failed request for a push token must not stop the upload; the document then holds the token
  // "error".
  device.push.getUserPushToken = () => Promise.reject(new Error("no service"));
  const user = await firestoreHelper.uploadUsersProfileDetail({ ...createProfile(7), level: 4 });
  expect(user).toMatchObject({ energyNotification: true, refillsTime: 18, level: 4 });
  expect(await readStoredDocument()).toMatchObject({
    energyLastCheckFull: false,
    refillsTime: 18,
    level: 4,
    token: "error",
  });
});

test("shows and stores the last of ten quick taps", async () => {
  await writeStoredFields({ energyNotification: false });
  await firestoreHelper.loadDocument();
  const shown: boolean[] = [];
  const taps = Array.from({ length: 10 }, (_, i) => {
    // Odd indexes switch on, so the tenth tap (i = 9) decides: true.
    const change = firestoreHelper.subscribeToEnergyNotification(i % 2 === 1);
    shown.push(firestoreHelper.user!.energyNotification);
    // Reads the value at the moment when this tap's change settles. The set of just true below
    // means that no earlier tap brings back its own value when it finishes.
    return change.then(() => firestoreHelper.user!.energyNotification);
  });
  expect(shown).toEqual([false, true, false, true, false, true, false, true, false, true]);
  expect(new Set(await Promise.all(taps))).toEqual(new Set([true]));
  expect(await readStoredDocument()).toMatchObject({ energyNotification: true });
});

test("undoes a switch that the cloud refuses, tells the player, and keeps other switches", async () => {
  await writeStoredFields({ energyNotification: false });
  await firestoreHelper.loadDocument();
  expect(await firestoreHelper.subscribeToLifeNotification(true)).toBe(true);
  // Refuses requests only from here on, after the life switch was stored, so the undo has to
  // restore one field and not the whole document.
  cloud.requestInterceptor = refuseRequest;
  const change = firestoreHelper.subscribeToEnergyNotification(true);
  expect(firestoreHelper.user).toMatchObject({ energyNotification: true, lifeNotification: true });
  expect(await change).toBe(false);
  expect(firestoreHelper.user).toMatchObject({ energyNotification: false, lifeNotification: true });
  expect(toasts).toEqual(["This can't be changed now, please try again later!"]);
});

test("shows this device's copy until the cloud responds, and changes lists in the cloud's version", async () => {
  await writeStoredFields({
    eventsFilter: ["racing"],
    foreignRestockNotification: true,
    restockActiveAlerts: { "jap-Tea": 5 },
  });
  await firestoreHelper.loadDocument();
  // Local copies may be written after loadDocument has settled, so the test polls for one. Without
  // them, the refused load below would have nothing to show.
  await vi.waitFor(async () => expect(await prefs.getActiveRestocks()).toBe('{"jap-Tea":5}'));
  // Simulates a change by another device, then a reload of this page while the cloud is unavailable.
  await writeStoredFields({ eventsFilter: ["racing", "trades"], restockActiveAlerts: { "uni-Rose": 6 } });
  firestoreHelper.forgetDocumentAndChanges();
  cloud.requestInterceptor = refuseRequest;
  await firestoreHelper.loadDocument();
  expect(firestoreHelper).toMatchObject({
    isCloudUnreachable: true,
    isDocumentFromCloud: false,
    user: { eventsFilter: ["racing"] },
  });
  expect(await firestoreHelper.addToEventsFilter("crimes")).toBe(false);
  cloud.requestInterceptor = undefined;
  const change = firestoreHelper.addToEventsFilter("crimes");
  // The first result builds on the old copy, [racing], and lacks trades. The awaited one builds on
  // the cloud's list, [racing, trades], so the other device's entry isn't lost.
  expect(firestoreHelper.user!.eventsFilter).toEqual(["racing", "crimes"]);
  await change;
  expect(firestoreHelper.user!.eventsFilter).toEqual(["racing", "trades", "crimes"]);

  // A null removes the entry with that key and a number sets one; uni-Rose isn't mentioned and so
  // stays at 6.
  await firestoreHelper.updateActiveRestockAlerts({ "jap-Tea": null, "mex-Dahlia": 9 });
  expect(await readStoredDocument()).toMatchObject({
    eventsFilter: ["racing", "trades", "crimes"],
    restockActiveAlerts: { "uni-Rose": 6, "mex-Dahlia": 9 },
  });
  // Stops the clock, since switching restock alerts sets the active restocks to the current time:
  // 6 and 9 both become 1000.
  clock.stopAt(1000);
  await firestoreHelper.subscribeToForeignRestockNotification(false);
  expect(firestoreHelper.user!.restockActiveAlerts).toEqual({ "uni-Rose": 1000, "mex-Dahlia": 1000 });
  expect(await readStoredDocument()).toMatchObject({ restockActiveAlerts: firestoreHelper.user!.restockActiveAlerts });
});

test("loads the cloud's document after a change has succeeded while only this device's copy was known", async () => {
  await writeStoredFields({ energyNotification: true });
  await firestoreHelper.loadDocument();
  await writeStoredFields({ energyNotification: false });
  cloud.requestInterceptor = refuseRequest;
  await firestoreHelper.loadDocument();
  expect(firestoreHelper).toMatchObject({ isCloudUnreachable: true, user: { energyNotification: true } });
  cloud.requestInterceptor = undefined;
  await firestoreHelper.subscribeToLifeNotification(true);
  // The test doesn't call loadDocument again: the successful change makes the helper fetch the
  // document in the background, so energyNotification turns from the copy's true to the cloud's
  // false.
  await vi.waitFor(() => expect(firestoreHelper.isCloudUnreachable).toBe(false));
  expect(firestoreHelper.user).toMatchObject({ energyNotification: false, lifeNotification: true });
});

test("doesn't overwrite a later choice with one that had to wait for the cloud's list", async () => {
  await writeStoredFields({ refillsTime: 22, restockActiveAlerts: { "jap-Tea": 5, "uni-Rose": 6 } });
  const originalReadDocument = device.cloud.readDocument;
  const delayedResponse = Promise.withResolvers<void>();
  // Reads at once but holds the answer back, so the document that the helper finally receives can
  // be older than the taps made in the meantime.
  device.cloud.readDocument = async (...args) => {
    const foundDocument = await originalReadDocument(...args);
    await delayedResponse.promise;
    return foundDocument;
  };
  const taps = [
    firestoreHelper.subscribeToRefillsNotification(true),
    firestoreHelper.setRefillTime(18),
    firestoreHelper.subscribeToForeignRestockNotification(true),
    firestoreHelper.updateActiveRestockAlerts({ "jap-Tea": null }),
  ];
  // Gives a change that wrongly doesn't wait for the list time to reach the cloud, which handles requests in order.
  await device.cloud.getCurrentUser();
  delayedResponse.resolve();
  expect(await Promise.all(taps)).not.toContain(false);
  const storedDocument = (await readStoredDocument())!;
  expect(storedDocument).toMatchObject({
    refillsNotification: true,
    refillsTime: 18,
    foreignRestockNotification: true,
  });
  // Compares the keys alone, as switching restock alerts on sets times by the running clock. The
  // removal of jap-Tea must last, although the tap before it had to wait for a list that can still
  // contain it.
  expect(Object.keys(storedDocument.restockActiveAlerts as CloudFields)).toEqual(["uni-Rose"]);
  expect(firestoreHelper.user).toMatchObject({ refillsTime: 18 });
});

test("sends changes that wait for the cloud's list when the page closes, with the same result if it stays open", async () => {
  const leaveListeners: (() => void)[] = [];
  // Collects the listeners for any event instead of registering them, so that the test can play
  // the closing of the page by calling them.
  vi.stubGlobal("addEventListener", (_: string, run: () => void) => leaveListeners.push(run));
  onTestFinished(() => void vi.unstubAllGlobals());
  clock.stopAt(1000);
  await writeStoredFields({ abroadStayIntervals: [5, 30], eventsFilter: ["racing"], refillsTime: 22 });
  await firestoreHelper.loadDocument();
  await vi.waitFor(async () => expect(await firestoreHelper.loadLocalSnapshot()).not.toBeNull());
  const closingHelper = new FirestoreHelper();
  const originalReadDocument = device.cloud.readDocument;
  const connectionRestored = Promise.withResolvers<void>();
  // Holds each read until the connection is back, while writes go through. The new helper thus
  // knows only this device's copy when the taps come.
  device.cloud.readDocument = (...args) => connectionRestored.promise.then(() => originalReadDocument(...args));
  const loadedDocument = closingHelper.loadDocument();
  await vi.waitFor(() => expect(closingHelper.user).not.toBeNull());
  const taps = [
    closingHelper.setAbroadStayIntervals(true, 1440),
    closingHelper.setAbroadStayIntervals(true, 60),
    closingHelper.setAbroadStayIntervals(false, 5),
    closingHelper.addToEventsFilter("crimes"),
    closingHelper.setRefillTime(18),
  ];
  for (const leave of leaveListeners) leave();
  // Restored so that the test's own read below isn't held as well; reads that the helper has begun
  // keep waiting.
  device.cloud.readDocument = originalReadDocument;
  // From [5, 30], adding 1440 and 60 and removing 5 gives [30, 60, 1440] in numeric order; an
  // order by text would put 1440 first.
  const chosenAlerts = { abroadStayIntervals: [30, 60, 1440], eventsFilter: ["racing", "crimes"], refillsTime: 18 };
  expect(await readStoredDocument()).toMatchObject(chosenAlerts);
  // Now the held read answers although the changes were already sent. Going on with them must
  // neither duplicate entries nor bring back the 5.
  connectionRestored.resolve();
  expect(await Promise.all(taps)).not.toContain(false);
  await loadedDocument;
  expect(await readStoredDocument()).toMatchObject(chosenAlerts);
  expect(closingHelper.user).toMatchObject(chosenAlerts);
});

/** Loses the connection to the host with the next write. Returns the connection's state. */
async function loseConnectionAtNextWrite(): Promise<ValueStream<ConnectionState>> {
  // Gets the profile upload out of the way, or its write might be the one that fails instead of
  // the change under test.
  await the("ProfileUpload").runIfDue();
  const stateStream = new ValueStream<ConnectionState>("open");
  registerMock("HostConnection", { stateStream });
  const { writeDocument } = device.cloud;
  device.cloud.writeDocument = async () => {
    // Puts the real function back first, so that just one write fails and a repeat gets through.
    device.cloud.writeDocument = writeDocument;
    await new Promise((done) => setTimeout(done));
    stateStream.set("lost");
    throw new PlatformError("timeout", "cloud.writeDocument took too long");
  };
  return stateStream;
}

test("sends a change again when the lost connection is back", async () => {
  await writeStoredFields({ eventsFilter: ["racing"] });
  await firestoreHelper.loadDocument();
  const connectionState = await loseConnectionAtNextWrite();
  const change = firestoreHelper.addToEventsFilter("crimes");
  await vi.waitFor(() => expect(connectionState.value).toBe("lost"));
  expect(await readStoredDocument()).toMatchObject({ eventsFilter: ["racing"] });
  expect(firestoreHelper.user!.eventsFilter).toEqual(["racing", "crimes"]);
  connectionState.set("open");
  expect(await change).toBe(true);
  expect(await readStoredDocument()).toMatchObject({ eventsFilter: ["racing", "crimes"] });
  expect(toasts).toEqual([]);
});

test.each([
  ["repeats an unsent change in the next client, and keeps what another device has added", 7, ["trades", "crimes"]],
  ["drops an unsent change if another player has signed in", 8, ["trades"]],
])("%s", async (_, playerId, expectedFilter) => {
  stubLocalStorage();
  await firestoreHelper.loadDocument();
  const connectionState = await loseConnectionAtNextWrite();
  void firestoreHelper.addToEventsFilter("crimes");
  await vi.waitFor(() => expect(connectionState.value).toBe("lost"));
  // With "open", the old helper would send the change itself, as in the test above. After
  // "outdated", the change is left in localStorage for the next client, which gets an open
  // connection of its own.
  connectionState.set("outdated");
  registerMock("HostConnection", { stateStream: new ValueStream<ConnectionState>("open") });
  await writeStoredFields({ eventsFilter: ["trades"] });
  // The next client may be a newer version that lacks one of the changes.
  const storageKey = "kuvo_unsentAlerts local";
  const unsent = JSON.parse(localStorage.getItem(storageKey)!);
  // Puts an unknown change in front, so the test fails if it stops the ones behind it from being
  // repeated.
  unsent.changes.unshift(["toggleFormerAlert", true]);
  localStorage.setItem(storageKey, JSON.stringify(unsent));
  const { apiKey, basic } = the("UserController");
  // In the second case only the player id differs from that of the change's owner; the API key
  // stays the same, so the id has to decide.
  registerMock("UserController", { playerId, apiKey, basic } as never);
  await new FirestoreHelper().repeatUnsentChanges();
  expect(await readStoredDocument()).toMatchObject({ eventsFilter: expectedFilter });
  // Later clients have nothing left to repeat.
  await writeStoredFields({ eventsFilter: [] });
  await new FirestoreHelper().repeatUnsentChanges();
  expect([(await readStoredDocument())!.eventsFilter, toasts]).toEqual([[], []]);
});

test("says so if unsent changes can't be repeated", async () => {
  stubLocalStorage();
  const connectionState = await loseConnectionAtNextWrite();
  void firestoreHelper.subscribeToEnergyNotification(true);
  await vi.waitFor(() => expect(connectionState.value).toBe("lost"));
  connectionState.set("outdated");
  registerMock("HostConnection", { stateStream: new ValueStream<ConnectionState>("open") });
  cloud.requestInterceptor = refuseRequest;
  await new FirestoreHelper().repeatUnsentChanges();
  expect(toasts.at(-1)).toBe("Your last changes of alerts couldn't be stored. Please check your alerts!");
});

test("creates the document with the first switches, in their order", async () => {
  await firestoreHelper.loadDocument();
  expect(firestoreHelper.user).toMatchObject({ energyNotification: false, factionAssistMessage: true });
  // Hands over the method without its object, so it must not depend on how it's called; map also
  // passes an index and the array, which it has to ignore.
  const taps = [true, false, true, false].map(firestoreHelper.subscribeToEnergyNotification);
  expect(await Promise.all([...taps, firestoreHelper.toggleRetaliationNotification(true)])).not.toContain(false);
  const expectedFields = { energyNotification: false, retalsNotification: true, retalsNotificationHost: true };
  expect(await readStoredDocument()).toMatchObject({ ...expectedFields, apiKey, active: true });
});

test("uploads the player's data again before an alert if the first upload has failed", async () => {
  // Writes the document that a recovery creates for a new cloud user. It lacks the user's profile.
  await writeStoredFields({ apiKey, platform: "android" });
  const originalWriteDocument = device.cloud.writeDocument;
  device.cloud.writeDocument = () => Promise.reject(new Error("503"));
  await the("ProfileUpload").runIfDue();
  // No alert is stored while writes are rejected. Once they work again, the next taps have to
  // bring the missing profile with them, as the check of name and playerId shows.
  expect(await firestoreHelper.subscribeToEnergyNotification(true)).toBe(false);
  device.cloud.writeDocument = originalWriteDocument;
  const taps = [true, false, true].map(firestoreHelper.subscribeToEnergyNotification);
  expect(await Promise.all(taps)).toEqual([true, true, true]);
  const token = await device.push.getUserPushToken();
  expect(await readStoredDocument()).toMatchObject({
    uid,
    name: "Otter",
    playerId: 7,
    token,
    active: true,
    energyNotification: true,
  });
});

test("sends changes in their order once the cloud user exists", async () => {
  await device.cloud.signOut();
  const cloudUserReady = Promise.withResolvers<void>();
  registerMock("AuthRecovery", { ensureCloudUserIfReachable: () => cloudUserReady.promise });
  const taps = [firestoreHelper.subscribeToEnergyNotification(true), firestoreHelper.addToEventsFilter("crimes")];
  ({ uid } = await device.cloud.signInAnonymously());
  // The cloud user exists by now, but the two earlier taps still wait. This one has to queue
  // behind them, or the older true would be stored last.
  taps.push(firestoreHelper.subscribeToEnergyNotification(false));
  cloudUserReady.resolve();
  expect(await Promise.all(taps)).toEqual([true, true, true]);
  expect(await readStoredDocument()).toMatchObject({ energyNotification: false, eventsFilter: ["crimes"] });
  expect(toasts).toEqual([]);
});

test("deletes the document, the cloud user and all local copies with the API key, even while a change is waiting", async () => {
  await writeStoredFields({ energyNotification: true });
  await firestoreHelper.loadDocument();
  await vi.waitFor(async () => expect(await prefs.getLocalUserModelSnapshot()).not.toBe(""));
  const waitingChange = firestoreHelper.subscribeToLifeNotification(true);
  await the("UserController").removeUserAndSignOutOfServers();
  // The result doesn't matter, but the change must have ended before the documents are counted: a
  // late write would create the deleted document anew.
  await waitingChange;
  expect((await cloud.state.documents.readValues()).size).toBe(0);
  expect([await device.cloud.getCurrentUser(), firestoreHelper.user]).toEqual([null, null]);
  expect(await prefs.getLocalUserModelSnapshot()).toBe("");
  expect(await firestoreHelper.applyAlertsFromPayload({ energyNotification: true })).toBe(false);
  expect(toasts).toEqual([]);
});

test("loads this device's copy only for the player to whom it belongs", async () => {
  await writeStoredFields({ energyNotification: true });
  await firestoreHelper.loadDocument();
  await vi.waitFor(async () => expect((await firestoreHelper.loadLocalSnapshot())?.energyNotification).toBe(true));
  const copy = await prefs.getLocalUserModelSnapshot();
  // Changes the owner in the stored text from player 7 to 8. If the text didn't contain that id,
  // nothing would change and the last check would fail, as the copy would still load.
  await prefs.setLocalUserModelSnapshot(copy.replace('"playerId":7', '"playerId":8'));
  expect(await firestoreHelper.loadLocalSnapshot()).toBeNull();
});

test("recovers all alerts that the player chose, but no profile data", async () => {
  const chosenAlerts = {
    vibration: "short",
    abroadStayNotification: true,
    abroadStayIntervals: [5, 60],
    abroadStayIncludeHospital: true,
    retalsNotification: true,
    retalsNotificationHost: true,
    lootAlerts: ["4:5"],
    lootAlertAheadSeconds: null,
  };
  const earlierDocument = { ...chosenAlerts, name: "Old", apiKey: "old", restockActiveAlerts: { "jap-Tea": 5 } };
  clock.stopAt(1000);
  await firestoreHelper.getCloudUserIdOrThrow();
  // Applies the alerts from a cloud document, then from a copy on this device.
  for (const payload of [earlierDocument, FirebaseUserModel.toMap(FirebaseUserModel.fromMap(earlierDocument))]) {
    // Starts each round without a document, so that fields from the first payload can't satisfy
    // the checks for the second.
    await device.cloud.deleteDocument("players", uid);
    expect(await firestoreHelper.applyAlertsFromPayload(payload)).toBe(true);
    const storedDocument = (await readStoredDocument())!;
    expect(storedDocument).toMatchObject({ ...chosenAlerts, restockActiveAlerts: { "jap-Tea": 1000 } });
    expect(storedDocument).not.toHaveProperty("apiKey");
    expect(storedDocument).not.toHaveProperty("name");
  }
  // Neither field is usable: the name is profile data, and the restocks are a list instead of a
  // map. With nothing left to apply, the result is false.
  expect(await firestoreHelper.applyAlertsFromPayload({ name: "Old", restockActiveAlerts: [] })).toBe(false);
});

test("gives missing fields other values than a new document has, and rejects wrong types", () => {
  const serverFieldNames = ["energyLastCheckFull", "nerveLastCheckFull", "lifeLastCheckFull", "racingSent"] as const;
  // A new record starts with these server fields at true, while a field missing from a parsed
  // document reads as false. The null for energyNotification is accepted, whereas a list of
  // numbers with a text entry throws below.
  const [newDocument, parsedDocument] = [
    FirebaseUserModel.createEmptyRecord(),
    FirebaseUserModel.fromMap({ energyNotification: null }),
  ];
  expect(serverFieldNames.map((name) => [newDocument[name], parsedDocument[name]])).toEqual(
    serverFieldNames.map(() => [true, false]),
  );
  expect(FirebaseUserModel.toMap(FirebaseUserModel.fromMap({ life: 5000 }))).toMatchObject({ life: 5000 });
  expect(() => FirebaseUserModel.fromMap({ abroadStayIntervals: ["5"] })).toThrow("abroadStayIntervals");
});

test("drops empty restocks, and returns null without a usable response", async () => {
  // Only the top level is filtered: mex is null and goes, but the null for Tea inside jap stays.
  await cloud.state.writeEditableFile("realtime", { stocks: { restocks: { jap: { Tea: null, Rose: 5 }, mex: null } } });
  expect(await FirebaseRtdbHelper.getZendraKuvoStocksData()).toEqual({ jap: { Tea: null, Rose: 5 } });
  await cloud.state.writeEditableFile("realtime", { stocks: { restocks: ["jap"] } });
  expect(await FirebaseRtdbHelper.getZendraKuvoStocksData()).toBeNull();
  cloud.requestInterceptor = refuseRequest;
  expect(await FirebaseRtdbHelper.getZendraKuvoStocksData()).toBeNull();
});
