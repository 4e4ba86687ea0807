import { makeAutoObservable, runInAction, when } from "mobx";
import { the } from "../../config/registry.ts";
import type { ChainingPayload } from "../../models/browser/chaining_payload.ts";
import { tabSaveModelToJson } from "../../models/browser/tab_save_model.ts";
import { type TabsWipeTimeRange, tabsWipeDays } from "../../models/browser/tabs_wipe_time_range.ts";
import type { WebViewFull, WebViewPage } from "../../models/browser/web_view_page.ts";
import { platform } from "../../platform/platform.ts";
import { gameUrl } from "../../services/open_link.ts";
import { prefs } from "../../services/prefs.ts";
import { clock } from "../../utils/clock.ts";
import { log } from "../../utils/log.ts";
import { showBrowserToast, toastColors } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { assessNativeAuth } from "../native_login/native_login_check.ts";
import type { BrowserSettings } from "./browser_settings.ts";
import { areUrlsEquivalent, isOnGameSite } from "./game_address.ts";
import { newTabOf, savedForm, tabSaveModelFromJson } from "./saved_tabs.ts";
import { forgetSession, restoreSession } from "./session_cookie.ts";
import { TabDetails } from "./tab_details.ts";
import { addToHistoryBack, addToHistoryForward } from "./tab_history.ts";
import { clearTemporaryDownloadedFiles } from "./temporary_downloads.ts";

/** A new tab. What is absent starts as `TabDetails` says; `chatRemovalActive` as the player's default. */
export interface NewTab extends Partial<Omit<WebViewFull, "key" | "tabUid" | "chatRemovalActive">> {
  tabUid?: string | null;
  chatRemovalActive?: boolean | null;
  pageTitle?: string;
  historyBack?: readonly string[];
  historyForward?: readonly string[];
  sleepTab?: boolean;
  /** The player goes there. */
  inFront?: boolean;
  isLocked?: boolean;
  isLockFull?: boolean;
  customName?: string;
  customNameInTitle?: boolean;
  customNameInTab?: boolean;
  /** Milliseconds since the epoch. */
  lastUsedTime?: number;
}

const dayMs = 86_400_000;
const hourMs = 3_600_000;
const removalTask = "removeUnusedTabs";

/** Random, in the standard text form; `crypto.randomUUID` is missing where the page came over plain HTTP. */
function newUid(): string {
  const bytes = crypto.getRandomValues(new Uint8Array(16));
  bytes[6] = (bytes[6]! & 0x0f) | 0x40;
  bytes[8] = (bytes[8]! & 0x3f) | 0x80;
  const hex = Array.from(bytes, (byte) => byte.toString(16).padStart(2, "0")).join("");
  return hex.replace(/^(.{8})(.{4})(.{4})(.{4})(.{12})$/, "$1-$2-$3-$4-$5");
}

/** What the tabs follow of the browser's settings. */
type TabSettings = Readonly<
  Pick<
    BrowserSettings,
    | "browserDoNotPauseWebview"
    | "chatRemovalActiveGlobal"
    | "onlyLoadTabsWhenUsed"
    | "removeUnusedTabs"
    | "removeUnusedTabsIncludesLocked"
    | "removeUnusedTabsRangeDays"
  >
>;

/** The browser that the tabs are in. */
interface AroundTabs {
  /** It is in front of the app. */
  readonly browserShowInForeground: boolean;
}

/** The tabs: their pages, order, history and saved form. The first one, the main tab, always stays. */
export class BrowserTabs {
  tabList: TabDetails[] = [];
  private _current: TabDetails | null = null;
  /** False until all tabs are back: a part of them never overwrites the saved ones. */
  tabsRestored = false;
  /** Grows when the screen goes: a restore that was under way then ends. */
  private _session = 0;
  /** The player has opened a link in the main tab before the others were back. */
  private _mainIsWanted = false;
  /** Tabs as they were before a step through the history that is still under way. */
  private readonly _beforeStep = new WeakMap<TabDetails, Partial<TabDetails>>();

  verticalMenuIsOpen = false;
  private _menuTab: TabDetails | null = null;
  private readonly _settings: TabSettings;
  private readonly _browser: AroundTabs;

