import { unawaited } from "../../src/utils/unawaited.ts";
import type { EventEmitter } from "../events.ts";
import type { PageDialogs } from "./dialogs.ts";
import type { PageScriptCaller } from "./documents.ts";
import type { PageEvent, PageEvents } from "./page_events.ts";
import { maxReportedUrlLength } from "./page_script_sources.ts";
import type { CommandParams, CommandResult, EventParams, ProtocolSession } from "./protocol.ts";
import { ScrollPositions } from "./scroll_positions.ts";
import type { UserActions } from "./user_actions.ts";

/** Maximum time that the old document may block the next one, before the request or after the server's response. */
const stalledNavigationTimeoutMs = 5000;
/** Maximum time that a hidden page may load before it is frozen. */
const maxLoadBeforeFreezingMs = 60_000;
/** Time after loading at which a document counts as drawn, even if it hasn't reported that. */
const firstPaintTimeoutMs = 500;
/** Maximum number of addresses in `replacedUrls`, as a page could replace its address endlessly. */
const maxReplacedUrls = 20;

/**
 * Shortens a URL that the host keeps, as a page may have many long ones. Copies the text, as a mere slice would hold the
 * whole URL in memory.
 */
export const shortenUrlToKeep = (url: string) =>
  url.length > maxReportedUrlLength ? Buffer.from(url.slice(0, maxReportedUrlLength)).toString() : url;

/** The parts of a page that `PageNavigation` needs. */
interface PageForNavigation extends PageScriptCaller {
  readonly targetId: string;
  readonly session: ProtocolSession;
  readonly dialogs: PageDialogs;
  readonly userActions: UserActions;
  readonly events: EventEmitter<PageEvents>;
  throwIfClosed(): void;
  emit(event: PageEvent): void;
  reportUserActionInGame(): void;
  evaluate(expression: string): Promise<unknown>;
  sendWithRetries<M extends "Page.getNavigationHistory" | "Page.resetNavigationHistory">(
    method: M,
  ): Promise<CommandResult<M>>;
}

/**
 * Number of the newest document of all pages. Starts at the current time, so that numbers stay unique after the host
 * restarts.
 */
let lastDocumentNumber = Date.now();

/**
 * Follows a page from one document to the next, and reports to the client how it loads. Starts the navigations that the
 * app requests.
 */
export class PageNavigation {
  /** URL of the current document. */
  url = "about:blank";
  /**
   * Addresses from which the web page itself has led to the current one, before the user had tapped or typed there.
   * Oldest first.
   */
  replacedUrls: readonly string[] = [];
  /** Number of the current document, unique across all pages. */
  documentNumber = ++lastDocumentNumber;
  /** When the current document first drew itself, in epoch milliseconds. Undefined: not yet. */
  documentFirstPaintedAt: number | undefined;
  /** Whether the document is the response to a POST request, such as a submitted form. */
  isFormResponse = false;
  /** Whether the page still has the blank document with which every tab begins. */
  isStillBlank = true;

  // The last navigation that loads a document, also a reload. Leaves out addresses such as "data:".
  /**
   * - "waiting": until the new document replaces the old one. The client may have to allow the navigation first. The
   *   engine answers no requests about the page meanwhile, so the client's decision must not need any.
   * - "loading": the new document has replaced the old one.
   * - "ended": also without a new document, e.g. for a download.
   */
  state: "waiting" | "loading" | "ended" = "ended";
  type: "newDocument" | "reload" | "historyStep" = "newDocument";
  /** Whether the web page itself has requested the navigation, not the app. The client decides on those. */
  isByWebPage = false;
  /** URL before any redirects. If another site has redirected to this one, the first URL on this site. */
  requestedUrl = "";

