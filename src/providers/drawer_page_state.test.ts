/*
 * Tests how the app's shell starts, picks its first section, lists the drawer's sections, reacts
 * to being shown or hidden, uploads the profile and queues the news dialogs. Before each test, a
 * fresh platform and a registry of real, mocked and recording providers are set up. Recording
 * providers add method names to one shared list, whose order is then compared. A second
 * `DrawerPageState` on the same stored preferences plays the part of a reload.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../host/testing.ts";
import { registerFeatures } from "../config/features.ts";
import { registerAndInitInstance, the } from "../config/registry.ts";
import { drawerSectionsAndDividers } from "../models/drawer_section.ts";
import { OwnProfileBasic } from "../models/profile/own_profile_basic.ts";
import { userscriptsFeature } from "../pages/userscripts/register.ts";
import { messagingBackgroundHandler } from "../services/background_push.ts";
import { DialogQueue } from "../services/dialog_queue.ts";
import { prefs } from "../services/prefs.ts";
import { registerMock } from "../testing.ts";
import { clock, taskTicker } from "../utils/clock.ts";
import { currentRunInfo } from "../utils/current_run_info.ts";
import { stubSessionStorage } from "../utils/testing.ts";
import { notificationsFeature } from "../widgets/notifications/register.ts";
import { StatsController } from "../zendra-kuvo-native/stats/stats_controller.ts";
import { ProfileUpload } from "./cloud/profile_upload.ts";
import { ConnectivityHandler } from "./connectivity_handler.ts";
import { DrawerPageState } from "./drawer_page_state.ts";
import { Navigation } from "./navigation.ts";
import { SettingsProvider } from "./settings_provider.ts";
import { enqueueChangelogAfterUpdate } from "./start_up_dialogs.ts";
import { ThemeProvider } from "./theme_provider.ts";

let device: TestPlatform;
let calledMethods: string[];
let shell: DrawerPageState;
/**
 * This object and `browser` are shared by all tests and changed by some, so `beforeEach` has to
 * set their fields back.
 */
const player = { isApiKeyValid: true, basic: { ...OwnProfileBasic.createEmptyRecord(), name: "Otter" } };
const browser = { browserShowInForeground: false, webViewSplitActive: false, enterFullScreenWithChatSetting: vi.fn() };

/** Returns the provider with these methods replaced by stubs that add their names to `calledMethods`. */
const recordCalls = <T extends object>(provider: T, ...calls: string[]) =>
  Object.assign(
    provider,
    Object.fromEntries(calls.map((call) => [call, async () => void calledMethods.push(call)])),
  ) as never;

beforeEach(async () => {
  device = await createTestPlatform({ colorScheme: "dark" });
  calledMethods = [];
  Object.assign(player, { isApiKeyValid: true });
  Object.assign(browser, { browserShowInForeground: false, webViewSplitActive: false });
  browser.enterFullScreenWithChatSetting.mockClear();
  const settings = registerAndInitInstance("SettingsProvider", new SettingsProvider());
  // Recorded as "settings" because the player's provider has a method of the same name, which is
  // recorded as "loadPreferences".
  vi.spyOn(settings, "loadPreferences").mockImplementation(async () => void calledMethods.push("settings"));
  await prefs.setAppTheme("light");
  registerAndInitInstance("ThemeProvider", new ThemeProvider());
  registerAndInitInstance("Navigation", new Navigation());
  registerMock("AuthRecovery", {
    // Completes the dialog queue's auth gate itself, since no real recovery runs in these tests.
    startAuthRecovery: async () => DialogQueue.completeAuthGate(),
    onAppResumed: async () => undefined,
  });
  registerAndInitInstance("StatsController", new StatsController());
  registerAndInitInstance("GameCalendar", recordCalls({}, "loadThenUpdateOutdatedCalendar"));
  registerAndInitInstance("UserController", recordCalls(player, "loadPreferences"));
  registerAndInitInstance(
    "UserScriptsProvider",
    recordCalls({ getAppAndEnabledUserScripts: () => [] }, "loadPreferencesAndScripts"),
  );
  registerAndInitInstance("WebViewProvider", recordCalls(browser, "resumeAllWebviews"));
  registerAndInitInstance("ProfileUpload", new ProfileUpload());
  shell = registerAndInitInstance("DrawerPageState", new DrawerPageState());
});
afterEach(async () => {
  vi.restoreAllMocks();
  // The run info is one object for the whole module, so a flag set by one test would otherwise
  // still be set in the next.
  Object.assign(currentRunInfo, { appUpdatedThisRun: false });
  await device.end();
});