  constructor(settings: TabSettings, browser: AroundTabs) {
    this._settings = settings;
    this._browser = browser;
    makeAutoObservable<BrowserTabs, "_session" | "_mainIsWanted" | "_settings" | "_browser" | "_beforeStep">(
      this,
      { _session: false, _mainIsWanted: false, _settings: false, _browser: false, _beforeStep: false },
      { autoBind: true },
    );
  }

  /** The place of the tab on screen. */
  get currentTab(): number {
    return Math.max(0, this._current ? this.tabList.indexOf(this._current) : 0);
  }
  /** The page on screen. */
  get currentPage(): WebViewPage | null {
    return this._current?.webView ?? null;
  }
  isTabUidActive(uid: string): boolean {
    return this._current?.tabUid === uid;
  }
  getTabByUid(uid: string): TabDetails | undefined {
    return this.tabList.find((tab) => tab.tabUid === uid);
  }
  getTabFromKey(key: string): TabDetails | undefined {
    return this.tabList.find((tab) => tab.webViewKey === key);
  }
  get livePages(): WebViewPage[] {
    return this.tabList.flatMap(({ webView }) => webView ?? []);
  }

  // Coming and going.

  /** Adds it at the end; the tab on screen stays unless the new one is to be in front. */
  addTab(options: NewTab = {}): TabDetails {
    const tab = this._insertTab(this.tabList.length, options);
    if (options.inFront) this.activateTab(this.tabList.indexOf(tab));
    this.saveTabs();
    return tab;
  }

  private _insertTab(place: number, options: NewTab): TabDetails {
    const { sleepTab = false, pageTitle = "", historyBack = [], historyForward = [], lastUsedTime } = options;
    const { tabUid, isLocked = false, isLockFull = false, customName = "" } = options;
    const { customNameInTitle = false, customNameInTab = true } = options;
    const tab = new TabDetails({
      tabUid: tabUid && !this.getTabByUid(tabUid) ? tabUid : newUid(),
      windowId: sleepTab ? null : (options.windowId ?? null),
      url: options.url ?? gameUrl(""),
      chatRemovalActive: options.chatRemovalActive ?? this._settings.chatRemovalActiveGlobal,
      allowDownloads: options.allowDownloads ?? true,
      key: newUid(),
      isChainingBrowser: options.isChainingBrowser ?? false,
      chainingPayload: options.chainingPayload ?? null,
    });
    Object.assign(tab, { pageTitle, isLocked, isLockFull, customName, customNameInTitle, customNameInTab });
    Object.assign(tab, { historyBack: [...historyBack], historyForward: [...historyForward] });
    // A tab that nobody has looked at yet is new, not forgotten: else the next clean-up would take it.
    tab.lastUsedTime = lastUsedTime || clock.now();
    this.tabList.splice(place, 0, tab);
    this._current ??= tab;
    if (!sleepTab) this._makePage(tab, tab.widget);
    return tab;
  }

  private _makePage(tab: TabDetails, widget: WebViewFull) {
    tab.webView?.dispose();
    tab.widget = widget;
    tab.initialLoadDone = false;
    tab.webViewUnresponsive = false;
    tab.webView = the("WebViewPages").create(widget);
    tab.webView.chatRemovalWhileFullScreen = widget.chatRemovalActive;
  }

  /** `calledFromTab`: the page on screen closes itself. */
  removeTab({ position, calledFromTab = false }: { position?: number; calledFromTab?: boolean }) {
    const place = calledFromTab ? this.currentTab : (position ?? 0);
    const tab = this.tabList[place];
    if (!tab || place <= 0) return;
    if (tab === this._current) this.activateTab(place - 1);
    this._drop((other) => other === tab);
    this.saveTabs();
  }

  private _drop(isGone: (tab: TabDetails) => boolean) {
    const gone = this.tabList.filter(isGone);
    this.tabList = this.tabList.filter((tab) => !gone.includes(tab));
    if (this._menuTab && gone.includes(this._menuTab)) this.verticalMenuClose();
    for (const tab of gone) tab.webView?.dispose();
  }