  /**
   * Whether the page is loading and hasn't exceeded the time limit. Freezing waits for that, as the user would otherwise
   * come back to a half-loaded page.
   */
  shouldDelayFreezing = false;
  readonly scrollPositions: ScrollPositions;
  private readonly _page: PageForNavigation;
  /** Whether the web page itself is about to leave its address, before the user has tapped or typed there. */
  private _isForwarding = false;
  /** Whether the web page has requested a navigation since its document or the app's last navigation began. */
  private _hasWebPageRequestedNavigation = false;
  /**
   * The navigation by which the app is about to open another address. Input for the old document is ignored
   * meanwhile. Undefined during a reload.
   */
  private _pendingAppNavigation: { isHistoryStep: boolean } | undefined;
  private _stalledNavigationTimer: NodeJS.Timeout | undefined;
  /** URL of the navigation that has a time limit now. Undefined: none. */
  private _timeLimitedUrl: string | undefined;
  private _maxFreezingDelayTimer: NodeJS.Timeout | undefined;
  /** Runs whatever needs the engine's history one after the other, so that the client gets addresses in order. */
  private _historyTaskQueue: Promise<unknown> = Promise.resolve();

  constructor(page: PageForNavigation) {
    this._page = page;
    this.scrollPositions = new ScrollPositions(page);
    this._listenToSession();
  }

  /** Whether the app is about to open another address in the page. False while it reloads the page. */
  get isAppOpeningOtherAddress(): boolean {
    return this._pendingAppNavigation !== undefined;
  }

  /**
   * Starts a navigation for the app. The client isn't asked for permission, as it is for navigations by the web page.
   */
  startForApp<M extends "Page.navigate" | "Page.reload" | "Page.navigateToHistoryEntry">(
    method: M,
    params?: CommandParams<M>,
  ) {
    const { dialogs, session, userActions } = this._page;
    this._page.throwIfClosed();
    if (!dialogs.isAskingWhetherToLeave) dialogs.cancelShownDialog();
    this._hasWebPageRequestedNavigation = false;
    this._isForwarding = false;
    userActions.recordAppNavigation();
    const appNavigation = { isHistoryStep: method === "Page.navigateToHistoryEntry" };
    this._setPendingAppNavigation(method === "Page.reload" ? undefined : appNavigation);
    // Handles the engine's response, which comes only when the new document exists. Without one, as for a download, the
    // page stays as it is.
    const onResponse = (reply?: { loaderId?: string; errorText?: string }) => {
      const hasDocument = reply?.loaderId && !reply.errorText;
      if (this._pendingAppNavigation === appNavigation && !appNavigation.isHistoryStep && !hasDocument)
        this._setPendingAppNavigation(undefined);
    };
    session.send(method, params).then(
      (reply) => onResponse(reply ?? undefined),
      () => onResponse(),
    );
  }

  private _setPendingAppNavigation(appNavigation: PageNavigation["_pendingAppNavigation"]) {
    const wasPending = this.isAppOpeningOtherAddress;
    this._pendingAppNavigation = appNavigation;
    if (this.isAppOpeningOtherAddress !== wasPending) this._page.events.emit("appNavigationStartOrEnd", undefined);
  }

  /** Ends a pending step in the history that has brought no new document. */
  private _endPendingHistoryStep() {
    if (this._pendingAppNavigation?.isHistoryStep) this._setPendingAppNavigation(undefined);
  }

  /**
   * Emits "navigationStalled" if the old document blocks the navigation for some seconds. An endless script could block
   * it forever, both before the request, if the document has a "beforeunload" listener, and after the response.
   *
   * Aborting the old document's scripts before each navigation isn't enough, as a timer can start the endless one again.
   * It would also abort scripts that are just sending what the user has tapped.
   */
  startStalledNavigationTimer(url: string) {
    this.stopStalledNavigationTimer();
    // Leaves out a blank first document, as it can't block the next one. Leaves out navigations by the web page, too: the
    // URL is requested again after a timeout, which could spend something in the game twice. Only web pages open blob
    // URLs.
    if (this.isStillBlank || this.isByWebPage || url.startsWith("blob:")) return;
    this._timeLimitedUrl = url;
    this._stalledNavigationTimer = setTimeout(
      () => this._page.events.emit("navigationStalled", url),
      stalledNavigationTimeoutMs,
    );
  }

