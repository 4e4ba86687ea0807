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
import { manualPurpose } from "../../providers/own_status/own_alerts.ts";
import { OwnStatusController } from "../../providers/own_status/own_status_controller.ts";
import { SettingsProvider } from "../../providers/settings_provider.ts";
import { UserController } from "../../providers/user_controller.ts";
import { prefs } from "../../services/prefs.ts";
import { clock, ticker } from "../../utils/clock.ts";
import { hearToasts } from "../../utils/testing.ts";
import { notifications } from "../../widgets/notifications/register.ts";
import { cardNames } from "./cards/cards.ts";
import { ownCrime } from "./organized_crimes.ts";
import { completeOrder, ProfilePageState } from "./profile_page_state.ts";
import { downloadStatsChart } from "./stats_chart_download.ts";

let folder: string;
let game: SandboxInfo;
let platform: TestPlatform;
let page: ProfilePageState;
let start: number;
let asked: string[];
let underWay: number;
let toasts: string[];
/** Answers in the game's place; undefined: the small game does. */
let instead: ((url: string) => Promise<HttpReply> | undefined) | undefined;
let status: OwnStatusController;

const browser = observable({
  browserShowInForeground: false,
  webViewSplitActive: false,
  show: action((inFront: boolean) => {
    browser.browserShowInForeground = inFront;
  }),
});

const reply = (body: string, status = 200): HttpReply => ({
  status,
  reason: "",
  headers: {},
  cookies: [],
  body: new TextEncoder().encode(body),
});

function useStatus() {
  status = register("OwnStatusController", new OwnStatusController());
  status.alerts.follow();
}

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), "kuvo-dashboard-"));
  game = await startSandbox({ stateFolder: folder });
  platform = await testPlatform({ game });
  start = Math.floor(Date.now() / 1000) * 1000;
  clock.stopAt(start);
  asked = [];
  underWay = 0;
  instead = undefined;
  const { http } = platform;
  const request: typeof http.request = (sent) => {
    asked.push(sent.url);
    underWay++;
    return (instead?.(sent.url) ?? http.request(sent)).finally(() => underWay--);
  };
  Object.defineProperty(platform, "http", { value: { request } });
  toasts = hearToasts(({ text }) => text);
  register("UserController", new UserController()).apiKey = game.key;
  await register("SettingsProvider", new SettingsProvider()).loadPreferences();
  register("ApiCallerController", new ApiCallerController());
  useStatus();
  register("WebViewProvider", browser as never);
  page = new ProfilePageState();
});
afterEach(async () => {
  page.dispose();
  the("ApiCallerController").onClose();
  await vi.waitFor(() => expect(underWay).toBe(0));
  await prefs.getDelayApiCalls();
  await platform.end();
  await game.close();
  rmSync(folder, { recursive: true, force: true });
  clock.reset();
});

const control = (path: string, sent: object) =>
  fetch(`http://127.0.0.1:${game.port}/control/${path}`, {
    method: "POST",
    headers: { "content-type": "application/json" },
    body: JSON.stringify(sent),
  });

const count = (part: string) => asked.filter((url) => url.includes(part)).length;
const own = "cooldowns,notifications";

async function opened() {
  page.initState();
  await vi.waitFor(
    () => expect([page.miscLoaded, page.events.length > 0, page.rankedWar]).toEqual([true, true, expect.anything()]),
    5000,
  );
}

function after(seconds: number) {
  clock.step(seconds * 1000);
  ticker.beat();
}

/** What changes slowly is read once at a time, and a reading ends only after its replies are stored. */
async function idle() {
  await vi.waitFor(() => expect(underWay).toBe(0));
  await Promise.all([Reflect.get(page, "_slowWork"), Reflect.get(page, "_eventsWork")]);
}

