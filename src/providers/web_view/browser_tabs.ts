import { makeAutoObservable, runInAction, when } from "mobx";
import { the } from "../../config/registry.ts";
import type { ChainingPayload } from "../../models/browser/chaining_payload.ts";
import { tabSaveModelToJson } from "../../models/browser/tab_save_model.ts";
import { type TabsWipeTimeRange, tabsWipeDays } from "../../models/browser/tabs_wipe_time_range.ts";
import type { WebViewFull, WebViewPage } from "../../models/browser/web_view_page.ts";
import { platform } from "../../platform/platform.ts";
import type { HistoryDirection } from "../../platform/web_views.ts";
import { getGameUrl } from "../../services/open_link.ts";
import { prefs } from "../../services/prefs.ts";
import { clock } from "../../utils/clock.ts";
import { log } from "../../utils/log.ts";
import { showBrowserToast, toastPalette } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { isSeriesOver } from "../chain/saved_series.ts";
import { assessNativeAuth } from "../native_login/native_login_check.ts";
import type { BrowserSettings } from "./browser_settings.ts";
import { areUrlsEquivalent, isJailRescueUrl, isOnGameSite } from "./game_address.ts";
import { deleteSavedSession, restoreSession } from "./login_session.ts";
import { tabSaveModelFromJson, toNewTabOptions, toSavedTab } from "./saved_tabs.ts";
import { TabDetails } from "./tab_details.ts";
import { clearTemporaryDownloadedFiles } from "./temporary_downloads.ts";
import { viewHandlersById } from "./view_handlers.ts";

/**
 * Options for a new tab. Missing values get the defaults of `TabDetails`; `chatRemovalActive` gets the user's default.
 */
export interface NewTabOptions extends Partial<Omit<WebViewFull, "key" | "tabUid" | "chatRemovalActive">> {
  tabUid?: string | null;
  chatRemovalActive?: boolean | null;
  pageTitle?: string;
  historyBack?: readonly string[];
  historyForward?: readonly string[];
  /** Whether the tab's web page is loaded only when the user opens the tab. */
  sleepTab?: boolean;
  /** Whether the browser switches to the new tab. */
  shouldActivate?: boolean;
  isLocked?: boolean;
  isLockFull?: boolean;
  customName?: string;
  customNameInTitle?: boolean;
  customNameInTab?: boolean;
  /** When the tab was last used, in epoch milliseconds. */
  lastUsedTime?: number;
}

const dayMs = 86_400_000;
const hourMs = 3_600_000;
const unusedTabRemovalTaskName = "removeUnusedTabs";

/** Returns a random UUID. `crypto.randomUUID` isn't available if the client was loaded over plain HTTP. */
function createUuid(): string {
  const bytes = crypto.getRandomValues(new Uint8Array(16));
  bytes[6] = (bytes[6]! & 0x0f) | 0x40;
  bytes[8] = (bytes[8]! & 0x3f) | 0x80;
  const hex = Array.from(bytes, (byte) => byte.toString(16).padStart(2, "0")).join("");
  return hex.replace(/^(.{8})(.{4})(.{4})(.{4})(.{12})$/, "$1-$2-$3-$4-$5");
}

/** The browser settings that affect tabs. */
type SettingsAffectingTabs = Readonly<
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

/** The part of `WebViewProvider` that tabs need. */
interface WebViewProviderForTabs {
  /** Whether the browser covers the app. */
  readonly browserShowInForeground: boolean;
}

/**
 * The tabs of the in-app browser: their web pages, order, history and saved form. The first tab is the main tab, which
 * can't be closed. Tabs can be unloaded ("asleep") until the user opens them.
 */
