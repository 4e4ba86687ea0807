/*
 * Drives the cloud user's recovery from outside, against a real local test cloud. Before each
 * test, a player gets a cloud user with the energy alert switched on; most tests then take that
 * user away and enter the recovery at the app's start, on a return to the app or after key entry.
 * They judge the outcome by the current cloud user's document, the toasts, the recovery screen and
 * the stored marks. `cloud`, `app` and `toasts` are shared and replaced before each test, and a
 * restart replaces `app` while the device's folder stays. The clock stands still after a restart,
 * so a countdown only proceeds while a test moves it.
 */
import { autorun } from "mobx";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { getPrivateFileSecretStore } from "../../../../host/services/secure_store.ts";
import { startCloud, type TestCloud } from "../../../../sandbox/cloud/testing.ts";
import { the } from "../../../config/registry.ts";
import { OwnProfileBasic } from "../../../models/profile/own_profile_basic.ts";
import { SettingsPageState } from "../../../pages/settings/settings_page_state.ts";
import type { CloudFields } from "../../../platform/cloud.ts";
import type { SettingValue } from "../../../platform/stores.ts";
import { adaptSettingsToDevice } from "../../../services/backup/restored_settings.ts";
import { DialogQueue } from "../../../services/dialog_queue.ts";
import { prefs } from "../../../services/prefs.ts";
import { createTestApp, registerMock, type TestApp } from "../../../testing.ts";
import { clock, taskTicker } from "../../../utils/clock.ts";
import { currentRunInfo } from "../../../utils/current_run_info.ts";
import { recordToasts } from "../../../utils/testing.ts";
import { ApiCallsV1 } from "../../api/api_calls_v1.ts";

const apiKey = "KuvoLocalPlayer1";
/**
 * The name matters as well as the key: a restored backup whose alerts belong to "Otter" is taken
 * over, one that belongs to "Badger" isn't.
 */
const profile = {
  ...OwnProfileBasic.createEmptyRecord(),
  playerId: 1,
  name: "Otter",
  userApiKey: apiKey,
  userApiKeyValid: true,
};
let cloud: TestCloud;
let app: TestApp;
let toasts: string[];
/**
 * Still runs the real method. Calls are counted from the latest `restartApp`, which clears them.
 */
const completeAuthGate = vi.spyOn(DialogQueue, "completeAuthGate");

/** Restarts the app on the same device. */
async function restartApp() {
  // During the first test's setup there is no app yet, hence the `?.`.
  await app?.end();
  // Reuses the cloud's folder, so that stored settings, the cloud user and the device's copy of
  // the alerts outlive the restart.
  app = await createTestApp({ localGameServer: cloud.portAndKeyForApp, folder: cloud.folder });
  the("UserController").setUserDetails(profile);
  clock.stopAt(1_700_000_000_000);
  completeAuthGate.mockClear();
}
/**
 * Deletes only the stored sign-in. The user's document stays in the cloud and the copy of the
 * alerts stays on the device, so both remain as sources for a recovery.
 */
async function loseUser() {
  await getPrivateFileSecretStore(app.context).delete("cloudUser.kuvo-local");
  await restartApp();
}
/**
 * Forces the recovery to search the cloud by API key, as it tries the device's copy first.
 */
const deleteLocalAlerts = () => app.settings.remove("_local_user_model_snapshot");

/**
 * Follows whoever is signed in now: after a recovery, this is the new user's document and not the
 * lost one's. Null without a user.
 */
async function readCloudAlerts(): Promise<CloudFields | null> {
  const user = await app.cloud.getCurrentUser();
  return user && app.cloud.readDocument("players", user.uid);
}