test("reads the player every 20 s and the rest every 60 s, but not while another section is in front", async () => {
  await opened();
  expect([page.profile?.name, page.goodData, status.statusSource]).toEqual(["MaraQuill", true, "profile"]);
  expect(status.statusModel?.moneyOnhand).toBe(page.profile?.moneyOnhand);
  const [players, events, miscs] = [count(own), count("selections=events"), count("workstats")];
  const news = () => [count(own) - players, count("selections=events") - events, count("workstats") - miscs];
  after(19);
  expect(news()).toEqual([0, 0, 0]);
  after(1);
  await vi.waitFor(() => expect(news()).toEqual([1, 1, 0]));
  for (let n = 0; n < 40; n++) {
    if (n % 20 === 0) await idle();
    after(1);
  }
  await vi.waitFor(() => expect(news()).toEqual([3, 3, 1]));
  await idle();
  page.pause();
  after(100);
  expect([news(), status.statusSource]).toEqual([[3, 3, 1], "provider"]);
  // The browser that is closed over the other section doesn't wake the page.
  browser.show(true);
  browser.show(false);
  expect(news()).toEqual([3, 3, 1]);
  page.resetApiTimer({ initCall: true });
  await vi.waitFor(() => expect(news()).toEqual([4, 4, 2]));
  await idle();
  browser.show(true);
  after(100);
  expect(news()).toEqual([4, 4, 2]);
  browser.show(false);
  await vi.waitFor(() => expect(news()).toEqual([5, 5, 3]));
});

test("what was read behind another page reaches the alerts as soon as the player comes, not with the next reading", async () => {
  page.initState();
  page.pause();
  await vi.waitFor(() => expect(page.miscLoaded).toBe(true), 5000);
  expect(status.statusModel).toBeNull();
  const before = count("selections=profile");
  page.resetApiTimer({ initCall: true });
  expect([status.statusModel?.moneyOnhand, count("selections=profile")]).toEqual([page.profile?.moneyOnhand, before]);
});

test("a pull asks the game at once, but not while it is about to answer; what changes slowly only when it is some seconds old", async () => {
  await opened();
  await idle();
  const asks = () => [count(own), count("selections=events"), count("workstats")];
  const before = asks();
  const news = () => asks().map((asked, place) => asked - before[place]!);
  for (let n = 0; n < 3; n++) page.refresh();
  await vi.waitFor(() => expect(news()).toEqual([1, 1, 0]));
  await idle();
  clock.step(20_000);
  page.refresh();
  await vi.waitFor(() => expect(news()).toEqual([2, 2, 1]));
});

test("eight failures leave the page as it was, the ninth shows the game's words, a good reading brings it back", async () => {
  await opened();
  instead = async () => reply('{"error":{"code":9,"error":"API disabled"}}');
  await page.fetchApi();
  // One is soon forgotten; from the second on the player learns why the figures grow old.
  expect(page.outage).toBeNull();
  for (let n = 0; n < 7; n++) await page.fetchApi();
  expect([page.goodData, page.profile?.name, page.outage?.errorId]).toEqual([true, "MaraQuill", 9]);
  await page.fetchApi();
  expect([page.goodData, page.error.errorId]).toEqual([false, 9]);
  instead = undefined;
  await page.fetchApi();
  expect([page.goodData, page.outage]).toEqual([true, null]);
});

test("the page follows its options while they are changed", async () => {
  await opened();
  const question = vi.fn(async () => 1);
  page.answer(question);
  await vi.waitFor(() => expect(question).toHaveBeenCalledOnce());
  await idle();
  const settings = the("SettingsProvider");
  const players = count(own);
  page.toggle("eventsOpen");
  settings.expandNetworth = true;
  expect([page.eventsOpen, page.networthOpen]).toEqual([true, true]);
  settings.messagesShowNumber = 50;
  settings.changeOCrimesEnabled(false);
  await vi.waitFor(() => expect([count(own), question.mock.calls.length]).toEqual([players + 1, 2]));
  expect(asked.findLast((url) => url.includes(own))).toContain("limit=50");
});

test("who switches the ranked war on can set an alert for it at once", async () => {
  const settings = the("SettingsProvider");
  settings.changeRankedWarsInProfile(false);
  page.initState();
  await vi.waitFor(() => expect(page.miscLoaded).toBe(true), 5000);
  await idle();
  settings.changeRankedWarsInProfile(true);
  await vi.waitFor(() => expect(status.alerts.due("rankedWar")).toBe((page.rankedWar?.war?.start ?? 0) * 1000));
});

