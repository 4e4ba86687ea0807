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
import { answerFor, type Members } from "../../utils/answer_for.ts";
import { Broadcast } from "../../utils/broadcast.ts";
import { clock } from "../../utils/clock.ts";
import { errorText, log } from "../../utils/log.ts";
import { showBrowserToast, toastColors } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { assessNativeAuth, hasNativeLogin } from "../native_login/native_login_check.ts";
import { BrowserSettings, type WebViewSplitPosition } from "./browser_settings.ts";
import { BrowserTabs } from "./browser_tabs.ts";
import { hideChats, showChats } from "./chat_scripts.ts";

export type UiMode = "window" | "fullScreen";

/** What the browser's screen is built with, once. */
export interface BrowserScreen {
  /** The main tab's address, unless the last session is recalled. */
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

/** So long the same address asked for again is a finger that trembles, not another wish. */
const debounceMs = 1500;
const energyWarningMs = 3000;

const lastSession = (): BrowserScreen => ({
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

/** Whoever uses the browser finds its tabs and settings here, too. */
export interface WebViewProvider extends Members<BrowserTabs>, Members<BrowserSettings> {}

/** The browser on the game's website: what opens in it, and how it stands to the app. */
// biome-ignore lint/suspicious/noUnsafeDeclarationMerging: the constructor adds them.
export class WebViewProvider {
  /** Null until the browser is first brought forward. */
  stackView: BrowserScreen | null = null;
  currentUiMode: UiMode = "window";
  private _inFront = false;
  private _split = false;
  /** The player is back in the app: what they did in the game may have changed what it shows. */
  readonly browserHasClosedStream = new Broadcast<true>();
  /** All chats are hidden for full screen; pages hide theirs with each load. */
  fullScreenChatsRemoved = false;
  /** The developer tools stay closed until then. */
  devToolsCooldownEnd: number | null = null;

  // Kept here for the pages, which share them.
  lastLockWarningTime: number | null = null;
  /** The player chose another theme for the app, and the game's site is to follow. */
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
    answerFor(this, this._settings, this._tabs);
  }

  /** The app's shell tells its theme whenever it changed; the first time there is nothing to follow yet. */
  followAppTheme(theme: "light" | "dark") {
    const isChange = this._appTheme !== null && this._appTheme !== theme;
    this._appTheme = theme;
    if (isChange && the("SettingsProvider").syncZendraWebTheme) this.pendingWebThemeChange = theme;
  }
  /** Whoever takes it tells the game's site. */
  takeWebTheme() {
    const theme = this.pendingWebThemeChange;
    this.pendingWebThemeChange = "";
    return theme;
  }

  // Opening.

  /** Opens an address where the player likes pages to open. */
  async openBrowserPreference(tap: BrowserTapType, url: string, options: OpenOptions = {}) {
    const last = this._lastBrowserOpenRequest;
    if (last?.url === url && isWithin(debounceMs, last.at)) return;
    this._lastBrowserOpenRequest = { url, at: clock.now() };
    if ((await prefs.getDefaultBrowser()) !== "app") {
      if (platform().hand.canOpen(url)) platform().hand.openOutside(url);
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
      const asked = { initUrl: url, recallLastSession, isChainingBrowser, chainingPayload };
      runInAction(() => {
        // Beside a new tab, the main tab stays what it was.
        this.stackView = inNewTab ? lastSession() : asked;
      });
    }
    if (isEmpty) {
      // The screen makes the main tab; meanwhile the player sees it load.
      this.browserShowInForeground = true;
      await this._tabs.mainTab();
    }
    if (inNewTab) {
      this._tabs.addTab({ url, inFront: true });
    } else if (!isFirst) {
      this._tabs.loadMainTabUrl(url);
    }
    const isAsAsked = isFirst && !recallLastSession;
    if (isChainingBrowser && chainingPayload && !isAsAsked) this._tabs.convertToChainingBrowser(chainingPayload);
    if (!isEmpty) this.browserShowInForeground = true;
  }

  /** The browser's icon in the app bars: shows the browser as it was left. */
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

  // In front, behind or beside the app.

  /** App and browser stand side by side. */
  get webViewSplitActive(): boolean {
    return this._split;
  }
  set webViewSplitActive(active: boolean) {
    this._split = active;
  }

  get browserShowInForeground(): boolean {
    return this._inFront;
  }
  set browserShowInForeground(show: boolean) {
    if (this.webViewSplitActive) return;
    if (show) this.browserForegroundWithSplitTransition();
    else this._hide();
  }

  get isOnScreen(): boolean {
    return this._inFront || this._split;
  }

  browserForegroundWithSplitTransition() {
    this.stackView ??= lastSession();
    this._inFront = true;
    this.resumeAllWebviews();
    unawaited(this.broadcastTabState(), "tab state");
  }

  private _hide() {
    if (this._settings.dismissKeyboardOnBrowserClose) platform().hand.closeKeyboard();
    this._inFront = false;
    unawaited(this.broadcastTabState(), "tab state");
    this.browserHasClosedStream.add(true);
    this.pauseAllWebviews();
    this._tabs.sleepOldTabs();
  }

  setCurrentUiMode(mode: UiMode) {
    this.currentUiMode = mode;
    const { fullScreenOverNotch, fullScreenOverBottom } = the("SettingsProvider");
    platform().hand.fillScreen(mode === "fullScreen" && fullScreenOverNotch, !fullScreenOverBottom);
    if (mode === "fullScreen") this._settings.showTabsForNow();
    else if (this.fullScreenChatsRemoved) this.showAllChatsFullScreen();
  }

  /** With or without the game's chat, as the player likes it. */
  enterFullScreen() {
    this.setCurrentUiMode("fullScreen");
    this._hideChatsInFullScreen();
  }

  /** The player's choice. "Off" leaves the app alone on the screen. */
  chooseSplitScreen(position: WebViewSplitPosition) {
    const side = position === "off" ? this._settings.splitScreenPosition : position;
    if (side !== "off") this._settings.splitScreenSide = side;
    this._settings.splitScreenPosition = position;
    if (position !== "off") return;
    this.setCurrentUiMode("window");
    // While it lasts the browser can't be hidden, and would then cover the app.
    this.webViewSplitActive = false;
    this.browserShowInForeground = false;
  }

  splitScreenAndBrowserLeft(): boolean {
    return this.webViewSplitActive && this._settings.splitScreenPosition === "left";
  }

  /** The player wants that all pages run, or no longer: they do so from now on. */
  keepPagesRunning(always: boolean) {
    this._settings.browserDoNotPauseWebview = always;
    if (always) {
      const waiting = this._tabs.tabList.filter(({ webViewUnresponsive }) => !webViewUnresponsive);
      for (const { webView } of waiting) unawaited(() => webView?.resumeThisWebview({ publish: false }), "resume");
    }
    if (always || this.isOnScreen) this.resumeAllWebviews();
    else this.pauseAllWebviews();
  }

  /** Only the page on screen runs. */
  resumeAllWebviews() {
    if (this._tabs.tabList.length === 0) return;
    // The player looks at it again. Many a page of the game is used for days without being loaded anew.
    this._tabs.updateLastTabUse();
    const others = this._tabs.tabList.filter((_, place) => place !== this._tabs.currentTab);
    const done = [platform().webViews.resumeAll()];
    if (!this._settings.browserDoNotPauseWebview) {
      done.push(...others.map(async ({ webView }) => webView?.pauseThisWebview()));
      log(`Resuming webviews (re-paused ${others.length})!`);
    }
    Promise.all(done).catch((error) => reportCrash("Resuming", error));
  }

  pauseAllWebviews() {
    if (this._tabs.tabList.length === 0 || this._settings.browserDoNotPauseWebview) return;
    platform()
      .webViews.pauseAll()
      .catch((error) => reportCrash("Pausing", error));
  }

  /** Tells the page on screen that it is, and whether the player sees it. */
  async broadcastTabState() {
    try {
      await this._tabs.currentPage?.publishTabState({ isActiveTab: true, isWebViewVisible: this._inFront });
    } catch (error) {
      log(`WebView provider: broadcast tab state error: ${errorText(error)}`);
    }
  }

  // The game's chat.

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
    for (const page of this._tabs.livePages) {
      page.chatRemovalWhileFullScreen = page.chatRemovalActive;
      unawaited(page.runScript(hideChats), "chats");
    }
  }
  showAllChatsFullScreen() {
    this.fullScreenChatsRemoved = false;
    for (const page of this._tabs.livePages) {
      page.chatRemovalActive = page.chatRemovalWhileFullScreen;
      const staysHidden = this._settings.chatRemovalEnabledGlobal && page.chatRemovalActive;
      if (!staysHidden) unawaited(page.runScript(showChats), "chats");
    }
  }

  // What others ask of the page on screen.

  closeWebViewFromOutside() {
    unawaited(() => this._tabs.currentPage?.closeBrowserFromOutside(), "close browser");
  }
  reloadFromOutside() {
    unawaited(() => this._tabs.currentPage?.reloadFromOutside(), "reload");
  }
  passHealingChoiceFromOutside(page: HealingPages) {
    this._toSeries()?.openHealingPage(page);
  }
  passOpenCloseChainWidgetFromOutside() {
    this._toSeries()?.openCloseChainWidgetFromOutside();
  }
  passNextChainAttackFromOutside() {
    this._toSeries()?.nextChainAttack();
  }
  /** Only the main tab walks a series of attacks. Its menu also opens from another tab. */
  private _toSeries() {
    this._tabs.activateTab(0);
    return this._tabs.currentPage;
  }
  openUrlDialog() {
    this._tabs.currentPage?.openUrlDialog();
  }
  updatePullToRefresh(method: BrowserRefreshSetting) {
    for (const page of this._tabs.livePages) page.updatePullToRefresh(method);
  }

  /** One at a time, and only for a page that is still there. */
  showEnergyWarningMessage(text: string, key: string) {
    if (!this._tabs.getTabFromKey(key)?.webView || isWithin(energyWarningMs, this._lastEnergyWarning)) return;
    this._lastEnergyWarning = clock.now();
    showBrowserToast({ text, color: toastColors.blue });
  }

  /** Closes the developer tools for so many seconds. */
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

const isWithin = (milliseconds: number, since: number | null) => since !== null && clock.since(since) < milliseconds;

function reportCrash(doing: string, error: unknown) {
  log(`KUVO Crash at ${doing} Webviews: ${errorText(error)}`);
  logErrorToCrashlytics(`KUVO Crash at ${doing} Webviews`, error);
}
