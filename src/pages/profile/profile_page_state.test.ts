import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { action, observable } from "mobx";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../host/testing.ts";
import { type RunningSandbox, startSandbox } from "../../../sandbox/main.ts";
import { registerFeatures } from "../../config/features.ts";
import { registerAndInitInstance, the } from "../../config/registry.ts";
import { OwnProfileBasic, ownProfileBasicFromJson } from "../../models/profile/own_profile_basic.ts";
import type { HttpReply } from "../../platform/http.ts";
import { ApiCallerController } from "../../providers/api/api_caller_controller.ts";
import { statusReminderPurpose } from "../../providers/own_status/own_reminders.ts";
import { OwnStatusController } from "../../providers/own_status/own_status_controller.ts";
import { profileNotifications } from "../../providers/own_status/profile_notifications.ts";
import { SettingsProvider } from "../../providers/settings_provider.ts";
import { UserController } from "../../providers/user_controller.ts";
import { recordGameAction } from "../../services/game_actions.ts";
import { prefs } from "../../services/prefs.ts";
import { clock, taskTicker } from "../../utils/clock.ts";
import { recordToasts } from "../../utils/testing.ts";
import { notificationsFeature } from "../../widgets/notifications/register.ts";
import { cardNamesInDefaultOrder } from "./cards/cards.ts";
import { fetchUserCrime } from "./organized_crimes.ts";
import { addMissingCards, ProfilePageState } from "./profile_page_state.ts";
import { loadStatsHistory } from "./stats_chart_download.ts";

let stateFolder: string;
let localGame: RunningSandbox;
let platform: TestPlatform;
let page: ProfilePageState;
let testStartAt: number;
let requestedUrls: string[];
let pendingRequests: number;
let toasts: string[];
/** Answers requests instead of the local game; undefined lets the local game answer. */
let mockResponse: ((url: string) => Promise<HttpReply> | undefined) | undefined;
let statusController: OwnStatusController;

const browser = observable({
  currentTabUrl: () => null,
  browserShowInForeground: false,
  webViewSplitActive: false,
  get isBrowserOnScreen() {
    return browser.browserShowInForeground || browser.webViewSplitActive;
  },
  show: action((inFront: boolean) => {
    browser.browserShowInForeground = inFront;
  }),
});

const createResponse = (body: string, status = 200): HttpReply => ({
  status,
  reason: "",
  headers: {},
  setCookieHeaders: [],
  body: new TextEncoder().encode(body),
});

function registerStatusController() {
  statusController = registerAndInitInstance("OwnStatusController", new OwnStatusController());
  statusController.ownReminders.reminders.startFollowingSettings();
}

beforeEach(async () => {
  stateFolder = mkdtempSync(join(tmpdir(), "kuvo-dashboard-"));
  localGame = await startSandbox({ stateFolder });
  platform = await createTestPlatform({ localGameServer: localGame });
  testStartAt = Math.floor(Date.now() / 1000) * 1000;
  clock.stopAt(testStartAt);
  requestedUrls = [];
  pendingRequests = 0;
  mockResponse = undefined;
  const { http } = platform;
  const request: typeof http.request = (httpRequest) => {
    requestedUrls.push(httpRequest.url);
    pendingRequests++;
    return (mockResponse?.(httpRequest.url) ?? http.request(httpRequest)).finally(() => pendingRequests--);
  };
  Object.defineProperty(platform, "http", { value: { request } });
  toasts = recordToasts(({ text }) => text);
  registerAndInitInstance("UserController", new UserController()).apiKey = localGame.firstPlayerApiKey;
  await registerAndInitInstance("SettingsProvider", new SettingsProvider()).loadPreferences();
  registerAndInitInstance("ApiCallerController", new ApiCallerController());
  registerStatusController();
  registerAndInitInstance("WebViewProvider", browser as never);
  page = new ProfilePageState();
});
afterEach(async () => {
  page.dispose();
  the("ApiCallerController").onClose();
  await vi.waitFor(() => expect(pendingRequests).toBe(0));
  await prefs.getDelayApiCalls();
  await platform.end();
  await localGame.close();
  rmSync(stateFolder, { recursive: true, force: true });
  clock.reset();
});

const controlGame = (path: string, requestBody: object) =>
  fetch(`http://127.0.0.1:${localGame.port}/control/${path}`, {
    method: "POST",
    headers: { "content-type": "application/json" },
    body: JSON.stringify(requestBody),
  });

