import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../host/testing.ts";
import { provide, registerAndInitInstance, the } from "../../config/registry.ts";
import type { BrowserTapType } from "../../models/browser/browser_tap_type.ts";
import type { ChainingPayload } from "../../models/browser/chaining_payload.ts";
import type { WebViewFull, WebViewPage } from "../../models/browser/web_view_page.ts";
import { getGameUrl } from "../../services/open_link.ts";
import { prefs } from "../../services/prefs.ts";
import { registerMock } from "../../testing.ts";
import { clock } from "../../utils/clock.ts";
import { recordToasts } from "../../utils/testing.ts";
import type { ToastRequest } from "../../utils/toasts.ts";
import { PeriodicExecutionController } from "../periodic_execution_controller.ts";
import { SettingsProvider } from "../settings_provider.ts";
import type { AppTheme } from "../theme_provider.ts";
import { showChatsScript } from "./chat_scripts.ts";
import { WebViewProvider } from "./web_view_provider.ts";

const hourMs = 3_600_000;
const startTime = Date.UTC(2026, 4, 1);
const chainingPayload: ChainingPayload = {
  attackIdList: ["7"],
  attackNameList: ["Otter"],
  attackNotesList: [null],
  attackNotesColorList: [null],
  showNotes: true,
  showBlankNotes: false,
  showOnlineFactionWarning: false,
};

/** A fake web page that records the calls it receives. */
function createFakePage(properties: WebViewFull, openViewId?: string) {
  const page = {
    properties,
    openViewId,
    currentUrl: properties.url,
    pageTitle: "",
    chatRemovalActive: properties.chatRemovalActive,
    chainingPayload: properties.chainingPayload,
    wasChatRemovedBeforeFullScreen: false,
    state: "running" as "running" | "paused" | "gone",
    forbids: "",
    questions: { first: undefined, isBlocking: false, cancelFirst: () => false },
    loadFromExterior: vi.fn((_omitHistory: boolean, url: string) => {
      page.currentUrl = url;
    }),
    waitUntilLeft: async () => true,
    flushPendingHistory: () => undefined,
    assessErrorCases: async () => undefined,
    closeFindBarIfOpen: () => false,
    leaveFullScreenOfWebPage: () => false,
    confirmClosing: async () => true,
    runScript: vi.fn(async () => 123),
    pauseThisWebview: async () => setState("paused"),
    resumeThisWebview: async () => setState("running"),
    publishTabState: vi.fn(async () => undefined),
    lockedTabShouldCancelsNavigation: (target: string) => target === page.forbids,
    convertToChainingBrowser: vi.fn(),
    nextChainAttack: vi.fn(),
    cancelChainingBrowser: async () => {
      page.chainingPayload = null;
    },
    clearLocalStorageAndOpenHomePage: vi.fn(async () => undefined),
    dispose: () => setState("gone"),
  };
  function setState(state: typeof page.state) {
    page.state = state;
  }
  return page;
}
type FakePage = ReturnType<typeof createFakePage>;

const createFakeEngine = () => ({
  getViewIds: vi.fn(async (): Promise<string[]> => []),
  dispose: vi.fn(async () => undefined),
  resumeAllTabs: vi.fn(async () => undefined),
  pauseAllTabs: vi.fn(async () => undefined),
  deleteAllCookies: vi.fn(async () => undefined),
  clearCache: async () => undefined,
  restoreGameSession: vi.fn(async () => undefined),
  deleteStoredGameSessionCopy: vi.fn(async () => undefined),
});

let platform: TestPlatform;
let browser: WebViewProvider;
let pages: FakePage[];
let toasts: ToastRequest[];
let engine: ReturnType<typeof createFakeEngine>;

/** Starts the app. With the folder of an earlier run, the app uses its data. */
async function startApp(folder?: string) {
  platform = await createTestPlatform(folder === undefined ? {} : { folder });
  clock.stopAt(startTime);
  pages = [];
  toasts = recordToasts((toast) => toast);
  engine = createFakeEngine();
  Object.defineProperty(platform, "webViews", { value: engine });
  provide("SettingsProvider", () => new SettingsProvider());
  registerAndInitInstance("PeriodicExecutionController", new PeriodicExecutionController());
  provide("WebViewPageFactory", () => ({
    create(...args) {
      const page = createFakePage(...args);
      pages.push(page);
      return page as unknown as WebViewPage;
    },
  }));
  browser = new WebViewProvider();
  await browser.restorePreferences();
}

const viewOptions = { initUrl: null, restoreSessionCookie: false };

/** Creates the browser's view. */
async function createBrowserView({ useTabsFullBrowser = true } = {}) {
  await browser.initialiseMain(viewOptions);
  await browser.initialiseSecondary({ useTabsFullBrowser });
}

/** Starts the app again with the saved data, as after it was killed. */
async function restartApp() {
  const { folder } = platform;
  await prefs.getWebViewMainTab();
  await startApp(folder);
}