  activateTab(index: number) {
    const tab = this.tabList[index];
    if (!tab || tab === this._current) return;
    this._putOnScreen(tab);
    tab.lastUsedTime = clock.now();
    this.saveTabs();
  }

  private _putOnScreen(tab: TabDetails) {
    const isWebViewVisible = this._browser.browserShowInForeground;
    const before = this._current;
    if (before) {
      this._pause(before);
      unawaited(() => before.webView?.publishTabState({ isActiveTab: false, isWebViewVisible }), "tab state");
    }
    this._current = tab;
    if (!tab.webView) this._makePage(tab, { ...tab.widget, chatRemovalActive: tab.chatRemovalActive });
    else if (tab.webViewUnresponsive) this._renewPage(tab, tab.isChainingBrowser, tab.webView.chainingPayload);
    unawaited(async () => {
      await tab.webView?.resumeThisWebview({ publish: false });
      await tab.webView?.publishTabState({
        isActiveTab: tab === this._current,
        isWebViewVisible: this._browser.browserShowInForeground,
      });
    }, "tab state");
  }

  private _pause(tab: TabDetails) {
    if (!this._settings.browserDoNotPauseWebview) unawaited(() => tab.webView?.pauseThisWebview(), "pause");
  }

  duplicateTab(index: number) {
    this.verticalMenuClose();
    const tab = this.tabList[index];
    if (!tab) return;
    if (tab.isChainingBrowser) {
      showBrowserToast({ text: "Chaining tabs can't be duplicated!", color: toastColors.orange, seconds: 1 });
      return;
    }
    const { url, pageTitle, chatRemovalActive, historyBack, historyForward } = tab;
    this.addTab({ url, pageTitle, chatRemovalActive, historyBack, historyForward, sleepTab: true });
    showBrowserToast({ text: "Added duplicated tab!", color: toastColors.blue, seconds: 1 });
  }

  /** Gives a tab, else the current one, a new page in place of one that doesn't answer. */
  rebuildUnresponsiveWebView(
    chainingPayload: ChainingPayload | null,
    isChainingBrowser: boolean,
    { tabUid }: { tabUid?: string } = {},
  ) {
    const tab = tabUid === undefined ? this._current : this.getTabByUid(tabUid);
    if (!tab) return;
    this._renewPage(tab, isChainingBrowser, chainingPayload);
  }
  private _renewPage(tab: TabDetails, isChainingBrowser: boolean, chainingPayload: ChainingPayload | null) {
    const { url, chatRemovalActive } = tab;
    const page = { url, chatRemovalActive, isChainingBrowser, chainingPayload, key: newUid() };
    this._makePage(tab, { ...tab.widget, ...page, allowDownloads: true, windowId: null });
  }

  /** Takes the pages of tabs that weren't used for a day. It ends at the first one that was. */
  sleepOldTabs() {
    if (!this._settings.onlyLoadTabsWhenUsed) return;
    for (const tab of this.tabList.slice(1)) {
      const hours = Math.floor((clock.now() - tab.lastUsedTime) / hourMs);
      if (hours < 24) return;
      if (!tab.webView || tab.isChainingBrowser || tab === this._current) continue;
      this._sleep(tab);
      log(`Slept tab with ${hours} hours!`);
    }
  }
  private _sleep(tab: TabDetails) {
    const { url, chatRemovalActive } = tab;
    tab.webView?.dispose();
    tab.webView = null;
    // None sleeps during a series of attacks: the one that its page was made with is over.
    const series = { isChainingBrowser: false, chainingPayload: null };
    tab.widget = { ...tab.widget, ...series, url, chatRemovalActive, allowDownloads: true, windowId: null };
  }

  /** The tabs stay where they are, but load the game's pages anew: the one on screen at once, others when they are used. */
  forgetGamePages() {
    for (const tab of this.tabList) {
      if (!tab.webView || !isOnGameSite(tab.url)) continue;
      if (tab === this._current || tab.isChainingBrowser) {
        this._renewPage(tab, tab.isChainingBrowser, tab.webView.chainingPayload);
      } else this._sleep(tab);
    }
  }

  updateLastTabUse() {
    if (this._current) this._current.lastUsedTime = clock.now();
    this.saveTabs();
  }

  // Cleaning up.

