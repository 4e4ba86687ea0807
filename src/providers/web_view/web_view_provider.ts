/**
 * The in-app browser, in which the game's website opens.
 *
 * `WebViewProvider` opens URLs and decides whether the browser is in front of, behind or beside the app. It has two
 * parts, whose public members it also offers itself: `BrowserTabs`, with the tabs, their history and their saved form,
 * and `BrowserSettings`. They know the web page of a tab only by the interface `WebViewPage`; its implementation is in
 * `src/widgets/webviews/page/`. The page itself runs in the engine of the host, which `WebViewController` calls.
 */
import { makeAutoObservable, observableRef, runInAction, when } from "mobx";
import { the } from "../../config/registry.ts";
import type { BrowserRefreshSetting } from "../../models/browser/browser_refresh_setting.ts";
import type { BrowserTapType } from "../../models/browser/browser_tap_type.ts";
import type { ChainingPayload } from "../../models/browser/chaining_payload.ts";
import type { HealingPages } from "../../models/browser/healing_pages.ts";
import { logErrorToCrashlytics } from "../../platform/crash_reports.ts";
import { platform } from "../../platform/platform.ts";
import { analytics } from "../../services/analytics.ts";
import { gameUrl } from "../../services/open_link.ts";
import { prefs } from "../../services/prefs.ts";
import { Broadcast } from "../../utils/broadcast.ts";
import { clock } from "../../utils/clock.ts";
import { delegateMembers, type PublicMembers } from "../../utils/delegate_members.ts";
import { errorText, log } from "../../utils/log.ts";
import { showBrowserToast, toastColors } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { assessNativeAuth, hasNativeLogin } from "../native_login/native_login_check.ts";
import { BrowserSettings, type WebViewSplitPosition } from "./browser_settings.ts";
import { BrowserTabs } from "./browser_tabs.ts";
import { hideChatsScript, showChatsScript } from "./chat_scripts.ts";

export type UiMode = "window" | "fullScreen";

/** Options with which the browser's view is created. Later changes have no effect. */
export interface BrowserViewOptions {
  /** URL for the main tab, unless the last session is restored. */
  initUrl: string;
  recallLastSession: boolean;
  isChainingBrowser: boolean;
  chainingPayload: ChainingPayload | null;
}

interface OpenOptions {
  isChainingBrowser?: boolean;
  chainingPayload?: ChainingPayload | null;
  recallLastSession?: boolean;
}

/** A repeated request for the same URL within this time is ignored as an accidental double tap. */
const repeatedTapMs = 1500;
const energyWarningIntervalMs = 3000;

const createLastSessionOptions = (): BrowserViewOptions => ({
  initUrl: gameUrl(""),
  recallLastSession: true,
  isChainingBrowser: false,
  chainingPayload: null,
});

const fullScreenSettings = {
  short: "fullScreenByShortTap",
  long: "fullScreenByLongTap",
  chainShort: "fullScreenByShortChainingTap",
  chainLong: "fullScreenByLongChainingTap",
  notification: "fullScreenByNotificationTap",
  deeplink: "fullScreenByDeepLinkTap",
  quickItem: "fullScreenByQuickItemTap",
} as const satisfies Record<BrowserTapType, string>;

/** `WebViewProvider` also has all public members of its parts, `BrowserTabs` and `BrowserSettings`. */
export interface WebViewProvider extends PublicMembers<BrowserTabs>, PublicMembers<BrowserSettings> {}

/**
 * Opens URLs in the in-app browser, and controls whether the browser is in front of, behind or beside the app.
 */
// biome-ignore lint/suspicious/noUnsafeDeclarationMerging: the constructor adds them.
export class WebViewProvider {
  /** Null until the browser is shown for the first time. */
  stackView: BrowserViewOptions | null = null;
  currentUiMode: UiMode = "window";
  private _isInFront = false;
  private _isSplitActive = false;
  /** Emits when the user returns to the app, because the app's data may be outdated after their actions in the game. */
  readonly browserHasClosedStream = new Broadcast<true>();
  /** Whether full screen hides the chat on all web pages. Each web page applies that when it loads. */
  fullScreenChatsRemoved = false;
  /** End of the time in which the developer tools can't be opened, in epoch milliseconds; null if they can. */
  devToolsCooldownEnd: number | null = null;