/** Opens the browser with the main tab and a further tab for each name, which becomes the tab's path and title. */
async function openTabs(...names: string[]) {
  await createBrowserView();
  for (const name of names) browser.addTab({ url: getGameUrl(name), pageTitle: name });
}
const getTitles = () => browser.tabList.map((tab) => tab.pageTitle);
const getCurrentTab = () => browser.tabList[browser.currentTab]!;
const reportVisit = (url: string, tab = getCurrentTab()) => browser.reportTabLoadUrl(tab.webViewKey, url);
const getPage = (index: number) => browser.tabList[index]!.webView as unknown as FakePage;
const waitForPromises = () => new Promise((done) => setTimeout(done));

beforeEach(() => startApp());
afterEach(async () => {
  clock.reset();
  await platform.end();
});

test("restores all tabs after the app was killed", async () => {
  await openTabs("a", "b", "c");
  const [, a, b, c] = browser.tabList;
  for (const page of ["one", "two", "three"]) reportVisit(getGameUrl(page), b);
  browser.reportTabPageTitle(b!.webViewKey, "Third page");
  browser.activateTab(2);
  browser.tryGoBack();
  browser.toggleTabLock(a!, { forceLock: true, isLockFull: true });
  browser.setTabCustomName(c!, "Mine", true, false);
  browser.reportChatRemovalChange(true, false);
  const toComparableTab = (tab: typeof a) => ({
    ...tab,
    webPageCreationOptions: 0,
    webView: 0,
    initialLoadDone: 0,
    tabUid: tab!.tabUid,
  });
  const savedTabs = browser.tabList.map(toComparableTab);
  const uid = getCurrentTab().tabUid;

  await restartApp();
  await browser.initialiseMain(viewOptions);
  // Reports a visited URL before all tabs are restored. The save after that must not remove the missing tabs.
  reportVisit(getGameUrl(""), browser.tabList[0]);
  await restartApp();
  await createBrowserView();
  expect(browser.tabList.slice(1).map(toComparableTab)).toEqual(savedTabs.slice(1));
  expect(getCurrentTab()).toMatchObject({ tabUid: uid, url: getGameUrl("two"), historyBack: [getGameUrl("one")] });
  // Expects only the main tab and the visible tab, 2, to be loaded.
  expect(browser.tabList.map((tab) => tab.sleepTab)).toEqual([false, true, false, true]);
});

test("continues the web pages that are still open after a reload of the app, the visible one first", async () => {
  await openTabs("a", "b", "c", "d");
  browser.activateTab(3);
  const [main, a, b, c] = browser.tabList.map(({ tabUid }) => `${tabUid}.former key`);
  await restartApp();
  engine.getViewIds.mockResolvedValue(["closed tab.former key", a!, b!, c!, main!]);
  await createBrowserView();
  expect(pages.map(({ openViewId, state }) => [openViewId, state])).toEqual([
    [main, "paused"],
    [c, "running"],
    [a, "paused"],
    [b, "paused"],
  ]);
  expect(browser.tabList.map((tab) => tab.sleepTab)).toEqual([false, false, false, false, true]);
  expect(engine.dispose.mock.calls).toEqual([["closed tab.former key"]]);
  browser.rebuildUnresponsiveWebView(null);
  expect(pages.at(-1)!.openViewId).toBeUndefined();
});

test("keeps tabs that were opened during the restore, and the visible tab", async () => {
  await openTabs("a", "b");
  browser.activateTab(2);
  await restartApp();
  await browser.initialiseMain(viewOptions);
  browser.addTab({ pageTitle: "new" });
  browser.activateTab(1);
  await browser.initialiseSecondary({ useTabsFullBrowser: true });
  expect([getTitles(), getCurrentTab().pageTitle]).toEqual([["", "a", "b", "new"], "new"]);
});

test("shows a link that was opened during the restore instead of the last visible tab", async () => {
  await openTabs("a");
  browser.activateTab(1);
  await restartApp();
  browser.browserShowInForeground = true;
  const opening = browser.openBrowserPreference("short", getGameUrl("link"));
  await waitForPromises();
  await browser.initialiseMain(viewOptions);
  await opening;
  await browser.initialiseSecondary({ useTabsFullBrowser: true });
  expect([browser.currentTab, getPage(0).currentUrl]).toEqual([0, getGameUrl("link")]);
});

test.each([
  ["no JSON", "{broken", []],
  ["no list", '{"tabsSave":7}', []],
  ["a value of another kind", '{"tabsSave":[{"url":7,"pageTitle":"a"},5,{"pageTitle":"b","tabKey":"x"}]}', ["a", "b"]],
  ["one uid twice", '{"tabsSave":[{"tabUid":"u","pageTitle":"a"},{"tabUid":"u","pageTitle":"b"}]}', ["a", "b"]],
])("restores the readable tabs from a saved list with %s", async (_, saved, expected) => {
  await prefs.setWebViewMainTab(saved);
  await prefs.setWebViewSecondaryTabs(saved);
  await prefs.setWebViewLastActiveTab(7);
  await createBrowserView();
  expect(getTitles().slice(1)).toEqual(expected);
  expect(new Set(browser.tabList.map((tab) => tab.tabUid)).size).toBe(expected.length + 1);
  expect([browser.currentTab, getCurrentTab().sleepTab]).toEqual([0, false]);
});