  /** Ends the time limit, e.g. for a download, or while only the server delays the navigation. */
  stopStalledNavigationTimer() {
    clearTimeout(this._stalledNavigationTimer);
    this._timeLimitedUrl = undefined;
  }

  /**
   * Called when the server redirects the navigation. After an automatic login, the app returns to the requested URL,
   * which must not be that of another site.
   */
  onRedirected(url: string, target: string) {
    if (!URL.canParse(target, url)) return;
    const targetUrl = new URL(target, url);
    if (targetUrl.origin !== new URL(url).origin) this.requestedUrl = targetUrl.href;
  }

  /** Called when the web page requests a navigation in its own tab. */
  onRequestedByWebPage(url: string) {
    this._hasWebPageRequestedNavigation = /^https?:/i.test(url);
  }

  /** Called when the web page is about to leave its address. `isForwarding`: by itself, such as a forwarding page. */
  onLeaving(isForwarding: boolean) {
    this._isForwarding = isForwarding && !this._page.userActions.hasInputInDocument;
  }

  /** Called when a new document has replaced the old one. `hasFailed`: the document is the engine's error page. */
  onNewDocument(url: string, hasFailed: boolean) {
    const { events, userActions } = this._page;
    this.stopStalledNavigationTimer();
    const isRequestedByWebPage = this._hasWebPageRequestedNavigation;
    this._hasWebPageRequestedNavigation = false;
    // Navigations to other kinds of addresses, such as "data:", aren't tracked.
    const requestedUrl = this.state === "waiting" ? this.requestedUrl : url;
    if (this.state === "waiting") this.state = "loading";
    // The client learns this together with the new document.
    this._pendingAppNavigation = undefined;
    this.documentNumber = ++lastDocumentNumber;
    this.documentFirstPaintedAt = undefined;
    this._setUrl(url);
    if (!url.startsWith("about:")) userActions.onNewDocument();
    // Removes the blank first document from the history, as the user shouldn't go back to it.
    if (this.isStillBlank && !url.startsWith("about:")) {
      this.isStillBlank = false;
      this._addHistoryTask(() => this._page.sendWithRetries("Page.resetNavigationHistory"));
    }
    this.scrollPositions.onNewDocument(this.type === "historyStep");
    events.emit("newDocument", undefined);
    this._page.emit({ is: "loadStart", url, ...(requestedUrl !== url && { redirectedFrom: requestedUrl }) });
    if (isRequestedByWebPage) this._page.reportUserActionInGame();
    this._page.emit({ is: "loadPhase", phase: "started" });
    this._emitAddressAndHistory();
    if (hasFailed) unawaited(this._emitLoadError(url), "web view");
  }

  recordFirstPaint(at: number) {
    this.documentFirstPaintedAt = at;
    this._page.events.emit("firstPaint", undefined);
  }

  /** Returns to the former scroll position as soon as the document's history entry is known. */
  restoreScroll() {
    this._addHistoryTask(() => this.scrollPositions.restore());
  }

  private _addHistoryTask(runTask: () => unknown) {
    this._historyTaskQueue = this._historyTaskQueue.then(runTask).catch(() => undefined);
  }