const countRequests = (part: string) => requestedUrls.filter((url) => url.includes(part)).length;
const profileRequestUrlPart = "cooldowns,notifications";

async function openPage() {
  page.initState();
  await vi.waitFor(
    () =>
      expect([page.miscProfile.isFetched, page.events.value.length > 0, page.rankedWar]).toEqual([
        true,
        true,
        expect.anything(),
      ]),
    5000,
  );
}

function advanceClock(seconds: number) {
  clock.step(seconds * 1000);
  taskTicker.runDueTasks();
}

/** Waits until all requests are done and their responses are saved. */
async function waitUntilIdle() {
  await vi.waitFor(() => expect(pendingRequests).toBe(0));
  await Promise.all([page.runningMiscRefresh, page.runningEventsRefresh]);
}

test("shows at once what the user has changed in the game beside the dashboard, also during a slow refresh", async () => {
  await openPage();
  const slowResponse = Promise.withResolvers<HttpReply>();
  mockResponse = (url) => (url.includes(profileRequestUrlPart) ? slowResponse.promise : undefined);
  const refresh = page.fetchApi();
  await controlGame("player", { player: "MaraQuill", hospital: 600 });
  clock.step(60_000);
  const newStatus = await statusController.fetchStatus();
  const getShownData = () => [page.profile?.status?.state, page.profile?.name, page.serverTime.getTime() / 1000];
  expect(getShownData()).toEqual(["Hospital", "MaraQuill", newStatus?.serverTime]);
  slowResponse.resolve(createResponse('{"player_id":1,"name":"MaraQuill","status":{"state":"Okay","color":"green"}}'));
  await refresh;
  expect(getShownData()).toEqual(["Hospital", "MaraQuill", newStatus?.serverTime]);
});

test("refreshes the profile every 20 s and the rest every 60 s, but not while another page is in front", async () => {
  await openPage();
  expect([page.profile?.name, page.hasValidData, statusController.statusSource]).toEqual([
    "MaraQuill",
    true,
    "profile",
  ]);
  const { moneyOnhand, chain } = statusController.statusModel!;
  expect([moneyOnhand, chain?.current]).toEqual([page.profile?.moneyOnhand, page.chainModel?.chain.current]);
  const [profileCount, eventsCount, miscCount] = [
    countRequests(profileRequestUrlPart),
    countRequests("selections=events"),
    countRequests("workstats"),
  ];
  const countNewRequests = () => ({
    profile: countRequests(profileRequestUrlPart) - profileCount,
    events: countRequests("selections=events") - eventsCount,
    misc: countRequests("workstats") - miscCount,
  });
  advanceClock(19);
  expect(countNewRequests()).toEqual({ profile: 0, events: 0, misc: 0 });
  advanceClock(1);
  await vi.waitFor(() => expect(countNewRequests()).toEqual({ profile: 1, events: 1, misc: 0 }));
  for (let n = 0; n < 40; n++) {
    if (n % 20 === 0) await waitUntilIdle();
    advanceClock(1);
  }
  await vi.waitFor(() => expect(countNewRequests()).toEqual({ profile: 3, events: 3, misc: 1 }));
  await waitUntilIdle();
  page.pauseRefreshes();
  advanceClock(100);
  expect([countNewRequests(), statusController.statusSource]).toEqual([{ profile: 3, events: 3, misc: 1 }, "provider"]);
  // Closing the browser over another page doesn't resume the refreshes.
  browser.show(true);
  browser.show(false);
  expect(countNewRequests()).toEqual({ profile: 3, events: 3, misc: 1 });
  page.resetApiTimer({ initCall: true });
  await vi.waitFor(() => expect(countNewRequests()).toEqual({ profile: 4, events: 4, misc: 2 }));
  await waitUntilIdle();
  browser.show(true);
  advanceClock(100);
  expect(countNewRequests()).toEqual({ profile: 4, events: 4, misc: 2 });
  browser.show(false);
  await vi.waitFor(() => expect(countNewRequests()).toEqual({ profile: 5, events: 5, misc: 3 }));
});