test("moves the game's tabs to its website once the user has corrected the website's address", async () => {
  Object.assign(platform.config, { gameSite: "https://www.wrong.test" });
  await openTabs("a");
  reportVisit(getGameUrl("b"), browser.tabList[1]);
  reportVisit(getGameUrl("c"), browser.tabList[1]);
  // The owner of the misspelt address leads visitors on to another website.
  reportVisit("https://advertising.test/", browser.tabList[0]);
  await restartApp();
  await createBrowserView();
  expect(browser.tabList.map(({ url, historyBack }) => [url, historyBack])).toEqual([
    [getGameUrl(""), ["https://advertising.test/"]],
    [getGameUrl("c"), [getGameUrl("b")]],
  ]);
});

test("opens the game if an earlier version has saved its website's misspelt address", async () => {
  await prefs.setWebViewMainTab('{"tabsSave":[{"url":"https://www.wrong.test/"}]}');
  await createBrowserView();
  expect(getCurrentTab()).toMatchObject({ url: getGameUrl(""), historyBack: ["https://www.wrong.test/"] });
});

test("keeps saved tabs unloaded while the user has disabled tabs", async () => {
  await openTabs("a");
  browser.activateTab(1);
  await restartApp();
  the("SettingsProvider").changeUseTabsFullBrowser(false);
  clock.step(99 * 24 * hourMs);
  await createBrowserView({ useTabsFullBrowser: false });
  browser.assessPeriodidTabRemovalOnLaunch();
  expect([browser.currentTab, browser.tabList[1]!.sleepTab]).toEqual([0, true]);
  await restartApp();
  the("SettingsProvider").changeUseTabsFullBrowser(true);
  clock.step(100 * 24 * hourMs);
  await createBrowserView();
  browser.assessPeriodidTabRemovalOnLaunch();
  await waitForPromises();
  expect(getTitles()).toEqual(["", "a"]);
});

test.each([
  { current: 2, remove: 1, left: ["", "b", "c"], shown: "b" },
  { current: 3, remove: 1, left: ["", "b", "c"], shown: "c" },
  { current: 2, remove: 2, left: ["", "a", "c"], shown: "a" },
  { current: 1, remove: 3, left: ["", "a", "b"], shown: "a" },
  { current: 1, remove: 0, left: ["", "a", "b", "c"], shown: "a" },
  { current: 1, remove: 9, left: ["", "a", "b", "c"], shown: "a" },
])(
  "shows '$shown' after tab $remove is removed while tab $current is visible",
  async ({ current: visibleIndex, remove, left, shown }) => {
    await openTabs("a", "b", "c");
    browser.activateTab(visibleIndex);
    const page = browser.tabList[remove]?.webView as FakePage | undefined;
    browser.removeTab({ position: remove });
    await waitForPromises();
    expect([getTitles(), getCurrentTab().pageTitle]).toEqual([left, shown]);
    expect(page?.state === "gone").toBe(left.length === 3);
    expect(getPage(browser.currentTab).state).toBe("running");
  },
);

test("loads a tab when it is shown, and runs only the visible page", async () => {
  await openTabs("a");
  browser.duplicateTab(1);
  const duplicatedTab = browser.tabList[2]!;
  expect([duplicatedTab.sleepTab, duplicatedTab.url]).toEqual([true, getGameUrl("a")]);
  const oldKey = duplicatedTab.webViewKey;
  browser.activateTab(2);
  await waitForPromises();
  expect([getPage(2).properties.key, getPage(2).state, getPage(0).state]).toEqual([oldKey, "running", "paused"]);
  reportVisit(getGameUrl("a"), duplicatedTab);
  reportVisit(getGameUrl("x"), duplicatedTab);
  expect([duplicatedTab.historyBack, browser.tabList[1]!.historyBack]).toEqual([[getGameUrl("a")], []]);

  duplicatedTab.webViewUnresponsive = true;
  const crashedPage = getPage(2);
  browser.activateTab(0);
  browser.activateTab(2);
  expect([crashedPage.state, getPage(2).properties.url]).toEqual(["gone", getGameUrl("x")]);
  expect(duplicatedTab.webViewKey).not.toBe(oldKey);
  browser.reportTabLoadUrl(oldKey, getGameUrl("late"));
  expect(duplicatedTab.url).toBe(getGameUrl("x"));

  // Opens a link in a tab whose web page has crashed. The new web page has to load the link.
  browser.tabList[0]!.webViewUnresponsive = true;
  browser.loadMainTabUrl(getGameUrl("link"));
  expect([getPage(0).currentUrl, browser.currentTab]).toEqual([getGameUrl("link"), 0]);
});

test("removes the game's pages from all tabs after a logout, but keeps other websites", async () => {
  await openTabs("a", "b");
  browser.addTab({ url: "https://wiki.example/" });
  browser.activateTab(2);
  const [main, , shown, wiki] = browser.loadedPages;
  browser.reloadGamePages();
  const states = [main, shown, wiki].map((page) => (page as unknown as FakePage).state);
  expect(states).toEqual(["gone", "gone", "running"]);
  expect(browser.tabList.map(({ sleepTab }) => sleepTab)).toEqual([true, true, false, false]);
  expect([getPage(2).properties.url, getPage(2).state]).toEqual([getGameUrl("b"), "running"]);
});