/** Lets this many seconds pass, with a short real pause after each for the work that it triggers. */
async function passSeconds(seconds: number) {
  // Goes second by second, because the countdown starts its next one-second pause only after the
  // previous one has ended. A single jump of eight seconds would count as one.
  for (let n = 0; n < seconds; n++) {
    clock.step(1000);
    taskTicker.runDueTasks();
    await new Promise((done) => setTimeout(done, 5));
  }
}
/** Waits for the recovery screen. Returns for how many seconds it asks the player to wait. */
async function measureWaitSeconds(): Promise<number> {
  const recovery = the("AuthRecovery");
  await vi.waitFor(() => expect(recovery.recoveryScreen).toBe("waiting"));
  let seconds = 0;
  // Typically yields 8: the search pauses for 2 + 3 + 3 seconds, and the countdown from 15 also
  // ends it when 7 are left. Creating the user then takes real time but no counted second. The
  // limit of 60 ends the loop if the screen never changes.
  while (recovery.recoveryScreen === "waiting" && seconds < 60) {
    await passSeconds(1);
    seconds++;
    // Waits in real time while a new cloud user is being created, because fake timers don't speed that up.
    if (recovery.isSettingUpNewUser)
      await vi.waitFor(() => expect(recovery.isSettingUpNewUser).toBe(false)).catch(() => undefined);
  }
  return seconds;
}

beforeEach(async () => {
  toasts = recordToasts(({ text }) => text);
  // The cloud comes first, as the app needs its port, key and folder. The sign-in must precede the
  // upload, because the document is stored under the user's id.
  cloud = await startCloud();
  await restartApp();
  await app.cloud.signInAnonymously();
  await the("FirestoreHelper").uploadUsersProfileDetail(profile);
  await the("FirestoreHelper").subscribeToEnergyNotification(true);
});
// Ends the app while the cloud still runs, so that its last requests have a server to go to.
afterEach(async () => {
  await app.end();
  await cloud.close();
});

// Each row holds a name, a step that removes sources of the alerts, the energy alert expected in
// the new document, and the toasts. `undefined` means that nobody wrote that field.
test.each([
  ["from this device", async () => undefined, true, []],
  ["from the cloud if this device has no copy", deleteLocalAlerts, true, []],
  [
    "or tells the player to set them again",
    async () => {
      // Both sources have to go: the device's copy, and the document that the search by API key
      // would find.
      await deleteLocalAlerts();
      await the("FirestoreHelper").deleteUserProfile();
    },
    undefined,
    [expect.stringContaining("Please reconfigure them in the Alerts section")],
  ],
])(
  "recovers the alerts of a lost cloud user within eight seconds: %s",
  async (_, prepareAlerts, expectedAlert, expectedToasts) => {
    // Both values must be read before the user is lost, as they are compared with their successors
    // below.
    const formerUser = await app.cloud.getCurrentUser();
    const formerPushToken = await app.push.getUserPushToken();
    await prepareAlerts();
    await loseUser();
    // Not awaited yet: the search pauses on the stopped clock, which only `measureWaitSeconds`
    // moves on.
    const finishedRecovery = the("AuthRecovery").startAuthRecovery();
    expect(await measureWaitSeconds()).toBe(8);
    await finishedRecovery;
    expect(await app.cloud.getCurrentUser()).not.toEqual(formerUser);
    expect((await readCloudAlerts())?.energyNotification).toBe(expectedAlert);
    expect(toasts).toEqual(expectedToasts);
    expect(completeAuthGate).toHaveBeenCalled();
    expect(await prefs.getAlertsToRecover()).toBe(false);
    // Expects a new push token. With the old one, this device would also receive the alerts of the earlier user's
    // document.
    await vi.waitFor(async () =>
      expect(await readCloudAlerts()).toMatchObject({ apiKey, token: await app.push.getUserPushToken() }),
    );
    // The earlier document still names the old token. Since the recovery deleted that token, a
    // push sent to it arrives nowhere.
    expect(await cloud.state.sendPush(formerPushToken!, {})).toBe(false);
  },
);

test("shows a dialog instead of a toast if the alerts are lost after the import of a backup", async () => {
  await deleteLocalAlerts();
  await the("FirestoreHelper").deleteUserProfile();
  await loseUser();
  // Read at the end of the recovery, when nothing could be restored, to choose between dialog and
  // toast.
  currentRunInfo.justImportedFromLocalBackup = true;
  const finishedRecovery = the("AuthRecovery").startAuthRecovery();
  await measureWaitSeconds();
  await finishedRecovery;
  // This object outlives the test. It is reset ahead of the checks, so that a failed one doesn't
  // turn later tests' toasts into dialogs.
  currentRunInfo.justImportedFromLocalBackup = false;
  expect(the("Navigation").dialogs).toMatchObject([{ name: "PrefsLocalAfterImportDialog" }]);
  expect(toasts).toEqual([]);
});

