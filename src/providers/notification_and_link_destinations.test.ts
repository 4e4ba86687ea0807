import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../host/testing.ts";
import { registerAndInitInstance, the } from "../config/registry.ts";
import { BarsStatusCooldownsModel } from "../models/chaining/bars_status_cooldowns_model.ts";
import { registerMock } from "../testing.ts";
import { clock } from "../utils/clock.ts";
import { timesOfLastActionAndResult } from "../utils/last_action.ts";
import { recordToasts } from "../utils/testing.ts";
import { NotificationAndLinkRouter } from "./notification_and_link_router.ts";
import { SettingsProvider } from "./settings_provider.ts";

let device: TestPlatform;
let settings: SettingsProvider;
let router: NotificationAndLinkRouter;
let openedPages: string[];
let resolveSettingsLoaded: () => void;

beforeEach(async () => {
  device = await createTestPlatform();
  openedPages = [];
  settings = registerAndInitInstance("SettingsProvider", new SettingsProvider());
  registerMock("Navigation", {
    pages: [],
    async openPage(name, pageProps) {
      const { highlight, destinationCountry } = pageProps as { highlight?: string; destinationCountry?: string };
      openedPages.push(
        highlight ? `${name} at ${highlight}` : destinationCountry ? `${name} for ${destinationCountry}` : name,
      );
    },
  });
  const openBrowser = vi.fn(async (tap: string, url: string, options?: { chainingPayload?: object | null }) => {
    const page = url.startsWith(`${device.config.gameSite}/`) ? url.slice(device.config.gameSite.length) : url;
    openedPages.push(`${tap} ${page}`);
    if (options?.chainingPayload) openedPages.push(JSON.stringify(options.chainingPayload));
    return true;
  });
  registerMock("WebViewProvider", { openBrowserPreference: openBrowser });
  registerMock("DrawerPageState", { currentSection: "profile" });
  registerMock("UserController", { playerId: 1, factionId: 10 });
  registerMock("PlayerNotesController", { getNoteForPlayer: () => ({ note: "Slow", color: "red" }) });
  router = new NotificationAndLinkRouter({
    whenAppLoaded: new Promise<void>((done) => {
      resolveSettingsLoaded = done;
    }),
    bringAppInFrontOfBrowser: () => void openedPages.push("app"),
    closeMenus: () => undefined,
    closeMenusAndDialogs: () => undefined,
    callSectionFromOutside: (section) => void openedPages.push(`section ${section}`),
  });
  resolveSettingsLoaded();
});
afterEach(() => device.end());

const factionPath = "/factions.php?step=your";
const getArmouryPath = (tab: string) => `${factionPath}&type=1#/tab=armoury&start=0&sub=${tab}`;
const getOpenedAttackPage = (id: number) => `notification /page.php?sid=attack&user2ID=${id}`;

test.each([
  ["travel", "notification /"],
  ["abroadStay", "notification /"],
  ["211", "notification /travelagency.php"],
  ["energy", "notification /gym.php"],
  ["nerve", "notification /crimes.php"],
  ["life", "notification /item.php#medical-items"],
  ["drugs", "notification /item.php#drugs-items"],
  ["hospital", "notification /"],
  ["racing", "notification /page.php?sid=racing"],
  ["events", "notification /events.php#/step=all"],
  ["refills", "notification /points.php"],
  ["stockMarket", "section stockMarket"],
  ["sendbird", "notification /"],
  ["zendraMessageId:77", "notification /messages.php#/p=read&ID=77"],
  ["zendraMessageId:0", "notification /messages.php"],
  ["zendraTradeId:5", "notification /trade.php#step=view&ID=5"],
  ["assistId:9###assistDetails:energy, travel and 211###bulkDetails:", getOpenedAttackPage(9)],
  ["lootId:4###bulkDetails:x", getOpenedAttackPage(4)],
  ["forums###12", "notification /forums.php#/p=threads&t=12"],
  // Contains "211", which is the whole payload of another notification.
  ["300-2110-1700000002111-#h#", getOpenedAttackPage(2110)],
  ["400-4", getOpenedAttackPage(4)],
  ["1700000000000##-88-##https://example.com/a?b=400-4", "notification https://example.com/a?b=400-4"],
  ["1700000000000##-88-##http://example.com/", "notification https://example.com/"],
  ["1700000000000##-88-##javascript:alert(1)", "app"],
  ["1700000000000##-88-##", "app"],
  ["constructor", "app"],
  ["my energy", "app"],
])("opens the right page for the notification %s: %s", async (payload, expected) => {
  await router.openNotificationPayload(payload);
  expect(openedPages).toEqual([expected]);
});