test("loads settings, userscripts and player in this order, and continues if one of them fails", async () => {
  // The rejecting stub replaces the recording one, so the userscripts leave no entry in the list.
  // "loadPreferences" after "settings" proves that the player was still loaded after the failure.
  vi.spyOn(the("UserScriptsProvider"), "loadPreferencesAndScripts").mockRejectedValue(new Error("broken"));
  let isSettled = false;
  void shell.whenAppLoaded.then(() => {
    // Set before the expectation below, which checks that the start section is already chosen when
    // `whenAppLoaded` resolves.
    isSettled = true;
    expect(shell.currentSection).toBe("profile");
  });
  await shell.loadAppAndOpenStartSection();
  expect(calledMethods).toEqual(["settings", "loadPreferences"]);
  expect({ known: isSettled, isLoaded: shell.isAppLoaded }).toEqual({ known: true, isLoaded: true });
});

test("shows stored data after three seconds without internet", async () => {
  // The singleton outlives the test, so it is disabled again at the end. Its `hasInternet` is
  // false until a check or an event says otherwise, which makes the start wait.
  const connectivity = ConnectivityHandler.instance;
  connectivity.isEnabled = true;
  onTestFinished(() => {
    connectivity.isEnabled = false;
    vi.useRealTimers();
  });
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  const appLoad = shell.loadAppAndOpenStartSection();
  // Fires only timers that exist by now. As nothing is awaited since the load began, the load has
  // to set its timer before its first pause.
  vi.advanceTimersByTime(3000);
  await appLoad;
  expect(shell.currentSection).toBe("profile");
});

// Each row holds the stored value, the expected section and whether the browser is in front. An
// old index counts from 0, so "3" gives "loot" and "14" gives "tips", while "15" and "-1" are out
// of range and fall back to "profile". The two browser values open the browser above "profile".
test.each([
  ["profile", "profile", false],
  ["loot", "loot", false],
  // Older versions stored the section's index in the list of sections without dividers.
  ["3", "loot", false],
  ["14", "tips", false],
  ["15", "profile", false],
  ["-1", "profile", false],
  ["no section", "profile", false],
  ["divider1", "profile", false],
  ["browser", "profile", true],
  ["browser_full", "profile", true],
])("opens the app with the start section %j at %s", async (storedSection, section, isBrowserInFront) => {
  await prefs.setDefaultSection(storedSection);
  await shell.loadAppAndOpenStartSection();
  expect([shell.currentSection, browser.browserShowInForeground]).toEqual([section, isBrowserInFront]);
  // Only "browser_full" also asks for full screen. The count is per row because `beforeEach`
  // clears the mock.
  expect(browser.enterFullScreenWithChatSetting).toHaveBeenCalledTimes(storedSection === "browser_full" ? 1 : 0);
});

test("offers only Settings and About without an API key, and opens Settings", async () => {
  await prefs.setDefaultSection("loot");
  // Takes precedence over the stored start section "loot", which isn't offered without a key.
  player.isApiKeyValid = false;
  await shell.loadAppAndOpenStartSection();
  expect(shell.currentSection).toBe("settings");
  expect(shell.visibleSections).toEqual(["settings", "about"]);
});

test("returns to the browser after a reload while the player is getting an API key", async () => {
  player.isApiKeyValid = false;
  // "settings" is among the sections offered without a key, so it can be restored, and the browser
  // comes back to the front with it.
  shell.locationBeforeReload = { section: "settings", isInBrowser: true };
  await shell.loadAppAndOpenStartSection();
  expect([shell.currentSection, browser.browserShowInForeground]).toEqual(["settings", true]);
});