export class BrowserTabs {
  tabList: TabDetails[] = [];
  private _visibleTab: TabDetails | null = null;
  /**
   * Whether all saved tabs are restored. Until then nothing is saved, so that an incomplete list can't overwrite them.
   */
  tabsRestored = false;
  /** How often the browser's view was removed. A change ends a restore that is still running. */
  #disposeCount = 0;
  /** Whether the user has opened a link in the main tab. The restore of the other tabs then leaves that tab visible. */
  #hasUserOpenedLinkInMainTab = false;
  /**
   * Ids of the views that the host has kept open during a reload of the app, until their tabs are restored. Each tab
   * continues with its own view, with everything typed into the web page.
   */
  #openViewIds: readonly string[] = [];
  /** Tabs that close once their web page or the user agrees. */
  readonly #tabsAwaitingCloseDecision = new Set<TabDetails>();

  verticalMenuIsOpen = false;
  private _tabWithOpenMenu: TabDetails | null = null;
  readonly #browserSettings: SettingsAffectingTabs;
  readonly #webViewProvider: WebViewProviderForTabs;

  constructor(settings: SettingsAffectingTabs, browser: WebViewProviderForTabs) {
    this.#browserSettings = settings;
    this.#webViewProvider = browser;
    makeAutoObservable(this, {}, { autoBind: true });
  }

  /** Index of the visible tab. */
  get currentTab(): number {
    return Math.max(0, this._visibleTab ? this.tabList.indexOf(this._visibleTab) : 0);
  }
  /** The web page of the visible tab. */
  get visibleWebPage(): WebViewPage | null {
    return this._visibleTab?.webView ?? null;
  }
  isTabUidActive(uid: string): boolean {
    return this._visibleTab?.tabUid === uid;
  }
  getTabByUid(uid: string): TabDetails | undefined {
    return this.tabList.find((tab) => tab.tabUid === uid);
  }
  getTabFromKey(key: string): TabDetails | undefined {
    return this.tabList.find((tab) => tab.webViewKey === key);
  }
  get loadedPages(): WebViewPage[] {
    return this.tabList.flatMap(({ webView }) => webView ?? []);
  }

  // Opening, showing and closing tabs.

  /** Adds a tab at the end. The browser switches to the new tab only with the option `shouldActivate`. */
  addTab(options: NewTabOptions = {}): TabDetails {
    const tab = this._insertTab(this.tabList.length, options);
    if (options.shouldActivate) this.activateTab(this.tabList.indexOf(tab));
    this.saveTabs();
    return tab;
  }

  private _insertTab(index: number, options: NewTabOptions): TabDetails {
    const { sleepTab = false, pageTitle = "", historyBack = [], historyForward = [], lastUsedTime } = options;
    const { tabUid, isLocked = false, isLockFull = false, customName = "" } = options;
    const { customNameInTitle = false, customNameInTab = true } = options;
    const tab = new TabDetails({
      tabUid: tabUid && !this.getTabByUid(tabUid) ? tabUid : createUuid(),
      windowId: sleepTab ? null : (options.windowId ?? null),
      url: options.url ?? getGameUrl(""),
      chatRemovalActive: options.chatRemovalActive ?? this.#browserSettings.chatRemovalActiveGlobal,
      allowDownloads: options.allowDownloads ?? true,
      key: createUuid(),
      chainingPayload: options.chainingPayload ?? null,
    });
    Object.assign(tab, { pageTitle, isLocked, isLockFull, customName, customNameInTitle, customNameInTab });
    Object.assign(tab, { historyBack: [...historyBack], historyForward: [...historyForward] });
    // A new tab counts as used now. Otherwise the next removal of unused tabs would close it.
    tab.lastUsedTime = lastUsedTime || clock.now();
    this.tabList.splice(index, 0, tab);
    this._visibleTab ??= tab;
    if (!sleepTab) this._createPage(tab, tab.webPageCreationOptions);
    return tab;
  }

  private _findOpenViewId({ tabUid }: { tabUid?: string | null }): string | undefined {
    return this.#openViewIds.find((viewId) => viewId.startsWith(`${tabUid}.`));
  }