test("recovers the alerts of an older version's backup, also if the player has a cloud user, but never another player's", async () => {
  const restoreOldAlerts = async (name: string) => {
    const restoredSettings = new Map<string, SettingValue>([
      ["kuvo_ownDetails", String(await app.settings.get("kuvo_ownDetails"))],
      ["_local_user_model_snapshot", JSON.stringify({ name, nerveNotification: true, eventsFilter: ["crimes"] })],
      ["kuvo_activeRestocks", '{"jap-Tea":5}'],
    ]);
    // Must run before the settings are stored, so that its changes to the map reach the device
    // too.
    await adaptSettingsToDevice(restoredSettings, app.settings);
    await app.settings.putAll([...restoredSettings]);
    await restartApp();
    // Needs no moving clock: the cloud user exists, so there is no search with pauses, even if
    // alerts have to be recovered.
    await the("AuthRecovery").startAuthRecovery();
  };
  const formerUser = await app.cloud.getCurrentUser();
  // Another player's name: the cloud keeps the energy alert from the setup.
  await restoreOldAlerts("Badger");
  expect(await readCloudAlerts()).toMatchObject({ energyNotification: true });
  await restoreOldAlerts("Otter");
  // The backup holds 5 for this item, but the cloud is expected to hold the current time, which is
  // exact because the clock stands still.
  const restockActiveAlerts = { "jap-Tea": clock.now() };
  expect(await readCloudAlerts()).toMatchObject({
    energyNotification: false,
    nerveNotification: true,
    eventsFilter: ["crimes"],
    restockActiveAlerts,
  });
  expect([await app.cloud.getCurrentUser(), toasts]).toEqual([formerUser, []]);
});

test("deletes all of the player's documents with the API key, including that of a lost cloud user", async () => {
  await loseUser();
  await the("AuthRecovery").onAppResumed();
  // The recovery doesn't wait for the upload of the new push token. Without this wait, that upload
  // could still be running while the documents are deleted.
  await vi.waitFor(async () => expect((await readCloudAlerts())?.token).toBe(await app.push.getUserPushToken()));
  // One document of the lost user and one of the new user, both with the same API key.
  expect((await cloud.state.documents.readValues()).size).toBe(2);
  await the("UserController").removeUserAndSignOutOfServers();
  expect([...(await cloud.state.documents.readValues()).keys()]).toEqual([]);
  expect(await app.cloud.getCurrentUser()).toBeNull();
});

test("never covers the app if the cloud user exists or the cloud is switched off", async () => {
  const recovery = the("AuthRecovery");
  const recoveryScreens: unknown[] = [];
  // `autorun` records the value at once and then after each change. A single null therefore proves
  // that the screen never appeared, not even briefly.
  const stopObserving = autorun(() => recoveryScreens.push(recovery.recoveryScreen));
  const signIn = vi.spyOn(app.cloud, "signInAnonymously");
  await recovery.startAuthRecovery();
  expect(completeAuthGate).toHaveBeenCalledTimes(1);
  app.config.hasCloud = false;
  // Takes the user away as well, so that only the switched-off cloud can be the reason why nobody
  // is created.
  app.cloud.getCurrentUser = async () => null;
  await recovery.startAuthRecovery();
  expect(completeAuthGate).toHaveBeenCalledTimes(2);
  stopObserving();
  expect(recoveryScreens).toEqual([null]);
  expect(signIn).not.toHaveBeenCalled();
});

test("keeps an earlier cloud user who appears late, and creates no new one", async () => {
  const formerUser = await app.cloud.getCurrentUser();
  const { getCurrentUser } = app.cloud;
  app.cloud.getCurrentUser = async () => null;
  const signIn = vi.spyOn(app.cloud, "signInAnonymously");
  const finishedRecovery = the("AuthRecovery").startAuthRecovery();
  await vi.waitFor(() => expect(the("AuthRecovery").recoveryScreen).toBe("waiting"));
  // The first check after two seconds finds nobody. The second pause would last until second five,
  // so the event below arrives in the middle of it.
  await passSeconds(3);
  app.cloud.getCurrentUser = getCurrentUser;
  // Ends the pause at once, without the clock moving. The real `getCurrentUser` has to be back
  // before that, as the next check follows immediately.
  app.context.emitToHostAndClient("cloud.user", formerUser);
  await finishedRecovery;
  expect(the("AuthRecovery").recoveryScreen).toBe(null);
  expect(signIn).not.toHaveBeenCalled();
});

