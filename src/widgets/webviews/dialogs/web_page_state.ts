import { makeAutoObservable, runInAction } from "mobx";
import { platform } from "../../../platform/platform.ts";
import type { LoadPhase, WebViewEvent } from "../../../platform/web_views.ts";
import { WebViewController } from "../../../providers/web_view/web_view_controller.ts";
import { toHttpsUnlessConfiguredAsHttp } from "../../../services/secure_address.ts";
import { errorText } from "../../../utils/log.ts";
import { RateLimiter } from "../../../utils/rate_limiter.ts";
import { unawaited } from "../../../utils/unawaited.ts";
import { getViewSettings } from "../page/engine_view.ts";

interface PageCallbacks {
  /** Called when a loaded document contains the word `"success"`, with its quotation marks. */
  onSuccessWordInHtml?(): void;
  onEvent?(event: WebViewEvent): void;
}

/** A web page outside the browser's tabs. Its view is closed when it is disposed or the app is reloaded. */
export class WebPageOutsideTabsState {
  readonly controller = new WebViewController(`apart.${crypto.randomUUID()}`);
  loadPhase: LoadPhase = "requested";
  currentUrl = "";
  /** Number of pages that the app or the user has opened here, including those that are still loading. */
  openedPageCount = 0;
  /** Why the web page can't be shown, as text for the user; null if it can. */
  errorMessage: string | null = null;
  /** The address that the app has requested and that hasn't loaded yet; empty if there is none. */
  #pendingUrlFromApp = "";
  readonly #callbacks: PageCallbacks;
  readonly #viewCreation: Promise<void>;
  /** Limits how often a crashed web page is reloaded automatically. */
  readonly #crashReloadLimiter = new RateLimiter(2, 150_000);

  constructor(url: string, callbacks: PageCallbacks = {}) {
    this.#callbacks = callbacks;
    makeAutoObservable(
      this,
      {
        controller: false,
      },
      { autoBind: true },
    );
    this.controller.onEvent = this._onEvent;
    this.controller.engineRequestHandlers = {
      "webView.navigate": ({ url, isMainFrame, byTap }) => {
        const isAllowed = /^https?:/i.test(url);
        if (isAllowed && isMainFrame && byTap) this._countOpenedPage();
        return isAllowed;
      },
      // Opens links to a new window in this view, as it has no tabs.
      "webView.createWindow": ({ url, byTap }) => {
        if (url && byTap) this.loadUrl(url);
        return false;
      },
    };
    this.#viewCreation = this._createView(url);
    window.addEventListener("pagehide", this.dispose);
  }

  dispose() {
    window.removeEventListener("pagehide", this.dispose);
    this.controller.dispose();
  }

  /** Goes back in the page's history. Resolves to false if there is no earlier page. */
  goBack(): Promise<boolean> {
    this._countOpenedPage();
    return this.controller.view.goBack();
  }
  /** Goes forward in the page's history. Resolves to false if there is no later page. */
  goForward(): Promise<boolean> {
    this._countOpenedPage();
    return this.controller.view.goForward();
  }
  /** Reloads the web page. While another address is loading, that one is requested again. */
  reload() {
    if (this.#pendingUrlFromApp !== "") this.loadUrlWithoutCounting(this.#pendingUrlFromApp);
    else unawaited(this.controller.view.reload(), "reload");
  }

  private _countOpenedPage() {
    this.openedPageCount++;
  }

  loadUrl(url: string) {
    this._countOpenedPage();
    this.loadUrlWithoutCounting(url);
  }

  /** Loads an address without counting it as an opened page, for a reload or an automatic login. */
  loadUrlWithoutCounting(url: string) {
    this.#pendingUrlFromApp = url;
    unawaited(async () => {
      // Waits until the view has been created with its first address, as an address that is requested earlier would be
      // lost.
      await this.#viewCreation;
      if (!this.controller.isDisposed) await this.controller.view.loadUrl(toHttpsUnlessConfiguredAsHttp(url));
    }, "web page");
  }

  private async _createView(url: string) {
    try {
      const unavailableReason = await platform().webViews.getInstallationAdvice();
      if (unavailableReason !== null) throw new Error(unavailableReason);
      if (this.controller.isDisposed) return;
      await this.controller.createView({
        url: toHttpsUnlessConfiguredAsHttp(url),
        isOutsideTabs: true,
        scripts: [],
        settings: { ...getViewSettings({ allowDownloads: false }), cache: true },
      });
    } catch (error) {
      runInAction(() => {
        this.errorMessage = errorText(error);
      });
    }
  }

  private _onEvent(event: WebViewEvent) {
    const { onSuccessWordInHtml, onEvent } = this.#callbacks;
    if (event.is === "loadStart" || event.is === "address") this.currentUrl = event.url;
    if (event.is === "loadStart") {
      this.errorMessage = null;
      this.#pendingUrlFromApp = "";
    }
    if (event.is === "loadPhase") this.loadPhase = event.phase;
    else if (event.is === "loadStop") {
      if (onSuccessWordInHtml) unawaited(this._reportIfSuccessWordInHtml(onSuccessWordInHtml), "success");
    } else if (event.is === "rendererGone") {
      if (this.#crashReloadLimiter.tryAcquire()) this.reload();
      else this.errorMessage = "It crashes each time it loads.";
    }
    onEvent?.(event);
  }

  private async _reportIfSuccessWordInHtml(onSuccess: () => void) {
    const html = await this.controller.view.getHtml();
    if (html?.includes('"success"') && !this.controller.isDisposed) onSuccess();
  }
}