test("ends the former user's series of attacks in the main tab", async () => {
  await browser.initialiseMain({ ...viewOptions, chainingPayload });
  browser.addTab({ shouldActivate: true });
  browser.cancelChainingBrowser();
  browser.reloadGamePages();
  browser.activateTab(0);
  expect(getPage(0).properties).toMatchObject({ chainingPayload: null });
});

test("unloads tabs unused for a day when the browser is hidden, up to the first used tab", async () => {
  await createBrowserView();
  for (const hours of [30, 1, 48]) browser.addTab({ lastUsedTime: startTime - hours * hourMs });
  browser.browserShowInForeground = false;
  expect(browser.tabList.map((tab) => tab.sleepTab)).toEqual([false, true, false, false]);
});

test("keeps a tab loaded that was used today, even if it loaded nothing since yesterday", async () => {
  await openTabs("a");
  browser.activateTab(1);
  clock.step(30 * hourMs);
  browser.browserShowInForeground = true;
  browser.activateTab(0);
  browser.browserShowInForeground = false;
  expect(browser.tabList[1]!.sleepTab).toBe(false);
});

test.each([
  { range: "any", locked: false, left: ["", "locked"] },
  { range: "any", locked: true, left: [""] },
  { range: "oneDay", locked: false, left: ["", "locked", "23 h", "never shown"] },
  { range: "oneDay", locked: true, left: ["", "23 h", "never shown"] },
] as const)(
  "removes unused tabs: time range $range, including locked tabs: $locked",
  async ({ range, locked, left }) => {
    await createBrowserView();
    browser.addTab({ pageTitle: "locked", isLocked: true, lastUsedTime: startTime - 99 * hourMs });
    browser.addTab({ pageTitle: "25 h", lastUsedTime: startTime - 25 * hourMs });
    browser.addTab({ pageTitle: "23 h", lastUsedTime: startTime - 23 * hourMs });
    browser.addTab({ pageTitle: "never shown" });
    browser.activateTab(1);
    browser.tabList[1]!.lastUsedTime = startTime - 99 * hourMs;
    browser.wipeTabs(locked, range);
    expect([getTitles(), browser.currentTab]).toEqual([left, 0]);
  },
);

test.each([
  { days: 1, shown: "b" },
  { days: 8, shown: "" },
])("removes unused tabs at the start after $days days, and then shows '$shown'", async ({ days, shown }) => {
  await openTabs("a", "b");
  browser.tabList[1]!.lastUsedTime = startTime - 200 * hourMs;
  browser.activateTab(2);
  await restartApp();
  clock.step(days * 24 * hourMs);
  await createBrowserView();
  browser.assessPeriodidTabRemovalOnLaunch();
  await waitForPromises();
  expect([getTitles(), getCurrentTab().pageTitle]).toEqual([shown ? ["", "b"] : [""], shown]);
});

test.each(["open", "not open yet"])(
  "clears all tabs and data, and leaves the main tab on the home page: browser %s",
  async (state) => {
    await openTabs("a");
    browser.activateTab(1);
    reportVisit(getGameUrl("gym.php"), browser.tabList[0]);
    await prefs.setWebViewSessionCookie("secret");
    if (state !== "open") await restartApp();
    await browser.clearCacheAndTabs();
    expect(engine.deleteAllCookies).toHaveBeenCalled();
    expect(engine.deleteStoredGameSessionCopy).toHaveBeenCalled();
    if (state === "open") {
      expect(getPage(0).clearLocalStorageAndOpenHomePage).toHaveBeenCalled();
      reportVisit(getGameUrl(""));
    }
    await restartApp();
    await createBrowserView();
    expect([getTitles(), getCurrentTab().url, await prefs.getWebViewSessionCookie()]).toEqual([
      [""],
      getGameUrl(""),
      "",
    ]);
  },
);

test("groups locked tabs after the main tab", async () => {
  await openTabs("a", "b", "c");
  const [main, a, , c] = browser.tabList;
  browser.activateTab(3);
  browser.verticalMenuCurrentIndex = 2;
  const toggleLock = (tab: typeof a) => browser.toggleTabLock(tab!);
  toggleLock(a);
  toggleLock(browser.tabList[2]);
  expect(getTitles()).toEqual(["", "a", "b", "c"]);
  toggleLock(a);
  expect(getTitles()).toEqual(["", "b", "a", "c"]);
  toggleLock(c);
  expect(getTitles()).toEqual(["", "b", "c", "a"]);
  toggleLock(main);
  expect([main!.isLocked, getCurrentTab().pageTitle, browser.verticalMenuCurrentIndex]).toEqual([false, "c", 1]);

  browser.reorderTabs(3, 1);
  expect([getTitles(), toasts.length]).toEqual([["", "b", "c", "a"], 1]);
  browser.reorderTabs(1, 2);
  browser.reorderTabs(1, 0);
  browser.reorderTabs(0, 1);
  expect([getTitles(), getCurrentTab().pageTitle]).toEqual([["", "c", "b", "a"], "c"]);

  browser.toggleTabLock(c!, { forceLock: true, isLockFull: true });
  browser.toggleTabLock(c!);
  expect([c!.isLocked, c!.isLockFull]).toEqual([false, false]);
});