  /** Removes tabs that were unused for so long and goes to the main tab. */
  wipeTabs(includeLockedTabs: boolean, timeRange: TabsWipeTimeRange) {
    this.activateTab(0);
    this._removeUnused(includeLockedTabs, timeRange);
  }

  private _removeUnused(includeLockedTabs: boolean, timeRange: TabsWipeTimeRange) {
    const before = clock.now() - tabsWipeDays[timeRange] * dayMs;
    const [main] = this.tabList;
    const isUnused = (tab: TabDetails) =>
      tab !== main && (includeLockedTabs || !tab.isLocked) && (timeRange === "any" || tab.lastUsedTime < before);
    if (this._current && isUnused(this._current)) this.activateTab(0);
    this._drop(isUnused);
    this.saveTabs();
  }

  /** Once in each run, after the tabs were restored. */
  assessPeriodidTabRemovalOnLaunch() {
    if (this._settings.removeUnusedTabs) this._registerRemoval(false);
  }
  /** The player switched the daily removal or changed its terms: it runs at once, or no more. */
  togglePeriodicUnusedTabsRemovalRequest(enable: boolean) {
    // Tabs that aren't back yet are looked at once they are.
    if (enable && !this.tabsRestored) return;
    if (enable) this._registerRemoval(true);
    else unawaited(the("PeriodicExecutionController").cancelTask(removalTask), removalTask);
  }
  private _registerRemoval(overwrite: boolean) {
    const remove = async () => {
      if (the("SettingsProvider").useTabsFullBrowser) {
        this._removeUnused(this._settings.removeUnusedTabsIncludesLocked, this._settings.removeUnusedTabsRangeDays);
        return;
      }
      // The time that the player does without tabs doesn't count, also not once they are back.
      for (const tab of this.tabList) tab.lastUsedTime = clock.now();
      this.saveTabs();
    };
    unawaited(the("PeriodicExecutionController").registerTask(removalTask, remove, overwrite), removalTask);
  }

  /** Leaves the main tab on the game's home page, logged out and with an empty cache; so too if none is open yet. */
  async clearCacheAndTabs() {
    const [main] = this.tabList;
    this.activateTab(0);
    this._drop((tab) => tab !== main);
    this.cancelChainingBrowser();
    if (!main) await prefs.setWebViewMainTab(tabSaveModelToJson([]));
    await prefs.setWebViewSecondaryTabs(tabSaveModelToJson([]));
    await forgetSession();
    const { webViews } = platform();
    await webViews.clearCache();
    await webViews.deleteAllCookies();
    await main?.webView?.startOver();
  }

  // The chain of attacks, which only the main tab walks.

  convertToChainingBrowser(payload: ChainingPayload) {
    const [main] = this.tabList;
    if (!main) return;
    main.isChainingBrowser = true;
    main.webView?.convertToChainingBrowser(payload);
    this.activateTab(0);
    this.saveTabs();
  }
  cancelChainingBrowser() {
    const [main] = this.tabList;
    if (!main) return;
    main.isChainingBrowser = false;
    unawaited(() => main.webView?.cancelChainingBrowser(), "end of chain");
    this.saveTabs();
  }

  // Order, locks and names. Locked tabs stand together, right after the main tab.

  toggleTabLock(tab: TabDetails, { forceLock = false, isLockFull = false } = {}) {
    if (this.tabList.indexOf(tab) <= 0) return;
    const isLocked = forceLock || !tab.isLocked;
    if (isLocked !== tab.isLocked) {
      const others = this.tabList.filter((other) => other !== tab);
      const lastLocked = others.findLastIndex((other, place) => place > 0 && other.isLocked);
      this.tabList = others.toSpliced(Math.max(0, lastLocked) + 1, 0, tab);
    }
    tab.isLocked = isLocked;
    tab.isLockFull = isLockFull;
    this.saveTabs();
  }