test("recovers the alerts for a page that needs them, and doesn't repeat that at the app's start", async () => {
  await loseUser();
  const signIn = vi.spyOn(app.cloud, "signInAnonymously");
  const recovery = the("AuthRecovery");
  // The order matters: the return to the app starts the recovery, and the app's start queues
  // behind it and then finds nothing left to do. The other way round, the start would search for
  // the user on the stopped clock.
  await Promise.all([recovery.onAppResumed(), recovery.startAuthRecovery()]);
  expect(signIn).toHaveBeenCalledOnce();
  expect((await readCloudAlerts())?.energyNotification).toBe(true);
});

test("shows the alerts once the cloud user exists if the player opens them right after entering the API key", async () => {
  await deleteLocalAlerts();
  await the("FirestoreHelper").deleteUserProfile();
  await loseUser();
  const { signInAnonymously } = app.cloud;
  const delayedSignIn = Promise.withResolvers<void>();
  // Holds the creation of the user open until the page has begun to load the alerts.
  app.cloud.signInAnonymously = () => delayedSignIn.promise.then(signInAnonymously);
  const signedIn = the("AuthRecovery").signInAfterKeyEntry();
  const alerts = the("FirestoreHelper");
  const loadErrors: unknown[] = [];
  // Records every change, so that a short-lived error message while the user is being created
  // would show up as a second entry.
  const stopObserving = autorun(() => loadErrors.push(alerts.isCloudUnreachable));
  const alertsLoad = alerts.loadDocument();
  await vi.waitFor(() => expect(the("AuthRecovery").isSettingUpNewUser).toBe(true));
  delayedSignIn.resolve();
  await Promise.all([signedIn, alertsLoad]);
  stopObserving();
  expect([alerts.isDocumentFromCloud, loadErrors]).toEqual([true, [false]]);
});

test("never shows one player's alerts to the next while a slow cloud deletes them", async () => {
  const { deleteDocument, signOut } = app.cloud;
  const delayedSignOut = Promise.withResolvers<void>();
  // Both the deletion and the sign-out hang, so the first player's document still exists when the
  // second one opens the alerts.
  app.cloud.deleteDocument = (...which) => delayedSignOut.promise.then(() => deleteDocument(...which));
  app.cloud.signOut = () => delayedSignOut.promise.then(signOut);
  the("UserController").setUserDetails({ ...profile, playerId: 2, userApiKey: "KuvoLocalPlayer2" });
  const alerts = the("FirestoreHelper");
  const alertsLoad = alerts.loadDocument();
  // Real time in which the wrong alerts could appear, if they were going to.
  await new Promise((done) => setTimeout(done, 100));
  expect(alerts.user).toBeNull();
  delayedSignOut.resolve();
  await alertsLoad;
  // The first player had this alert switched on, so false can only come from the second player's
  // own data.
  expect(alerts.user?.energyNotification).toBe(false);
});

test("tells the player if the cloud can't be reached, and recovers the alerts at their next return", async () => {
  await loseUser();
  // Breaks off every connection. `destroy` returns the response, and `!!` turns that into true,
  // which marks the request as handled.
  cloud.requestInterceptor = (_, response) => !!response.destroy();
  const recovery = the("AuthRecovery");
  const finishedRecovery = recovery.startAuthRecovery();
  expect(await measureWaitSeconds()).toBe(8);
  await finishedRecovery;
  // While the screen says "timedOut", the end of the recovery doesn't open the app. The player
  // does that by closing the screen.
  expect([recovery.recoveryScreen, completeAuthGate.mock.calls.length]).toEqual(["timedOut", 0]);
  recovery.closeRecoveryScreen();
  expect([recovery.recoveryScreen, completeAuthGate.mock.calls.length]).toEqual([null, 1]);
  cloud.requestInterceptor = undefined;
  // Works only after the screen is closed, as `onAppResumed` returns at once while it says
  // "timedOut".
  await recovery.onAppResumed();
  expect((await readCloudAlerts())?.energyNotification).toBe(true);
  expect(toasts).toEqual([]);
});