  private _listenToSession() {
    const { session, targetId } = this._page;
    session.on("Page.frameStartedNavigating", ({ frameId, url, navigationType }) => {
      if (frameId !== targetId || navigationType === "sameDocument" || navigationType === "historySameDocument") return;
      if (/^(https?|about|blob):/.test(url)) this._onStarted(url, navigationType);
    });
    // Stops the time limit while the user decides whether to leave the page. If they stay, the navigation ends.
    session.on("Page.javascriptDialogOpening", ({ type }) => {
      if (type === "beforeunload") clearTimeout(this._stalledNavigationTimer);
    });
    session.on("Page.javascriptDialogClosed", () => {
      if (this._timeLimitedUrl !== undefined) this.startStalledNavigationTimer(this._timeLimitedUrl);
    });
    session.on("Page.navigatedWithinDocument", ({ frameId, url }) => {
      if (frameId !== targetId) return;
      this._setUrl(url);
      this._endPendingHistoryStep();
      this._emitAddressAndHistory();
    });
    session.on("Page.domContentEventFired", () => this._page.emit({ is: "loadPhase", phase: "documentReady" }));
    session.on("Page.frameStoppedLoading", ({ frameId }) => {
      if (frameId === targetId && this.state !== "ended") this._onEnded();
    });
  }

  private _onStarted(url: string, type: EventParams<"Page.frameStartedNavigating">["navigationType"]) {
    this.state = "waiting";
    this.type = /^reload/.test(type) ? "reload" : /^history/.test(type) ? "historyStep" : "newDocument";
    this.isByWebPage = this._hasWebPageRequestedNavigation;
    this.requestedUrl = url;
    this._setShouldDelayFreezing(true);
    this._page.emit({ is: "loadPhase", phase: "requested" });
    this.startStalledNavigationTimer(url);
  }

  private _onEnded() {
    this.stopStalledNavigationTimer();
    const hasNewDocument = this.state === "loading";
    this.state = "ended";
    this._page.emit({ is: "loadPhase", phase: "ended" });
    // Reports the end of loading only for a new document, which downloads and refused navigations don't have.
    if (hasNewDocument) this._page.emit({ is: "loadStop", url: this.url });
    this._endPendingHistoryStep();
    this._setShouldDelayFreezing(false);
    this._addHistoryTask(() => this.scrollPositions.onLoadStop());
    const { documentNumber } = this;
    // Treats the document as drawn if it hasn't reported that, such as an error page of the engine.
    setTimeout(() => {
      if (this.documentNumber === documentNumber && this.documentFirstPaintedAt === undefined)
        this.recordFirstPaint(Date.now());
    }, firstPaintTimeoutMs).unref();
  }

  private _setShouldDelayFreezing(shouldDelay: boolean) {
    clearTimeout(this._maxFreezingDelayTimer);
    this.shouldDelayFreezing = shouldDelay;
    if (shouldDelay)
      this._maxFreezingDelayTimer = setTimeout(
        () => this._setShouldDelayFreezing(false),
        maxLoadBeforeFreezingMs,
      ).unref();
    else this._page.events.emit("freezingDelayEnded", undefined);
  }

  private _setUrl(url: string) {
    const replacedUrls = this._isForwarding
      ? [...this.replacedUrls, shortenUrlToKeep(this.url)].slice(-maxReplacedUrls)
      : [];
    this._isForwarding = false;
    this.url = url;
    // Reports an empty list only if it is new. The client may still have one from a page that has crashed.
    if (replacedUrls.length === 0 && this.replacedUrls.length === 0 && !this.isStillBlank) return;
    this.replacedUrls = replacedUrls;
    this._page.emit({ is: "replacedUrls", urls: replacedUrls });
  }

  /** Reports a failed load. Chromium gives the reason only in the text of its error page. */
  private async _emitLoadError(url: string) {
    const code = await this._page.evaluate("document.querySelector('.error-code')?.textContent ?? ''").catch(() => "");
    this._page.emit({ is: "loadError", url, text: String(code || "The page can't be reached") });
  }

  private _emitAddressAndHistory() {
    const { url } = this;
    this._addHistoryTask(async () => {
      const history = await this._page.sendWithRetries("Page.getNavigationHistory");
      const { currentIndex, entries } = history;
      this.scrollPositions.onHistoryChanged(history);
      const canGoForward = currentIndex < entries.length - 1;
      this._page.emit({ is: "address", url, canGoBack: currentIndex > 0, canGoForward });
    });
  }
}