  /** The player dragged a tab to another place. */
  reorderTabs(from: number, to: number) {
    const [tab, there] = [this.tabList[from], this.tabList[to]];
    if (from <= 0 || to <= 0 || !tab || !there) return;
    if (tab.isLocked !== there.isLocked) {
      if (!the("SettingsProvider").showTabLockWarnings) return;
      const borderColor = tab.isLockFull || there.isLockFull ? toastColors.red : toastColors.orange;
      showBrowserToast({ text: "A locked tab cannot be exchanged with an unlocked one!", borderColor });
      return;
    }
    this.tabList = this.tabList.toSpliced(from, 1).toSpliced(to, 0, tab);
    this.saveTabs();
  }

  setTabCustomName(tab: TabDetails, name: string, inTitle: boolean, inTab: boolean) {
    Object.assign(tab, { customName: name, customNameInTitle: inTitle, customNameInTab: inTab });
    this.saveTabs();
  }

  /** The tab whose quick menu is meant; −1: the menu of the browser itself. */
  get verticalMenuCurrentIndex(): number {
    return this._menuTab ? this.tabList.indexOf(this._menuTab) : -1;
  }
  set verticalMenuCurrentIndex(index: number) {
    this._menuTab = this.tabList[index] ?? null;
  }
  verticalMenuOpen() {
    this.verticalMenuIsOpen = true;
  }
  verticalMenuClose() {
    this.verticalMenuIsOpen = false;
  }

  // Addresses and titles. Each tab has its own history, which outlives its page.

  areUrlsEquivalent(one: string, other: string): boolean {
    return areUrlsEquivalent(one, other);
  }

  reportTabLoadUrl(key: string, url: string) {
    const tab = this.getTabFromKey(key);
    if (!tab) return;
    this._beforeStep.delete(tab);
    if (tab.initialLoadDone) {
      tab.historyForward = [];
      if (tab.url !== url) addToHistoryBack(tab, tab.url, url);
    }
    tab.initialLoadDone = true;
    tab.url = url;
    this.saveTabs();
  }

  /** Where a step through the history has led: a redirect may end elsewhere than it was meant to. */
  reportTabStep(key: string, url: string) {
    const tab = this.getTabFromKey(key);
    if (!tab) return;
    this._beforeStep.delete(tab);
    tab.initialLoadDone = true;
    tab.url = url;
    this.saveTabs();
  }

  /** The page asked whether the player wants to leave it, and they stay: the step is taken back. */
  reportTabStay(key: string) {
    const tab = this.getTabFromKey(key);
    if (!tab) return;
    Object.assign(tab, this._beforeStep.get(tab));
    this._beforeStep.delete(tab);
    this.saveTabs();
  }

  reportTabPageTitle(key: string, title: string) {
    const tab = this.getTabFromKey(key);
    if (!tab) return;
    const isNew = tab.pageTitle !== title;
    tab.pageTitle = title;
    if (tab !== this._current) this._pause(tab);
    // All tabs are written each time, and a page tells its title also when only a clock in it has moved.
    if (isNew) this.saveTabs();
  }

  returnBackPagesNumber(): number {
    return this._current?.historyBack.length ?? 0;
  }
  returnForwardPagesNumber(): number {
    return this._current?.historyForward.length ?? 0;
  }
  tryGoBack(): boolean {
    return this._move("historyBack", "Back", (tab) => addToHistoryForward(tab, tab.url));
  }
  tryGoForward(): boolean {
    return this._move("historyForward", "Forward", (tab) => addToHistoryBack(tab, tab.url));
  }

  private _move(list: "historyBack" | "historyForward", word: string, remember: (tab: TabDetails) => void): boolean {
    const tab = this._current;
    tab?.webView?.tellVisits?.();
    const url = tab?.[list].at(-1);
    if (!tab || url === undefined) {
      showBrowserToast({ text: `Can't go ${word.toLowerCase()}!`, seconds: 1 });
      return false;
    }
    if (tab.webView?.lockedTabShouldCancelsNavigation(url)) return false;
    const { historyBack, historyForward } = tab;
    // Of two quick steps the page asks about the first, and the player then stays where both began.
    if (!this._beforeStep.has(tab)) {
      this._beforeStep.set(tab, {
        url: tab.url,
        historyBack: [...historyBack],
        historyForward: [...historyForward],
      });
    }
    remember(tab);
    tab[list].pop();
    tab.url = url;
    tab.webView?.loadFromExterior(true, url);
    this.saveTabs();
    showBrowserToast({ text: word, seconds: 1 });
    return true;
  }