const returnToApp = () => the("AuthRecovery").onAppResumed();
test.each([
  ["from this device", async () => undefined, returnToApp],
  ["from the cloud", deleteLocalAlerts, returnToApp],
  [
    "before the player's next choice",
    async () => undefined,
    () => the("FirestoreHelper").subscribeToLifeNotification(true),
  ],
])(
  "recovers the alerts later if the network fails after the new user was created: %s",
  async (_, prepareAlerts, then) => {
    await prepareAlerts();
    await loseUser();
    const { signInAnonymously } = app.cloud;
    // The sign-in itself succeeds and the network fails right after it, so a user exists whose
    // alerts haven't arrived.
    app.cloud.signInAnonymously = async () => {
      const user = await signInAnonymously();
      cloud.requestInterceptor = (_, response) => !!response.destroy();
      return user;
    };
    const recovery = the("AuthRecovery");
    await recovery.onAppResumed();
    // No toast, because the alerts aren't lost yet. The stored mark makes a later call continue.
    expect([toasts, await prefs.getAlertsToRecover()]).toEqual([[], true]);
    Object.assign(app.cloud, { signInAnonymously });
    cloud.requestInterceptor = undefined;
    // In the last row, the player's own change has to finish the recovery first, or the energy
    // alert would stay off.
    await then();
    expect((await readCloudAlerts())?.energyNotification).toBe(true);
    expect([toasts, await prefs.getAlertsToRecover()]).toEqual([[], false]);
  },
);

test.each<[string, number, string]>([
  ["a page of an overloaded server", 503, "<html>Service Unavailable</html>"],
  ["an internal error", 500, '{"error":{"status":"INTERNAL","message":"INTERNAL"}}'],
])("recovers the alerts on a new device after the search for them has failed: %s", async (_, status, text) => {
  await deleteLocalAlerts();
  await loseUser();
  // Only the search by API key fails. Sign-in and documents work, so a new user exists but the
  // earlier alerts are unknown.
  cloud.requestInterceptor = (request, response) =>
    request.url!.includes("lookupPlayerByApiKey") && !!response.writeHead(status).end(text);
  await the("AuthRecovery").signInAfterKeyEntry();
  const alerts = the("FirestoreHelper");
  await alerts.loadDocument();
  // Doesn't show the new user's document, in which all alerts are off, and refuses changes until the others are back.
  expect([alerts.isCloudUnreachable, alerts.user]).toEqual([true, null]);
  expect(await alerts.subscribeToLifeNotification(true)).toBe(false);
  cloud.requestInterceptor = undefined;
  // Nobody returns to the app here: the scheduled retry has to do the work, and it runs only as
  // the clock moves.
  await vi.waitFor(async () => {
    await passSeconds(10);
    expect(await prefs.getAlertsToRecover()).toBe(false);
  });
  expect(await alerts.subscribeToLifeNotification(true)).toBe(true);
  expect(await readCloudAlerts()).toMatchObject({ energyNotification: true, lifeNotification: true });
});

test.each(["startAuthRecovery", "onAppResumed"] as const)(
  "neither makes a new player wait nor reports lost alerts if the cloud was unreachable before %s",
  async (then) => {
    await the("FirestoreHelper").deleteUserProfile();
    await loseUser();
    cloud.requestInterceptor = (_, response) => !!response.destroy();
    await the("AuthRecovery").signInAfterKeyEntry();
    cloud.requestInterceptor = undefined;
    await restartApp();
    // Ends without the clock moving, which shows that nobody is searched for. The stored mark of a
    // new player, written before the cloud failed, decides that.
    await the("AuthRecovery")[then]();
    expect([await app.cloud.getCurrentUser(), toasts]).toEqual([{ uid: expect.any(String) }, []]);
  },
);

test("neither makes a new player wait nor reports lost alerts if the app is reloaded right after the API key was entered", async () => {
  await deleteLocalAlerts();
  await the("UserController").removeUserAndSignOutOfServers();
  await app.end();
  app = await createTestApp({ withLocalGame: true, folder: cloud.folder });
  // Simulates a sign-out of the previous player that never ends.
  the("UserController").whenPreviousPlayerSignedOut = new Promise(() => undefined);
  void new SettingsPageState().getApiDetails(app.game.firstPlayerApiKey, true);
  await vi.waitFor(() => expect(the("UserController").isApiKeyValid).toBe(true));
  // Comes while the sign-out still hangs, so the mark of a new player must be stored without
  // waiting for it. Otherwise the start below would search on the stopped clock and never end.
  await restartApp();
  await the("AuthRecovery").startAuthRecovery();
  expect([await app.cloud.getCurrentUser(), toasts]).toEqual([{ uid: expect.any(String) }, []]);
});

