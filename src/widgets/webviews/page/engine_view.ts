import { compareStructural, makeAutoObservable, observableRef, reaction } from "mobx";
import { the } from "../../../config/registry.ts";
import type { WebViewFull, WebViewPage } from "../../../models/browser/web_view_page.ts";
import { logErrorToCrashlytics } from "../../../platform/crash_reports.ts";
import { platform } from "../../../platform/platform.ts";
import { PlatformError } from "../../../platform/platform_error.ts";
import type { ViewSettings } from "../../../platform/web_views.ts";
import { WebViewController } from "../../../providers/web_view/web_view_controller.ts";
import { toHttpsUnlessConfiguredAsHttp } from "../../../services/secure_address.ts";
import { WebviewConfig } from "../../../services/webview_config.ts";
import { errorText } from "../../../utils/log.ts";
import { logToUser } from "../../../utils/log_to_user.ts";
import { createPageScript } from "../../../utils/page_script.ts";
import { unawaited } from "../../../utils/unawaited.ts";
import type { AttackNavigator } from "../chaining/attack_navigator.ts";
import { storeTabIdForUserscripts } from "../page_scripts/tab_context.ts";

const maxViewCreationMs = 2500;
/** How often a tab automatically gets a new page after the engine has failed to create its view. */
const maxViewCreationRetries = 2;
const [recoveryToastColor, recoveryToastBorderColor] = [0xff388e3c, 0xff1b5e20];

/** The parts of a tab's page state that its `EngineViewLifecycle` uses. */
interface EngineViewOwner {
  readonly properties: WebViewFull;
  /** False once the tab has been removed, put to sleep or got a new page. */
  readonly isStillInUse: boolean;
  readonly attackNavigator: AttackNavigator;
  /** Connects the event and request handlers, before the engine has created the view. */
  connectAllHandlers(controller: WebViewController): void;
  setRequestedUrl(url: string): void;
  publishTabState(): Promise<void>;
}

/** Returns the engine's settings for a tab, from the user's settings. */
export function getViewSettings({ allowDownloads }: Pick<ViewSettings, "allowDownloads">): ViewSettings {
  const settings = the("SettingsProvider");
  const { canvasColor, currentTheme } = the("ThemeProvider");
  const cacheRemoteConfig = settings.webviewCacheEnabledRemoteConfig;
  return {
    cache: cacheRemoteConfig === "on" || (cacheRemoteConfig === "user" && settings.webviewCacheEnabled),
    agentSuffix: WebviewConfig.userAgentSuffix,
    textZoom: settings.androidBrowserTextZoom,
    initialScale: settings.androidBrowserScale,
    background: canvasColor,
    // Selects the theme in which the game's website opens. Later changes are sent to it separately.
    prefersDark: settings.syncZendraWebTheme && currentTheme !== "light",
    allowDownloads,
  };
}

/**
 * A tab's view in the engine, from its creation to its loss. After a failure the tab gets a new page: automatically a
 * few times, then only when the user loads or reloads.
 */