test("opens a series of attacks on several NPCs with a note, whatever characters their names contain", async () => {
  await router.openNotificationPayload("499-4,15-Ann%2DLee,100%25 Bob-18:30 ZCT");
  const [page, payload] = openedPages;
  expect(page).toBe("chainShort /page.php?sid=attack&user2ID=4");
  expect(JSON.parse(payload!)).toMatchObject({
    attackIdList: ["4", "15"],
    attackNameList: ["Ann-Lee", "100% Bob"],
    attackNotesList: ["Attacks due to commence at 18:30 ZCT!", ""],
    attackNotesColorList: ["green", "green"],
  });
});

test.each([
  ["itemsOwn", "notification /item.php#boosters-items"],
  ["itemsFaction", `notification ${getArmouryPath("boosters")}`],
  ["factionMain", `notification ${factionPath}`],
  ["app", "app"],
])("opens what the player chose for a cooldown's notification: %s", async (choice, expected) => {
  settings.boosterNotificationTapAction = choice;
  await router.openNotificationPayload("booster");
  expect(openedPages).toEqual([expected]);
});

test.each<[string | null, number, string]>([
  ["Japan", 20, "ForeignStockPage for Japan"],
  ["Japan", -3000, "ForeignStockPage for Japan"],
  ["Zendra", 3000, "notification /"],
  ["Zendra", 20, "notification /"],
  ["Zendra", -3000, "notification /"],
  [null, 0, "notification /"],
])("opens the foreign stocks for a flight to %s that lands in %i s: %s", async (destination, secondsLeft, expected) => {
  settings.travelNotificationTapAction = "foreignStocks";
  settings.travelLiveActivityTapAction = "foreignStocks";
  const travel = { destination, timestamp: clock.getEpochSeconds() + secondsLeft, departed: 0, timeLeft: 0 };
  const state = destination ? { ...BarsStatusCooldownsModel.createEmptyRecord(), travel } : null;
  registerMock("OwnStatusController", { fetchStatus: async () => state, statusModel: null });
  for (const payload of ["travel", "liveTravel"]) {
    openedPages.length = 0;
    await router.openNotificationPayload(payload);
    await vi.waitFor(() => expect(openedPages.filter((one) => one !== "app")).toEqual([expected]));
  }
});

test.each<[string, string, { single?: boolean; section?: boolean; faction?: number; canRead?: boolean }]>([
  ["3", "section chaining", {}],
  ["1", "section chaining", {}],
  ["1", getOpenedAttackPage(42), { single: true }],
  ["3", "section chaining", { single: true }],
  ["3", getOpenedAttackPage(42), { section: false }],
  ["3", getOpenedAttackPage(42), { faction: 0 }],
  ["3", getOpenedAttackPage(42), { canRead: false }],
])("opens the right page for %s retaliation targets: %s with %j", async (count, expected, choices) => {
  const { single = false, section = true, faction: factionId = 10, canRead = true } = choices;
  settings.setSingleRetaliationOpensBrowser(single);
  settings.setRetaliationSectionEnabled(section);
  registerMock("UserController", { factionId });
  registerMock("RetalsController", { updateRetals: async () => canRead });
  await router.openPushNotification({ channelId: "Alerts retals medium s", assistId: "42", bulkDetails: count });
  await vi.waitFor(() => expect(openedPages).toEqual([expected]));
});

test.each([
  [{ channelId: "Alerts abroad stay long" }, "notification /"],
  [{ channelId: "Alerts messages medium", zendraMessageId: "3" }, "notification /messages.php#/p=read&ID=3"],
  [{ channelId: "Alerts assists no-vib s", assistId: "42" }, getOpenedAttackPage(42)],
  [{ sendbird: "{}", message: "Ann: hi" }, "notification /"],
  [{ channelId: "Alerts test short" }, "app"],
])("opens the same page for the push %j as for its notification", async (data, expected) => {
  await router.openPushNotification(data as Record<string, string>);
  expect(openedPages).toEqual([expected]);
});

test.each([
  ["open_zendra", "quickItem /"],
  ["open_gym", "quickItem /gym.php"],
  ["open_crimes", "quickItem /crimes.php"],
  ["open_travel", "quickItem /travelagency.php"],
  ["kuvoWidget://energy:box:clicked", "notification /gym.php"],
  ["kuvoWidget://drug:clicked", "notification /item.php#drugs-items"],
  ["kuvoWidget://medical:clicked", "notification /item.php#medical-items"],
  ["zendrakuvo://travel", "section travel"],
  ["zendrakuvo://settings/", "section settings"],
  ["zendrakuvo://GAME/gym.php?a=1#b", "deeplink /gym.php?a=1#b"],
  // Links from outside the app can't open other websites. They open the game's home page instead.
  ["zendrakuvo://example.com/gym.php", "deeplink /"],
  ["zendrakuvo://travelling.example.com", "deeplink /"],
  ["open_anything", "app"],
])("opens the right page for the link %s: %s", async (link, expected) => {
  await router.openLinkOrQuickAction(link.replace("GAME", new URL(device.config.gameSite).host));
  expect(openedPages).toEqual([expected]);
});