  /** When the last warning about a locked tab was shown, by `performance.now()`. All web pages share this value. */
  lastLockWarningTime: number | null = null;
  /** The new theme of the app, which the game's website should adopt; empty if it already has. */
  pendingWebThemeChange: "" | "light" | "dark" = "";

  private _appTheme: "light" | "dark" | null = null;

  private _lastBrowserOpenRequest: { url: string; at: number } | null = null;
  private _lastEnergyWarning: number | null = null;

  private readonly _settings = new BrowserSettings();
  private readonly _tabs = new BrowserTabs(this._settings, this);

  constructor() {
    makeAutoObservable<WebViewProvider, "_settings" | "_tabs">(
      this,
      { stackView: observableRef, browserHasClosedStream: false, _settings: false, _tabs: false },
      { autoBind: true },
    );
    delegateMembers(this, this._settings, this._tabs);
  }

  /**
   * Takes the app's theme at the start and after each change. A change is passed on to the game's website if the user
   * wants that.
   */
  setAppTheme(theme: "light" | "dark") {
    const isChange = this._appTheme !== null && this._appTheme !== theme;
    this._appTheme = theme;
    if (isChange && the("SettingsProvider").syncZendraWebTheme) this.pendingWebThemeChange = theme;
  }
  /** Returns the theme to apply to the game's website, and clears it. */
  takePendingWebTheme() {
    const theme = this.pendingWebThemeChange;
    this.pendingWebThemeChange = "";
    return theme;
  }

  // Opening URLs and showing the browser.

  /** Opens a URL in the browser that the user prefers. */
  async openBrowserPreference(tap: BrowserTapType, url: string, options: OpenOptions = {}) {
    const lastRequest = this._lastBrowserOpenRequest;
    if (lastRequest?.url === url && hasHappenedWithin(repeatedTapMs, lastRequest.at)) return;
    this._lastBrowserOpenRequest = { url, at: clock.now() };
    if ((await prefs.getDefaultBrowser()) !== "app") {
      if (platform().clientDevice.canOpenUrl(url)) platform().clientDevice.openExternally(url);
      return;
    }
    const settings = the("SettingsProvider");
    this.setCurrentUiMode(settings[fullScreenSettings[tap]] ? "fullScreen" : "window");
    analytics.screen("browser_full");
    unawaited(assessNativeAuth(url), "native login");
    const inNewTab = tap === "deeplink" && settings.newTabByDeepLinkTap && settings.useTabsFullBrowser;
    await this._openInApp(url, options, inNewTab);
    this._hideChatsInFullScreen();
  }

  private async _openInApp(url: string, options: OpenOptions, inNewTab: boolean) {
    const { isChainingBrowser = false, chainingPayload = null, recallLastSession = false } = options;
    const isEmpty = this._tabs.tabList.length === 0;
    const isFirst = isEmpty && this.stackView === null;
    if (isFirst) {
      const requestedOptions = { initUrl: url, recallLastSession, isChainingBrowser, chainingPayload };
      runInAction(() => {
        // If the URL opens in a new tab, the main tab restores its last page.
        this.stackView = inNewTab ? createLastSessionOptions() : requestedOptions;
      });
    }
    if (isEmpty) {
      // The browser's view creates the main tab. The browser is shown already, so that the user sees it loading.
      this.browserShowInForeground = true;
      await this._tabs.waitForMainTab();
    }
    if (inNewTab) {
      this._tabs.addTab({ url, inFront: true });
    } else if (!isFirst) {
      this._tabs.loadMainTabUrl(url);
    }
    const isCreatedAsRequested = isFirst && !recallLastSession;
    if (isChainingBrowser && chainingPayload && !isCreatedAsRequested)
      this._tabs.convertToChainingBrowser(chainingPayload);
    if (!isEmpty) this.browserShowInForeground = true;
  }

  /** Shows the browser in its last state, after a tap on the browser icon in an app bar. */
  kuvoIconActivation(tryAutomaticLogins: boolean, shortTap: boolean) {
    this.browserShowInForeground = true;
    if (tryAutomaticLogins && hasNativeLogin()) unawaited(this.assessLoginErrorsFromKuvoIcon(), "login errors");
    const settings = the("SettingsProvider");
    if (!settings.fullScreenIncludesKUVOButtonTap) return;
    const mode = (shortTap ? settings.fullScreenByShortTap : settings.fullScreenByLongTap) ? "fullScreen" : "window";
    if (mode === this.currentUiMode) return;
    this.setCurrentUiMode(mode);
    this._hideChatsInFullScreen();
  }