test("a card's own question is asked from its first showing on, and the newest answer counts", async () => {
  await opened();
  const answers: ((answer?: string) => void)[] = [];
  const question = vi.fn((_: unknown, last: string | null) => {
    return new Promise<string | undefined>((done) => answers.push((answer) => done(answer && `${last} ${answer}`)));
  });
  expect([page.answer(question), page.answer(question)]).toEqual([null, null]);
  await vi.waitFor(() => expect(question).toHaveBeenCalledTimes(1));
  answers[0]!("first");
  await vi.waitFor(() => expect(page.answer(question)).toBe("null first"));
  await idle();
  after(60);
  await vi.waitFor(() => expect(question).toHaveBeenCalledTimes(2));
  const anew = page.ask(question, { anew: true });
  answers[2]!("third");
  await anew;
  answers[1]!("second");
  await idle();
  expect(page.answer(question)).toBe("null third");
  const failed = page.ask(question);
  answers[3]!();
  await failed;
  expect(page.answer(question)).toBe("null third");
});

test("an older reading never hides a newer one, and none counts once the page is gone", async () => {
  await opened();
  const held: (() => void)[] = [];
  const old = page.profile;
  instead = (url) => {
    if (!url.includes(own)) return undefined;
    return new Promise((done) => held.push(() => done(reply('{"name":"Ghost","server_time":1}'))));
  };
  const slow = page.fetchApi();
  await vi.waitFor(() => expect(held).toHaveLength(1));
  instead = undefined;
  await page.fetchApi();
  held[0]!();
  await slow;
  expect(page.profile).toMatchObject({ name: old?.name });

  instead = (url) =>
    url.includes(own) ? new Promise((done) => held.push(() => done(reply('{"name":"Ghost"}')))) : undefined;
  const late = page.fetchApi();
  await vi.waitFor(() => expect(held).toHaveLength(2));
  page.dispose();
  held[1]!();
  await late;
  after(100);
  expect([page.profile?.name, status.statusSource]).toEqual(["MaraQuill", "provider"]);
});

test("a chain that the game is slow to tell doesn't hold up the player's state", async () => {
  await opened();
  const chain = Promise.withResolvers<HttpReply>();
  instead = (url) => (url.includes("selections=chain") ? chain.promise : undefined);
  await control("player", { player: "MaraQuill", hospital: 3000 });
  await page.fetchApi();
  expect([page.profile?.status?.state, underWay]).toEqual(["Hospital", 1]);
  chain.resolve(reply('{"chain":{"current":77,"max":100,"timeout":200,"modifier":1,"cooldown":0,"start":1}}'));
  await vi.waitFor(() => expect(page.chainModel?.chain.current).toBe(77));
});

const planned = async () =>
  (await platform.notifications.pending()).map(({ purpose, id, at, payload }) => [
    purpose,
    id,
    (at - start) / 1000,
    payload,
  ]);

test("an alert is set, follows its event, is cancelled by a tap and goes when the event does", async () => {
  await control("player", { player: "MaraQuill", hospital: 3000 });
  await opened();
  await status.alerts.toggle("hospital");
  const of = (seconds: number) => [[manualPurpose, 107, seconds, "hospital"]];
  // 40 s before the release.
  expect(await planned()).toEqual(of(2960));
  expect(status.alerts.isPending("hospital")).toBe(true);
  await vi.waitFor(() => expect(toasts.at(-1)).toMatch(/^Hospital notification set for /));

  const release = async (seconds: number) => {
    await control("player", { player: "MaraQuill", hospital: seconds });
    await page.fetchApi();
  };
  await release(2880);
  expect(await planned()).toEqual(of(2960));
  await release(2879);
  expect(await planned()).toEqual(of(2839));
  await status.alerts.toggle("hospital");
  expect([await planned(), toasts.at(-1)]).toEqual([[], "Hospital notification cancelled!"]);

  // Also when somebody revives the player just before it comes.
  for (const seconds of [2879, 100]) {
    await release(seconds);
    await status.alerts.toggle("hospital");
    expect(await planned()).toEqual(of(seconds - 40));
    await release(0);
    expect(await planned()).toEqual([]);
  }
});

test("an alert also follows what others read of the player while the browser is in front", async () => {
  await control("player", { player: "MaraQuill", hospital: 3000 });
  await opened();
  await status.alerts.toggle("hospital");
  browser.show(true);
  for (const [seconds, expected] of [
    [1500, [[manualPurpose, 107, 1460, "hospital"]]],
    [0, []],
  ] as const) {
    await control("player", { player: "MaraQuill", hospital: seconds });
    after(30);
    await status.getOrSetStatus();
    await vi.waitFor(async () => expect(await planned()).toEqual(expected));
  }
  browser.show(false);
});

