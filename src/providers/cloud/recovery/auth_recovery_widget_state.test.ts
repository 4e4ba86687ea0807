import { autorun } from "mobx";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { createSecure } from "../../../../host/services/secure_file.ts";
import { startCloud, type TestCloud } from "../../../../sandbox/cloud/testing.ts";
import { the } from "../../../config/registry.ts";
import { OwnProfileBasic } from "../../../models/profile/own_profile_basic.ts";
import { SettingsPageState } from "../../../pages/settings/settings_page_state.ts";
import type { CloudFields } from "../../../platform/cloud.ts";
import { PlatformError } from "../../../platform/platform_error.ts";
import { DialogQueue } from "../../../services/dialog_queue.ts";
import { prefs } from "../../../services/prefs.ts";
import { standIn, type TestApp, testApp } from "../../../testing.ts";
import { clock, ticker } from "../../../utils/clock.ts";
import { runFlags } from "../../../utils/run_flags.ts";
import { hearToasts } from "../../../utils/testing.ts";
import { ApiCallsV1 } from "../../api/api_calls_v1.ts";

const apiKey = "KuvoLocalPlayer1";
const profile = { ...OwnProfileBasic.empty(), playerId: 1, name: "Otter", userApiKey: apiKey, userApiKeyValid: true };
let cloud: TestCloud;
let app: TestApp;
let toasts: string[];
const gate = vi.spyOn(DialogQueue, "completeAuthGate");

/** The app as it comes up on the same device. */
async function open() {
  await app?.end();
  app = await testApp({ game: cloud.game, folder: cloud.folder });
  the("UserController").setUserDetails(profile);
  clock.stopAt(1_700_000_000_000);
  gate.mockClear();
}
async function loseUser() {
  await createSecure(app.context).delete("cloudUser.kuvo-local");
  await open();
}
const forgetAlerts = () => app.settings.remove("_local_user_model_snapshot");

async function alertsInCloud(): Promise<CloudFields | null> {
  const user = await app.cloud.currentUser();
  return user && app.cloud.readDocument("players", user.uid);
}

/** The player waits; whatever a second brings has the time that it takes. */
async function pass(seconds: number) {
  for (let n = 0; n < seconds; n++) {
    clock.step(1000);
    ticker.beat();
    await new Promise((done) => setTimeout(done, 5));
  }
}
/** Waits until the recovery is there, and as long as it takes the player to be in the app. */
async function secondsInFront(): Promise<number> {
  const recovery = the("AuthRecovery");
  await vi.waitFor(() => expect(recovery.view).toBe("waiting"));
  let seconds = 0;
  while (recovery.view === "waiting" && seconds < 60) {
    await pass(1);
    seconds++;
    // A new user is made by now, and the cloud takes its own time.
    if (recovery.isCreating) await vi.waitFor(() => expect(recovery.isCreating).toBe(false)).catch(() => undefined);
  }
  return seconds;
}

beforeEach(async () => {
  toasts = hearToasts(({ text }) => text);
  cloud = await startCloud();
  await open();
  await app.cloud.signInAnonymously();
  await the("FirestoreHelper").uploadUsersProfileDetail(profile);
  await the("FirestoreHelper").subscribeToEnergyNotification(true);
});
afterEach(async () => {
  await app.end();
  await cloud.close();
});

test.each([
  ["from this device", async () => undefined, true, []],
  ["from the cloud, when this device forgot them", forgetAlerts, true, []],
  [
    "or the player is told to set them",
    async () => {
      await forgetAlerts();
      await the("FirestoreHelper").deleteUserProfile();
    },
    undefined,
    [expect.stringContaining("Please reconfigure them in the Alerts section")],
  ],
])("whoever has lost their cloud user has their alerts back after eight seconds: %s", async (_, before, on, told) => {
  const former = await app.cloud.currentUser();
  const address = await app.push.token();
  await before();
  await loseUser();
  const done = the("AuthRecovery").startAuthRecovery();
  expect(await secondsInFront()).toBe(8);
  await done;
  expect(await app.cloud.currentUser()).not.toEqual(former);
  expect((await alertsInCloud())?.energyNotification).toBe(on);
  expect(toasts).toEqual(told);
  expect(gate).toHaveBeenCalled();
  expect(await prefs.getAlertsToRecover()).toBe(false);
  // Else all that the former user's document still brings would come twice.
  await vi.waitFor(async () => expect(await alertsInCloud()).toMatchObject({ apiKey, token: await app.push.token() }));
  expect(await cloud.state.push(address!, {})).toBe(false);
});