test("opens the dashboard after an update that removed the section on screen", async () => {
  shell.locationBeforeReload = { section: "gone" as never, isInBrowser: false };
  await shell.loadAppAndOpenStartSection();
  expect(shell.currentSection).toBe("profile");
});

test("lists sections in the player's order, without hidden ones", () => {
  const settings = the("SettingsProvider");
  // Has an unknown name and a duplicate. "gone" is dropped, "tips" appears once at its first
  // place, and sections that the list lacks follow in their standard order.
  settings.drawerSectionOrder = ["tips", "gone", "profile", "tips"];
  // Hides Settings, as a backup from another device may do. There would be no way to show the section again.
  settings.drawerSectionHidden = ["friends", "divider2", "gone", "settings"];
  const otherSections = drawerSectionsAndDividers.filter((section) => section !== "tips" && section !== "profile");
  // The last two aren't in the player's hidden list above: they are missing until their own
  // settings are turned on, as happens below.
  const hiddenSections = ["friends", "divider2", "rankedWars", "stockMarket"];
  expect(shell.visibleSections).toEqual([
    "tips",
    "profile",
    ...otherSections.filter((section) => !hiddenSections.includes(section)),
  ]);

  settings.changeDisableTravelSection(true);
  settings.showWikiInDrawer = false;
  settings.changeRankedWarsInMenu(true);
  settings.changeStockExchangeInMenu(true);
  const visibleSections = shell.visibleSections;
  expect(
    ["travel", "wiki", "rankedWars", "stockMarket"].map((section) => visibleSections.includes(section as never)),
  ).toEqual([false, false, true, true]);
});

test("runs its work in the right order when the app is shown and when it is hidden", async () => {
  await shell.loadAppAndOpenStartSection();
  const settings = the("SettingsProvider");
  settings.syncDeviceTheme = true;
  settings.darkThemeToSyncFromWeb("extraDark");
  settings.changeRemoveNotificationsOnLaunch(true);
  const text = { title: "", body: "AAA rose" };
  // Handles a stock alert as if it had arrived in the background. Its text has to turn up in a
  // dialog once the app is shown.
  await messagingBackgroundHandler({ data: { channelId: "Alerts stocks" }, notification: text });
  browser.browserShowInForeground = true;
  registerAndInitInstance(
    "FirestoreHelper",
    recordCalls({}, "uploadUsersProfileDetail", "uploadLastActiveTimeAndTokensToFirebase"),
  );
  registerAndInitInstance("PeriodicExecutionController", recordCalls({}, "checkAndExecuteTasks"));
  registerAndInitInstance("NotificationTray", recordCalls({}, "dismissSeenAndDeviceNotifications"));
  registerFeatures([notificationsFeature, userscriptsFeature]);
  registerAndInitInstance("StatsController", recordCalls({}, "startAppUseTimer", "stopAndSaveTimer"));
  const scripts = { userScriptsEnabled: true, userScriptList: [], getAppAndEnabledUserScripts: () => [] };
  registerAndInitInstance("UserScriptsProvider", recordCalls(scripts, "checkForUpdates"));
  // Drops the names recorded while the app was loading, so that the list holds only what the
  // return to the app calls.
  calledMethods = [];
  await shell.onAppResumed();
  expect(calledMethods).toEqual([
    "resumeAllWebviews",
    "dismissSeenAndDeviceNotifications",
    "checkForUpdates",
    "startAppUseTimer",
    "checkAndExecuteTasks",
    "uploadUsersProfileDetail",
    "uploadLastActiveTimeAndTokensToFirebase",
  ]);
  // The device is dark and the stored theme is light, so this value can only come from syncing
  // with the device.
  expect(the("ThemeProvider").currentTheme).toBe("extraDark");
  const expectedDialog = { name: "MissedStockAlertsDialog", props: { text: "AAA rose" } };
  await vi.waitFor(() => expect(the("Navigation").dialogs).toMatchObject([expectedDialog]));
  // Expects stock alerts to stay stored until the user has closed their dialog, so that a reload shows them again. Those
  // that arrive meanwhile follow in a dialog of their own.
  await prefs.setDataStockMarket("AAA rose\nBBB fell");
  await the("MissedStockAlertsController").showMissedAlerts();
  expect(the("Navigation").dialogs).toHaveLength(1);
  // Closing removes just the line that was shown: "AAA rose\nBBB fell" becomes "BBB fell", which
  // then gets its own dialog and stays stored while that is open.
  the("Navigation").closeDialogById(the("Navigation").dialogs[0]!.id);
  await vi.waitFor(() => expect(the("Navigation").dialogs).toMatchObject([{ props: { text: "BBB fell" } }]));
  expect(await prefs.getDataStockMarket()).toBe("BBB fell");

  calledMethods = [];
  await shell.onAppPaused();
  expect(calledMethods).toEqual(["stopAndSaveTimer"]);
});

