import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { action, observable } from "mobx";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type TestPlatform, testPlatform } from "../../../host/testing.ts";
import { type SandboxInfo, startSandbox } from "../../../sandbox/main.ts";
import { addFeatures } from "../../config/features.ts";
import { register, the } from "../../config/registry.ts";
import { OwnProfileBasic } from "../../models/profile/own_profile_basic.ts";
import type { HttpReply } from "../../platform/http.ts";
import { ApiCallerController } from "../../providers/api/api_caller_controller.ts";
import { userSetAlertPurpose } from "../../providers/own_status/own_alerts.ts";
import { OwnStatusController } from "../../providers/own_status/own_status_controller.ts";
import { SettingsProvider } from "../../providers/settings_provider.ts";
import { UserController } from "../../providers/user_controller.ts";
import { prefs } from "../../services/prefs.ts";
import { clock, ticker } from "../../utils/clock.ts";
import { recordToasts } from "../../utils/testing.ts";
import { notifications } from "../../widgets/notifications/register.ts";
import { cardNames } from "./cards/cards.ts";
import { fetchUserCrime } from "./organized_crimes.ts";
import { addMissingCards, ProfilePageState } from "./profile_page_state.ts";
import { downloadStatsChart } from "./stats_chart_download.ts";

let stateFolder: string;
let game: SandboxInfo;
let platform: TestPlatform;
let page: ProfilePageState;
let start: number;
let requestedUrls: string[];
let pendingRequests: number;
let toasts: string[];
/** Answers requests instead of the local game; undefined lets the local game answer. */
let mockResponse: ((url: string) => Promise<HttpReply> | undefined) | undefined;
let status: OwnStatusController;

const browser = observable({
  browserShowInForeground: false,
  webViewSplitActive: false,
  show: action((inFront: boolean) => {
    browser.browserShowInForeground = inFront;
  }),
});

const createReply = (body: string, status = 200): HttpReply => ({
  status,
  reason: "",
  headers: {},
  cookies: [],
  body: new TextEncoder().encode(body),
});

function registerStatusController() {
  status = register("OwnStatusController", new OwnStatusController());
  status.alerts.followSettings();
}

beforeEach(async () => {
  stateFolder = mkdtempSync(join(tmpdir(), "kuvo-dashboard-"));
  game = await startSandbox({ stateFolder });
  platform = await testPlatform({ game });
  start = Math.floor(Date.now() / 1000) * 1000;
  clock.stopAt(start);
  requestedUrls = [];
  pendingRequests = 0;
  mockResponse = undefined;
  const { http } = platform;
  const request: typeof http.request = (sent) => {
    requestedUrls.push(sent.url);
    pendingRequests++;
    return (mockResponse?.(sent.url) ?? http.request(sent)).finally(() => pendingRequests--);
  };
  Object.defineProperty(platform, "http", { value: { request } });
  toasts = recordToasts(({ text }) => text);
  register("UserController", new UserController()).apiKey = game.key;
  await register("SettingsProvider", new SettingsProvider()).loadPreferences();
  register("ApiCallerController", new ApiCallerController());
  registerStatusController();
  register("WebViewProvider", browser as never);
  page = new ProfilePageState();
});
afterEach(async () => {
  page.dispose();
  the("ApiCallerController").onClose();
  await vi.waitFor(() => expect(pendingRequests).toBe(0));
  await prefs.getDelayApiCalls();
  await platform.end();
  await game.close();
  rmSync(stateFolder, { recursive: true, force: true });
  clock.reset();
});

const controlGame = (path: string, sent: object) =>
  fetch(`http://127.0.0.1:${game.port}/control/${path}`, {
    method: "POST",
    headers: { "content-type": "application/json" },
    body: JSON.stringify(sent),
  });

const countRequests = (part: string) => requestedUrls.filter((url) => url.includes(part)).length;
const profileSelections = "cooldowns,notifications";

async function openPage() {
  page.initState();
  await vi.waitFor(
    () => expect([page.miscLoaded, page.events.length > 0, page.rankedWar]).toEqual([true, true, expect.anything()]),
    5000,
  );
}

