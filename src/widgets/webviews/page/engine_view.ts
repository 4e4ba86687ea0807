import { compareStructural, makeAutoObservable, observableRef, reaction } from "mobx";
import { the } from "../../../config/registry.ts";
import type { WebViewFull, WebViewPage } from "../../../models/browser/web_view_page.ts";
import { logErrorToCrashlytics } from "../../../platform/crash_reports.ts";
import { platform } from "../../../platform/platform.ts";
import { PlatformError } from "../../../platform/platform_error.ts";
import type { ViewSettings } from "../../../platform/web_views.ts";
import { WebViewController } from "../../../providers/web_view/web_view_controller.ts";
import { secureAddress } from "../../../services/secure_address.ts";
import { WebviewConfig } from "../../../services/webview_config.ts";
import { errorText } from "../../../utils/log.ts";
import { logToUser } from "../../../utils/log_to_user.ts";
import { pageScript } from "../../../utils/page_script.ts";
import { unawaited } from "../../../utils/unawaited.ts";
import type { AttackWalk } from "../chaining/attack_walk.ts";
import { tabContext } from "../page_scripts/tab_context.ts";

const createdWithinMs = 2500;
const mostRebuilds = 2;
const [green700, green900] = [0xff388e3c, 0xff1b5e20];

/** What the view must know of its page. */
interface ViewedPage {
  readonly widget: WebViewFull;
  readonly isMounted: boolean;
  readonly walk: AttackWalk;
  /** Takes what the engine will tell and ask; the view is not there yet. */
  listenTo(controller: WebViewController): void;
  setsOutFor(url: string): void;
  publishTabState(): Promise<void>;
  /** The view was there before the page, with whatever it shows. */
  takeUp(controller: WebViewController): Promise<void>;
}

/** How pages look and load by the player's settings. */
export function viewSettings({ allowDownloads }: Pick<ViewSettings, "allowDownloads">): ViewSettings {
  const settings = the("SettingsProvider");
  const { canvasColor, currentTheme } = the("ThemeProvider");
  const remote = settings.webviewCacheEnabledRemoteConfig;
  return {
    cache: remote === "on" || (remote === "user" && settings.webviewCacheEnabled),
    agentSuffix: WebviewConfig.agentSuffix,
    textZoom: settings.androidBrowserTextZoom,
    initialScale: settings.androidBrowserScale,
    background: canvasColor,
    // The game's website starts in this theme until it has heard of a change.
    prefersDark: settings.syncZendraWebTheme && currentTheme !== "light",
    allowDownloads,
  };
}

/**
 * A page's view in the engine, from its creation to its loss. Whatever goes wrong ends alike: the tab gets a new page, by
 * itself as often as that may help, and after that when the player loads or reloads.
 */
export class EngineView {
  /** None until the engine has the view; whoever needs it does nothing until then. */
  controller: WebViewController | null = null;
  /** Known before the engine has the view: the first picture then comes without another way there and back. */
  id: string | null = null;
  /** What keeps the browser from working here, in words for the player. */
  missing: string | null = null;
  /** It broke down, or failed to be made, once too often, and waits for the player. */
  isBroken = false;
  private readonly _page: ViewedPage;
  private readonly _stopSettings: () => void;
  private _watchdog: ReturnType<typeof setTimeout> | undefined;

  constructor(page: ViewedPage) {
    this._page = page;
    makeAutoObservable<EngineView, "_page" | "_watchdog">(
      this,
      { controller: observableRef, _page: false, _watchdog: false },
      { autoBind: true },
    );
    this._stopSettings = reaction(
      () => viewSettings(page.widget),
      (settings) => unawaited(() => this.controller?.view.setSettings(settings), "page settings"),
      { equals: compareStructural },
    );
  }

  private get _tab() {
    return the("WebViewProvider").getTabByUid(this._page.widget.tabUid);
  }

  /** A view that an earlier page of the app left in the host goes on as it was, with what the player typed into it. */
  async start(takeOver?: Promise<string | undefined>) {
    const page = this._page;
    const { webViews } = platform();
    try {
      const started = webViews.prewarm();
      started.catch(() => undefined);
      this._setMissing(await webViews.missing());
      if (this.missing === null) await started;
    } catch (error) {
      this._setMissing(errorText(error));
    }
    if (this.missing !== null || !page.isMounted) return;
    this._watchdog = setTimeout(this._neverCreated, createdWithinMs);

    const left = await takeOver;
    // One that goes on as it was has been looked at.
    if (left === undefined && page.isMounted) page.walk.begin();
    const controller = new WebViewController(left ?? `${page.widget.tabUid}.${page.widget.key}`);
    page.listenTo(controller);
    // It may have rested in the background, and nobody could wake it before now. Asleep it gives no picture.
    if (left !== undefined) {
      unawaited(controller.view.resume(), "resume");
      // Nor could it hear what the player has changed since.
      unawaited(controller.view.setSettings(viewSettings(page.widget)), "page settings");
    }
    this._setId(controller.id);
    try {
      if (left === undefined) await this._create(controller);
    } catch (error) {
      clearTimeout(this._watchdog);
      controller.dispose();
      this._setId(null);
      if (error instanceof PlatformError && error.kind === "unsupported") this._setMissing(error.message);
      else {
        this._neverCreated();
        // The tab has got no other page, and nothing more comes of this one.
        if (page.isMounted) this._giveUp();
      }
      return;
    }
    if (!page.isMounted) {
      controller.dispose();
      return;
    }
    this._created(controller);
    if (left !== undefined) await page.takeUp(controller);
  }