test("keeps a separate history for each tab", async () => {
  await createBrowserView();
  const getStatsUrl = (id: number) => getGameUrl(`personalstats.php?ID=${id}`);
  const getHistoryAndUrl = () => [getCurrentTab().historyBack, getCurrentTab().url, getCurrentTab().historyForward];
  const [a, b, c] = ["a", "b", "c"].map(getGameUrl) as [string, string, string];
  reportVisit(a);
  expect(getHistoryAndUrl()).toEqual([[], a, []]);
  reportVisit(b);
  reportVisit(c);
  expect(browser.tryGoBack()).toBe(true);
  expect(getHistoryAndUrl()).toEqual([[a], b, [c]]);
  expect(getPage(0).loadFromExterior).toHaveBeenLastCalledWith(true, b, "back");
  getPage(0).forbids = a;
  expect(browser.tryGoBack()).toBe(false);
  expect(browser.tryGoForward()).toBe(true);
  expect(getHistoryAndUrl()).toEqual([[a, b], c, []]);
  expect([browser.tryGoForward(), toasts.at(-1)?.text]).toEqual([false, "Can't go forward!"]);
  getPage(0).forbids = "";
  reportVisit(c);
  browser.tryGoBack();
  browser.tryGoBack();
  // Simulates a user who stays on a web page that asked before leaving.
  browser.restoreTabAfterCanceledNavigation(getCurrentTab().webViewKey);
  expect(getHistoryAndUrl()).toEqual([[a, b], c, []]);

  for (const page of [getStatsUrl(1), getStatsUrl(2), getStatsUrl(3), a]) reportVisit(page);
  expect(getCurrentTab().historyBack).toEqual([a, b, c, getStatsUrl(3)]);
  browser.tryGoBack();
  reportVisit(getStatsUrl(3));
  expect([getCurrentTab().historyForward, getCurrentTab().historyBack]).toEqual([[], [a, b, c]]);
});

test("returns from a failed bust to the jail, without another attempt", async () => {
  await createBrowserView();
  const jailUrl = getGameUrl("jailview.php");
  reportVisit(jailUrl);
  const page = Object.assign(getPage(0), { currentUrl: getGameUrl("jailview.php?XID=7&action=rescue&step=breakout1") });
  expect(browser.returnBackPagesNumber()).toBe(1);
  browser.tryGoBack();
  expect(page.loadFromExterior).toHaveBeenLastCalledWith(true, jailUrl, "back");
});

test("busts only once in a new tab, and shows the jail after going back or a restart", async () => {
  await createBrowserView();
  const [bustUrl, jailUrl] = [
    getGameUrl("jailview.php?XID=7&action=rescue&step=breakout1"),
    getGameUrl("jailview.php"),
  ];
  browser.addTab({ url: bustUrl, shouldActivate: true });
  expect(getPage(1).properties.url).toBe(bustUrl);
  browser.tryGoBack();
  expect(getPage(1).loadFromExterior).toHaveBeenLastCalledWith(true, jailUrl, "back");
  await restartApp();
  await createBrowserView();
  expect(getPage(1).properties.url).toBe(jailUrl);
});

test("keeps addresses that a web page has replaced by itself out of the history, and the user's own in it", async () => {
  await createBrowserView();
  const tab = getCurrentTab();
  const [a, b, forwarding, forwardingToo, target] = ["a", "b", "c", "d", "e"].map(getGameUrl) as string[];
  for (const url of [a!, b!, forwarding!]) reportVisit(url);
  browser.reportTabLoadUrl(tab.webViewKey, target!, [forwarding!, forwardingToo!]);
  expect([tab.historyBack, tab.url]).toEqual([[a, b], target]);
  browser.tryGoBack();
  browser.reportTabLoadUrl(tab.webViewKey, `${b}#top`, [b!]);
  expect([tab.historyBack, tab.url, tab.historyForward]).toEqual([[a], `${b}#top`, [target]]);
  // The tab hasn't reported the page that was replaced here.
  browser.reportTabLoadUrl(tab.webViewKey, target!, [forwarding!]);
  expect(tab.historyBack).toEqual([a, `${b}#top`]);
});

test("limits a history to 25 pages, and removes repeated pages first", async () => {
  await createBrowserView();
  const tab = getCurrentTab();
  tab.historyBack = [...Array(23).keys()]
    .map((n) => getGameUrl(`${n}`))
    .concat(getGameUrl(""), getGameUrl("index.php"));
  reportVisit(getGameUrl("last"));
  reportVisit(getGameUrl("next"));
  expect([tab.historyBack.length, tab.historyBack[0], tab.historyBack.at(-1)]).toEqual([
    25,
    getGameUrl("0"),
    getGameUrl("last"),
  ]);
  reportVisit(getGameUrl("after"));
  expect([tab.historyBack.length, tab.historyBack[0]]).toEqual([25, getGameUrl("1")]);
});