  async assessLoginErrorsFromKuvoIcon() {
    await when(() => this._tabs.tabList.length > 0, { timeout: 3000 }).catch(() => undefined);
    await this._tabs.currentPage?.assessErrorCases?.();
  }

  // Showing the browser in front of, behind or beside the app.

  /** Whether app and browser are shown side by side. */
  get webViewSplitActive(): boolean {
    return this._isSplitActive;
  }
  set webViewSplitActive(active: boolean) {
    this._isSplitActive = active;
  }

  get browserShowInForeground(): boolean {
    return this._isInFront;
  }
  set browserShowInForeground(show: boolean) {
    if (this.webViewSplitActive) return;
    if (show) this.browserForegroundWithSplitTransition();
    else this._hideBrowser();
  }

  get isOnScreen(): boolean {
    return this._isInFront || this._isSplitActive;
  }

  browserForegroundWithSplitTransition() {
    this.stackView ??= createLastSessionOptions();
    this._isInFront = true;
    this.resumeAllWebviews();
    unawaited(this.broadcastTabState(), "tab state");
  }

  private _hideBrowser() {
    if (this._settings.dismissKeyboardOnBrowserClose) platform().clientDevice.closeKeyboard();
    this._isInFront = false;
    unawaited(this.broadcastTabState(), "tab state");
    this.browserHasClosedStream.emit(true);
    this.pauseAllWebviews();
    this._tabs.sleepOldTabs();
  }

  setCurrentUiMode(mode: UiMode) {
    this.currentUiMode = mode;
    const { fullScreenOverNotch, fullScreenOverBottom } = the("SettingsProvider");
    platform().clientDevice.setFullScreen(mode === "fullScreen" && fullScreenOverNotch, !fullScreenOverBottom);
    if (mode === "fullScreen") this._settings.showTabsTemporarily();
    else if (this.fullScreenChatsRemoved) this.showAllChatsFullScreen();
  }

  /** Switches to full screen. Hides the game's chat if the user wants that. */
  enterFullScreen() {
    this.setCurrentUiMode("fullScreen");
    this._hideChatsInFullScreen();
  }

  /** Sets the split screen position. "off" shows only the app. */
  setSplitScreenPosition(position: WebViewSplitPosition) {
    const side = position === "off" ? this._settings.splitScreenPosition : position;
    if (side !== "off") this._settings.splitScreenSide = side;
    this._settings.splitScreenPosition = position;
    if (position !== "off") return;
    this.setCurrentUiMode("window");
    // Ends split screen first, because the browser can't be hidden while it lasts.
    this.webViewSplitActive = false;
    this.browserShowInForeground = false;
  }

  splitScreenAndBrowserLeft(): boolean {
    return this.webViewSplitActive && this._settings.splitScreenPosition === "left";
  }

  /** Sets whether web pages in the background keep running, and applies that at once. */
  keepPagesRunning(always: boolean) {
    this._settings.browserDoNotPauseWebview = always;
    if (always) {
      const waiting = this._tabs.tabList.filter(({ webViewUnresponsive }) => !webViewUnresponsive);
      for (const { webView } of waiting) unawaited(() => webView?.resumeThisWebview({ publish: false }), "resume");
    }
    if (always || this.isOnScreen) this.resumeAllWebviews();
    else this.pauseAllWebviews();
  }

  /** Resumes the visible web page and pauses all others. */
  resumeAllWebviews() {
    if (this._tabs.tabList.length === 0) return;
    // Marks the tab as used, because some pages of the game stay open for days without a reload.
    this._tabs.updateLastTabUse();
    const otherTabs = this._tabs.tabList.filter((_, index) => index !== this._tabs.currentTab);
    const pendingChanges = [platform().webViews.resumeAll()];
    if (!this._settings.browserDoNotPauseWebview) {
      pendingChanges.push(...otherTabs.map(async ({ webView }) => webView?.pauseThisWebview()));
      log(`Resuming webviews (re-paused ${otherTabs.length})!`);
    }
    Promise.all(pendingChanges).catch((error) => reportCrash("Resuming", error));
  }