function advanceClock(seconds: number) {
  clock.step(seconds * 1000);
  ticker.tick();
}

/** Waits until all requests are done and their responses are saved. */
async function waitUntilIdle() {
  await vi.waitFor(() => expect(pendingRequests).toBe(0));
  await Promise.all([Reflect.get(page, "_miscRefresh"), Reflect.get(page, "_eventsRefresh")]);
}

test("refreshes the profile every 20 s and the rest every 60 s, but not while another page is in front", async () => {
  await openPage();
  expect([page.profile?.name, page.goodData, status.statusSource]).toEqual(["MaraQuill", true, "profile"]);
  expect(status.statusModel?.moneyOnhand).toBe(page.profile?.moneyOnhand);
  const [players, events, miscs] = [
    countRequests(profileSelections),
    countRequests("selections=events"),
    countRequests("workstats"),
  ];
  const news = () => [
    countRequests(profileSelections) - players,
    countRequests("selections=events") - events,
    countRequests("workstats") - miscs,
  ];
  advanceClock(19);
  expect(news()).toEqual([0, 0, 0]);
  advanceClock(1);
  await vi.waitFor(() => expect(news()).toEqual([1, 1, 0]));
  for (let n = 0; n < 40; n++) {
    if (n % 20 === 0) await waitUntilIdle();
    advanceClock(1);
  }
  await vi.waitFor(() => expect(news()).toEqual([3, 3, 1]));
  await waitUntilIdle();
  page.pause();
  advanceClock(100);
  expect([news(), status.statusSource]).toEqual([[3, 3, 1], "provider"]);
  // Closing the browser over another page doesn't resume the refreshes.
  browser.show(true);
  browser.show(false);
  expect(news()).toEqual([3, 3, 1]);
  page.resetApiTimer({ initCall: true });
  await vi.waitFor(() => expect(news()).toEqual([4, 4, 2]));
  await waitUntilIdle();
  browser.show(true);
  advanceClock(100);
  expect(news()).toEqual([4, 4, 2]);
  browser.show(false);
  await vi.waitFor(() => expect(news()).toEqual([5, 5, 3]));
});

test("passes data fetched in the background to the reminders when the player opens the dashboard", async () => {
  page.initState();
  page.pause();
  await vi.waitFor(() => expect(page.miscLoaded).toBe(true), 5000);
  expect(status.statusModel).toBeNull();
  const before = countRequests("selections=profile");
  page.resetApiTimer({ initCall: true });
  expect([status.statusModel?.moneyOnhand, countRequests("selections=profile")]).toEqual([
    page.profile?.moneyOnhand,
    before,
  ]);
});

test("refreshes immediately on a pull, unless a request is running or the slow data is only seconds old", async () => {
  await openPage();
  await waitUntilIdle();
  const asks = () => [countRequests(profileSelections), countRequests("selections=events"), countRequests("workstats")];
  const before = asks();
  const news = () => asks().map((asked, place) => asked - before[place]!);
  for (let n = 0; n < 3; n++) page.refresh();
  await vi.waitFor(() => expect(news()).toEqual([1, 1, 0]));
  await waitUntilIdle();
  clock.step(20_000);
  page.refresh();
  await vi.waitFor(() => expect(news()).toEqual([2, 2, 1]));
});

test("keeps the old data for eight failures, shows the error after the ninth, and recovers", async () => {
  await openPage();
  mockResponse = async () => createReply('{"error":{"code":9,"error":"API disabled"}}');
  await page.fetchApi();
  // A single failure isn't reported. From the second on, the player learns why the data is stale.
  expect(page.staleDataError).toBeNull();
  for (let n = 0; n < 7; n++) await page.fetchApi();
  expect([page.goodData, page.profile?.name, page.staleDataError?.errorId]).toEqual([true, "MaraQuill", 9]);
  await page.fetchApi();
  expect([page.goodData, page.error.errorId]).toEqual([false, 9]);
  mockResponse = undefined;
  await page.fetchApi();
  expect([page.goodData, page.staleDataError]).toEqual([true, null]);
});