  private async _create(controller: WebViewController) {
    const { url, windowId, tabUid } = this._page.widget;
    this._page.setsOutFor(secureAddress(url));
    await controller.create({
      url: windowId === null ? secureAddress(url) : undefined,
      windowId: windowId ?? undefined,
      scripts: [{ name: "tab", source: pageScript(tabContext, tabUid), at: "start" }],
      settings: viewSettings(this._page.widget),
    });
  }

  private _setMissing(missing: string | null) {
    this.missing = missing;
  }
  private _setId(id: string | null) {
    this.id = id;
  }

  private _created(controller: WebViewController) {
    clearTimeout(this._watchdog);
    this.controller = controller;
    const tab = this._tab;
    if (tab && tab.recoveryRebuilds > 0) {
      logToUser(`✅ Webview recovered after ${tab.recoveryRebuilds} rebuilds`, green700, green900, 6);
      tab.recoveryRebuilds = 0;
    }
    // Who has the cache off wants nothing of it on the disk either.
    if (!viewSettings(this._page.widget).cache) unawaited(platform().webViews.clearCache(), "cache");
    unawaited(this._page.publishTabState(), "tab state");
  }

  /** The engine has the view neither refused nor made: the tab gets a new page, twice at most. */
  private _neverCreated() {
    clearTimeout(this._watchdog);
    if (!this._page.isMounted || this.controller) return;
    const browser = the("WebViewProvider");
    const tab = this._tab;
    const retries = tab?.recoveryRebuilds ?? 0;
    logErrorToCrashlytics(
      "Web view not created",
      `WebViewNeverCreated: no view within 2.5 s; tabs=${browser.tabList.length} retries=${retries}`,
    );
    const again =
      the("SettingsProvider").browserWebViewRecoveryRemoteConfigAllowed &&
      tab !== undefined &&
      browser.isTabUidActive(tab.tabUid) &&
      retries < mostRebuilds;
    const how = again ? `rebuilding (try ${retries + 1}/${mostRebuilds})` : `NOT rebuilding (retries=${retries})`;
    logToUser(`⚠️ Webview not created in 2.5s — ${how}`, undefined, undefined, 6);
    if (!again) return;
    tab.recoveryRebuilds = retries + 1;
    this.renew();
  }

  /** The tab gets another page when the player comes to it; on screen, when they load or reload. */
  private _giveUp() {
    const tab = this._tab;
    if (tab && !the("WebViewProvider").isTabUidActive(tab.tabUid)) tab.webViewUnresponsive = true;
    else this.isBroken = true;
  }

  onRendererGone(didCrash: boolean) {
    const browser = the("WebViewProvider");
    const tab = this._tab;
    const isWanted = didCrash || browser.isTabUidActive(this._page.widget.tabUid);
    const rebuild = isWanted && tab?.rebuilds.take() === true;
    logErrorToCrashlytics(
      "Web view renderer gone",
      `WebViewRenderProcessGone didCrash=${didCrash} tabs=${browser.tabList.length}`,
    );
    const how = rebuild ? "rebuilding this tab" : isWanted ? "once too often" : "marked, will reload on focus";
    logToUser(`💥 Android renderer gone (didCrash=${didCrash}): ${how}`, undefined, undefined, 6);
    if (rebuild) this.renew();
    else if (isWanted) this.isBroken = true;
    else if (tab) tab.webViewUnresponsive = true;
  }

  /** Only a new page helps: by then there may be what kept the browser from working. */
  get isStuck() {
    return this.missing !== null || this.isBroken;
  }

  /** Gives the tab another page in place of this one, and returns that: this one is over. */
  renew(): WebViewPage | null | undefined {
    const { widget, walk } = this._page;
    the("WebViewProvider").rebuildUnresponsiveWebView(walk.rest, walk.series !== null, { tabUid: widget.tabUid });
    return this._tab?.webView;
  }

  dispose() {
    clearTimeout(this._watchdog);
    this._stopSettings();
    this.controller?.dispose();
    this.controller = null;
  }
}