test("after the import of a backup a notice says that the alerts are gone", async () => {
  await forgetAlerts();
  await the("FirestoreHelper").deleteUserProfile();
  await loseUser();
  runFlags.justImportedFromLocalBackup = true;
  const done = the("AuthRecovery").startAuthRecovery();
  await secondsInFront();
  await done;
  runFlags.justImportedFromLocalBackup = false;
  expect(the("Navigation").dialogs).toMatchObject([{ name: "PrefsLocalAfterImportDialog" }]);
  expect(toasts).toEqual([]);
});

test("whoever takes their key out leaves nothing in the cloud, not even of a user that was lost", async () => {
  await loseUser();
  await the("AuthRecovery").resumed();
  await vi.waitFor(async () => expect((await alertsInCloud())?.token).toBe(await app.push.token()));
  expect((await cloud.state.documents.read()).size).toBe(2);
  await the("UserController").removeKey();
  expect([...(await cloud.state.documents.read()).keys()]).toEqual([]);
  expect(await app.cloud.currentUser()).toBeNull();
});

test("nothing stands in front of a player whose user is there, nor of one without a cloud", async () => {
  const recovery = the("AuthRecovery");
  const views: unknown[] = [];
  const stop = autorun(() => views.push(recovery.view));
  const signIn = vi.spyOn(app.cloud, "signInAnonymously");
  await recovery.startAuthRecovery();
  expect(gate).toHaveBeenCalledTimes(1);
  app.cloud.init = () => Promise.reject(new PlatformError("notConfigured", "off"));
  app.cloud.currentUser = () => Promise.reject(new PlatformError("notConfigured", "off"));
  await recovery.startAuthRecovery();
  expect(gate).toHaveBeenCalledTimes(2);
  stop();
  expect(views).toEqual([null]);
  expect(signIn).not.toHaveBeenCalled();
});

test("a former user that comes up late is kept, and no other one is made", async () => {
  const former = await app.cloud.currentUser();
  const { currentUser } = app.cloud;
  app.cloud.currentUser = async () => null;
  const signIn = vi.spyOn(app.cloud, "signInAnonymously");
  const done = the("AuthRecovery").startAuthRecovery();
  await vi.waitFor(() => expect(the("AuthRecovery").view).toBe("waiting"));
  await pass(3);
  app.cloud.currentUser = currentUser;
  app.context.emit("cloud.user", former);
  await done;
  expect(the("AuthRecovery").view).toBe(null);
  expect(signIn).not.toHaveBeenCalled();
});

test("a page that shows alerts has them back at once, and the start that follows finds the user there", async () => {
  await loseUser();
  const signIn = vi.spyOn(app.cloud, "signInAnonymously");
  const recovery = the("AuthRecovery");
  await Promise.all([recovery.resumed(), recovery.startAuthRecovery()]);
  expect(signIn).toHaveBeenCalledOnce();
  expect((await alertsInCloud())?.energyNotification).toBe(true);
});

test("whoever looks at alerts right after entering their key sees them once the cloud knows them", async () => {
  await forgetAlerts();
  await the("FirestoreHelper").deleteUserProfile();
  await loseUser();
  const { signInAnonymously } = app.cloud;
  const answer = Promise.withResolvers<void>();
  app.cloud.signInAnonymously = () => answer.promise.then(signInAnonymously);
  const signedIn = the("AuthRecovery").signIn();
  const alerts = the("FirestoreHelper");
  const faults: unknown[] = [];
  const stop = autorun(() => faults.push(alerts.fault));
  const shown = alerts.refresh();
  await vi.waitFor(() => expect(the("AuthRecovery").isCreating).toBe(true));
  answer.resolve();
  await Promise.all([signedIn, shown]);
  stop();
  expect([alerts.isRead, faults]).toEqual([true, [null]]);
});

test("whoever takes another player's place sees none of their alerts while a slow cloud still deletes these", async () => {
  const { deleteDocument, signOut } = app.cloud;
  const slow = Promise.withResolvers<void>();
  app.cloud.deleteDocument = (...which) => slow.promise.then(() => deleteDocument(...which));
  app.cloud.signOut = () => slow.promise.then(signOut);
  the("UserController").setUserDetails({ ...profile, playerId: 2, userApiKey: "KuvoLocalPlayer2" });
  const alerts = the("FirestoreHelper");
  const shown = alerts.refresh();
  await new Promise((done) => setTimeout(done, 100));
  expect(alerts.user).toBeNull();
  slow.resolve();
  await shown;
  expect(alerts.user?.energyNotification).toBe(false);
});