test("a reply that says nothing is no news: alerts, name and faction stay", async () => {
  await control("player", { player: "MaraQuill", hospital: 3000 });
  await opened();
  const { profile, misc, virus, rankedWar } = page;
  const { factionId } = the("UserController");
  const set = ["hospital", "education", "virus", "rankedWar"] as const;
  for (const event of set) await status.alerts.toggle(event);
  const before = await planned();
  expect(before).toHaveLength(set.length);
  for (const body of ['{"message":"The game is being updated"}', "{}"]) {
    instead = async () => reply(body);
    await page.fetchApi();
    await Promise.all([page.getMiscCardInfo(), page.getRankedWars()]);
    await status.alerts.reminders.check();
  }
  expect(await planned()).toEqual(before);
  expect([page.profile, page.misc, page.virus, page.rankedWar]).toEqual([profile, misc, virus, rankedWar]);
  expect(the("UserController").factionId).toBe(factionId);
});

test("what the game refuses in part is missing with a reason, and comes back by itself", async () => {
  const slow = ["workstats", "selections=events"];
  instead = (url) => (slow.some((part) => url.includes(part)) ? Promise.resolve(reply("", 502)) : undefined);
  page.initState();
  await vi.waitFor(() => expect([page.miscError, page.eventsError]).toEqual([expect.anything(), expect.anything()]));
  expect([page.goodData, page.miscLoaded, page.eventsKnown]).toEqual([true, false, false]);
  await idle();
  instead = undefined;
  after(20);
  await vi.waitFor(() => expect([page.miscLoaded, page.eventsKnown]).toEqual([true, true]));
  expect([page.miscError, page.eventsError]).toEqual([null, null]);
  await idle();
  // What is there grows old a while before anybody needs to know.
  instead = async () => reply("", 502);
  await page.getEvents();
  expect(page.eventsError).toBeNull();
  clock.step(91_000);
  await page.getEvents();
  expect([page.eventsError, page.events.length > 0]).toEqual([expect.anything(), true]);
  instead = undefined;

  const { chain } = page.chainModel!;
  expect(chain.current).toBeGreaterThan(10);
  instead = (url) => (url.includes("selections=chain") ? Promise.resolve(reply("", 502)) : undefined);
  await page.fetchApi();
  expect(page.chainModel?.chain).toEqual(chain);
  // Nobody knows whether somebody has hit since.
  clock.step(chain.timeout! * 1000 + 1000);
  await page.fetchApi();
  expect(page.chainModel?.chain.current).toBe(0);
});

test("alarms and timers are alerts as well; one whose time is over isn't set", async () => {
  const settings = the("SettingsProvider");
  settings.hospitalNotificationType = "alarm";
  settings.drugNotificationType = "timer";
  await control("player", { player: "MaraQuill", hospital: 3000, jail: 0 });
  await opened();
  await status.alerts.toggle("hospital");
  await status.alerts.toggle("drugs");
  const alarms = async () =>
    (await platform.alarms.pending()).map(({ kind, at, message }) => [kind, (at - start) / 1000, message]).sort();
  const drug = page.profile?.cooldowns?.drug ?? 0;
  expect(await alarms()).toEqual([
    ["alarm", 2940, "ZENDRA KUVO Hospital"],
    ["timer", drug, "ZENDRA KUVO Drugs"],
  ]);
  await control("player", { player: "MaraQuill", hospital: 30 });
  await page.fetchApi();
  await status.alerts.toggle("hospital", "notification");
  expect([await planned(), toasts.at(-1)]).toEqual([[], expect.stringMatching(/^Too late for this notification/)]);
  // The player now wants notifications for it: the alarm of the other type goes.
  settings.hospitalNotificationType = "notification";
  await vi.waitFor(async () => expect(await alarms()).toEqual([["timer", drug, "ZENDRA KUVO Drugs"]]));
});

test("when the player changes the options, each alert comes in the new way at once, exactly", async () => {
  const settings = the("SettingsProvider");
  await control("player", { player: "MaraQuill", hospital: 3000, travel: { to: "Japan", seconds: 3000 } });
  await opened();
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

  const become = (expected: string[]) => vi.waitFor(async () => expect(await all()).toEqual(expected));
  // While the game is silent, the last known moment of the event counts.
  status.forget();
  settings.hospitalNotificationAhead = 60;
  settings.travelAlarmAhead = "1";
  await become(["hospital notification 2940", "profile_travel alarm 2940", "travel notification 2980"]);

  // The travel section has a button for each kind of a flight's alert: none of them is given up for another.
  settings.dedicatedTravelCard = false;
  settings.travelNotificationType = "timer";
  settings.hospitalNotificationType = "alarm";
  await become(["profile_hospital alarm 2940", "profile_travel alarm 2940", "travel notification 2980"]);
  await status.alerts.toggle("travel");
  expect(await all()).toEqual(["profile_hospital alarm 2940"]);
});