test(`reports "paused" after "resumed" if the player leaves before the host responds`, async () => {
  await shell.loadAppAndOpenStartSection();
  const calledHooks: string[] = [];
  registerFeatures([
    { onAppResumed: () => void calledHooks.push("resumed"), onAppPaused: () => void calledHooks.push("paused") },
  ]);
  // Holds the return to the app in the middle of its work until the test releases it.
  const delayedTasks = Promise.withResolvers<void>();
  registerMock("PeriodicExecutionController", { checkAndExecuteTasks: () => delayedTasks.promise });
  const appReturn = shell.onAppResumed();
  // Has to finish while the tasks are still pending. If pausing waited for them, the test would
  // hang here, because they are released only afterwards.
  await shell.onAppPaused();
  delayedTasks.resolve();
  await appReturn;
  expect(calledHooks).toEqual(["resumed", "paused"]);
});

test("uploads a new cloud user's profile at once, then again after half a day", async () => {
  registerAndInitInstance("PeriodicExecutionController", recordCalls({}, "checkAndExecuteTasks"));
  const upload = vi.fn(async () => true);
  registerMock("FirestoreHelper", {
    uploadUsersProfileDetail: async () => ({}),
    uploadLastActiveTimeAndTokensToFirebase: upload,
    setVibrationPattern: async () => undefined,
  });
  const settings = the("SettingsProvider");
  const halfDay = 43_200_000;
  // Six hours ago, so neither the start nor the first return to the app is due for an upload.
  settings.updateLastUsed(clock.now() - halfDay / 2);
  await shell.startApp();
  await shell.onAppResumed();
  expect(upload).not.toHaveBeenCalled();
  // Resets the time of last use during the return itself. The upload happens only if that time is
  // read after the recovery's hook has run.
  the("AuthRecovery").onAppResumed = async () => settings.updateLastUsed(0);
  await shell.onAppResumed();
  expect(upload).toHaveBeenCalledOnce();
  the("AuthRecovery").onAppResumed = async () => undefined;
  // Five seconds short of twelve hours, so no upload is due. The margin also keeps a slow test run
  // from crossing the limit, which counts as reached at exactly half a day below.
  settings.updateLastUsed(clock.now() - halfDay + 5000);
  await shell.onAppResumed();
  expect(upload).toHaveBeenCalledOnce();
  settings.updateLastUsed(clock.now() - halfDay);
  await shell.onAppResumed();
  expect(upload).toHaveBeenCalledTimes(2);
});