test("without a way to the cloud the player is told, and the next return to the app brings the alerts back", async () => {
  await loseUser();
  cloud.before = (_, response) => !!response.destroy();
  const recovery = the("AuthRecovery");
  const done = recovery.startAuthRecovery();
  expect(await secondsInFront()).toBe(8);
  await done;
  expect([recovery.view, gate.mock.calls.length]).toEqual(["timedOut", 0]);
  recovery.acknowledge();
  expect([recovery.view, gate.mock.calls.length]).toEqual([null, 1]);
  cloud.before = undefined;
  await recovery.resumed();
  expect((await alertsInCloud())?.energyNotification).toBe(true);
  expect(toasts).toEqual([]);
});

const comesBack = () => the("AuthRecovery").resumed();
test.each([
  ["from this device", async () => undefined, comesBack],
  ["from the cloud", forgetAlerts, comesBack],
  [
    "before the player's next choice",
    async () => undefined,
    () => the("FirestoreHelper").subscribeToLifeNotification(true),
  ],
])("a network that goes just after the new user was made costs nobody their alerts: %s", async (_, before, then) => {
  await before();
  await loseUser();
  const { signInAnonymously } = app.cloud;
  app.cloud.signInAnonymously = async () => {
    const user = await signInAnonymously();
    cloud.before = (_, response) => !!response.destroy();
    return user;
  };
  const recovery = the("AuthRecovery");
  await recovery.resumed();
  expect([toasts, await prefs.getAlertsToRecover()]).toEqual([[], true]);
  Object.assign(app.cloud, { signInAnonymously });
  cloud.before = undefined;
  await then();
  expect((await alertsInCloud())?.energyNotification).toBe(true);
  expect([toasts, await prefs.getAlertsToRecover()]).toEqual([[], false]);
});

test.each(["startAuthRecovery", "resumed"] as const)(
  "a new player whom the cloud takes only later, at %s, neither waits nor hears of lost alerts",
  async (then) => {
    await the("FirestoreHelper").deleteUserProfile();
    await loseUser();
    cloud.before = (_, response) => !!response.destroy();
    await the("AuthRecovery").signIn();
    cloud.before = undefined;
    await open();
    await the("AuthRecovery")[then]();
    expect([await app.cloud.currentUser(), toasts]).toEqual([{ uid: expect.any(String) }, []]);
  },
);

test("whoever loads the app anew right after entering their key neither waits nor hears of lost alerts", async () => {
  await forgetAlerts();
  await the("UserController").removeKey();
  await app.end();
  app = await testApp({ plays: true, folder: cloud.folder });
  // The former player is still being taken out of everything.
  the("UserController").left = new Promise(() => undefined);
  void new SettingsPageState().getApiDetails(app.game.key, true);
  await vi.waitFor(() => expect(the("UserController").isApiKeyValid).toBe(true));
  await open();
  await the("AuthRecovery").startAuthRecovery();
  expect([await app.cloud.currentUser(), toasts]).toEqual([{ uid: expect.any(String) }, []]);
});

test("nor does another player who takes the place of one whom the cloud knows", async () => {
  const other = { ...profile, playerId: 2, userApiKey: "KuvoLocalPlayer2" };
  const asked = vi.spyOn(ApiCallsV1, "getOwnProfileBasic").mockResolvedValue(other);
  onTestFinished(() => asked.mockRestore());
  // The page ends while the former player is still being taken out of everything.
  app.cloud.signOut = () => new Promise(() => undefined);
  void new SettingsPageState().getApiDetails(other.userApiKey, true);
  await vi.waitFor(() => expect(the("UserController").playerId).toBe(2));
  await app.end();
  app = await testApp({ game: cloud.game, folder: cloud.folder });
  await the("UserController").loadPreferences();
  const recovery = the("AuthRecovery");
  void recovery.startAuthRecovery();
  await vi.waitFor(async () => expect([recovery.view, await prefs.getNewToCloud()]).toEqual([null, false]));
  expect([await app.cloud.currentUser(), toasts]).toEqual([{ uid: expect.any(String) }, []]);
});