test("opens the faction's armoury from a cooldown widget if the player chose that", async () => {
  settings.appwidgetCooldownTapOpenBrowserDestination = "faction";
  await router.openLinkOrQuickAction("kuvoWidget://booster:clicked");
  expect(openedPages).toEqual([`notification ${getArmouryPath("boosters")}`]);
});

test("opens pages of the app in front of the browser", async () => {
  for (const payload of ["restocks", "scriptupdate"]) await router.openNotificationPayload(payload);
  await router.openLinkOrQuickAction("kuvoWidget://shortcuts:clicked");
  await router.openLinkOrQuickAction("zendrakuvo://settings/browser?highlight=clear-cache");
  expect(openedPages).toEqual([
    "app",
    "ForeignStockPage",
    "app",
    "UserScriptsPage",
    "app",
    "ShortcutsPage",
    "section settings",
    "SettingsBrowserPage at clear-cache",
  ]);
});

test.each([
  [{ flagPressed: true, shortTap: true }, ["short /travelagency.php"]],
  [{ flagPressed: true, shortTap: false }, ["long /travelagency.php"]],
  [undefined, []],
])("opens the travel agency if the stocks page closes with %j: %j", async (answer, expected) => {
  registerMock("Navigation", { pages: [], openPage: async () => answer as never });
  await router.openNotificationPayload("restocks");
  await vi.waitFor(() => expect(openedPages).toEqual(["app", ...expected]));
});

test("keeps a notification if the user stays on the web page in front", async () => {
  const notification = { purpose: "alert", id: 901, title: "", body: "", payload: "energy" };
  await device.notifications.show({ ...notification, channel: { id: "alerts", name: "", description: "" } });
  for (const isOpened of [false, true]) {
    registerMock("WebViewProvider", { openBrowserPreference: async () => isOpened });
    await router.openNotification(notification);
    expect(await device.notifications.getShownNotifications()).toHaveLength(isOpened ? 0 : 1);
  }
});

test("holds notifications back until the settings are loaded, then follows these settings", async () => {
  const earlyRouter = new NotificationAndLinkRouter({
    whenAppLoaded: new Promise<void>((done) => {
      resolveSettingsLoaded = done;
    }),
    bringAppInFrontOfBrowser: () => undefined,
    closeMenus: () => undefined,
    closeMenusAndDialogs: () => undefined,
    callSectionFromOutside: () => undefined,
  });
  earlyRouter.startListening();
  const response = { purpose: "alert", id: 901 };
  device.context.emitToHostAndClient("notification.response", { ...response, payload: "drugs" });
  device.context.emitToHostAndClient("notification.response", { ...response, payload: "nerve", actionId: "mute" });
  await new Promise((done) => setTimeout(done, 20));
  expect(openedPages).toEqual([]);
  settings.drugsNotificationTapAction = "factionMain";
  resolveSettingsLoaded();
  await vi.waitFor(() => expect(openedPages).toEqual([`notification ${factionPath}`]));
});

test.each<[string, () => void, string[]]>([
  ["waits", () => undefined, ["section chaining"]],
  ["taps on something else", () => Object.assign(timesOfLastActionAndResult, { at: performance.now() + 1000 }), []],
  ["goes to another section", () => registerMock("DrawerPageState", { currentSection: "targets" as never }), []],
  ["goes to the browser", () => Object.assign(the("WebViewProvider"), { browserShowInForeground: true }), []],
  ["signs in as somebody else", () => registerMock("UserController", { playerId: 2, factionId: 20 }), []],
])("opens a slow alert only if the player %s: %j", async (_, actAsPlayer, expected) => {
  timesOfLastActionAndResult.at = Number.NEGATIVE_INFINITY;
  let respond: (canRead: boolean) => void = () => undefined;
  const update = () =>
    new Promise<boolean>((done) => {
      respond = done;
    });
  registerMock("RetalsController", { updateRetals: update });
  const toasts = recordToasts(({ text }) => text);
  void router.openNotificationPayload("retalId:42###retalsNumber:3");
  await vi.waitFor(() => expect(toasts).toEqual(["Opening your alert..."]));
  actAsPlayer();
  respond(true);
  await new Promise((done) => setTimeout(done));
  expect(openedPages).toEqual(expected);
});