test("refreshes everything once the game has carried out the player's action, but not after a mere look", async () => {
  await openPage();
  await waitUntilIdle();
  const [profileCount, miscCount] = [countRequests(profileRequestUrlPart), countRequests("workstats")];
  const countNewRequestsAfter = async (seconds: number) => {
    advanceClock(seconds);
    await waitUntilIdle();
    return {
      profile: countRequests(profileRequestUrlPart) - profileCount,
      misc: countRequests("workstats") - miscCount,
    };
  };
  browser.show(true);
  browser.show(false);
  expect(await countNewRequestsAfter(1)).toEqual({ profile: 0, misc: 0 });
  browser.show(true);
  recordGameAction();
  expect(await countNewRequestsAfter(1)).toEqual({ profile: 0, misc: 0 });
  browser.show(false);
  expect(await countNewRequestsAfter(0)).toEqual({ profile: 1, misc: 0 });
  // The game's response to the last tap arrives late.
  recordGameAction();
  expect(await countNewRequestsAfter(1)).toEqual({ profile: 2, misc: 0 });
  expect(await countNewRequestsAfter(17)).toEqual({ profile: 2, misc: 1 });
  // In split screen, the player acts in the game beside the dashboard.
  browser.webViewSplitActive = true;
  recordGameAction();
  expect(await countNewRequestsAfter(2)).toEqual({ profile: 2, misc: 1 });
  expect(await countNewRequestsAfter(1)).toEqual({ profile: 3, misc: 1 });
  browser.webViewSplitActive = false;
});

test("counts all times on the dashboard from the game's time in its last response", async () => {
  await openPage();
  mockResponse = async () => createResponse('{"player_id":1,"server_time":1700000000}');
  await page.fetchApi();
  expect(page.serverTime.toISOString()).toBe("2023-11-14T22:13:20.000Z");
});

test("passes data fetched in the background to the reminders when the player opens the dashboard", async () => {
  page.initState();
  page.pauseRefreshes();
  await vi.waitFor(() => expect(page.miscProfile.isFetched).toBe(true), 5000);
  expect(statusController.statusModel).toBeNull();
  const requestCountBefore = countRequests("selections=profile");
  page.resetApiTimer({ initCall: true });
  expect([statusController.statusModel?.moneyOnhand, countRequests("selections=profile")]).toEqual([
    page.profile?.moneyOnhand,
    requestCountBefore,
  ]);
});

test("refreshes immediately on a pull, unless a request has just been sent or the slow data is only seconds old", async () => {
  await openPage();
  await waitUntilIdle();
  const countAllRequests = () => [
    countRequests(profileRequestUrlPart),
    countRequests("selections=events"),
    countRequests("workstats"),
  ];
  const requestCountsBefore = countAllRequests();
  const countNewRequests = () =>
    countAllRequests().map((requestCount, index) => requestCount - requestCountsBefore[index]!);
  clock.step(1000);
  for (let n = 0; n < 3; n++) page.refreshOnPull();
  await vi.waitFor(() => expect(countNewRequests()).toEqual([1, 1, 0]));
  await waitUntilIdle();
  clock.step(20_000);
  page.refreshOnPull();
  await vi.waitFor(() => expect(countNewRequests()).toEqual([2, 2, 1]));
});

test("keeps the old data for eight failures, shows the error after the ninth, and recovers", async () => {
  await openPage();
  mockResponse = async () => createResponse('{"error":{"code":9,"error":"API disabled"}}');
  await page.fetchApi();
  // Hides a single failure. From the second on, tells the player why the data is stale.
  expect(page.staleDataError).toBeNull();
  for (let n = 0; n < 7; n++) await page.fetchApi();
  expect([page.hasValidData, page.profile?.name, page.staleDataError?.errorId]).toEqual([true, "MaraQuill", 9]);
  await page.fetchApi();
  expect([page.hasValidData, page.loadError.errorId]).toEqual([false, 9]);
  mockResponse = undefined;
  await page.fetchApi();
  expect([page.hasValidData, page.staleDataError]).toEqual([true, null]);
});

test("removes all errors soon after the computer has woken without a network", async () => {
  await openPage();
  await waitUntilIdle();
  mockResponse = async () => createResponse("", 502);
  advanceClock(3600);
  await vi.waitFor(() => expect(page.miscProfile.missingOrStaleError).not.toBeNull());
  await waitUntilIdle();
  mockResponse = undefined;
  advanceClock(20);
  await waitUntilIdle();
  advanceClock(1);
  await vi.waitFor(() =>
    expect([page.miscProfile.missingOrStaleError, page.events.missingOrStaleError]).toEqual([null, null]),
  );
});