test("pauses a background page when it reports its title", async () => {
  await openTabs("a");
  browser.reportTabPageTitle(browser.tabList[1]!.webViewKey, "loaded");
  await waitForPromises();
  expect([getPage(0).state, getPage(1).state]).toEqual(["running", "paused"]);
});

// Opening links in the browser.

test("ignores a second tap on the same link right after the first", async () => {
  await openTabs();
  const openLink = (name: string) => browser.openBrowserPreference("short", getGameUrl(name));
  await openLink("a");
  getPage(0).currentUrl = getGameUrl("elsewhere");
  clock.step(1000);
  await openLink("a");
  expect(getPage(0).currentUrl).toBe(getGameUrl("elsewhere"));
  await openLink("b");
  expect(getPage(0).currentUrl).toBe(getGameUrl("b"));
  clock.step(1600);
  await openLink("b");
  expect([getPage(0).currentUrl, browser.browserShowInForeground]).toEqual([getGameUrl("b"), true]);
});

test.each<[BrowserTapType, string]>([
  ["short", "fullScreenByShortTap"],
  ["long", "fullScreenByLongTap"],
  ["chainShort", "fullScreenByShortChainingTap"],
  ["chainLong", "fullScreenByLongChainingTap"],
  ["notification", "fullScreenByNotificationTap"],
  ["deeplink", "fullScreenByDeepLinkTap"],
  ["quickItem", "fullScreenByQuickItemTap"],
])("opens a link in full screen by the setting for its kind of tap: %s", async (tap, setting) => {
  await openTabs();
  const settings = the("SettingsProvider") as unknown as Record<string, boolean>;
  settings.fullScreenByLongTap = false;
  await browser.openBrowserPreference(tap, getGameUrl("a"));
  expect(browser.currentUiMode).toBe("window");
  settings[setting] = true;
  clock.step(1500);
  await browser.openBrowserPreference(tap, getGameUrl("a"));
  expect(browser.currentUiMode).toBe("fullScreen");
});

test("opens links in another browser if the user has chosen that", async () => {
  await openTabs();
  await prefs.setDefaultBrowser("external");
  // Uses a long tap, which normally switches to full screen. Here it must not, because the user's browser allows only
  // one of the two per tap: opening a window or full screen.
  await browser.openBrowserPreference("long", "https://example.com/");
  clock.step(1500);
  await browser.openBrowserPreference("short", "strange:thing");
  expect([platform.deviceCalls.openedUrls, browser.browserShowInForeground]).toEqual([["https://example.com/"], false]);
  expect(browser.currentUiMode).toBe("window");
});

test("opens the first link in the main tab", async () => {
  const opening = browser.openBrowserPreference("chainShort", getGameUrl("x"), {
    chainingPayload,
  });
  await vi.waitFor(() => expect(browser.browserShowInForeground).toBe(true));
  await browser.initialiseMain({ ...browser.stackView!, restoreSessionCookie: false });
  await opening;
  expect(pages.map(({ properties }) => properties)).toMatchObject([{ url: getGameUrl("x") }]);
  expect(getPage(0).convertToChainingBrowser).toHaveBeenCalledWith(chainingPayload);
});

test("leaves the last session's page for the first link as at any other time", async () => {
  const [previous, saved, next, link] = ["a", "b", "c", "link"].map(getGameUrl);
  const savedTab = { url: saved, pageTitle: "B", historyBack: [previous], historyForward: [next] };
  await prefs.setWebViewMainTab(JSON.stringify({ tabsSave: [savedTab] }));
  await browser.initialiseMain({ ...viewOptions, initUrl: link! });
  expect(getCurrentTab()).toMatchObject({
    url: link,
    pageTitle: "",
    historyBack: [previous, saved],
    historyForward: [],
  });
});

test("uses the last of two taps before the browser is ready", async () => {
  const openLink = (name: string) =>
    browser.openBrowserPreference("chainShort", getGameUrl(name), {
      chainingPayload: { ...chainingPayload, attackNameList: [name] },
    });
  const openings = [openLink("x"), openLink("y")];
  await vi.waitFor(() => expect(browser.browserShowInForeground).toBe(true));
  await browser.initialiseMain({ ...browser.stackView!, restoreSessionCookie: false });
  await Promise.all(openings);
  expect(getPage(0).currentUrl).toBe(getGameUrl("y"));
  expect(getPage(0).convertToChainingBrowser).toHaveBeenLastCalledWith(
    expect.objectContaining({ attackNameList: ["y"] }),
  );
});

test("continues the main tab's attack series from a menu opened in another tab", async () => {
  await openTabs("a");
  browser.activateTab(1);
  browser.passNextChainAttackFromOutside();
  expect(browser.currentTab).toBe(0);
  expect(getPage(0).nextChainAttack).toHaveBeenCalledOnce();
});