  private _createPage(tab: TabDetails, pageProperties: WebViewFull) {
    tab.webView?.dispose();
    tab.webPageCreationOptions = pageProperties;
    tab.initialLoadDone = false;
    tab.webViewUnresponsive = false;
    const openViewId = this._findOpenViewId(tab);
    this.#openViewIds = this.#openViewIds.filter((viewId) => viewId !== openViewId);
    tab.webView = the("WebViewPageFactory").create(pageProperties, openViewId);
    tab.webView.wasChatRemovedBeforeFullScreen = pageProperties.chatRemovalActive;
  }

  /**
   * Closes the tab at `position`, or with `calledFromTab` the visible tab, unless the user wants to keep what they have
   * entered there. The main tab stays open.
   */
  removeTab({ position, calledFromTab = false }: { position?: number; calledFromTab?: boolean }) {
    const index = calledFromTab ? this.currentTab : (position ?? 0);
    const tab = this.tabList[index];
    if (!tab || index <= 0) return;
    if (this.#tabsAwaitingCloseDecision.has(tab)) {
      // Shows the question again if the user has left it. A second click comes before there is one.
      if (tab.webView?.questions.first) this.activateTab(index);
      return;
    }
    const previouslyVisibleTab = this._visibleTab;
    const confirmation = tab.webView?.confirmClosing();
    if (!confirmation) {
      this._closeTab(tab, previouslyVisibleTab);
      return;
    }
    this.#tabsAwaitingCloseDecision.add(tab);
    unawaited(async () => {
      const mayClose = await confirmation.finally(() => this.#tabsAwaitingCloseDecision.delete(tab));
      if (mayClose) this._closeTab(tab, previouslyVisibleTab);
    }, "close tab");
  }

  /** Closes a tab, and returns to the tab that was visible before the user was asked whether to close this one. */
  private _closeTab(tab: TabDetails, previouslyVisibleTab: TabDetails | null) {
    const index = this.tabList.indexOf(tab);
    if (index === -1) return;
    if (tab === this._visibleTab) {
      const previousIndex = this.tabList.findIndex((other) => other !== tab && other === previouslyVisibleTab);
      this.activateTab(previousIndex === -1 ? index - 1 : previousIndex);
    }
    this._closeTabs((other) => other === tab);
    this.saveTabs();
  }

  private _closeTabs(shouldClose: (tab: TabDetails) => boolean) {
    const closedTabs = this.tabList.filter(shouldClose);
    this.tabList = this.tabList.filter((tab) => !closedTabs.includes(tab));
    if (this._tabWithOpenMenu && closedTabs.includes(this._tabWithOpenMenu)) this.verticalMenuClose();
    for (const tab of closedTabs) tab.webView?.dispose();
  }

  activateTab(index: number) {
    const tab = this.tabList[index];
    if (!tab || tab === this._visibleTab) return;
    this._showTab(tab);
    tab.lastUsedTime = clock.now();
    this.saveTabs();
  }

  private _showTab(tab: TabDetails) {
    const isWebViewVisible = this.#webViewProvider.browserShowInForeground;
    const previousTab = this._visibleTab;
    if (previousTab) {
      this._pausePageIfSettingAllows(previousTab);
      unawaited(() => previousTab.webView?.publishTabState({ isActiveTab: false, isWebViewVisible }), "tab state");
    }
    this._visibleTab = tab;
    if (!tab.webView)
      this._createPage(tab, { ...tab.webPageCreationOptions, chatRemovalActive: tab.chatRemovalActive });
    else if (tab.webViewUnresponsive) this._recreatePage(tab, tab.webView.chainingPayload);
    unawaited(async () => {
      await tab.webView?.resumeThisWebview({ publish: false });
      await tab.webView?.publishTabState({
        isActiveTab: tab === this._visibleTab,
        isWebViewVisible: this.#webViewProvider.browserShowInForeground,
      });
    }, "tab state");
  }

  private _pausePageIfSettingAllows(tab: TabDetails) {
    if (!this.#browserSettings.browserDoNotPauseWebview) unawaited(() => tab.webView?.pauseThisWebview(), "pause");
  }

  duplicateTab(index: number) {
    this.verticalMenuClose();
    const tab = this.tabList[index];
    if (!tab) return;
    if (tab.isChainingBrowser) {
      showBrowserToast({ text: "Chaining tabs can't be duplicated!", color: toastPalette.orange, seconds: 1 });
      return;
    }
    const { url, pageTitle, chatRemovalActive, historyBack, historyForward } = tab;
    this.addTab({ url, pageTitle, chatRemovalActive, historyBack, historyForward, sleepTab: true });
    showBrowserToast({ text: "Added duplicated tab!", color: toastPalette.blue, seconds: 1 });
  }

  /** Creates a new web page for a tab whose web page doesn't respond. Default: the visible tab. */
  rebuildUnresponsiveWebView(chainingPayload: ChainingPayload | null, { tabUid }: { tabUid?: string } = {}) {
    const tab = tabUid === undefined ? this._visibleTab : this.getTabByUid(tabUid);
    if (!tab) return;
    this._recreatePage(tab, chainingPayload);
  }
  private _recreatePage(tab: TabDetails, chainingPayload: ChainingPayload | null) {
    const { url, chatRemovalActive } = tab;
    const changedProperties = { url, chatRemovalActive, chainingPayload, key: createUuid() };
    this._createPage(tab, {
      ...tab.webPageCreationOptions,
      ...changedProperties,
      allowDownloads: true,
      windowId: null,
    });
  }

  /**
   * Unloads tabs that haven't been used for a day, from left to right up to the first tab that has been used. Does
   * nothing if the user has disabled that.
   */
  sleepOldTabs() {
    if (!this.#browserSettings.onlyLoadTabsWhenUsed) return;
    for (const tab of this.tabList.slice(1)) {
      const hours = Math.floor((clock.now() - tab.lastUsedTime) / hourMs);
      if (hours < 24) return;
      if (!tab.webView || tab.isChainingBrowser || tab === this._visibleTab) continue;
      this._unloadPage(tab);
      log(`Slept tab with ${hours} hours!`);
    }
  }
  private _unloadPage(tab: TabDetails) {
    const { url, chatRemovalActive } = tab;
    tab.webView?.dispose();
    tab.webView = null;
    tab.webPageCreationOptions = {
      ...tab.webPageCreationOptions,
      url,
      chatRemovalActive,
      // Removes an ended series of attacks, which would otherwise start again when the tab is loaded. A tab with a
      // running series is never unloaded.
      chainingPayload: null,
      allowDownloads: true,
      windowId: null,
    };
  }

  /**
   * Reloads the game's pages in all tabs: the visible tab and a running series of attacks at once, other tabs when the
   * user opens them.
   */
  reloadGamePages() {
    for (const tab of this.tabList) {
      if (!tab.webView || !isOnGameSite(tab.url)) continue;
      if (tab === this._visibleTab || tab.isChainingBrowser) {
        this._recreatePage(tab, tab.webView.chainingPayload);
      } else this._unloadPage(tab);
    }
  }

  /** Marks the visible tab as used now. Ends the series of attacks if the user has paused for too long. */
  updateLastTabUse() {
    const series = this.tabList[0]?.webView?.chainingPayload;
    if (series && isSeriesOver(series)) this.cancelChainingBrowser();
    if (this._visibleTab) this._visibleTab.lastUsedTime = clock.now();
    this.saveTabs();
  }

  // Removing unused tabs, and clearing the browser's data.

  /** Closes the tabs that haven't been used during `timeRange` ("any" closes all), and switches to the main tab. */
  wipeTabs(includeLockedTabs: boolean, timeRange: TabsWipeTimeRange) {
    this.activateTab(0);
    this._removeUnusedTabs(includeLockedTabs, timeRange);
  }

  private _removeUnusedTabs(includeLockedTabs: boolean, timeRange: TabsWipeTimeRange) {
    const unusedSince = clock.now() - tabsWipeDays[timeRange] * dayMs;
    const [mainTab] = this.tabList;
    const isUnused = (tab: TabDetails) =>
      tab !== mainTab &&
      (includeLockedTabs || !tab.isLocked) &&
      (timeRange === "any" || tab.lastUsedTime < unusedSince);
    if (this._visibleTab && isUnused(this._visibleTab)) this.activateTab(0);
    this._closeTabs(isUnused);
    this.saveTabs();
  }

  /** Starts the daily removal of unused tabs if the user has enabled it. Called after the tabs have been restored. */
  assessPeriodidTabRemovalOnLaunch() {
    if (this.#browserSettings.removeUnusedTabs) this._startDailyUnusedTabRemoval(false);
  }
  /** Removes unused tabs now and then daily, or ends the daily removal. Called when the user changes its settings. */
  togglePeriodicUnusedTabsRemovalRequest(enable: boolean) {
    // Does nothing before the tabs are restored, because the daily removal starts right after that.
    if (enable && !this.tabsRestored) return;
    if (enable) this._startDailyUnusedTabRemoval(true);
    else unawaited(the("PeriodicExecutionController").cancelTask(unusedTabRemovalTaskName), unusedTabRemovalTaskName);
  }
  private _startDailyUnusedTabRemoval(overwrite: boolean) {
    const removeUnusedTabs = async () => {
      if (the("SettingsProvider").useTabsFullBrowser) {
        this._removeUnusedTabs(
          this.#browserSettings.removeUnusedTabsIncludesLocked,
          this.#browserSettings.removeUnusedTabsRangeDays,
        );
        return;
      }
      // Marks all tabs as used now if tabs are disabled, so that none is removed when the user enables tabs again.
      for (const tab of this.tabList) tab.lastUsedTime = clock.now();
      this.saveTabs();
    };
    unawaited(
      the("PeriodicExecutionController").registerTask(unusedTabRemovalTaskName, removeUnusedTabs, overwrite),
      unusedTabRemovalTaskName,
    );
  }

  /**
   * Closes all tabs but the main one, deletes cache, cookies and the saved login session, and opens the game's home
   * page in the main tab. Also works before the browser was opened.
   */
  async clearCacheAndTabs() {
    const [mainTab] = this.tabList;
    this.activateTab(0);
    this._closeTabs((tab) => tab !== mainTab);
    this.cancelChainingBrowser();
    if (!mainTab) await prefs.saveTogether({ kuvo_webViewMainTab: tabSaveModelToJson([]), kuvo_attackSeries: "" });
    await prefs.setWebViewSecondaryTabs(tabSaveModelToJson([]));
    await deleteSavedSession();
    const { webViews } = platform();
    await webViews.clearCache();
    await webViews.deleteAllCookies();
    await mainTab?.webView?.clearLocalStorageAndOpenHomePage();
  }

  // Series of attacks, which only the main tab can run.

  /** Starts a series of attacks in the main tab, and shows that tab. */
  convertToChainingBrowser(payload: ChainingPayload) {
    const [mainTab] = this.tabList;
    if (!mainTab) return;
    mainTab.webView?.convertToChainingBrowser(payload);
    this.activateTab(0);
    this.saveTabs();
  }
  cancelChainingBrowser() {
    const [mainTab] = this.tabList;
    if (!mainTab) return;
    unawaited(() => mainTab.webView?.cancelChainingBrowser(), "end of chain");
    this.saveTabs();
  }

  // Order, locks and names. Locked tabs are grouped right after the main tab.

  /** Locks or unlocks a tab, and moves the tab behind the last locked one. `forceLock` never unlocks. */
  toggleTabLock(tab: TabDetails, { forceLock = false, isLockFull = false } = {}) {
    if (this.tabList.indexOf(tab) <= 0) return;
    const isLocked = forceLock || !tab.isLocked;
    if (isLocked !== tab.isLocked) {
      const otherTabs = this.tabList.filter((other) => other !== tab);
      const lastLocked = otherTabs.findLastIndex((other, index) => index > 0 && other.isLocked);
      this.tabList = otherTabs.toSpliced(Math.max(0, lastLocked) + 1, 0, tab);
    }
    tab.isLocked = isLocked;
    tab.isLockFull = isLockFull;
    this.saveTabs();
  }

  /** Moves a tab that the user has dragged. Locked tabs can't change places with unlocked ones. */
  reorderTabs(fromIndex: number, toIndex: number) {
    const [tab, targetTab] = [this.tabList[fromIndex], this.tabList[toIndex]];
    if (fromIndex <= 0 || toIndex <= 0 || !tab || !targetTab) return;
    if (tab.isLocked !== targetTab.isLocked) {
      if (!the("SettingsProvider").showTabLockWarnings) return;
      const borderColor = tab.isLockFull || targetTab.isLockFull ? toastPalette.red : toastPalette.orange;
      showBrowserToast({ text: "A locked tab cannot be exchanged with an unlocked one!", borderColor });
      return;
    }
    this.tabList = this.tabList.toSpliced(fromIndex, 1).toSpliced(toIndex, 0, tab);
    this.saveTabs();
  }

  setTabCustomName(tab: TabDetails, name: string, inTitle: boolean, inTab: boolean) {
    Object.assign(tab, { customName: name, customNameInTitle: inTitle, customNameInTab: inTab });
    this.saveTabs();
  }

  /** Index of the tab whose menu is open, or -1 for the menu of the browser itself. */
  get verticalMenuCurrentIndex(): number {
    return this._tabWithOpenMenu ? this.tabList.indexOf(this._tabWithOpenMenu) : -1;
  }
  set verticalMenuCurrentIndex(index: number) {
    this._tabWithOpenMenu = this.tabList[index] ?? null;
  }
  verticalMenuOpen() {
    this.verticalMenuIsOpen = true;
  }
  verticalMenuClose() {
    this.verticalMenuIsOpen = false;
  }

  // URLs and titles. The tab keeps its history when its web page is unloaded.

  areUrlsEquivalent(firstUrl: string, secondUrl: string): boolean {
    return areUrlsEquivalent(firstUrl, secondUrl);
  }

  /** Saves the URL that a tab's web page has loaded. For `replacedUrls`, see `TabHistory.visit`. */
  reportTabLoadUrl(key: string, url: string, replacedUrls: readonly string[] = []) {
    this.getTabFromKey(key)?.history.visit(url, replacedUrls);
    this.saveTabs();
  }

  /** Saves the URL of a loaded page that gets no history entry of its own, e.g. after going back. */
  reportTabUnrecordedLoad(key: string, url: string) {
    this.getTabFromKey(key)?.history.finishUnrecordedLoad(url);
    this.saveTabs();
  }

  /** Restores the tab after the user chose to stay on a web page that asked before leaving. */
  restoreTabAfterCanceledNavigation(key: string) {
    this.getTabFromKey(key)?.history.undoUnfinishedSteps();
    this.saveTabs();
  }

  reportTabPageTitle(key: string, title: string) {
    const tab = this.getTabFromKey(key);
    if (!tab) return;
    const hasNewTitle = tab.pageTitle !== title;
    tab.pageTitle = title;
    if (tab !== this._visibleTab) this._pausePageIfSettingAllows(tab);
    // Saves only changed titles, because every save writes all tabs, and some web pages update their title every
    // second.
    if (hasNewTitle) this.saveTabs();
  }

  /** Returns how many pages the visible tab can go back. */
  returnBackPagesNumber(): number {
    return (this._visibleTab?.historyBack.length ?? 0) + Number(this._isShowingJailRescue);
  }
  /**
   * Whether the visible web page has just bailed or busted a player out of jail. It isn't part of the tab's history, so
   * the tab's URL is still the page before.
   */
  private get _isShowingJailRescue(): boolean {
    return isJailRescueUrl(this.visibleWebPage?.currentUrl ?? "");
  }
  returnForwardPagesNumber(): number {
    return this._visibleTab?.historyForward.length ?? 0;
  }
  /** Goes back to the previous page. If the web page is in full screen, only ends that. */
  tryGoBack(): boolean {
    if (this.visibleWebPage?.leaveFullScreenOfWebPage()) return true;
    if (this._isShowingJailRescue && this._visibleTab?.url) {
      this.visibleWebPage?.loadFromExterior(true, this._visibleTab.url, "back");
      return true;
    }
    return this._navigateHistory("back");
  }
  tryGoForward(): boolean {
    return this._navigateHistory("forward");
  }

  private _navigateHistory(direction: HistoryDirection): boolean {
    const tab = this._visibleTab;
    tab?.webView?.flushPendingHistory();
    const url = tab?.history.getStepUrl(direction);
    if (!tab || url === undefined) {
      showBrowserToast({ text: `Can't go ${direction}!`, seconds: 1 });
      return false;
    }
    if (tab.webView?.lockedTabShouldCancelsNavigation(url)) return false;
    tab.history.step(direction);
    tab.webView?.loadFromExterior(true, url, direction);
    this.saveTabs();
    showBrowserToast({ text: direction === "back" ? "Back" : "Forward", seconds: 1 });
    return true;
  }

  /** Returns the current URL of the visible web page, which may be newer than the tab's. */
  currentTabUrl(): string | null {
    return this.visibleWebPage?.currentUrl ?? null;
  }
  currentTabTitle(): string | null {
    return this.visibleWebPage?.pageTitle ?? null;
  }
  loadCurrentTabUrl(url: string) {
    this.visibleWebPage?.loadFromExterior(false, url);
  }
  /** Resolves to false if the user stays on a web page that asked before being left. */
  async loadMainTabUrl(url: string): Promise<boolean> {
    this.#hasUserOpenedLinkInMainTab = true;
    // Shows the tab first, because that replaces a web page that has crashed in the background.
    this.activateTab(0);
    const page = this.tabList[0]?.webView;
    page?.loadFromExterior(false, url);
    return (await page?.waitUntilLeft()) ?? true;
  }
  /** Loads the visible tab's URL again after its web page has crashed. Returns false if the tab has no URL. */
  reviveUrl(): boolean {
    if (!this._visibleTab?.url) return false;
    this.visibleWebPage?.loadFromExterior(true, this._visibleTab.url);
    return true;
  }

  // Saving and restoring tabs.

  saveTabs() {
    const [mainTab, ...otherTabs] = this.tabList;
    if (!this.tabsRestored || !mainTab) return;
    const { tabUid, url, pageTitle, chatRemovalActive, historyBack, historyForward } = mainTab;
    const mainTabFields = { tabUid, url, pageTitle, chatRemovalActive, historyBack, historyForward };
    // Saves all values together, because the index of the visible tab is only valid with this list.
    const saving = prefs.saveTogether({
      kuvo_webViewMainTab: tabSaveModelToJson([toSavedTab(mainTabFields)]),
      kuvo_webViewTabs: tabSaveModelToJson(otherTabs.map(toSavedTab)),
      kuvo_webViewLastActiveTab: this.currentTab,
      kuvo_gameSiteOfTabs: platform().config.gameSite,
    });
    unawaited(saving, "saved tabs");
  }

  /** Resolves when the main tab exists. The browser's view creates it. */
  async waitForMainTab(): Promise<TabDetails> {
    await when(() => this.tabList.length > 0);
    return this.tabList[0]!;
  }

  /** Restores the main tab when the browser's view is created. The other tabs follow in `initialiseSecondary`. */
  async initialiseMain(viewOptions: {
    initUrl: string | null;
    chainingPayload?: ChainingPayload | null;
    restoreSessionCookie: boolean;
  }) {
    const disposeCount = this.#disposeCount;
    if (viewOptions.restoreSessionCookie) await restoreSession();
    await clearTemporaryDownloadedFiles();
    const { webViews } = platform();
    // Resumes all views, as they may have been paused while the app was in the background before the reload.
    unawaited(webViews.resumeAllTabs(), "resume");
    const viewIds = await webViews.getViewIds().catch(() => []);
    this.#openViewIds = viewIds.filter((viewId) => !viewHandlersById.has(viewId));
    const { initUrl, chainingPayload = null } = viewOptions;
    const [savedMainTab] = await tabSaveModelFromJson(await prefs.getWebViewMainTab());
    const tab: NewTabOptions = { ...(savedMainTab && toNewTabOptions(savedMainTab)), chainingPayload };
    const openInsteadOfSavedPage = (url: string) => {
      const historyBack = [...(tab.historyBack ?? []), ...(tab.url ? [tab.url] : [])];
      Object.assign(tab, { url, pageTitle: "", historyBack, historyForward: [] });
    };
    // Returns to the game if its website's address was misspelt when the tab was saved. Earlier versions didn't store
    // that address, so their page may be any other website, to which "back" leads.
    const areTabsFromOtherGameSite = (await prefs.getGameSiteOfTabs()) !== platform().config.gameSite;
    if (tab.url && !isOnGameSite(tab.url) && areTabsFromOtherGameSite) openInsteadOfSavedPage(getGameUrl(""));
    // Saves loading the last page before the requested one. If the host has kept the last page open, the user leaves it
    // as at any other time.
    if (initUrl !== null && initUrl !== tab.url && !this._findOpenViewId(tab)) openInsteadOfSavedPage(initUrl);
    unawaited(assessNativeAuth(tab.url ?? getGameUrl("")), "native login");
    if (disposeCount === this.#disposeCount && this.tabList.length === 0) this.addTab(tab);
  }

  /** Restores the other tabs, and shows the tab that was visible last unless the user has opened another web page. */
  async initialiseSecondary(options: { useTabsFullBrowser: boolean }) {
    const disposeCount = this.#disposeCount;
    const savedTabs = await tabSaveModelFromJson(await prefs.getWebViewSecondaryTabs());
    const lastVisibleIndex = await prefs.getWebViewLastActiveTab();
    await this.waitForMainTab();
    if (disposeCount !== this.#disposeCount || this.tabsRestored) return;
    runInAction(() => {
      // Inserts the restored tabs after the main tab, before tabs that were opened meanwhile.
      const restoredTabs = savedTabs.map((entry, index) =>
        this._insertTab(index + 1, { ...toNewTabOptions(entry), sleepTab: true }),
      );
      const lastVisibleTab = restoredTabs[lastVisibleIndex - 1];
      const isMainTabUntouched = this.currentTab === 0 && !this.#hasUserOpenedLinkInMainTab;
      if (lastVisibleTab && options.useTabsFullBrowser && isMainTabUntouched) this._showTab(lastVisibleTab);
      // Leaves the other tabs unloaded if the user has disabled tabs or wants them to load only when used, unless their
      // web pages are still open.
      const shouldLoadAll = options.useTabsFullBrowser && !this.#browserSettings.onlyLoadTabsWhenUsed;
      for (const tab of restoredTabs) {
        if (tab.webView || !(shouldLoadAll || this._findOpenViewId(tab))) continue;
        this._createPage(tab, tab.webPageCreationOptions);
        // Pauses a web page that was visible before the reload.
        this._pausePageIfSettingAllows(tab);
      }
      for (const viewId of this.#openViewIds) unawaited(platform().webViews.dispose(viewId), "view without a tab");
      this.#openViewIds = [];
      this.tabsRestored = true;
      this.saveTabs();
    });
  }

  /** Closes all web pages when the browser's view is removed. The saved tabs stay for the next one. */
  clearOnDispose() {
    this.#disposeCount++;
    this.tabsRestored = false;
    this.#hasUserOpenedLinkInMainTab = false;
    this._closeTabs(() => true);
    this._visibleTab = null;
  }
}