test("applies changed profile options immediately", async () => {
  await openPage();
  const cardQuery = vi.fn(async () => 1);
  page.pollQueryAndGetLastResult(cardQuery);
  await vi.waitFor(() => expect(cardQuery).toHaveBeenCalledOnce());
  await waitUntilIdle();
  const settings = the("SettingsProvider");
  const profileRequestCount = countRequests(profileRequestUrlPart);
  page.toggleCardWithoutSaving("isEventsCardOpen");
  settings.expandNetworth = true;
  expect([page.isEventsCardOpen, page.isNetworthCardOpen]).toEqual([true, true]);
  settings.messagesShowNumber = 50;
  settings.changeOCrimesEnabled(false);
  await vi.waitFor(() =>
    expect([countRequests(profileRequestUrlPart), cardQuery.mock.calls.length]).toEqual([profileRequestCount + 1, 2]),
  );
  expect(requestedUrls.findLast((url) => url.includes(profileRequestUrlPart))).toContain("limit=50");
});

test("offers a reminder for the ranked war as soon as its setting is switched on", async () => {
  const settings = the("SettingsProvider");
  settings.changeRankedWarsInProfile(false);
  page.initState();
  await vi.waitFor(() => expect(page.miscProfile.isFetched).toBe(true), 5000);
  await waitUntilIdle();
  settings.changeRankedWarsInProfile(true);
  await vi.waitFor(() =>
    expect(statusController.ownReminders.getEventTime("rankedWar")).toBe((page.rankedWar?.war?.start ?? 0) * 1000),
  );
});

test("runs a card's query once the card is shown, and keeps the newest result", async () => {
  await openPage();
  const respondToQuery: ((answer?: string) => void)[] = [];
  const cardQuery = vi.fn((_: unknown, lastResult: string | null) => {
    return new Promise<string | undefined>((done) =>
      respondToQuery.push((answer) => done(answer && `${lastResult} ${answer}`)),
    );
  });
  expect([page.pollQueryAndGetLastResult(cardQuery), page.pollQueryAndGetLastResult(cardQuery)]).toEqual([null, null]);
  await vi.waitFor(() => expect(cardQuery).toHaveBeenCalledTimes(1));
  respondToQuery[0]!("first");
  await vi.waitFor(() => expect(page.pollQueryAndGetLastResult(cardQuery)).toBe("null first"));
  await waitUntilIdle();
  advanceClock(60);
  await vi.waitFor(() => expect(cardQuery).toHaveBeenCalledTimes(2));
  const rerun = page.runCardQuery(cardQuery, { ignoreLastResult: true });
  respondToQuery[2]!("third");
  await rerun;
  respondToQuery[1]!("second");
  await waitUntilIdle();
  expect(page.pollQueryAndGetLastResult(cardQuery)).toBe("null third");
  const failedRun = page.runCardQuery(cardQuery);
  respondToQuery[3]!();
  await failedRun;
  expect(page.pollQueryAndGetLastResult(cardQuery)).toBe("null third");
});

test("repeats a refused request of a card when the user pulls down", async () => {
  await openPage();
  const cardQuery = vi.fn(async (_: unknown, lastResult: object | null) => lastResult ?? { failedRequest: {} });
  page.pollQueryAndGetLastResult(cardQuery);
  await vi.waitFor(() => expect(page.pollQueryAndGetLastResult(cardQuery)).not.toBeNull());
  page.refreshOnPull();
  expect(cardQuery).toHaveBeenLastCalledWith(page, null);
});

test("ignores an older response that arrives late, and any response after the page is disposed", async () => {
  await openPage();
  const heldResponses: (() => void)[] = [];
  const ghostResponse = createResponse('{"player_id":1,"name":"Ghost"}');
  const profileBefore = page.profile;
  mockResponse = (url) => {
    if (!url.includes(profileRequestUrlPart)) return undefined;
    return new Promise((done) => heldResponses.push(() => done(ghostResponse)));
  };
  const slowFetch = page.fetchApi();
  await vi.waitFor(() => expect(heldResponses).toHaveLength(1));
  mockResponse = undefined;
  await page.fetchApi();
  heldResponses[0]!();
  await slowFetch;
  expect(page.profile).toMatchObject({ name: profileBefore?.name });

  mockResponse = (url) =>
    url.includes(profileRequestUrlPart)
      ? new Promise((done) => heldResponses.push(() => done(ghostResponse)))
      : undefined;
  const lateFetch = page.fetchApi();
  await vi.waitFor(() => expect(heldResponses).toHaveLength(2));
  page.dispose();
  heldResponses[1]!();
  await lateFetch;
  advanceClock(100);
  expect([page.profile?.name, statusController.statusSource]).toEqual(["MaraQuill", "provider"]);
});