test("applies changed profile options immediately", async () => {
  await openPage();
  const query = vi.fn(async () => 1);
  page.getQueryResult(query);
  await vi.waitFor(() => expect(query).toHaveBeenCalledOnce());
  await waitUntilIdle();
  const settings = the("SettingsProvider");
  const players = countRequests(profileSelections);
  page.toggleCard("eventsOpen");
  settings.expandNetworth = true;
  expect([page.eventsOpen, page.networthOpen]).toEqual([true, true]);
  settings.messagesShowNumber = 50;
  settings.changeOCrimesEnabled(false);
  await vi.waitFor(() => expect([countRequests(profileSelections), query.mock.calls.length]).toEqual([players + 1, 2]));
  expect(requestedUrls.findLast((url) => url.includes(profileSelections))).toContain("limit=50");
});

test("offers a reminder for the ranked war as soon as its setting is switched on", async () => {
  const settings = the("SettingsProvider");
  settings.changeRankedWarsInProfile(false);
  page.initState();
  await vi.waitFor(() => expect(page.miscLoaded).toBe(true), 5000);
  await waitUntilIdle();
  settings.changeRankedWarsInProfile(true);
  await vi.waitFor(() =>
    expect(status.alerts.getEventTime("rankedWar")).toBe((page.rankedWar?.war?.start ?? 0) * 1000),
  );
});

test("runs a card's query once the card is shown, and keeps the newest result", async () => {
  await openPage();
  const respondToQuery: ((answer?: string) => void)[] = [];
  const query = vi.fn((_: unknown, last: string | null) => {
    return new Promise<string | undefined>((done) =>
      respondToQuery.push((answer) => done(answer && `${last} ${answer}`)),
    );
  });
  expect([page.getQueryResult(query), page.getQueryResult(query)]).toEqual([null, null]);
  await vi.waitFor(() => expect(query).toHaveBeenCalledTimes(1));
  respondToQuery[0]!("first");
  await vi.waitFor(() => expect(page.getQueryResult(query)).toBe("null first"));
  await waitUntilIdle();
  advanceClock(60);
  await vi.waitFor(() => expect(query).toHaveBeenCalledTimes(2));
  const rerun = page.runQuery(query, { ignoreLastResult: true });
  respondToQuery[2]!("third");
  await rerun;
  respondToQuery[1]!("second");
  await waitUntilIdle();
  expect(page.getQueryResult(query)).toBe("null third");
  const failed = page.runQuery(query);
  respondToQuery[3]!();
  await failed;
  expect(page.getQueryResult(query)).toBe("null third");
});

test("ignores an older response that arrives late, and any response after the page is disposed", async () => {
  await openPage();
  const heldResponses: (() => void)[] = [];
  const old = page.profile;
  mockResponse = (url) => {
    if (!url.includes(profileSelections)) return undefined;
    return new Promise((done) => heldResponses.push(() => done(createReply('{"name":"Ghost","server_time":1}'))));
  };
  const slowFetch = page.fetchApi();
  await vi.waitFor(() => expect(heldResponses).toHaveLength(1));
  mockResponse = undefined;
  await page.fetchApi();
  heldResponses[0]!();
  await slowFetch;
  expect(page.profile).toMatchObject({ name: old?.name });

  mockResponse = (url) =>
    url.includes(profileSelections)
      ? new Promise((done) => heldResponses.push(() => done(createReply('{"name":"Ghost"}'))))
      : undefined;
  const lateFetch = page.fetchApi();
  await vi.waitFor(() => expect(heldResponses).toHaveLength(2));
  page.dispose();
  heldResponses[1]!();
  await lateFetch;
  advanceClock(100);
  expect([page.profile?.name, status.statusSource]).toEqual(["MaraQuill", "provider"]);
});

test("shows the player's status without waiting for a slow response about the chain", async () => {
  await openPage();
  const chain = Promise.withResolvers<HttpReply>();
  mockResponse = (url) => (url.includes("selections=chain") ? chain.promise : undefined);
  await controlGame("player", { player: "MaraQuill", hospital: 3000 });
  await page.fetchApi();
  expect([page.profile?.status?.state, pendingRequests]).toEqual(["Hospital", 1]);
  chain.resolve(createReply('{"chain":{"current":77,"max":100,"timeout":200,"modifier":1,"cooldown":0,"start":1}}'));
  await vi.waitFor(() => expect(page.chainModel?.chain.current).toBe(77));
});