test("a page that ends just when the cloud knows a new player leaves nothing to recover", async () => {
  await forgetAlerts();
  await the("FirestoreHelper").deleteUserProfile();
  await loseUser();
  const { settings } = app;
  const last = vi.fn();
  settings.put = async (key, value) => {
    await settings.putAll([[key, value]]);
    if (value !== false || !/ToCloud|ToRecover/.test(key)) return;
    last();
    await new Promise(() => undefined);
  };
  void the("AuthRecovery").signIn();
  await vi.waitFor(() => expect(last).toHaveBeenCalled());
  await open();
  await the("AuthRecovery").startAuthRecovery();
  expect([await app.cloud.currentUser(), toasts]).toEqual([{ uid: expect.any(String) }, []]);
});

test("a cloud that hangs keeps nobody longer than fifteen seconds; how it ended is told later", async () => {
  await loseUser();
  const answer = Promise.withResolvers<null>();
  standIn("AuthService", { signInAnon: () => answer.promise });
  const recovery = the("AuthRecovery");
  const done = recovery.startAuthRecovery();
  await vi.waitFor(() => expect(recovery.view).toBe("waiting"));
  await pass(14);
  expect([recovery.view, recovery.remaining]).toEqual(["waiting", 1]);
  await pass(1);
  expect([recovery.view, gate.mock.calls.length]).toEqual([null, 1]);
  answer.resolve(null);
  await done;
  expect([recovery.view, toasts]).toEqual([null, [expect.stringContaining("aren't in sync")]]);
});

test("a page that is closed before the new user has the alerts goes on at its next start", async () => {
  await loseUser();
  standIn("FirestoreHelper", { setUID: () => undefined, loadLocalSnapshot: () => new Promise(() => undefined) });
  void the("AuthRecovery").startAuthRecovery();
  await vi.waitFor(() => expect(the("AuthRecovery").view).toBe("waiting"));
  await pass(8);
  await vi.waitFor(async () => expect(await app.cloud.currentUser()).not.toBeNull());
  const made = await app.cloud.currentUser();
  await open();
  await the("AuthRecovery").startAuthRecovery();
  expect(await app.cloud.currentUser()).toEqual(made);
  expect((await alertsInCloud())?.energyNotification).toBe(true);
});

test("what the player switches while lost alerts come back holds, and the others are back", async () => {
  await the("FirestoreHelper").addToEventsFilter("racing");
  await forgetAlerts();
  await loseUser();
  const alerts = the("FirestoreHelper");
  const taps: Promise<boolean>[] = [];
  const { call } = app.cloud;
  app.cloud.call = async (...sent) => {
    const found = await call(...sent);
    taps.push(alerts.subscribeToEnergyNotification(false), alerts.addToEventsFilter("crimes"));
    // Whatever could leave by now has left.
    await app.cloud.readDocument("players", await alerts.ownId());
    return found;
  };
  await the("AuthRecovery").resumed();
  expect(await Promise.all(taps)).toEqual([true, true]);
  expect(await alertsInCloud()).toMatchObject({ energyNotification: false, eventsFilter: ["racing", "crimes"] });
});

test("it holds also when the page ends before they are back", async () => {
  const leaving: (() => void)[] = [];
  vi.stubGlobal("addEventListener", (_: string, run: () => void) => leaving.push(run));
  onTestFinished(() => void vi.unstubAllGlobals());
  await loseUser();
  const { signInAnonymously } = app.cloud;
  app.cloud.signInAnonymously = async () => {
    await signInAnonymously();
    return new Promise(() => undefined);
  };
  const alerts = the("FirestoreHelper");
  void alerts.refresh();
  await vi.waitFor(() => expect(alerts.user?.energyNotification).toBe(true));
  await vi.waitFor(async () => expect(await app.cloud.currentUser()).not.toBeNull());
  void alerts.subscribeToEnergyNotification(false);
  void alerts.subscribeToLifeNotification(true);
  for (const leave of leaving) leave();
  await open();
  await the("AuthRecovery").resumed();
  expect(await alertsInCloud()).toMatchObject({ energyNotification: false, lifeNotification: true });
});

test("what is found for a player who has taken their key out meanwhile is written nowhere", async () => {
  await forgetAlerts();
  await loseUser();
  const { call } = app.cloud;
  app.cloud.call = async (...sent) => {
    const found = await call(...sent);
    the("UserController").setUserDetails({ ...profile, playerId: 2, userApiKey: "KuvoLocalPlayer2" });
    return found;
  };
  await the("AuthRecovery").signIn();
  expect((await alertsInCloud())?.energyNotification).toBe(undefined);
});