test("reports use twice a day while the app stays visible, and never while it is hidden", async () => {
  registerMock("FirestoreHelper", {
    uploadUsersProfileDetail: async () => ({}),
    uploadLastActiveTimeAndTokensToFirebase: async () => true,
    setVibrationPattern: async () => undefined,
  });
  const page = { hidden: false };
  vi.stubGlobal("document", page);
  onTestFinished(() => void vi.unstubAllGlobals());
  // Time moves only by the steps of one hour in the loop, which makes the reported hours exact.
  clock.stopAt(1_700_000_000_000);
  const settings = the("SettingsProvider");
  settings.updateLastUsed(clock.now());
  const startTicker = vi.spyOn(taskTicker, "runEverySeconds");
  await shell.startApp();
  // The ticker must be running before the clock is stepped, or the first hours would pass without
  // a task.
  await vi.waitFor(() => expect(startTicker).toHaveBeenCalled());
  // The recovery's hook runs as part of each report, so a higher call count reveals a new one.
  const cloudSyncSpy = vi.spyOn(the("AuthRecovery"), "onAppResumed");
  const reportHours: number[] = [];
  for (let hour = 1; hour < 80; hour++) {
    // Visible for hours 1 to 40 and hidden from 41 to 79. The report that would follow at hour 48
    // therefore never comes, and the list ends at 36.
    page.hidden = hour > 40;
    clock.step(3_600_000);
    taskTicker.runDueTasks();
    if (cloudSyncSpy.mock.calls.length === reportHours.length) continue;
    reportHours.push(hour);
    // Waits until the report has stored its time. Otherwise the next hour would be judged by the
    // old one.
    await vi.waitFor(() => expect(settings.lastAppUse).toBe(clock.now()));
  }
  expect(reportHours).toEqual([12, 24, 36]);
});

test("uploads the profile after a reload if the first upload failed", async () => {
  // Resolves to false, which means a failed upload, so the time of last use must not be renewed
  // and the next start tries again.
  const upload = vi.fn(async () => false);
  registerMock("FirestoreHelper", {
    uploadUsersProfileDetail: async () => ({}),
    uploadLastActiveTimeAndTokensToFirebase: upload,
    setVibrationPattern: async () => undefined,
  });
  the("SettingsProvider").updateLastUsed(0);
  await shell.startApp();
  await vi.waitFor(() => expect(upload).toHaveBeenCalledTimes(1));
  // A new instance stands for the reload, while settings and preferences are kept.
  await new DrawerPageState().startApp();
  await vi.waitFor(() => expect(upload).toHaveBeenCalledTimes(2));
});

test("counts seconds of use from the first valid key on, only while the app is visible", async () => {
  const stats = new StatsController();
  vi.useFakeTimers({ now: 1_700_000_000_000 });
  const simulateUse = async (ms: number) => {
    await stats.startAppUseTimer();
    vi.setSystemTime(Date.now() + ms);
    await stats.stopAndSaveTimer();
  };
  try {
    await simulateUse(5000);
    // The five seconds before the first login aren't counted.
    expect(await prefs.getStatsCumulatedAppUseSeconds()).toBe(0);
    await stats.logFirstLoginEver();
    vi.setSystemTime(Date.now() + 7000);
    await stats.stopAndSaveTimer();
    await stats.stopAndSaveTimer();
    await simulateUse(3000);
    await stats.logFirstLoginEver();
    // Seven seconds after the login plus three of later use. The second stop in a row adds
    // nothing, as no time is being measured then.
    expect(await prefs.getStatsCumulatedAppUseSeconds()).toBe(10);
    // The start time plus the five seconds used before the login. The second call of
    // `logFirstLoginEver` leaves it unchanged.
    expect(await prefs.getStatsFirstLoginTimestamp()).toBe(1_700_000_005_000);
  } finally {
    vi.useRealTimers();
  }
});