const getPlannedNotifications = async () =>
  (await platform.notifications.pending()).map(({ purpose, id, at, payload }) => [
    purpose,
    id,
    (at - start) / 1000,
    payload,
  ]);

test("sets a reminder, follows its event's time, and cancels it by tap or when the event ends", async () => {
  await controlGame("player", { player: "MaraQuill", hospital: 3000 });
  await openPage();
  await status.alerts.toggle("hospital");
  const of = (seconds: number) => [[userSetAlertPurpose, 107, seconds, "hospital"]];
  // Notifications for the hospital come 40 s before the release.
  expect(await getPlannedNotifications()).toEqual(of(2960));
  expect(status.alerts.isPending("hospital")).toBe(true);
  await vi.waitFor(() => expect(toasts.at(-1)).toMatch(/^Hospital notification set for /));

  const release = async (seconds: number) => {
    await controlGame("player", { player: "MaraQuill", hospital: seconds });
    await page.fetchApi();
  };
  await release(2880);
  expect(await getPlannedNotifications()).toEqual(of(2960));
  await release(2879);
  expect(await getPlannedNotifications()).toEqual(of(2839));
  await status.alerts.toggle("hospital");
  expect([await getPlannedNotifications(), toasts.at(-1)]).toEqual([[], "Hospital notification cancelled!"]);

  // Covers both an early release and one shortly before the notification.
  for (const seconds of [2879, 100]) {
    await release(seconds);
    await status.alerts.toggle("hospital");
    expect(await getPlannedNotifications()).toEqual(of(seconds - 40));
    await release(0);
    expect(await getPlannedNotifications()).toEqual([]);
  }
});

test("updates reminders from status data that other parts of the app fetch while the browser is open", async () => {
  await controlGame("player", { player: "MaraQuill", hospital: 3000 });
  await openPage();
  await status.alerts.toggle("hospital");
  browser.show(true);
  for (const [seconds, expected] of [
    [1500, [[userSetAlertPurpose, 107, 1460, "hospital"]]],
    [0, []],
  ] as const) {
    await controlGame("player", { player: "MaraQuill", hospital: seconds });
    advanceClock(30);
    await status.getOrSetStatus();
    await vi.waitFor(async () => expect(await getPlannedNotifications()).toEqual(expected));
  }
  browser.show(false);
});

test("keeps reminders, name and faction when a response lacks the data", async () => {
  await controlGame("player", { player: "MaraQuill", hospital: 3000 });
  await openPage();
  const { profile, misc, virus, rankedWar } = page;
  const { factionId } = the("UserController");
  const set = ["hospital", "education", "virus", "rankedWar"] as const;
  for (const event of set) await status.alerts.toggle(event);
  const before = await getPlannedNotifications();
  expect(before).toHaveLength(set.length);
  for (const body of ['{"message":"The game is being updated"}', "{}"]) {
    mockResponse = async () => createReply(body);
    await page.fetchApi();
    await Promise.all([page.getMiscCardInfo(), page.getRankedWars()]);
    await status.alerts.reminders.syncWithEvents();
  }
  expect(await getPlannedNotifications()).toEqual(before);
  expect([page.profile, page.misc, page.virus, page.rankedWar]).toEqual([profile, misc, virus, rankedWar]);
  expect(the("UserController").factionId).toBe(factionId);
});