test("what the player chose while the host was started anew reaches the alerts with the next page", async () => {
  const settings = the("SettingsProvider");
  await control("player", { player: "MaraQuill", hospital: 3000 });
  await opened();
  await status.alerts.toggle("hospital");
  await status.alerts.toggle("energy");
  page.dispose();
  settings.hospitalNotificationType = "alarm";
  settings.discreetNotifications = true;
  useStatus();
  page = new ProfilePageState();
  page.initState();
  const told = async () => [
    (await platform.notifications.pending()).map(({ title, body }) => `${title}: ${body}`),
    (await platform.alarms.pending()).map(({ message }) => message),
  ];
  await vi.waitFor(async () => expect(await told()).toEqual([["E: Full"], ["H"]]));
  settings.discreetNotifications = false;
  settings.manualAlarmSound = false;
  const usual = [["ZENDRA ENERGY: Your energy is full!"], ["ZENDRA KUVO Hospital"]];
  await vi.waitFor(async () => expect(await told()).toEqual(usual));
  await vi.waitFor(async () => expect(await platform.alarms.pending()).toMatchObject([{ silent: true }]));
});

test("the level at which the player wants an alert stays theirs, also while a bar ends below it", async () => {
  const settings = the("SettingsProvider");
  settings.energyNotificationValue = 1000;
  await opened();
  expect([status.statusModel?.energy?.maximum, settings.energyNotificationValue]).toEqual([expect.any(Number), 1000]);
});

test("nothing of a player is left for the next one", async () => {
  addFeatures([notifications, { anotherPlayer: () => the("SettingsProvider").forgetPlayer() }]);
  the("UserController").setUserDetails({ ...OwnProfileBasic.empty(), playerId: 1, userApiKey: game.key });
  the("SettingsProvider").drugNotificationType = "timer";
  await opened();
  await status.alerts.toggle("energy");
  await status.alerts.toggle("drugs");
  const theirs = page.events;
  const enter = async (name: string) => {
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
  await enter("PietNovice");
  expect(page.events.filter(({ event }) => theirs.some((one) => one.event === event))).toEqual([]);
  await vi.waitFor(async () => expect([await planned(), await platform.alarms.pending()]).toEqual([[], []]));
  // This one's faction still plans its crimes in the older way.
  the("SettingsProvider").playerInOCv2 = true;
  await enter("TobiasFenn");
  await vi.waitFor(() => expect(page.answer(ownCrime)?.advisory?.ocNamedStatusText).toContain("OC will be ready"));
});

test("a late answer to a former player isn't kept for the next one", async () => {
  the("UserController").setUserDetails({ ...OwnProfileBasic.empty(), playerId: 1, userApiKey: game.key });
  await opened();
  const answers: Record<string, string> = {
    "selections=events": '{"events":{"1":{"timestamp":9999999999,"event":"Theirs"}}}',
    "battlestats/graph": '{"status":true,"message":"","data":[{"strength":5,"timestamp":1}]}',
  };
  const held: (() => void)[] = [];
  instead = (url) => {
    const part = Object.keys(answers).find((one) => url.includes(one));
    return part ? new Promise((done) => held.push(() => done(reply(answers[part]!)))) : undefined;
  };
  const late = [page.getEvents(), downloadStatsChart()];
  await vi.waitFor(() => expect(held).toHaveLength(2));
  the("UserController").setUserDetails({ ...OwnProfileBasic.empty(), playerId: 2 });
  for (const answer of held) answer();
  await Promise.all(late);
  expect([await prefs.getEventsSave(), await prefs.getZendraStatsChartSave()]).toEqual([[], ""]);
});

test("the card order keeps the player's and gains what it lacks", () => {
  expect(completeOrder([], cardNames)).toEqual(cardNames);
  const stored: string[] = cardNames.filter((name) => name !== "Travel").toReversed();
  expect(completeOrder(stored, cardNames)).toEqual(stored.toSpliced(2, 0, "Travel"));
});