test("shows the player's status without waiting for a slow response about the chain", async () => {
  await openPage();
  const chainResponse = Promise.withResolvers<HttpReply>();
  mockResponse = (url) => (url.includes("selections=chain") ? chainResponse.promise : undefined);
  await controlGame("player", { player: "MaraQuill", hospital: 3000 });
  await page.fetchApi();
  expect([page.profile?.status?.state, pendingRequests]).toEqual(["Hospital", 1]);
  chainResponse.resolve(
    createResponse('{"chain":{"current":77,"max":100,"timeout":200,"modifier":1,"cooldown":0,"start":1}}'),
  );
  await vi.waitFor(() => expect(page.chainModel?.chain.current).toBe(77));
});

const getPlannedNotifications = async () =>
  (await platform.notifications.getScheduledNotifications()).map(({ purpose, id, at, payload }) => [
    purpose,
    id,
    (at - testStartAt) / 1000,
    payload,
  ]);

test("sets a reminder, follows its event's time, and cancels it by tap or when the event ends", async () => {
  await controlGame("player", { player: "MaraQuill", hospital: 3000 });
  await openPage();
  await statusController.ownReminders.toggleReminder("hospital");
  const createHospitalNotification = (seconds: number) => [[statusReminderPurpose, 107, seconds, "hospital"]];
  // Notifications for the hospital come 40 s before the release.
  expect(await getPlannedNotifications()).toEqual(createHospitalNotification(2960));
  expect(statusController.ownReminders.isReminderSet("hospital")).toBe(true);
  await vi.waitFor(() => expect(toasts.at(-1)).toMatch(/^Hospital notification set for /));

  const setHospitalSeconds = async (seconds: number) => {
    await controlGame("player", { player: "MaraQuill", hospital: seconds });
    await page.fetchApi();
  };
  await setHospitalSeconds(2880);
  expect(await getPlannedNotifications()).toEqual(createHospitalNotification(2960));
  await setHospitalSeconds(2879);
  expect(await getPlannedNotifications()).toEqual(createHospitalNotification(2839));
  await statusController.ownReminders.toggleReminder("hospital");
  expect([await getPlannedNotifications(), toasts.at(-1)]).toEqual([[], "Hospital notification cancelled!"]);

  // An early release cancels the notification, whether that was due soon or not.
  for (const seconds of [2879, 100]) {
    await setHospitalSeconds(seconds);
    await statusController.ownReminders.toggleReminder("hospital");
    expect(await getPlannedNotifications()).toEqual(createHospitalNotification(seconds - 40));
    await setHospitalSeconds(0);
    expect(await getPlannedNotifications()).toEqual([]);
  }
});

test("keeps the reminder for full energy after an energy drink, and moves it once energy is spent", async () => {
  const setEnergy = async (energy: number) => {
    await controlGame("player", { player: "MaraQuill", energy });
    await page.fetchApi();
  };
  await openPage();
  await setEnergy(100);
  const { ownReminders } = statusController;
  await ownReminders.toggleReminder("energy");
  const [firstPlan] = await getPlannedNotifications();
  await setEnergy(160);
  expect(await getPlannedNotifications()).toEqual([firstPlan]);
  const { id } = profileNotifications.energy;
  expect(ownReminders.reminders.canToggleReminder(id, clock.now())).toBe(true);
  await setEnergy(10);
  expect(await getPlannedNotifications()).toEqual([
    [statusReminderPurpose, id, page.profile?.energy?.fulltime, "energy"],
  ]);
  await setEnergy(160);
  await ownReminders.toggleReminder("energy");
  expect([await getPlannedNotifications(), ownReminders.reminders.canToggleReminder(id, clock.now())]).toEqual([
    [],
    false,
  ]);
});

test("keeps reminders up to date while the browser covers the dashboard, without requests once none is set", async () => {
  await controlGame("player", { player: "MaraQuill", hospital: 3000 });
  await openPage();
  statusController.startRequestsForReminders();
  await statusController.ownReminders.toggleReminder("hospital");
  browser.show(true);
  for (const [seconds, expectedNotifications] of [
    [1500, [[statusReminderPurpose, 107, 1460, "hospital"]]],
    [0, []],
  ] as const) {
    await controlGame("player", { player: "MaraQuill", hospital: seconds });
    advanceClock(30);
    await vi.waitFor(async () => expect(await getPlannedNotifications()).toEqual(expectedNotifications));
  }
  await vi.waitFor(() => expect(statusController.ownReminders.isReminderSet("hospital")).toBe(false));
  const requestCount = requestedUrls.length;
  advanceClock(60);
  await waitUntilIdle();
  expect(requestedUrls.length).toBe(requestCount);
  browser.show(false);
});