test("neither makes a player wait nor reports lost alerts after they have replaced another player", async () => {
  const otherProfile = { ...profile, playerId: 2, userApiKey: "KuvoLocalPlayer2" };
  const profileRequestSpy = vi.spyOn(ApiCallsV1, "getOwnProfileBasic").mockResolvedValue(otherProfile);
  onTestFinished(() => profileRequestSpy.mockRestore());
  // Simulates a page that closes before the previous player is signed out.
  app.cloud.signOut = () => new Promise(() => undefined);
  void new SettingsPageState().getApiDetails(otherProfile.userApiKey, true);
  await vi.waitFor(() => expect(the("UserController").playerId).toBe(2));
  await app.end();
  // Doesn't use `restartApp`, which would set the first player's details. The second player has to
  // come from the stored preferences.
  app = await createTestApp({ localGameServer: cloud.portAndKeyForApp, folder: cloud.folder });
  await the("UserController").loadPreferences();
  const recovery = the("AuthRecovery");
  void recovery.startAuthRecovery();
  await vi.waitFor(async () => expect([recovery.recoveryScreen, await prefs.getNewToCloud()]).toEqual([null, false]));
  expect([await app.cloud.getCurrentUser(), toasts]).toEqual([{ uid: expect.any(String) }, []]);
});

test("leaves nothing to recover if the page closes just when the cloud knows a new player", async () => {
  await deleteLocalAlerts();
  await the("FirestoreHelper").deleteUserProfile();
  await loseUser();
  const { settings } = app;
  const onLastWrite = vi.fn();
  // Completes the write and then never returns for a mark that is cleared, like a page that closes
  // at exactly that moment.
  settings.put = async (key, value) => {
    await settings.putAll([[key, value]]);
    if (value !== false || !/ToCloud|ToRecover/.test(key)) return;
    onLastWrite();
    await new Promise(() => undefined);
  };
  void the("AuthRecovery").signInAfterKeyEntry();
  await vi.waitFor(() => expect(onLastWrite).toHaveBeenCalled());
  // By now the mark for alerts is cleared and the one for a new player is still set. In the
  // opposite order, this start would take the player for one who has lost their alerts and show a
  // toast.
  await restartApp();
  await the("AuthRecovery").startAuthRecovery();
  expect([await app.cloud.getCurrentUser(), toasts]).toEqual([{ uid: expect.any(String) }, []]);
});

test("lets the player into the app after 15 s without a response, and reports the outcome later", async () => {
  await loseUser();
  const delayedSignIn = Promise.withResolvers<null>();
  registerMock("AuthService", { signInAnon: () => delayedSignIn.promise });
  const recovery = the("AuthRecovery");
  const finishedRecovery = recovery.startAuthRecovery();
  await vi.waitFor(() => expect(recovery.recoveryScreen).toBe("waiting"));
  // The search ends after eight seconds and the sign-in then hangs. After 14 of 15 seconds, one is
  // left on the screen.
  await passSeconds(14);
  expect([recovery.recoveryScreen, recovery.secondsUntilScreenCloses]).toEqual(["waiting", 1]);
  await passSeconds(1);
  expect([recovery.recoveryScreen, completeAuthGate.mock.calls.length]).toEqual([null, 1]);
  // The sign-in fails only after the screen is gone, so the outcome is reported by a toast and not
  // by "timedOut".
  delayedSignIn.resolve(null);
  await finishedRecovery;
  expect([recovery.recoveryScreen, toasts]).toEqual([null, [expect.stringContaining("aren't in sync")]]);
});