export class EngineViewLifecycle {
  /** Controls the view in the engine; null until the engine has created the view. */
  controller: WebViewController | null = null;
  /**
   * The view's id. Already set while the engine creates the view, which saves a round trip before the first picture.
   */
  id: string | null = null;
  /** Why the browser can't run on this host, as text for the user; null if it can. */
  browserUnavailableReason: string | null = null;
  /** Whether the view has failed too often for another automatic attempt. Reloading starts a new one. */
  needsManualReload = false;
  readonly #owner: EngineViewOwner;
  private readonly _stopSettingsReaction: () => void;
  #creationTimeoutTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(page: EngineViewOwner) {
    this.#owner = page;
    makeAutoObservable(this, { controller: observableRef }, { autoBind: true });
    this._stopSettingsReaction = reaction(
      () => getViewSettings(page.properties),
      (settings) => unawaited(() => this.controller?.view.setSettings(settings), "page settings"),
      { equals: compareStructural },
    );
  }

  private get _tab() {
    return the("WebViewProvider").getTabByUid(this.#owner.properties.tabUid);
  }

  async createView() {
    const page = this.#owner;
    const { webViews } = platform();
    try {
      const enginePrewarm = webViews.prewarm();
      enginePrewarm.catch(() => undefined);
      this._setBrowserUnavailableReason(await webViews.getInstallationAdvice());
      if (this.browserUnavailableReason === null) await enginePrewarm;
    } catch (error) {
      this._setBrowserUnavailableReason(errorText(error));
    }
    if (this.browserUnavailableReason !== null || !page.isStillInUse) return;
    this.#creationTimeoutTimer = setTimeout(this._onCreationFailed, maxViewCreationMs);
    const controller = this._connectToView(`${page.properties.tabUid}.${page.properties.key}`);
    try {
      await this._createViewInEngine(controller);
    } catch (error) {
      clearTimeout(this.#creationTimeoutTimer);
      controller.dispose();
      this._setViewId(null);
      if (error instanceof PlatformError && error.kind === "unsupported")
        this._setBrowserUnavailableReason(error.message);
      else {
        this._onCreationFailed();
        // Marks the page as failed unless the tab has got a new page, which then makes the next attempt.
        if (page.isStillInUse) this._markTabForRebuild();
      }
      return;
    }
    if (page.isStillInUse) this._onCreated(controller);
    else controller.dispose();
  }

  /** Continues with a view that the host has kept open during a reload of the app. */
  takeOverOpenView(openViewId: string) {
    const controller = this._connectToView(openViewId);
    // Applies settings that the user may have changed while no app was connected to the view.
    unawaited(controller.view.setSettings(getViewSettings(this.#owner.properties)), "page settings");
    unawaited(async () => controller.showDialog(await controller.view.getOpenDialog()), "dialog");
    this._onCreated(controller);
  }

  private _connectToView(viewId: string) {
    const controller = new WebViewController(viewId);
    this.#owner.connectAllHandlers(controller);
    this._setViewId(viewId);
    return controller;
  }

  private async _createViewInEngine(controller: WebViewController) {
    const { url, windowId, tabUid } = this.#owner.properties;
    this.#owner.setRequestedUrl(toHttpsUnlessConfiguredAsHttp(url));
    await controller.createView({
      url: windowId === null ? toHttpsUnlessConfiguredAsHttp(url) : undefined,
      windowId: windowId ?? undefined,
      scripts: [{ name: "tab", source: createPageScript(storeTabIdForUserscripts, tabUid), runAt: "start" }],
      settings: getViewSettings(this.#owner.properties),
    });
  }

  private _setBrowserUnavailableReason(reason: string | null) {
    this.browserUnavailableReason = reason;
  }
  private _setViewId(id: string | null) {
    this.id = id;
  }

  private _onCreated(controller: WebViewController) {
    clearTimeout(this.#creationTimeoutTimer);
    this.controller = controller;
    const tab = this._tab;
    if (tab && tab.recoveryRebuilds > 0) {
      logToUser(
        `✅ Webview recovered after ${tab.recoveryRebuilds} rebuilds`,
        recoveryToastColor,
        recoveryToastBorderColor,
        6,
      );
      tab.recoveryRebuilds = 0;
    }
    // Deletes files that are already cached if the cache is switched off.
    if (!getViewSettings(this.#owner.properties).cache) unawaited(platform().webViews.clearCache(), "cache");
    unawaited(this.#owner.publishTabState(), "tab state");
  }

  /**
   * Handles a view that the engine hasn't created in time or has failed to create. The active tab gets a new page, at
   * most twice.
   */
  private _onCreationFailed() {
    clearTimeout(this.#creationTimeoutTimer);
    if (!this.#owner.isStillInUse || this.controller) return;
    const browser = the("WebViewProvider");
    const tab = this._tab;
    const rebuildCount = tab?.recoveryRebuilds ?? 0;
    logErrorToCrashlytics(
      "Web view not created",
      `WebViewNeverCreated: no view within 2.5 s; tabs=${browser.tabList.length} retries=${rebuildCount}`,
    );
    const shouldRebuild =
      the("SettingsProvider").browserWebViewRecoveryRemoteConfigAllowed &&
      tab !== undefined &&
      browser.isTabUidActive(tab.tabUid) &&
      rebuildCount < maxViewCreationRetries;
    const actionText = shouldRebuild
      ? `rebuilding (try ${rebuildCount + 1}/${maxViewCreationRetries})`
      : `NOT rebuilding (retries=${rebuildCount})`;
    logToUser(`⚠️ Webview not created in 2.5s — ${actionText}`, undefined, undefined, 6);
    if (!shouldRebuild) return;
    tab.recoveryRebuilds = rebuildCount + 1;
    this.rebuildTab();
  }

  /**
   * Marks the page as failed. A tab in the background gets a new page when the user opens it; the tab on screen does
   * when the user loads or reloads.
   */
  private _markTabForRebuild() {
    const tab = this._tab;
    if (tab && !the("WebViewProvider").isTabUidActive(tab.tabUid)) tab.webViewUnresponsive = true;
    else this.needsManualReload = true;
  }

  onRendererGone(didCrash: boolean) {
    const browser = the("WebViewProvider");
    const tab = this._tab;
    const needsNewView = didCrash || browser.isTabUidActive(this.#owner.properties.tabUid);
    const shouldRebuild = needsNewView && tab?.crashedPageRebuildLimiter.tryAcquire() === true;
    logErrorToCrashlytics(
      "Web view renderer gone",
      `WebViewRenderProcessGone didCrash=${didCrash} tabs=${browser.tabList.length}`,
    );
    const actionText = shouldRebuild
      ? "rebuilding this tab"
      : needsNewView
        ? "once too often"
        : "marked, will reload on focus";
    logToUser(`💥 Android renderer gone (didCrash=${didCrash}): ${actionText}`, undefined, undefined, 6);
    if (shouldRebuild) this.rebuildTab();
    else if (needsNewView) this.needsManualReload = true;
    else if (tab) tab.webViewUnresponsive = true;
  }

  /** Whether only a new page can show anything: the browser couldn't run, or the view has failed too often. */
  get needsTabRebuild() {
    return this.browserUnavailableReason !== null || this.needsManualReload;
  }

  /** Gives the tab a new page in place of this one, and returns the new page. */
  rebuildTab(): WebViewPage | null | undefined {
    const { properties, attackNavigator } = this.#owner;
    const { seriesFromCurrentTarget: series, isLoadingTarget } = attackNavigator;
    the("WebViewProvider").rebuildUnresponsiveWebView(isLoadingTarget ? null : series, {
      tabUid: properties.tabUid,
    });
    // Repeats the search for a target that can be attacked, which the lost page can't finish.
    if (series && isLoadingTarget) this._tab?.webView?.convertToChainingBrowser(series);
    return this._tab?.webView;
  }

  dispose() {
    clearTimeout(this.#creationTimeoutTimer);
    this._stopSettingsReaction();
    this.controller?.dispose();
    this.controller = null;
  }
}