test("keeps reminders, name and faction when a response lacks the data", async () => {
  await controlGame("player", { player: "MaraQuill", hospital: 3000 });
  await openPage();
  const { profile, virus, rankedWar } = page;
  const miscProfile = page.miscProfile.value;
  const { factionId } = the("UserController");
  const reminderEvents = ["hospital", "education", "virus", "rankedWar"] as const;
  for (const event of reminderEvents) await statusController.ownReminders.toggleReminder(event);
  const notificationsBefore = await getPlannedNotifications();
  expect(notificationsBefore).toHaveLength(reminderEvents.length);
  for (const body of ['{"message":"The game is being updated"}', "{}"]) {
    mockResponse = async () => createResponse(body);
    await page.fetchApi();
    await Promise.all([page.getMiscCardInfo(), page.getRankedWars()]);
    await statusController.ownReminders.reminders.syncWithEvents();
  }
  expect(await getPlannedNotifications()).toEqual(notificationsBefore);
  expect([page.profile, page.miscProfile.value, page.virus, page.rankedWar]).toEqual([
    profile,
    miscProfile,
    virus,
    rankedWar,
  ]);
  expect(the("UserController").factionId).toBe(factionId);
});

test("updates the stats and awards with which other players are compared", async () => {
  const oldProfile = { ...OwnProfileBasic.createEmptyRecord(), playerId: 2407919, strength: 1, total: 4, awards: 2 };
  the("UserController").setUserDetails({ ...oldProfile, userApiKey: localGame.firstPlayerApiKey });
  await openPage();
  const { battlestats } = page.miscProfile.value!;
  expect(the("UserController").basic).toMatchObject({
    strength: battlestats.strength!.value,
    total: battlestats.total,
    awards: page.profile!.awards,
  });
  expect(battlestats.total).toBeGreaterThan(4);
  expect(ownProfileBasicFromJson(await prefs.getOwnDetails())).toMatchObject({ total: battlestats.total });
});

test("reports which data failed to load, and retries it", async () => {
  const failingSelections = ["workstats", "selections=events"];
  mockResponse = (url) =>
    failingSelections.some((part) => url.includes(part)) ? Promise.resolve(createResponse("", 502)) : undefined;
  page.initState();
  await vi.waitFor(() =>
    expect([page.miscProfile.missingOrStaleError, page.events.missingOrStaleError]).toEqual([
      expect.anything(),
      expect.anything(),
    ]),
  );
  expect([page.hasValidData, page.miscProfile.isFetched, page.events.isFetched]).toEqual([true, false, false]);
  await waitUntilIdle();
  mockResponse = undefined;
  advanceClock(20);
  await vi.waitFor(() => expect([page.miscProfile.isFetched, page.events.isFetched]).toEqual([true, true]));
  expect([page.miscProfile.missingOrStaleError, page.events.missingOrStaleError]).toEqual([null, null]);
  await waitUntilIdle();
  // Data that is already loaded counts as stale only after 90 s.
  mockResponse = async () => createResponse("", 502);
  await page.refreshEvents();
  expect(page.events.missingOrStaleError).toBeNull();
  clock.step(91_000);
  await page.refreshEvents();
  expect([page.events.missingOrStaleError, page.events.value.length > 0]).toEqual([expect.anything(), true]);
  mockResponse = undefined;

  const { chain } = page.chainModel!;
  expect(chain.current).toBeGreaterThan(10);
  mockResponse = (url) => (url.includes("selections=chain") ? Promise.resolve(createResponse("", 502)) : undefined);
  await page.fetchApi();
  expect(page.chainModel?.chain).toEqual(chain);
  // Expects no chain after its timeout, because nobody knows whether there was another hit.
  clock.step(chain.timeout! * 1000 + 1000);
  await page.fetchApi();
  expect(page.chainModel?.chain.current).toBe(0);
});