test("continues at the next start if the page closes before the new cloud user has the alerts", async () => {
  await loseUser();
  // The recovery stops right after the new user was created: reading the device's copy never ends,
  // and the mark for alerts stays set.
  registerMock("FirestoreHelper", { setUID: () => undefined, loadLocalSnapshot: () => new Promise(() => undefined) });
  void the("AuthRecovery").startAuthRecovery();
  await vi.waitFor(() => expect(the("AuthRecovery").recoveryScreen).toBe("waiting"));
  await passSeconds(8);
  await vi.waitFor(async () => expect(await app.cloud.getCurrentUser()).not.toBeNull());
  const newUser = await app.cloud.getCurrentUser();
  await restartApp();
  // The user exists and only the alerts are due, so this start skips the search and needs no
  // moving clock.
  await the("AuthRecovery").startAuthRecovery();
  expect(await app.cloud.getCurrentUser()).toEqual(newUser);
  expect((await readCloudAlerts())?.energyNotification).toBe(true);
});

test("keeps the player's changes that are made during a recovery, and recovers all other alerts", async () => {
  await the("FirestoreHelper").addToEventsFilter("racing");
  await deleteLocalAlerts();
  await loseUser();
  const alerts = the("FirestoreHelper");
  const taps: Promise<boolean>[] = [];
  const { callFunction } = app.cloud;
  // Places the changes between the cloud's answer with the earlier alerts and their storage, where
  // the older values could overwrite them.
  app.cloud.callFunction = async (...sent) => {
    const cloudResponse = await callFunction(...sent);
    // Collects the promises without awaiting them, as a change may itself have to wait for the
    // recovery that is held up here.
    taps.push(alerts.subscribeToEnergyNotification(false), alerts.addToEventsFilter("crimes"));
    // Waits for a later request, so that all changes that were sent at once have reached the cloud.
    await app.cloud.readDocument("players", await alerts.getCloudUserIdOrThrow());
    return cloudResponse;
  };
  await the("AuthRecovery").onAppResumed();
  expect(await Promise.all(taps)).toEqual([true, true]);
  // "racing" comes from the earlier user and "crimes" from the tap. The energy alert was on
  // before, so false is the player's choice.
  expect(await readCloudAlerts()).toMatchObject({ energyNotification: false, eventsFilter: ["racing", "crimes"] });
});

test("keeps changes made during a recovery, even if the page closes before the alerts are recovered", async () => {
  const leaveListeners: (() => void)[] = [];
  // Has to be replaced before `loseUser` restarts the app, so that the new app's listeners are
  // collected and can be called below.
  vi.stubGlobal("addEventListener", (_: string, run: () => void) => leaveListeners.push(run));
  onTestFinished(() => void vi.unstubAllGlobals());
  await loseUser();
  // Keeps the closed page's sign-in from ending. After a timeout, that page would try again during later tests.
  registerMock("AuthService", {
    getUID: async () => null,
    signInAnon: async () => {
      // Creates the user for real but never reports it, so the recovery stays unfinished with its
      // mark set.
      await app.cloud.signInAnonymously();
      return new Promise(() => undefined);
    },
  });
  const alerts = the("FirestoreHelper");
  void alerts.loadDocument();
  // The alerts come from the device's copy here, as there is no cloud user yet to read them with.
  await vi.waitFor(() => expect(alerts.user?.energyNotification).toBe(true));
  await vi.waitFor(async () => expect(await app.cloud.getCurrentUser()).not.toBeNull());
  void alerts.subscribeToEnergyNotification(false);
  void alerts.subscribeToLifeNotification(true);
  // Acts out the closing of the page while both changes are still pending.
  for (const leave of leaveListeners) leave();
  await restartApp();
  await the("AuthRecovery").onAppResumed();
  expect(await readCloudAlerts()).toMatchObject({ energyNotification: false, lifeNotification: true });
});

test("discards recovered alerts if another player has signed in meanwhile", async () => {
  await deleteLocalAlerts();
  await loseUser();
  const { callFunction } = app.cloud;
  app.cloud.callFunction = async (...sent) => {
    const cloudResponse = await callFunction(...sent);
    // The other player arrives after the search has answered but before its result is used. The
    // API key is compared again at that point, and the alerts are dropped.
    the("UserController").setUserDetails({ ...profile, playerId: 2, userApiKey: "KuvoLocalPlayer2" });
    return cloudResponse;
  };
  await the("AuthRecovery").signInAfterKeyEntry();
  expect((await readCloudAlerts())?.energyNotification).toBe(undefined);
});
