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
import { prefs } from "../../services/prefs.ts";
import { Broadcast } from "../../utils/broadcast.ts";
import { clock } from "../../utils/clock.ts";
import { delegateMembers, type PublicMembers } from "../../utils/delegate_members.ts";
import { errorText, log } from "../../utils/log.ts";
import { showBrowserToast, toastPalette } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { assessNativeAuth, hasNativeLogin } from "../native_login/native_login_check.ts";
import { BrowserSettings, type WebViewSplitPosition } from "./browser_settings.ts";
import { BrowserTabs } from "./browser_tabs.ts";
import { hideChatsScript, showChatsScript } from "./chat_scripts.ts";

export type UiMode = "window" | "fullScreen";

/** Options with which the browser's view is created. Later changes have no effect. */
export interface InitialBrowserViewOptions {
  /** The URL that opens the browser in the main tab; null if the user opens the browser as they left it. */
  initUrl: string | null;
}

interface OpenBrowserOptions {
  /** A series of attacks that starts at the URL. */
  chainingPayload?: ChainingPayload;
}

/** A repeated request for the same URL within this time is ignored as an accidental double tap. */
const repeatedUrlBlockMs = 1500;
const energyWarningIntervalMs = 3000;

const fullScreenSettingNameByTap = {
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
  /** The options of the browser's view. Null until the browser is shown for the first time. */
  stackView: InitialBrowserViewOptions | null = null;
  currentUiMode: UiMode = "window";
  private _isBrowserInFront = false;
  private _isSplitActive = false;
  /** Emits when the user returns to the app, because the app's data may be outdated after their actions in the game. */
  readonly browserHasClosedStream = new Broadcast<true>();
  /** Whether all web pages hide the chat because of full screen. A web page also checks this when it loads. */
  fullScreenChatsRemoved = false;
  /** End of the time in which the developer tools can't be opened, in epoch milliseconds; null if they can. */
  devToolsCooldownEnd: number | null = null;

  /** When the last warning about a locked tab was shown, by `performance.now()`. All web pages share this value. */
  lastLockWarningTime: number | null = null;

  private _lastOpenedUrlAndTime: { url: string; at: number } | null = null;
  private _lastEnergyWarningTime: number | null = null;

  readonly #browserSettings = new BrowserSettings();
  readonly #browserTabs = new BrowserTabs(this.#browserSettings, this);

  constructor() {
    makeAutoObservable(this, { stackView: observableRef, browserHasClosedStream: false }, { autoBind: true });
    delegateMembers(this, this.#browserSettings, this.#browserTabs);
  }

  /**
   * The new theme of the app, which the game's website should adopt; empty if it already has or the user doesn't want
   * that. Compares with a stored value, as the theme may have changed before the app was reloaded.
   */
  get pendingWebThemeChange(): "" | "light" | "dark" {
    const { websiteTheme } = this.#browserSettings;
    if (!the("SettingsProvider").syncZendraWebTheme || websiteTheme === "") return "";
    return websiteTheme === this._appThemeForWebsite ? "" : this._appThemeForWebsite;
  }
  /**
   * Records whether the game's website has the app's theme. If that isn't sure, the change stays pending, even if the
   * user returns to the former theme.
   */
  recordWebTheme(isSure: boolean) {
    const theme = isSure ? this._appThemeForWebsite : "unsure";
    if (the("SettingsProvider").syncZendraWebTheme && this.#browserSettings.websiteTheme !== theme)
      this.#browserSettings.websiteTheme = theme;
  }
  private get _appThemeForWebsite() {
    return the("ThemeProvider").currentTheme === "light" ? "light" : "dark";
  }

  // Opening URLs and showing the browser.

  /**
   * Opens a URL in the browser that the user prefers: the app's, in full screen if the setting for this kind of `tap`
   * says so, or an external one. Resolves to false if the user stays on a web page that asked before being left.
   */
  async openBrowserPreference(tap: BrowserTapType, url: string, options: OpenBrowserOptions = {}): Promise<boolean> {
    const lastRequest = this._lastOpenedUrlAndTime;
    if (lastRequest?.url === url && isWithinLast(repeatedUrlBlockMs, lastRequest.at)) return true;
    this._lastOpenedUrlAndTime = { url, at: clock.now() };
    if ((await prefs.getDefaultBrowser()) !== "app") {
      if (platform().clientDevice.isUrlSafeToOpen(url)) platform().clientDevice.openUrlExternally(url);
      return true;
    }
    const settings = the("SettingsProvider");
    this.setCurrentUiMode(settings[fullScreenSettingNameByTap[tap]] ? "fullScreen" : "window");
    analytics.logScreenView("browser_full");
    unawaited(assessNativeAuth(url), "native login");
    const inNewTab = tap === "deeplink" && settings.newTabByDeepLinkTap && settings.useTabsFullBrowser;
    return this._openInApp(url, options, inNewTab);
  }

  private async _openInApp(url: string, { chainingPayload }: OpenBrowserOptions, inNewTab: boolean): Promise<boolean> {
    const hasNoTabs = this.#browserTabs.tabList.length === 0;
    if (hasNoTabs) {
      runInAction(() => {
        this.stackView ??= { initUrl: inNewTab ? null : url };
      });
      // Shows the browser while its view is still creating the main tab, so that the user sees it loading.
      this.browserShowInForeground = true;
      await this.#browserTabs.waitForMainTab();
    }
    if (inNewTab) this.#browserTabs.addTab({ url, shouldActivate: true });
    const hasLeftPage = inNewTab || this.#browserTabs.loadMainTabUrl(url);
    if (chainingPayload) this.#browserTabs.convertToChainingBrowser(chainingPayload);
    if (!hasNoTabs) this.browserShowInForeground = true;
    this._hideFullScreenChatsIfSet();
    return hasLeftPage;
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
    this._hideFullScreenChatsIfSet();
  }

  /** Checks the visible web page for login problems. Waits up to three seconds for the first tab. */
  async assessLoginErrorsFromKuvoIcon() {
    await when(() => this.#browserTabs.tabList.length > 0, { timeout: 3000 }).catch(() => undefined);
    await this.#browserTabs.visibleWebPage?.assessErrorCases();
  }

  // Showing the browser in front of, behind or beside the app.

  /** Whether app and browser are shown side by side. */
  get webViewSplitActive(): boolean {
    return this._isSplitActive;
  }
  set webViewSplitActive(active: boolean) {
    this._isSplitActive = active;
  }

  /** Whether the browser is in front of the app. Setting this has no effect in split screen. */
  get browserShowInForeground(): boolean {
    return this._isBrowserInFront;
  }
  set browserShowInForeground(show: boolean) {
    if (this.webViewSplitActive) return;
    if (show) this.browserForegroundWithSplitTransition();
    else this._hideBrowser();
  }

  get isBrowserOnScreen(): boolean {
    return this._isBrowserInFront || this._isSplitActive;
  }

  /** Brings the browser to the front. Unlike `browserShowInForeground = true`, this also works in split screen. */
  browserForegroundWithSplitTransition() {
    this.stackView ??= { initUrl: null };
    this._isBrowserInFront = true;
    this.resumeAllWebviews();
    unawaited(this.broadcastTabState(), "tab state");
  }

  private _hideBrowser() {
    if (this.#browserSettings.dismissKeyboardOnBrowserClose) platform().clientDevice.closeKeyboard();
    this._isBrowserInFront = false;
    unawaited(this.broadcastTabState(), "tab state");
    this.browserHasClosedStream.emitInMicrotask(true);
    this.pauseAllWebviews();
    this.#browserTabs.sleepOldTabs();
  }

  setCurrentUiMode(mode: UiMode) {
    this.currentUiMode = mode;
    const { fullScreenOverNotch, fullScreenOverBottom } = the("SettingsProvider");
    platform().clientDevice.setFullScreenOnPhone(mode === "fullScreen" && fullScreenOverNotch, !fullScreenOverBottom);
    if (mode === "fullScreen") this.#browserSettings.showTabStripWithoutSaving();
    else if (this.fullScreenChatsRemoved) this.showAllChatsFullScreen();
  }

  /**
   * Closes the search field or the menu, or ends the full screen of the web page. Leaves the app's own full screen if
   * there is no tab strip with a button for that. Returns false if nothing was open.
   */
  closeFindBarMenuOrFullScreen(): boolean {
    if (!this.#browserTabs.verticalMenuIsOpen && this.#browserTabs.visibleWebPage?.questions.cancelFirst()) return true;
    if (this.#browserTabs.visibleWebPage?.closeFindBarIfOpen()) return true;
    if (this.#browserTabs.verticalMenuIsOpen) this.#browserTabs.verticalMenuClose();
    else if (this.#browserTabs.visibleWebPage?.leaveFullScreenOfWebPage()) return true;
    else if (this.currentUiMode === "fullScreen" && !the("SettingsProvider").useTabsFullBrowser)
      this.setCurrentUiMode("window");
    else return false;
    return true;
  }

  /** Switches to full screen. Hides the game's chat if the user wants that. */
  enterFullScreenWithChatSetting() {
    this.setCurrentUiMode("fullScreen");
    this._hideFullScreenChatsIfSet();
  }

  /** Sets the split screen position. "off" shows only the app. */
  setSplitScreenPosition(position: WebViewSplitPosition) {
    const side = position === "off" ? this.#browserSettings.splitScreenPosition : position;
    if (side !== "off") this.#browserSettings.splitScreenSide = side;
    this.#browserSettings.splitScreenPosition = position;
    if (position !== "off") return;
    this.setCurrentUiMode("window");
    // Ends split screen first, because the browser can't be hidden while it lasts.
    this.webViewSplitActive = false;
    this.browserShowInForeground = false;
  }

  /** Returns whether split screen is on with the browser on the left. */
  splitScreenAndBrowserLeft(): boolean {
    return this.webViewSplitActive && this.#browserSettings.splitScreenPosition === "left";
  }

  /** Sets whether web pages in the background keep running, and applies that at once. */
  setKeepPagesRunning(keepRunning: boolean) {
    this.#browserSettings.browserDoNotPauseWebview = keepRunning;
    if (keepRunning) {
      const responsiveTabs = this.#browserTabs.tabList.filter(({ webViewUnresponsive }) => !webViewUnresponsive);
      for (const { webView } of responsiveTabs)
        unawaited(() => webView?.resumeThisWebview({ publish: false }), "resume");
    }
    if (keepRunning || this.isBrowserOnScreen) this.resumeAllWebviews();
    else this.pauseAllWebviews();
  }

  /** Resumes the visible web page, and pauses all others unless the user wants them to keep running. */
  resumeAllWebviews() {
    if (this.#browserTabs.tabList.length === 0) return;
    // Marks the tab as used, because some pages of the game stay open for days without a reload.
    this.#browserTabs.updateLastTabUse();
    const otherTabs = this.#browserTabs.tabList.filter((_, index) => index !== this.#browserTabs.currentTab);
    const pendingCalls = [platform().webViews.resumeAllTabs()];
    if (!this.#browserSettings.browserDoNotPauseWebview) {
      pendingCalls.push(...otherTabs.map(async ({ webView }) => webView?.pauseThisWebview()));
      log(`Resuming webviews (re-paused ${otherTabs.length})!`);
    }
    Promise.all(pendingCalls).catch((error) => reportWebViewError("Resuming", error));
  }

  pauseAllWebviews() {
    if (this.#browserTabs.tabList.length === 0 || this.#browserSettings.browserDoNotPauseWebview) return;
    platform()
      .webViews.pauseAllTabs()
      .catch((error) => reportWebViewError("Pausing", error));
  }

  /** Reports to the visible web page whether the browser is in front of the app. */
  async broadcastTabState() {
    try {
      await this.#browserTabs.visibleWebPage?.publishTabState({
        isActiveTab: true,
        isWebViewVisible: this._isBrowserInFront,
      });
    } catch (error) {
      log(`WebView provider: broadcast tab state error: ${errorText(error)}`);
    }
  }

  // Hiding and showing the game's chat on web pages.

  /** Saves that the visible tab hides or shows the chat. With `asDefault`, new tabs do the same. */
  reportChatRemovalChange(hidden: boolean, asDefault: boolean) {
    const tab = this.#browserTabs.tabList[this.#browserTabs.currentTab];
    if (tab) tab.chatRemovalActive = hidden;
    if (asDefault) this.#browserSettings.chatRemovalActiveGlobal = hidden;
    this.#browserTabs.saveTabs();
  }

  /** Hides the chat on all web pages if the browser is in full screen and the user wants that. */
  private _hideFullScreenChatsIfSet() {
    if (this.currentUiMode === "fullScreen" && the("SettingsProvider").fullScreenRemovesChat) {
      this.removeAllChatsFullScreen();
    }
  }

  /** Hides the chat on all web pages until full screen ends. */
  removeAllChatsFullScreen() {
    this.fullScreenChatsRemoved = true;
    for (const page of this.#browserTabs.loadedPages) {
      page.wasChatRemovedBeforeFullScreen = page.chatRemovalActive;
      unawaited(page.runScript(hideChatsScript), "chats");
    }
  }
  /** Shows the chat again after full screen, except on web pages where it was hidden before. */
  showAllChatsFullScreen() {
    this.fullScreenChatsRemoved = false;
    for (const page of this.#browserTabs.loadedPages) {
      page.chatRemovalActive = page.wasChatRemovedBeforeFullScreen;
      const staysHidden = this.#browserSettings.chatRemovalEnabledGlobal && page.chatRemovalActive;
      if (!staysHidden) unawaited(page.runScript(showChatsScript), "chats");
    }
  }

  // Actions on the visible web page, called by other parts of the app.

  closeWebViewFromOutside() {
    unawaited(() => this.#browserTabs.visibleWebPage?.closeBrowserFromOutside(), "close browser");
  }
  reloadFromOutside() {
    unawaited(() => this.#browserTabs.visibleWebPage?.reloadFromOutside(), "reload");
  }
  /** Opens a page of the game with medical items in the main tab, during a series of attacks. */
  passHealingChoiceFromOutside(page: HealingPages) {
    this._showMainTabAndGetPage()?.openHealingPage(page);
  }
  /** Opens or closes the chain panel of the main tab. */
  passOpenCloseChainWidgetFromOutside() {
    this._showMainTabAndGetPage()?.openCloseChainWidgetFromOutside();
  }
  /** Continues a series of attacks with the next opponent, in the main tab. */
  passNextChainAttackFromOutside() {
    this._showMainTabAndGetPage()?.nextChainAttack();
  }
  /**
   * Switches to the main tab and returns its web page. Only the main tab can run a series of attacks, but the menu for
   * it may be open in another tab.
   */
  private _showMainTabAndGetPage() {
    this.#browserTabs.activateTab(0);
    return this.#browserTabs.visibleWebPage;
  }
  openUrlDialog() {
    this.#browserTabs.visibleWebPage?.openUrlDialog();
  }
  /** Applies a new setting for reloading by a downward swipe to all loaded web pages. */
  updatePullToRefresh(method: BrowserRefreshSetting) {
    for (const page of this.#browserTabs.loadedPages) page.updatePullToRefresh(method);
  }

  /** Shows a web page's warning, unless its tab has been closed. At most one warning every three seconds. */
  showEnergyWarningMessage(text: string, key: string) {
    if (
      !this.#browserTabs.getTabFromKey(key)?.webView ||
      isWithinLast(energyWarningIntervalMs, this._lastEnergyWarningTime)
    )
      return;
    this._lastEnergyWarningTime = clock.now();
    showBrowserToast({ text, color: toastPalette.blue });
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

const isWithinLast = (milliseconds: number, since: number | null) =>
  since !== null && clock.getMsSince(since) < milliseconds;

function reportWebViewError(action: string, error: unknown) {
  log(`KUVO Crash at ${action} Webviews: ${errorText(error)}`);
  logErrorToCrashlytics(`KUVO Crash at ${action} Webviews`, error);
}