test("sets alarms and timers as reminders, but none whose time is already over", async () => {
  const settings = the("SettingsProvider");
  settings.hospitalNotificationType = "alarm";
  settings.drugNotificationType = "timer";
  await controlGame("player", { player: "MaraQuill", hospital: 3000, jail: 0 });
  await openPage();
  await statusController.ownReminders.toggleReminder("hospital");
  await statusController.ownReminders.toggleReminder("drugs");
  const getPlannedAlarms = async () =>
    (await platform.alarms.getScheduledAlarms())
      .map(({ kind, at, message }) => [kind, (at - testStartAt) / 1000, message])
      .sort();
  const drugCooldown = page.profile?.cooldowns?.drug ?? 0;
  expect(await getPlannedAlarms()).toEqual([
    ["alarm", 2940, "ZENDRA KUVO Hospital"],
    ["timer", drugCooldown, "ZENDRA KUVO Drugs"],
  ]);
  await controlGame("player", { player: "MaraQuill", hospital: 30 });
  await page.fetchApi();
  await statusController.ownReminders.toggleReminder("hospital", "notification");
  expect([await getPlannedNotifications(), toasts.at(-1)]).toEqual([
    [],
    expect.stringMatching(/^Too late for this notification/),
  ]);
  // Changing the notification type cancels the alarm of the old type.
  settings.hospitalNotificationType = "notification";
  await vi.waitFor(async () =>
    expect(await getPlannedAlarms()).toEqual([["timer", drugCooldown, "ZENDRA KUVO Drugs"]]),
  );
});

test("applies changed notification options to reminders that are already set", async () => {
  const settings = the("SettingsProvider");
  await controlGame("player", { player: "MaraQuill", hospital: 3000, travel: { to: "Japan", seconds: 3000 } });
  await openPage();
  await statusController.ownReminders.toggleReminder("hospital");
  for (const type of ["notification", "alarm"] as const)
    await statusController.ownReminders.toggleReminder("travel", type);
  const getAllReminders = async () => {
    const { notifications, alarms } = platform;
    const reminders = [
      ...(await notifications.getScheduledNotifications()).map(({ payload, at }) => [payload, "notification", at]),
      ...(await alarms.getScheduledAlarms()).map(({ id, kind, at }) => [id, kind, at]),
    ];
    return reminders.map(([name, kind, at]) => `${name} ${kind} ${(Number(at) - testStartAt) / 1000}`).sort();
  };
  expect(await getAllReminders()).toEqual([
    "hospital notification 2960",
    "profile_travel alarm 3000",
    "travel notification 2980",
  ]);

  const waitForReminders = (expected: string[]) =>
    vi.waitFor(async () => expect(await getAllReminders()).toEqual(expected));
  // Removes the status. Reminders then have to move according to the last known times of their events.
  statusController.clearPlayerData();
  settings.hospitalNotificationAhead = 60;
  settings.travelAlarmAhead = "1";
  await waitForReminders(["hospital notification 2940", "profile_travel alarm 2940", "travel notification 2980"]);

  // The travel card has a button for each type of reminder, so several can be set for one flight.
  settings.dedicatedTravelCard = false;
  settings.travelNotificationType = "timer";
  settings.hospitalNotificationType = "alarm";
  await waitForReminders(["profile_hospital alarm 2940", "profile_travel alarm 2940", "travel notification 2980"]);
  await statusController.ownReminders.toggleReminder("travel");
  expect(await getAllReminders()).toEqual(["profile_hospital alarm 2940"]);
});

test("applies options changed during a restart of the host to reminders when the page is opened again", async () => {
  const settings = the("SettingsProvider");
  await controlGame("player", { player: "MaraQuill", hospital: 3000 });
  await openPage();
  await statusController.ownReminders.toggleReminder("hospital");
  await statusController.ownReminders.toggleReminder("energy");
  page.dispose();
  settings.hospitalNotificationType = "alarm";
  settings.discreetNotifications = true;
  registerStatusController();
  page = new ProfilePageState();
  page.initState();
  const getPlannedTexts = async () => [
    (await platform.notifications.getScheduledNotifications()).map(({ title, body }) => `${title}: ${body}`),
    (await platform.alarms.getScheduledAlarms()).map(({ message }) => message),
  ];
  await vi.waitFor(async () => expect(await getPlannedTexts()).toEqual([["E: Full"], ["H"]]));
  settings.discreetNotifications = false;
  settings.manualAlarmSound = false;
  const normalTexts = [["ZENDRA ENERGY: Your energy is full!"], ["ZENDRA KUVO Hospital"]];
  await vi.waitFor(async () => expect(await getPlannedTexts()).toEqual(normalTexts));
  await vi.waitFor(async () => expect(await platform.alarms.getScheduledAlarms()).toMatchObject([{ silent: true }]));
});