  pauseAllWebviews() {
    if (this._tabs.tabList.length === 0 || this._settings.browserDoNotPauseWebview) return;
    platform()
      .webViews.pauseAll()
      .catch((error) => reportCrash("Pausing", error));
  }

  /** Tells the visible web page whether the user can see it. */
  async broadcastTabState() {
    try {
      await this._tabs.currentPage?.publishTabState({ isActiveTab: true, isWebViewVisible: this._isInFront });
    } catch (error) {
      log(`WebView provider: broadcast tab state error: ${errorText(error)}`);
    }
  }

  // Hiding and showing the game's chat on web pages.

  reportChatRemovalChange(hidden: boolean, asDefault: boolean) {
    const tab = this._tabs.tabList[this._tabs.currentTab];
    if (tab) tab.chatRemovalActive = hidden;
    if (asDefault) this._settings.chatRemovalActiveGlobal = hidden;
    this._tabs.saveTabs();
  }

  private _hideChatsInFullScreen() {
    if (this.currentUiMode === "fullScreen" && the("SettingsProvider").fullScreenRemovesChat) {
      this.removeAllChatsFullScreen();
    }
  }

  removeAllChatsFullScreen() {
    this.fullScreenChatsRemoved = true;
    for (const page of this._tabs.loadedPages) {
      page.chatRemovalWhileFullScreen = page.chatRemovalActive;
      unawaited(page.runScript(hideChatsScript), "chats");
    }
  }
  showAllChatsFullScreen() {
    this.fullScreenChatsRemoved = false;
    for (const page of this._tabs.loadedPages) {
      page.chatRemovalActive = page.chatRemovalWhileFullScreen;
      const staysHidden = this._settings.chatRemovalEnabledGlobal && page.chatRemovalActive;
      if (!staysHidden) unawaited(page.runScript(showChatsScript), "chats");
    }
  }

  // Actions on the visible web page, called by other parts of the app.

  closeWebViewFromOutside() {
    unawaited(() => this._tabs.currentPage?.closeBrowserFromOutside(), "close browser");
  }
  reloadFromOutside() {
    unawaited(() => this._tabs.currentPage?.reloadFromOutside(), "reload");
  }
  /** Opens a page of the game with medical items in the main tab, during a series of attacks. */
  passHealingChoiceFromOutside(page: HealingPages) {
    this._showMainTab()?.openHealingPage(page);
  }
  /** Opens or closes the chain panel of the main tab. */
  passOpenCloseChainWidgetFromOutside() {
    this._showMainTab()?.openCloseChainWidgetFromOutside();
  }
  /** Continues a series of attacks with the next opponent, in the main tab. */
  passNextChainAttackFromOutside() {
    this._showMainTab()?.nextChainAttack();
  }
  /**
   * Returns the web page of the main tab, which is the only tab that can run a series of attacks. The menu may have
   * been opened from another tab.
   */
  private _showMainTab() {
    this._tabs.activateTab(0);
    return this._tabs.currentPage;
  }
  openUrlDialog() {
    this._tabs.currentPage?.openUrlDialog();
  }
  updatePullToRefresh(method: BrowserRefreshSetting) {
    for (const page of this._tabs.loadedPages) page.updatePullToRefresh(method);
  }

  /** Shows a warning for a web page that is still open. At most one warning every three seconds. */
  showEnergyWarningMessage(text: string, key: string) {
    if (!this._tabs.getTabFromKey(key)?.webView || hasHappenedWithin(energyWarningIntervalMs, this._lastEnergyWarning))
      return;
    this._lastEnergyWarning = clock.now();
    showBrowserToast({ text, color: toastColors.blue });
  }

  /** Prevents the developer tools from being opened for some seconds. */
  async startDevToolsCooldown(seconds: number) {
    const end = clock.now() + seconds * 1000;
    this.devToolsCooldownEnd = end;
    await new Promise((done) => setTimeout(done, seconds * 1000));
    if (this.devToolsCooldownEnd === end) this._endDevToolsCooldown();
  }
  private _endDevToolsCooldown() {
    this.devToolsCooldownEnd = null;
  }
}

const hasHappenedWithin = (milliseconds: number, since: number | null) =>
  since !== null && clock.since(since) < milliseconds;

function reportCrash(action: string, error: unknown) {
  log(`KUVO Crash at ${action} Webviews: ${errorText(error)}`);
  logErrorToCrashlytics(`KUVO Crash at ${action} Webviews`, error);
}