test("applies remote configuration at start-up and shows the news dialogs one by one", async () => {
  currentRunInfo.appUpdatedThisRun = true;
  const offer = JSON.stringify({ latest_version_code: 99_999, details: "Newer" });
  device.remoteConfig.getValuesNoOlderThanSeconds = async () => ({
    ffscouter_enabled: "false",
    kuvo_update_details: offer,
  });
  const realtime: Record<string, unknown> = { "announcement/version": 3, "announcement/text": "Hello all" };
  device.cloud.readRealtimeValue = async (path) => realtime[path];
  const navigation = the("Navigation");
  const closedDialogNames: string[] = [];
  // Retries until a dialog is on screen, because the next one appears only some time after the
  // last was closed. It notes the name and closes the dialog within one attempt, so none is
  // counted twice.
  const closeNextDialog = () =>
    vi.waitFor(
      () => {
        const [dialog] = navigation.dialogs;
        expect(dialog?.name).toBeTruthy();
        closedDialogNames.push(dialog!.name);
        navigation.closeDialogById(dialog!.id);
      },
      { timeout: 3000 },
    );

  await shell.startApp();
  await closeNextDialog();
  // Expects the update offer not to be marked as shown yet, so that it appears again after a reload.
  expect(await prefs.getKuvoUpdateDialogVersion()).toBe(0);
  for (let n = 0; n < 2; n++) await closeNextDialog();
  expect(closedDialogNames).toEqual(["LatestChangesDialog", "UpdateDialog", "AnnouncementDialog"]);
  // Only `ffscouter_enabled` was sent among these three, so the other two show their defaults.
  expect(the("SettingsProvider")).toMatchObject({
    ffScouterEnabledStatusRemoteConfig: false,
    ovikStatsEnabledStatusRemoteConfig: true,
    reviveNukePrice: "1.8 million or 2 Xanax",
  });
  // Replaces the earlier values as a whole: `ffscouter_enabled` is absent here, so that feature
  // returns to its default, true, instead of staying off.
  device.context.emitToHostAndClient("remoteConfig", {
    ovik_stats_enabled: "false",
    revive_nuke: "free",
    apiV2LegacyRequests: "a,b",
  });
  expect(the("SettingsProvider")).toMatchObject({
    ffScouterEnabledStatusRemoteConfig: true,
    ovikStatsEnabledStatusRemoteConfig: false,
    reviveNukePrice: "free",
  });
  expect(currentRunInfo.apiV2LegacyRequests).toBe("a,b");

  // Expects each dialog to be shown only once.
  await vi.waitFor(async () => expect(await prefs.getAppStatsAnnouncementDialogVersion()).toBe(3));
  expect(await prefs.getKuvoUpdateDialogVersion()).toBe(99_999);
  const enqueue = vi.spyOn(DialogQueue, "enqueue");
  currentRunInfo.appUpdatedThisRun = false;
  await new DrawerPageState().startApp();
  // Start-up work may go on after `startApp` has returned, so this leaves time for an unwanted
  // dialog to be queued before the check.
  await new Promise((wait) => setTimeout(wait, 50));
  expect(enqueue).not.toHaveBeenCalled();
});

test("shows the list of changes after each reload until the player has closed it", async () => {
  stubSessionStorage();
  const queuedDialogs: (() => Promise<unknown>)[] = [];
  // Collects the functions that show dialogs without running them, so that the test decides when
  // one appears.
  vi.spyOn(DialogQueue, "enqueue").mockImplementation((show) => void queuedDialogs.push(show));
  currentRunInfo.appUpdatedThisRun = true;
  await enqueueChangelogAfterUpdate();
  // The flag is no longer set after a reload, yet the list of changes must be queued again because
  // nobody has closed it.
  currentRunInfo.appUpdatedThisRun = false;
  await enqueueChangelogAfterUpdate();
  expect(queuedDialogs).toHaveLength(2);
  // Runs only the second entry, as the first was lost with the reload. The dialog has to be listed
  // right after this call, since it is closed without waiting.
  const shownDialog = queuedDialogs[1]!();
  const { dialogs, closeDialogById } = the("Navigation");
  closeDialogById(dialogs[0]!.id);
  // Settles after the dialog has been closed. Only then must a further call queue nothing, which
  // keeps the count at two.
  await shownDialog;
  await enqueueChangelogAfterUpdate();
  expect(queuedDialogs).toHaveLength(2);
});

test("keeps a feature disabled by the server while the server can't be reached", async () => {
  device.remoteConfig.getValuesNoOlderThanSeconds = () => Promise.reject(new Error("no network"));
  // Supplies the values when the request for fresh ones is rejected. Without this fallback, the
  // disabled feature would return to its default.
  device.remoteConfig.getValues = async () => ({ ovik_upload_enabled: "false" });
  await shell.startApp();
  await vi.waitFor(() => expect(the("SettingsProvider").ovikUploadEnabledRemoteConfig).toBe(false));
});