test("keeps the energy level for notifications when the bar's maximum is lower", async () => {
  const settings = the("SettingsProvider");
  settings.energyNotificationValue = 1000;
  await openPage();
  expect([statusController.statusModel?.energy?.maximum, settings.energyNotificationValue]).toEqual([
    expect.any(Number),
    1000,
  ]);
});

test("removes a player's data and reminders when another player signs in", async () => {
  registerFeatures([
    notificationsFeature,
    { onDifferentPlayerSignedIn: () => the("SettingsProvider").resetPlayerSettingsInMemory() },
  ]);
  the("UserController").setUserDetails({
    ...OwnProfileBasic.createEmptyRecord(),
    playerId: 1,
    userApiKey: localGame.firstPlayerApiKey,
  });
  the("SettingsProvider").drugNotificationType = "timer";
  await openPage();
  await statusController.ownReminders.toggleReminder("energy");
  await statusController.ownReminders.toggleReminder("drugs");
  const formerEvents = page.events.value;
  const signInAs = async (name: string) => {
    const { players } = (await (await fetch(`http://127.0.0.1:${localGame.port}/control/players`)).json()) as {
      players: { id: number; name: string; key: string }[];
    };
    const { id: playerId, key: userApiKey } = players.find((player) => player.name === name)!;
    the("UserController").setUserDetails({ ...OwnProfileBasic.createEmptyRecord(), playerId, userApiKey });
    page.dispose();
    page = new ProfilePageState();
    page.initState();
    await vi.waitFor(() => expect([page.profile?.name, page.events.value.length > 0]).toEqual([name, true]));
  };
  await signInAs("PietNovice");
  expect(
    page.events.value.filter(({ event }) => formerEvents.some((formerEvent) => formerEvent.event === event)),
  ).toEqual([]);
  await vi.waitFor(async () =>
    expect([await getPlannedNotifications(), await platform.alarms.getScheduledAlarms()]).toEqual([[], []]),
  );
  // Signs in a player whose faction still uses the older crime system.
  the("SettingsProvider").playerInOCv2 = true;
  await signInAs("TobiasFenn");
  await vi.waitFor(() =>
    expect(page.pollQueryAndGetLastResult(fetchUserCrime)?.oldSystemStatus?.ocNameAndStatusText).toContain(
      "OC will be ready",
    ),
  );
});

test("doesn't save a late response for a different player", async () => {
  the("UserController").setUserDetails({
    ...OwnProfileBasic.createEmptyRecord(),
    playerId: 1,
    userApiKey: localGame.firstPlayerApiKey,
  });
  await openPage();
  const responseBodies: Record<string, string> = {
    "selections=events": '{"events":{"1":{"timestamp":9999999999,"event":"Theirs"}}}',
    "battlestats/graph": '{"status":true,"message":"","data":[{"strength":5,"timestamp":1}]}',
  };
  const sendHeldResponses: (() => void)[] = [];
  mockResponse = (url) => {
    const urlPart = Object.keys(responseBodies).find((part) => url.includes(part));
    return urlPart
      ? new Promise((done) => sendHeldResponses.push(() => done(createResponse(responseBodies[urlPart]!))))
      : undefined;
  };
  const lateRequests = [page.refreshEvents(), loadStatsHistory()];
  await vi.waitFor(() => expect(sendHeldResponses).toHaveLength(2));
  the("UserController").setUserDetails({ ...OwnProfileBasic.createEmptyRecord(), playerId: 2 });
  for (const sendResponse of sendHeldResponses) sendResponse();
  await Promise.all(lateRequests);
  expect([await prefs.getEventsSave(), await prefs.getZendraStatsChartSave()]).toEqual([[], ""]);
});

test("keeps the stored card order and inserts missing cards", () => {
  expect(addMissingCards([], cardNamesInDefaultOrder)).toEqual(cardNamesInDefaultOrder);
  const storedOrder: string[] = cardNamesInDefaultOrder.filter((name) => name !== "Travel").toReversed();
  expect(addMissingCards(storedOrder, cardNamesInDefaultOrder)).toEqual(storedOrder.toSpliced(2, 0, "Travel"));
});