test("opens a deep link in a new tab without changing the main tab", async () => {
  await openTabs("a");
  reportVisit(getGameUrl("home"));
  await restartApp();
  the("SettingsProvider").newTabByDeepLinkTap = true;
  const opening = browser.openBrowserPreference("deeplink", getGameUrl("link"));
  await vi.waitFor(() => expect(browser.stackView).not.toBeNull());
  await browser.initialiseMain({ ...browser.stackView!, restoreSessionCookie: false });
  await opening;
  await browser.initialiseSecondary({ useTabsFullBrowser: true });
  const getUrls = () => browser.tabList.map((tab) => tab.url);
  expect([getUrls(), browser.currentTab]).toEqual([["home", "a", "link"].map(getGameUrl), 2]);

  the("SettingsProvider").newTabByDeepLinkTap = false;
  clock.step(1500);
  await browser.openBrowserPreference("deeplink", getGameUrl("next"));
  expect([getPage(0).currentUrl, browser.currentTab]).toEqual([getGameUrl("next"), 0]);

  // Disables tabs. The link must open in the main tab, because the user couldn't see a new tab.
  the("SettingsProvider").newTabByDeepLinkTap = true;
  the("SettingsProvider").changeUseTabsFullBrowser(false);
  clock.step(1500);
  await browser.openBrowserPreference("deeplink", getGameUrl("last"));
  expect([getPage(0).currentUrl, browser.currentTab]).toEqual([getGameUrl("last"), 0]);
});

// Showing the browser in front of and behind the app.

test("pauses pages while the browser is hidden, and resumes them when it is shown", async () => {
  await openTabs("a");
  const onBrowserClosed = vi.fn();
  browser.browserHasClosedStream.listen(onBrowserClosed);
  browser.browserShowInForeground = true;
  browser.browserShowInForeground = false;
  await waitForPromises();
  expect([engine.pauseAllTabs, onBrowserClosed].map((call) => vi.mocked(call).mock.calls.length)).toEqual([1, 1]);

  browser.browserShowInForeground = true;
  await waitForPromises();
  const lastCalls = [engine.pauseAllTabs, engine.resumeAllTabs].map(
    (call) => vi.mocked(call).mock.invocationCallOrder.at(-1)!,
  );
  expect(lastCalls[0]).toBeLessThan(lastCalls[1]!);
  expect([getPage(0).state, getPage(1).state]).toEqual(["running", "paused"]);

  browser.webViewSplitActive = true;
  browser.browserShowInForeground = false;
  expect(browser.browserShowInForeground).toBe(true);
});

test("shows only the app when split screen ends, and remembers its side after a restart", async () => {
  await openTabs("a");
  browser.setSplitScreenPosition("right");
  browser.webViewSplitActive = true;
  browser.browserForegroundWithSplitTransition();
  browser.setCurrentUiMode("fullScreen");
  browser.setSplitScreenPosition("off");
  expect(browser).toMatchObject({ isBrowserOnScreen: false, currentUiMode: "window", splitScreenPosition: "off" });
  await waitForPromises();
  const restartedBrowser = new WebViewProvider();
  await restartedBrowser.restorePreferences();
  expect(restartedBrowser.splitScreenSide).toBe("right");
});

test("never pauses pages if the user wants them to run", async () => {
  await openTabs("a", "b");
  browser.activateTab(2);
  await waitForPromises();
  expect(getPage(0).state).toBe("paused");
  browser.setKeepPagesRunning(true);
  await waitForPromises();
  expect(getPage(0).state).toBe("running");
  browser.activateTab(1);
  browser.browserShowInForeground = true;
  browser.browserShowInForeground = false;
  await waitForPromises();
  expect([engine.pauseAllTabs, getPage(0).state]).toEqual([expect.anything(), "running"]);
  expect(engine.pauseAllTabs).not.toHaveBeenCalled();
  browser.setKeepPagesRunning(false);
  expect(engine.pauseAllTabs).toHaveBeenCalled();
});

test("shows chats again after full screen, except those that the user hides", async () => {
  await openTabs("a");
  browser.activateTab(1);
  getPage(1).chatRemovalActive = true;
  the("SettingsProvider").fullScreenByLongTap = true;
  await browser.openBrowserPreference("long", getGameUrl("b"));
  expect([getPage(0), getPage(1)].map((page) => page.runScript.mock.calls.length)).toEqual([1, 1]);
  clock.step(1500);
  await browser.openBrowserPreference("short", getGameUrl("c"));
  expect([getPage(0), getPage(1)].map((page) => page.runScript.mock.calls.length)).toEqual([2, 1]);
  expect([browser.fullScreenChatsRemoved, getPage(1).chatRemovalActive]).toEqual([false, true]);

  // Disables the button that hides and shows the chat. Full screen must then end with all chats shown, because the user
  // couldn't show them without the button.
  the("SettingsProvider").changeChatRemoveEnabled(false);
  browser.removeAllChatsFullScreen();
  browser.showAllChatsFullScreen();
  expect(getPage(1).runScript).toHaveBeenLastCalledWith(showChatsScript);
});

test("changes between window and full screen with the browser icon only if the user wants that", async () => {
  await openTabs();
  const settings = the("SettingsProvider");
  settings.fullScreenByLongTap = true;
  browser.kuvoIconActivation(true, false);
  expect(browser.currentUiMode).toBe("window");
  settings.fullScreenIncludesKUVOButtonTap = true;
  browser.kuvoIconActivation(true, false);
  expect(browser.currentUiMode).toBe("fullScreen");
  browser.kuvoIconActivation(true, true);
  expect(browser.currentUiMode).toBe("window");
});