test("reports which data failed to load, and retries it", async () => {
  const slow = ["workstats", "selections=events"];
  mockResponse = (url) => (slow.some((part) => url.includes(part)) ? Promise.resolve(createReply("", 502)) : undefined);
  page.initState();
  await vi.waitFor(() => expect([page.miscError, page.eventsError]).toEqual([expect.anything(), expect.anything()]));
  expect([page.goodData, page.miscLoaded, page.areEventsFetched]).toEqual([true, false, false]);
  await waitUntilIdle();
  mockResponse = undefined;
  advanceClock(20);
  await vi.waitFor(() => expect([page.miscLoaded, page.areEventsFetched]).toEqual([true, true]));
  expect([page.miscError, page.eventsError]).toEqual([null, null]);
  await waitUntilIdle();
  // Data that is already loaded counts as stale only after 90 s.
  mockResponse = async () => createReply("", 502);
  await page.getEvents();
  expect(page.eventsError).toBeNull();
  clock.step(91_000);
  await page.getEvents();
  expect([page.eventsError, page.events.length > 0]).toEqual([expect.anything(), true]);
  mockResponse = undefined;

  const { chain } = page.chainModel!;
  expect(chain.current).toBeGreaterThan(10);
  mockResponse = (url) => (url.includes("selections=chain") ? Promise.resolve(createReply("", 502)) : undefined);
  await page.fetchApi();
  expect(page.chainModel?.chain).toEqual(chain);
  // After the chain's timeout, the last known chain no longer counts, because nobody knows whether there was another
  // hit.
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
  await status.alerts.toggle("hospital");
  await status.alerts.toggle("drugs");
  const alarms = async () =>
    (await platform.alarms.pending()).map(({ kind, at, message }) => [kind, (at - start) / 1000, message]).sort();
  const drug = page.profile?.cooldowns?.drug ?? 0;
  expect(await alarms()).toEqual([
    ["alarm", 2940, "ZENDRA KUVO Hospital"],
    ["timer", drug, "ZENDRA KUVO Drugs"],
  ]);
  await controlGame("player", { player: "MaraQuill", hospital: 30 });
  await page.fetchApi();
  await status.alerts.toggle("hospital", "notification");
  expect([await getPlannedNotifications(), toasts.at(-1)]).toEqual([
    [],
    expect.stringMatching(/^Too late for this notification/),
  ]);
  // Changing the notification type replaces the alarm of the old type.
  settings.hospitalNotificationType = "notification";
  await vi.waitFor(async () => expect(await alarms()).toEqual([["timer", drug, "ZENDRA KUVO Drugs"]]));
});

test("applies changed notification options to reminders that are already set", async () => {
  const settings = the("SettingsProvider");
  await controlGame("player", { player: "MaraQuill", hospital: 3000, travel: { to: "Japan", seconds: 3000 } });
  await openPage();
  await status.alerts.toggle("hospital");
  for (const type of ["notification", "alarm"] as const) await status.alerts.toggle("travel", type);
  const all = async () => {
    const { notifications, alarms } = platform;
    const named = [
      ...(await notifications.pending()).map(({ payload, at }) => [payload, "notification", at]),
      ...(await alarms.pending()).map(({ id, kind, at }) => [id, kind, at]),
    ];
    return named.map(([name, kind, at]) => `${name} ${kind} ${(Number(at) - start) / 1000}`).sort();
  };
  expect(await all()).toEqual(["hospital notification 2960", "profile_travel alarm 3000", "travel notification 2980"]);

  const waitForReminders = (expected: string[]) => vi.waitFor(async () => expect(await all()).toEqual(expected));
  // Removes the status. Reminders then have to move according to the last known times of their events.
  status.clear();
  settings.hospitalNotificationAhead = 60;
  settings.travelAlarmAhead = "1";
  await waitForReminders(["hospital notification 2940", "profile_travel alarm 2940", "travel notification 2980"]);

  // The travel card has a button for each type of reminder, so several can be set for one flight.
  settings.dedicatedTravelCard = false;
  settings.travelNotificationType = "timer";
  settings.hospitalNotificationType = "alarm";
  await waitForReminders(["profile_hospital alarm 2940", "profile_travel alarm 2940", "travel notification 2980"]);
  await status.alerts.toggle("travel");
  expect(await all()).toEqual(["profile_hospital alarm 2940"]);
});