  /** As the page has it now, which may be newer than its last report. */
  currentTabUrl(): string | null {
    return this.currentPage?.currentUrl ?? null;
  }
  currentTabTitle(): string | null {
    return this.currentPage?.pageTitle ?? null;
  }
  loadCurrentTabUrl(url: string) {
    this.currentPage?.loadFromExterior(false, url);
  }
  loadMainTabUrl(url: string) {
    this._mainIsWanted = true;
    // First to the front: a page that was lost in the background gets another there.
    this.activateTab(0);
    this.tabList[0]?.webView?.loadFromExterior(false, url);
  }
  /** For a page that the engine lost: loads its address again. */
  reviveUrl(): boolean {
    if (!this._current?.url) return false;
    this.currentPage?.loadFromExterior(true, this._current.url);
    return true;
  }

  // Saved tabs.

  saveTabs() {
    const [main, ...others] = this.tabList;
    if (!this.tabsRestored || !main) return;
    const { tabUid, url, pageTitle, chatRemovalActive, historyBack, historyForward } = main;
    const mainOnly = { tabUid, url, pageTitle, chatRemovalActive, historyBack, historyForward };
    // All or none: the place of the current tab means nothing beside another list.
    const write = platform().settings.putAll([
      ["kuvo_webViewMainTab", tabSaveModelToJson([savedForm(mainOnly)])],
      ["kuvo_webViewTabs", tabSaveModelToJson(others.map(savedForm))],
      ["kuvo_webViewLastActiveTab", this.currentTab],
    ]);
    unawaited(write, "saved tabs");
  }

  /** Resolves once there is a main tab; the browser's screen makes it. */
  async mainTab(): Promise<TabDetails> {
    await when(() => this.tabList.length > 0);
    return this.tabList[0]!;
  }

  /** First step of the restore, when the browser's screen is built: the main tab. */
  async initialiseMain(screen: {
    initUrl: string;
    recallLastSession: boolean;
    chainingPayload?: ChainingPayload | null;
    restoreSessionCookie: boolean;
  }) {
    const session = this._session;
    if (screen.restoreSessionCookie) await restoreSession();
    await clearTemporaryDownloadedFiles();
    const { initUrl, chainingPayload = null } = screen;
    const series = { chainingPayload, isChainingBrowser: chainingPayload !== null };
    let tab: NewTab = { url: initUrl, ...series };
    if (screen.recallLastSession) {
      const [saved] = await tabSaveModelFromJson(await prefs.getWebViewMainTab());
      tab = { ...(saved && newTabOf(saved)), ...series };
    }
    unawaited(assessNativeAuth(tab.url ?? gameUrl("")), "native login");
    if (session === this._session && this.tabList.length === 0) this.addTab(tab);
  }

  /** Second step: the other tabs, then the one that was on screen, unless the player went elsewhere meanwhile. */
  async initialiseSecondary(options: { recallLastSession: boolean; useTabsFullBrowser: boolean }) {
    const session = this._session;
    const saved = await tabSaveModelFromJson(await prefs.getWebViewSecondaryTabs());
    const lastActive = await prefs.getWebViewLastActiveTab();
    await this.mainTab();
    if (session !== this._session || this.tabsRestored) return;
    runInAction(() => {
      // Tabs that aren't in use sleep until they are.
      const sleepTab = !options.useTabsFullBrowser || this._settings.onlyLoadTabsWhenUsed;
      // Right after the main tab: others may have been opened since.
      const restored = saved.map((entry, place) => this._insertTab(place + 1, { ...newTabOf(entry), sleepTab }));
      const last = restored[lastActive - 1];
      const isBackThere = this.currentTab === 0 && !this._mainIsWanted;
      if (last && options.recallLastSession && options.useTabsFullBrowser && isBackThere) this._putOnScreen(last);
      this.tabsRestored = true;
      this.saveTabs();
    });
  }

  /** The browser's screen is gone; the saved tabs stay for the next one. */
  clearOnDispose() {
    this._session++;
    this.tabsRestored = false;
    this._mainIsWanted = false;
    this._drop(() => true);
    this._current = null;
  }
}