test("shows only one energy warning at a time", async () => {
  await openTabs();
  const showWarning = (text: string, key = getCurrentTab().webViewKey) => browser.showEnergyWarningMessage(text, key);
  showWarning("of a tab that is gone", "key");
  showWarning("first");
  showWarning("second");
  clock.step(3000);
  showWarning("third");
  expect(toasts.map(({ text }) => text)).toEqual(["first", "third"]);
});

// Login sessions.

test("moves an unencrypted session of an old version to the secret store, and restores it only if the user wants that", async () => {
  await prefs.setWebViewSessionCookie("from an old backup");
  await browser.initialiseMain(viewOptions);
  expect(engine.restoreGameSession).not.toHaveBeenCalled();
  await restartApp();
  await browser.initialiseMain({ ...viewOptions, restoreSessionCookie: true });
  expect(engine.restoreGameSession).toHaveBeenCalledWith("from an old backup");
  expect(await prefs.getWebViewSessionCookie()).toBe("");
});

test("deletes the saved login after four refusals in a row, but not after connection errors", async () => {
  const refusedResponse = { success: false, message: "", retryable: false, statusCode: 403, authUrl: "" };
  const responses = {
    no: refusedResponse,
    lost: { ...refusedResponse, retryable: true },
    barred: { ...refusedResponse, message: "certificate", statusCode: null },
    yes: { ...refusedResponse, success: true },
  };
  const eraseUserPreferences = vi.fn(async () => {});
  const requestInitData = vi.fn(async (): Promise<(typeof responses)[keyof typeof responses]> => responses.yes);
  const auth = { lastAuthRedirect: startTime, authErrorCount: 0, requestZendraRecurrentInitData: requestInitData };
  registerMock("NativeUserProvider", { hasStoredLogin: true, eraseUserPreferences });
  registerMock("NativeAuthProvider", auth);
  const openBrowserWithResponses = async (...outcomes: (keyof typeof responses)[]) => {
    for (const outcome of outcomes) {
      requestInitData.mockResolvedValueOnce(responses[outcome]);
      clock.step(8 * hourMs);
      await browser.openBrowserPreference("short", getGameUrl("a"));
      await vi.waitFor(() => expect(requestInitData).toHaveBeenCalled());
      requestInitData.mockClear();
    }
  };
  await openTabs();
  clock.step(8 * hourMs);
  await browser.openBrowserPreference("short", "https://example.com/");
  clock.step(1500);
  await browser.openBrowserPreference("short", getGameUrl("page.php?sid=attack&user2ID=7"));
  expect(requestInitData).not.toHaveBeenCalled();
  await openBrowserWithResponses("no", "no", "no", "yes", "no", "no", "lost", "barred", "no");
  expect(eraseUserPreferences).not.toHaveBeenCalled();
  await openBrowserWithResponses("no");
  await vi.waitFor(() => expect(eraseUserPreferences).toHaveBeenCalledTimes(1));
});

// Browser settings.

test("loads browser settings after a restart, and corrects invalid ones", async () => {
  browser.fabButtonCount = 6;
  browser.fabButtonCount = 7;
  browser.updateFabButtonAction(6, "home");
  browser.updateFabButtonAction(0, "closeBrowser");
  browser.splitScreenPosition = "left";
  browser.removeUnusedTabsRangeDays = "any";
  browser.toggleHideTabs();
  browser.setCurrentUiMode("fullScreen");
  await restartApp();
  expect(browser).toMatchObject({ fabButtonCount: 6, splitScreenPosition: "left", hideTabs: true });
  expect([browser.removeUnusedTabsRangeDays, browser.fabButtonActions[0]]).toEqual(["sevenDays", "closeBrowser"]);
  expect(browser.fabButtonActions).toHaveLength(6);

  await prefs.setFabButtonCount(1);
  await prefs.setRemoveUnusedTabsRangeDays(4);
  await prefs.setSplitScreenWebview("up");
  await browser.restorePreferences();
  expect(browser).toMatchObject({
    fabButtonCount: 2,
    removeUnusedTabsRangeDays: "sevenDays",
    splitScreenPosition: "off",
  });
});

test("keeps a change of the app's theme for the game's website until a page adopts it", async () => {
  const restartWithTheme = async (currentTheme: AppTheme) => {
    await restartApp();
    registerMock("ThemeProvider", { currentTheme });
  };
  const setSynced = (isSynced: boolean) => {
    the("SettingsProvider").syncZendraWebTheme = isSynced;
  };
  await restartWithTheme("light");
  browser.recordWebTheme(true);
  await restartWithTheme("dark");
  await restartWithTheme("dark");
  expect(browser.pendingWebThemeChange).toBe("dark");
  setSynced(false);
  expect(browser.pendingWebThemeChange).toBe("");
  setSynced(true);
  expect(browser.pendingWebThemeChange).toBe("dark");
  browser.recordWebTheme(true);
  await restartWithTheme("extraDark");
  expect(browser.pendingWebThemeChange).toBe("");
});