test("applies options changed during a restart of the host to reminders when the page is opened again", async () => {
  const settings = the("SettingsProvider");
  await controlGame("player", { player: "MaraQuill", hospital: 3000 });
  await openPage();
  await status.alerts.toggle("hospital");
  await status.alerts.toggle("energy");
  page.dispose();
  settings.hospitalNotificationType = "alarm";
  settings.discreetNotifications = true;
  registerStatusController();
  page = new ProfilePageState();
  page.initState();
  const getPlannedTexts = async () => [
    (await platform.notifications.pending()).map(({ title, body }) => `${title}: ${body}`),
    (await platform.alarms.pending()).map(({ message }) => message),
  ];
  await vi.waitFor(async () => expect(await getPlannedTexts()).toEqual([["E: Full"], ["H"]]));
  settings.discreetNotifications = false;
  settings.manualAlarmSound = false;
  const normalTexts = [["ZENDRA ENERGY: Your energy is full!"], ["ZENDRA KUVO Hospital"]];
  await vi.waitFor(async () => expect(await getPlannedTexts()).toEqual(normalTexts));
  await vi.waitFor(async () => expect(await platform.alarms.pending()).toMatchObject([{ silent: true }]));
});

test("keeps the energy level for notifications when the bar's maximum is lower", async () => {
  const settings = the("SettingsProvider");
  settings.energyNotificationValue = 1000;
  await openPage();
  expect([status.statusModel?.energy?.maximum, settings.energyNotificationValue]).toEqual([expect.any(Number), 1000]);
});

test("removes a player's data and reminders when another player signs in", async () => {
  addFeatures([notifications, { onAnotherPlayer: () => the("SettingsProvider").resetPlayerSettings() }]);
  the("UserController").setUserDetails({ ...OwnProfileBasic.empty(), playerId: 1, userApiKey: game.key });
  the("SettingsProvider").drugNotificationType = "timer";
  await openPage();
  await status.alerts.toggle("energy");
  await status.alerts.toggle("drugs");
  const formerEvents = page.events;
  const signInAs = async (name: string) => {
    const { players } = (await (await fetch(`http://127.0.0.1:${game.port}/control/players`)).json()) as {
      players: { id: number; name: string; key: string }[];
    };
    const { id: playerId, key: userApiKey } = players.find((player) => player.name === name)!;
    the("UserController").setUserDetails({ ...OwnProfileBasic.empty(), playerId, userApiKey });
    page.dispose();
    page = new ProfilePageState();
    page.initState();
    await vi.waitFor(() => expect([page.profile?.name, page.events.length > 0]).toEqual([name, true]));
  };
  await signInAs("PietNovice");
  expect(page.events.filter(({ event }) => formerEvents.some((one) => one.event === event))).toEqual([]);
  await vi.waitFor(async () =>
    expect([await getPlannedNotifications(), await platform.alarms.pending()]).toEqual([[], []]),
  );
  // This player's faction still uses the older crime system.
  the("SettingsProvider").playerInOCv2 = true;
  await signInAs("TobiasFenn");
  await vi.waitFor(() =>
    expect(page.getQueryResult(fetchUserCrime)?.advisory?.ocNamedStatusText).toContain("OC will be ready"),
  );
});

test("doesn't save a late response for a different player", async () => {
  the("UserController").setUserDetails({ ...OwnProfileBasic.empty(), playerId: 1, userApiKey: game.key });
  await openPage();
  const answers: Record<string, string> = {
    "selections=events": '{"events":{"1":{"timestamp":9999999999,"event":"Theirs"}}}',
    "battlestats/graph": '{"status":true,"message":"","data":[{"strength":5,"timestamp":1}]}',
  };
  const held: (() => void)[] = [];
  mockResponse = (url) => {
    const part = Object.keys(answers).find((one) => url.includes(one));
    return part ? new Promise((done) => held.push(() => done(createReply(answers[part]!)))) : undefined;
  };
  const late = [page.getEvents(), downloadStatsChart()];
  await vi.waitFor(() => expect(held).toHaveLength(2));
  the("UserController").setUserDetails({ ...OwnProfileBasic.empty(), playerId: 2 });
  for (const answer of held) answer();
  await Promise.all(late);
  expect([await prefs.getEventsSave(), await prefs.getZendraStatsChartSave()]).toEqual([[], ""]);
});

test("keeps the stored card order and inserts missing cards", () => {
  expect(addMissingCards([], cardNames)).toEqual(cardNames);
  const stored: string[] = cardNames.filter((name) => name !== "Travel").toReversed();
  expect(addMissingCards(stored, cardNames)).toEqual(stored.toSpliced(2, 0, "Travel"));
});
