import { PlatformError } from "../../src/platform/platform_error.ts";
import type { WebViewEvent } from "../../src/platform/web_views.ts";
import { RateLimiter } from "../../src/utils/rate_limiter.ts";
import { unawaited } from "../../src/utils/unawaited.ts";
import type { HostContext } from "../context.ts";
import { EventEmitter } from "../events.ts";
import { PageClientScripts } from "./client_scripts.ts";
import { PageDialogs } from "./dialogs.ts";
import { Documents, type JavaScriptWorld } from "./documents.ts";
import type { PageEvents } from "./page_events.ts";
import { PageFields } from "./page_fields.ts";
import type { PageFunctionsCalledByHost, PageScriptMessage } from "./page_script_messages.ts";
import {
  type BridgeGlobalNames,
  buildBridgeSource,
  maxReportedUrlLength,
  messageBindingName,
} from "./page_script_sources.ts";
import type { CommandParams, CommandResult, EventParams, ProtocolSession } from "./protocol.ts";
import { ScrollPositions } from "./scroll_positions.ts";
import { UserActions } from "./user_actions.ts";

type DistributiveOmit<T, K extends string> = T extends unknown ? Omit<T, K> : never;
/** An event of a view, without the view's id. */
export type PageEvent = DistributiveOmit<WebViewEvent, "viewId">;

export const createViewGoneError = () => new PlatformError("disposed", "The web view is gone");
const createCrashError = () => new PlatformError("disposed", "The page in the web view broke down");
/** Whether only another program can open the URL, such as a mail or phone app. */
export const needsOtherProgram = (url: string) =>
  /^[a-z][\w+.-]*:/i.test(url) && !/^(https?|about|blob|data|javascript):/i.test(url);

/**
 * Shortens a URL that the host keeps, as a page may have many long ones. Copies the text, as a mere slice would hold the
 * whole URL in memory.
 */
const shortenUrlToKeep = (url: string) =>
  url.length > maxReportedUrlLength ? Buffer.from(url.slice(0, maxReportedUrlLength)).toString() : url;

type RetriedCommand =
  | "Page.getNavigationHistory"
  | "Page.resetNavigationHistory"
  | "Emulation.setPageScaleFactor"
  | "FindInPage.findFirst"
  | "FindInPage.findNext"
  | "FindInPage.findPrev";

/**
 * Number of the newest document of all pages. Starts at the current time, so that numbers stay unique after the host
 * restarts.
 */
let lastDocumentNumber = Date.now();
/** Maximum time that the old document may block the next one, before the request or after the server's response. */
const stalledNavigationTimeoutMs = 5000;
/** Maximum time to wait until a busy or hanging page says whether its tab may be closed. */
const maxCloseDecisionMs = 3000;
/**
 * Functions that run with user activation, as after a tap, so that the web page may open a window or copy in response.
 */
const functionsWithUserActivation: readonly (keyof PageFunctionsCalledByHost)[] = [
  "tryCopyOrCut",
  "pasteOrReturnHostStep",
  "chooseOptions",
  "setPickerValue",
];
/** Maximum time that a hidden page may load before it is frozen. */
const maxLoadBeforeFreezingMs = 60_000;
/** Time after loading at which a document counts as drawn, even if it hasn't reported that. */
const firstPaintTimeoutMs = 500;
/** Maximum number of addresses in `replacedUrls`, as a page could replace its address endlessly. */
const maxReplacedUrls = 20;

/**
 * The page's last navigation that loads a document, also a reload. The next one replaces this object. Leaves out
 * addresses such as "data:".
 */
interface PageNavigation {
  /** Whether the web page itself has requested it, not the app. The client decides on those. */
  isByWebPage: boolean;
  type: "newDocument" | "reload" | "historyStep";
  /** URL before any redirects. If another site has redirected to this one, the first URL on this site. */
  requestedUrl: string;
  /**
   * - "waiting": until the new document replaces the old one. The client may have to allow the navigation first. The
   *   engine answers no requests about the page meanwhile, so the client's decision must not need any.
   * - "loading": the new document has replaced the old one.
   * - "ended": also without a new document, e.g. for a download.
   */
  state: "waiting" | "loading" | "ended";
}

/**
 * One page of the engine: a tab, or a popup that has no view yet. Tracks how the page navigates and loads, and emits
 * its events to the client.
 */
export class Page {
  /** Id of the page in the engine, which is also the id of its main frame. */
  readonly targetId: string;
  readonly session: ProtocolSession;
  /** The page that has opened this one as a window. */
  readonly opener: Page | undefined;
  /** Whether scripts of the page and of its opener can access each other. */
  readonly canAccessOpener: boolean;
  /** Id of the view that shows this page. Empty if there is none. */
  viewId = "";
  url = "about:blank";
  title = "";
  /**
   * Addresses from which the web page itself has led to the current one, before the user had tapped or typed there.
   * Oldest first.
   */
  replacedUrls: readonly string[] = [];
  /** Whether the web page itself is about to leave its address, before the user has tapped or typed there. */
  private _isForwarding = false;
  /** Whether the page's process has crashed or hangs. The page never answers again. */
  hasCrashedOrHung = false;
  isClosed = false;
  navigation: PageNavigation = { isByWebPage: false, type: "newDocument", requestedUrl: "", state: "ended" };
  /** Whether the web page has requested a navigation since its document or the app's last navigation began. */
  private _hasWebPageRequestedNavigation = false;
  /**
   * The navigation by which the app is just leading the page to another address. Input for the old document is ignored
   * meanwhile. Undefined during a reload.
   */
  private _pendingAppNavigation: { isHistoryStep: boolean } | undefined;
  /** Whether the document is the response to a POST request, such as a submitted form. */
  isFormResponse = false;
  /** Whether the page still has the blank document with which every tab begins. */
  isStillBlank = true;
  /** Number of the current document, unique across all pages. */
  documentNumber = ++lastDocumentNumber;
  /** When the current document first drew itself, in epoch milliseconds. Undefined: not yet. */
  documentFirstPaintedAt: number | undefined;
  /** Whether the engine shows this page. Touches on any other page get lost. */
  isInFront = false;
  /** Whether the engine has frozen the timers and requests of the page. */
  isFrozen = false;
  /**
   * Whether the page is loading and hasn't exceeded the time limit. Freezing waits for that, as the user would otherwise
   * come back to a half-loaded page.
   */
  shouldDelayFreezing = false;
  readonly userActions: UserActions;
  /** Limits how often the page may ask the user for an HTTP login. */
  readonly loginPromptRateLimiter = new RateLimiter(5, 60_000);
  readonly newWindowRateLimiter = new RateLimiter(10, 5000);
  /** Limits downloads that start without a tap or key press. */
  readonly automaticDownloadRateLimiter = new RateLimiter(10, 5000);
  /** The last window or tab that the page opened. `isInBackground`: behind the page, e.g. after a middle click. */
  lastOpenedWindow = { url: "", isByTap: false, isInBackground: false };
  /** Whether the page is a window that another page opened because of a tap. */
  readonly isOpenedByTap: boolean;
  /** Whether the page is a window that opens behind its opener. */
  readonly isOpenedInBackground: boolean;
  /** URLs of all frames by frame id. Long ones are cut off. */
  readonly frameUrls = new Map<string, string>();
  readonly documents: Documents;
  readonly clientScripts: PageClientScripts;
  readonly dialogs: PageDialogs;
  readonly scrollPositions = new ScrollPositions(this);
  readonly events = new EventEmitter<PageEvents>();
  private _stalledNavigationTimer: ReturnType<typeof setTimeout> | undefined;
  /** URL of the navigation that has a time limit now. Undefined: none. */
  private _timeLimitedUrl: string | undefined;
  /**
   * Set from `tryToClose` until the page decides. Called with true when it has closed, and with false when it wants to
   * ask first.
   */
  onCloseDecided: ((hasClosed: boolean) => void) | undefined;
  private _closeDecisionPromise: Promise<boolean> | undefined;
  private readonly _hostContext: HostContext;
  private readonly _fields: PageFields;
  /** The document in which the user last pressed a finger or mouse button. */
  private _lastPressedWorld: JavaScriptWorld | undefined;
  private _maxFreezingDelayTimer: NodeJS.Timeout | undefined;
  /** Runs whatever needs the engine's history one after the other, so that the client gets addresses in order. */
  private _historyTaskQueue: Promise<unknown> = Promise.resolve();

  constructor(
    context: HostContext,
    targetId: string,
    session: ProtocolSession,
    opener?: Page,
    canAccessOpener = false,
  ) {
    this._hostContext = context;
    this.targetId = targetId;
    this.session = session;
    this.opener = opener;
    this.canAccessOpener = canAccessOpener;
    this._fields = new PageFields(this);
    this.documents = new Documents(session, {
      onBindingCall: this._onBindingCall,
      onWorldGone: (world) => this._fields.removeDocument(world),
      onNewTabRequested: (url) => {
        this.lastOpenedWindow.url = url;
        this.events.emit("newTabRequested", undefined);
      },
    });
    this.clientScripts = new PageClientScripts(this);
    this.dialogs = new PageDialogs(this);
    this.userActions = new UserActions(opener?.userActions);
    this.isOpenedByTap = opener?.lastOpenedWindow.isByTap ?? false;
    this.isOpenedInBackground = opener?.lastOpenedWindow.isInBackground ?? false;
    this._listenToSession();
  }

  /**
   * Installs everything that must exist before the page's first script. Must not wait, as the opener's scripts are
   * blocked until this returns.
   */
  prepareForScripts(names: BridgeGlobalNames) {
    const { session } = this;
    this.documents.installPageScripts();
    session.post("Log.enable");
    session.post("Runtime.addBinding", { name: names.binding });
    session.post("Page.addScriptToEvaluateOnNewDocument", { source: buildBridgeSource(names) });
    session.post("Page.setInterceptFileChooserDialog", { enabled: true });
    // Makes passkeys fail at once, as their dialog would open in a window that nobody sees.
    session.post("WebAuthn.enable", { enableUI: false });
  }

  /** Sends an event to the client. `events` has those for other parts of the host. */
  emit(pageEvent: PageEvent) {
    if (!this.viewId) return;
    const event = { viewId: this.viewId, ...pageEvent } as WebViewEvent;
    if ("url" in event) event.url = event.url.slice(0, maxReportedUrlLength);
    this._hostContext.emitToHostAndClient("webView", event);
  }

  /** Prepares for the page of a link that opens in a new tab. */
  onNewTabOpened() {
    Object.assign(this.lastOpenedWindow, this.userActions.consumeNewTabPress());
  }

  /** Whether the app is just leading the page to another address. */
  get isAppNavigationPending(): boolean {
    return this._pendingAppNavigation !== undefined;
  }

  /** Throws if the page is closed or has crashed. */
  throwIfClosedOrCrashed() {
    if (this.isClosed) throw createViewGoneError();
    if (this.hasCrashedOrHung) throw createCrashError();
  }

  /** The world of the web page's own scripts in the main frame. Undefined before the first document. */
  get mainWorld(): JavaScriptWorld | undefined {
    return this.documents.findMainOrIsolatedWorld(this.targetId, false);
  }

  /**
   * Evaluates an expression in the page. Returns null for values that JSON can't hold, and for errors, which go to the
   * page's console. With `world`, the expression never runs in a later document.
   */
  async evaluate(expression: string, world?: JavaScriptWorld): Promise<unknown> {
    this.throwIfClosedOrCrashed();
    const options = { expression, returnByValue: true, uniqueContextId: world?.uniqueId };
    const reply = await this.session.send("Runtime.evaluate", options).catch((error) => {
      // Returns null for values that can't be sent, such as the window itself.
      if (error instanceof PlatformError && error.kind === "other") return null;
      throw error;
    });
    const { exceptionDetails, result } = reply ?? {};
    if (exceptionDetails) {
      this.emit({
        is: "console",
        level: "error",
        text: exceptionDetails.exception?.description ?? exceptionDetails.text,
      });
      return null;
    }
    return result?.value ?? null;
  }

  async callAsyncFunction(body: string, args: Record<string, unknown>): Promise<unknown> {
    this.throwIfClosedOrCrashed();
    const names = Object.keys(args);
    const { mainWorld } = this;
    if (!mainWorld) throw new PlatformError("other", "The page has no document yet");
    const { exceptionDetails, result } = await this.session.send("Runtime.callFunctionOn", {
      functionDeclaration: `async function (${names.join(", ")}) {\n${body}\n}`,
      arguments: names.map((name) => ({ value: args[name] })),
      uniqueContextId: mainWorld.uniqueId,
      awaitPromise: true,
      returnByValue: true,
      userGesture: true,
    });
    if (exceptionDetails)
      throw new PlatformError("other", exceptionDetails.exception?.description ?? exceptionDetails.text);
    return result.value ?? null;
  }

  async getLoadedFile(url: string): Promise<Uint8Array | null> {
    this.throwIfClosedOrCrashed();
    const file = await this.session.send("Page.getResourceContent", { frameId: this.targetId, url }).catch(() => null);
    return file && new Uint8Array(Buffer.from(file.content, file.base64Encoded ? "base64" : "utf8"));
  }

  /** Whether the main frame has our page scripts. They may be missing in documents that the engine itself creates. */
  get hasPageScripts(): boolean {
    return this.documents.findMainOrIsolatedWorld(this.targetId, true) !== undefined;
  }

  /**
   * Calls one of our page scripts' functions in the isolated world of a document, by default in the main frame. Returns
   * undefined if the document is gone.
   */
  async callPageScript<N extends keyof PageFunctionsCalledByHost>(
    name: N,
    args: Parameters<PageFunctionsCalledByHost[N]>,
    world?: JavaScriptWorld,
  ): Promise<ReturnType<PageFunctionsCalledByHost[N]> | undefined> {
    this.throwIfClosedOrCrashed();
    const { session, uniqueId } = world ?? this.documents.findMainOrIsolatedWorld(this.targetId, true) ?? {};
    if (!session) return undefined;
    const expression = `kuvo.${name}(${args.map((arg) => JSON.stringify(arg)).join()})`;
    const userGesture = functionsWithUserActivation.includes(name);
    const options = { expression, uniqueContextId: uniqueId, returnByValue: true, userGesture };
    const { result } = await session.send("Runtime.evaluate", options);
    return result.value as ReturnType<PageFunctionsCalledByHost[N]>;
  }

  /** Our isolated world of the frame in which the user last pressed. Undefined if that was the main document. */
  get pressedSubframeWorld(): JavaScriptWorld | undefined {
    const world = this._lastPressedWorld;
    return world && world.frameId !== this.targetId && this.documents.isolatedWorlds.includes(world)
      ? world
      : undefined;
  }

  /**
   * Converts a point of the picture to the coordinates of the frame in which the user last pressed. If that was the
   * main document, returns the same point without a world.
   */
  async pictureToPressedFramePoint(
    x: number,
    y: number,
  ): Promise<{ world: JavaScriptWorld | undefined; point: [x: number, y: number] }> {
    const world = this.pressedSubframeWorld;
    const point = world && (await this._fields.pictureToFramePoint(world, x, y));
    return point ? { world, point } : { world: undefined, point: [x, y] };
  }

  /**
   * Makes all documents report their fields, focus and selection again, for a connection that has just begun to show
   * the page.
   */
  requestFieldsAndSelection() {
    for (const world of this.documents.isolatedWorlds)
      this.callPageScript("reportFieldsAndSelection", [], world).catch(() => undefined);
  }

  /** Removes the focus from the page's field. Works while the page is hidden or frozen, too. */
  blurFocusedField() {
    return this._fields.blurFocusedField();
  }

  /**
   * Starts a navigation for the app. The client isn't asked for permission, as it is for navigations by the web page.
   */
  startNavigationForApp<M extends "Page.navigate" | "Page.reload" | "Page.navigateToHistoryEntry">(
    method: M,
    params?: CommandParams<M>,
  ) {
    if (this.isClosed) throw createViewGoneError();
    if (!this.dialogs.isAskingWhetherToLeave) this.dialogs.cancelShownDialog();
    this._hasWebPageRequestedNavigation = false;
    this._isForwarding = false;
    this.userActions.recordAppNavigation();
    const appNavigation = { isHistoryStep: method === "Page.navigateToHistoryEntry" };
    this._setPendingAppNavigation(method === "Page.reload" ? undefined : appNavigation);
    // Handles the engine's response, which comes only when the new document exists. Without one, as for a download, the
    // page stays as it is.
    const onResponse = (reply?: { loaderId?: string; errorText?: string }) => {
      const hasDocument = reply?.loaderId && !reply.errorText;
      if (this._pendingAppNavigation === appNavigation && !appNavigation.isHistoryStep && !hasDocument)
        this._setPendingAppNavigation(undefined);
    };
    this.session.send(method, params).then(
      (reply) => onResponse(reply ?? undefined),
      () => onResponse(),
    );
  }

  private _recordFirstPaint(at: number) {
    this.documentFirstPaintedAt = at;
    this.events.emit("firstPaint", undefined);
  }

  private _setPendingAppNavigation(appNavigation: Page["_pendingAppNavigation"]) {
    const wasPending = this.isAppNavigationPending;
    this._pendingAppNavigation = appNavigation;
    if (this.isAppNavigationPending !== wasPending) this.events.emit("appNavigationStartOrEnd", undefined);
  }

  /**
   * Emits "navigationStalled" if the old document blocks the navigation for some seconds. An endless script could
   * block it forever, both before the request, if the document has a "beforeunload" listener, and after the response.
   */
  startStalledNavigationTimer(url: string) {
    this.stopStalledNavigationTimer();
    // Leaves out a blank first document, as it can't block the next one.
    if (this.isStillBlank) return;
    this._timeLimitedUrl = url;
    this._stalledNavigationTimer = setTimeout(
      () => this.events.emit("navigationStalled", url),
      stalledNavigationTimeoutMs,
    );
  }

  /** Ends the time limit, e.g. for a download, or while only the server delays the navigation. */
  stopStalledNavigationTimer() {
    clearTimeout(this._stalledNavigationTimer);
    this._timeLimitedUrl = undefined;
  }

  /**
   * Closes the page unless it wants to ask the user first, e.g. because of unsaved text. Resolves to false if the user
   * must be asked, also because of a page that doesn't decide in time.
   */
  tryToClose(): Promise<boolean> {
    if (this.isClosed || this.hasCrashedOrHung) return Promise.resolve(true);
    const { isAskingWhetherToLeave } = this.dialogs;
    this.dialogs.cancelShownDialog();
    if (isAskingWhetherToLeave) return Promise.resolve(false);
    // Sends the command only once, as a second one could close a page that is just asking.
    this._closeDecisionPromise ??= new Promise<boolean>((done) => {
      this.onCloseDecided = done;
      this.session.post("Page.close");
    }).finally(() => {
      this._closeDecisionPromise = this.onCloseDecided = undefined;
    });
    const timeoutPromise = new Promise<boolean>((done) => void setTimeout(done, maxCloseDecisionMs, false).unref());
    return Promise.race([this._closeDecisionPromise, timeoutPromise]);
  }

  /**
   * Waits until all commands to the page have taken effect. Doesn't wait during a navigation, as the engine would
   * respond only after it.
   */
  async waitForCommandsUnlessNavigating() {
    if (this.navigation.state !== "waiting") await this.session.send("Runtime.evaluate", { expression: "0" });
  }

  /**
   * Repeats a command that the engine may refuse for a moment, e.g. right after a navigation to another site or during
   * a search.
   */
  async sendWithRetries<M extends RetriedCommand>(method: M, params?: CommandParams<M>): Promise<CommandResult<M>> {
    for (let attempt = 1; ; attempt++) {
      try {
        return await this.session.send(method, params);
      } catch (error) {
        if (attempt === 20 || this.isClosed || this.hasCrashedOrHung) throw error;
        await new Promise((done) => setTimeout(done, 15));
      }
    }
  }

  /** Ends all work with the page after its process has crashed or was killed, and reports that to the client. */
  markCrashedAndReportToClient(didCrash: boolean) {
    if (this.hasCrashedOrHung || this.isClosed) return;
    this.hasCrashedOrHung = true;
    this.onCloseDecided?.(true);
    this.stopStalledNavigationTimer();
    this.session.rejectPendingCalls(createCrashError());
    this.documents.removeDocumentsOfSession();
    this.emit({ is: "rendererGone", didCrash });
  }

  /**
   * Called when the server redirects the page's navigation. After an automatic login, the app returns to the requested
   * URL, which must not be that of another site.
   */
  onRedirected(url: string, target: string) {
    if (!URL.canParse(target, url)) return;
    const targetUrl = new URL(target, url);
    if (targetUrl.origin !== new URL(url).origin) this.navigation.requestedUrl = targetUrl.href;
  }

  /** Reports a URL that only another program can open, unless that is a repetition. */
  reportOtherProgramUrl(url: string, isMainFrame: boolean) {
    if (this.userActions.tryUseForOtherProgram()) this.events.emit("otherProgramUrl", { url, isMainFrame });
  }

  private _onBindingCall = (binding: string, payload: string, world: JavaScriptWorld) => {
    if (binding === messageBindingName) this._onPageScriptMessage(JSON.parse(payload) as PageScriptMessage, world);
    else this.events.emit("bridgeCall", { text: payload, world });
  };

  private _listenToSession() {
    const { session, targetId } = this;
    session.on("Page.frameRequestedNavigation", ({ frameId, url, disposition }) => {
      if (needsOtherProgram(url)) this.reportOtherProgramUrl(url, frameId === targetId);
      else if (frameId === targetId && disposition === "currentTab")
        this._hasWebPageRequestedNavigation = /^https?:/i.test(url);
    });
    session.on("Page.windowOpen", ({ url, userGesture }) => {
      this.lastOpenedWindow = { url, isByTap: userGesture, isInBackground: false };
      if (needsOtherProgram(url)) this.reportOtherProgramUrl(url, true);
    });
    session.on("Page.frameStartedNavigating", ({ frameId, url, navigationType }) => {
      if (frameId !== targetId || navigationType === "sameDocument" || navigationType === "historySameDocument") return;
      if (!/^(https?|about|blob):/.test(url)) return;
      this.navigation = {
        isByWebPage: this._hasWebPageRequestedNavigation,
        type: /^reload/.test(navigationType)
          ? "reload"
          : /^history/.test(navigationType)
            ? "historyStep"
            : "newDocument",
        requestedUrl: url,
        state: "waiting",
      };
      this._setShouldDelayFreezing(true);
      this.emit({ is: "loadPhase", phase: "requested" });
      // Leaves out navigations by the web page, which must not be repeated. Only web pages open blob URLs.
      if (!this.navigation.isByWebPage && !url.startsWith("blob:")) this.startStalledNavigationTimer(url);
    });
    // Stops the time limit while the user decides whether to leave the page. If they stay, the navigation ends.
    session.on("Page.javascriptDialogOpening", ({ type }) => {
      if (type === "beforeunload") clearTimeout(this._stalledNavigationTimer);
    });
    session.on("Page.javascriptDialogClosed", () => {
      if (this._timeLimitedUrl !== undefined) this.startStalledNavigationTimer(this._timeLimitedUrl);
    });
    session.on("Page.frameAttached", ({ frameId }) => void this.frameUrls.set(frameId, "about:blank"));
    session.on("Page.frameNavigated", ({ frame }) => this._onNavigated(frame));
    session.on("Page.frameDetached", ({ frameId, reason }) => {
      if (reason === "remove") this.frameUrls.delete(frameId);
    });
    session.on("Page.navigatedWithinDocument", ({ frameId, url }) => {
      this.frameUrls.set(frameId, shortenUrlToKeep(url));
      if (frameId !== targetId) return;
      this._setUrl(url);
      this._endPendingHistoryStep();
      this._emitAddressAndHistory();
    });
    session.on("Page.domContentEventFired", () => this.emit({ is: "loadPhase", phase: "documentReady" }));
    session.on("Page.frameStoppedLoading", ({ frameId }) => {
      if (frameId !== targetId || this.navigation.state === "ended") return;
      this.stopStalledNavigationTimer();
      const hasNewDocument = this.navigation.state === "loading";
      this.navigation.state = "ended";
      this.emit({ is: "loadPhase", phase: "ended" });
      // Reports the end of loading only for a new document, which downloads and refused navigations don't have.
      if (hasNewDocument) this.emit({ is: "loadStop", url: this.url });
      this._endPendingHistoryStep();
      this._setShouldDelayFreezing(false);
      this._historyTaskQueue = this._historyTaskQueue.then(() => this.scrollPositions.onLoadStop());
      const { documentNumber } = this;
      // Treats the document as drawn if it hasn't reported that, such as an error page of the engine.
      setTimeout(() => {
        if (this.documentNumber === documentNumber && this.documentFirstPaintedAt === undefined)
          this._recordFirstPaint(Date.now());
      }, firstPaintTimeoutMs).unref();
    });
  }

  /** Ends a pending step in the history that has brought no new document. */
  private _endPendingHistoryStep() {
    if (this._pendingAppNavigation?.isHistoryStep) this._setPendingAppNavigation(undefined);
  }

  private _setShouldDelayFreezing(shouldDelay: boolean) {
    clearTimeout(this._maxFreezingDelayTimer);
    this.shouldDelayFreezing = shouldDelay;
    if (shouldDelay)
      this._maxFreezingDelayTimer = setTimeout(
        () => this._setShouldDelayFreezing(false),
        maxLoadBeforeFreezingMs,
      ).unref();
    else this.events.emit("loadEndOrTimeout", undefined);
  }

  private _onNavigated(frame: EventParams<"Page.frameNavigated">["frame"]) {
    const url = frame.unreachableUrl ?? frame.url + (frame.urlFragment ?? "");
    this.frameUrls.set(frame.id, shortenUrlToKeep(url));
    if (needsOtherProgram(url)) this.reportOtherProgramUrl(url, !frame.parentId);
    if (frame.parentId) return;
    if (needsOtherProgram(url)) {
      // Goes back. A frame of another site has sent the whole page to a URL of another program, which no script in the
      // frame can prevent.
      this.session.post("Runtime.evaluate", { expression: "history.back()" });
      return;
    }
    this.stopStalledNavigationTimer();
    this._hasWebPageRequestedNavigation = false;
    // Navigations to other kinds of addresses, such as "data:", aren't tracked.
    const requestedUrl = this.navigation.state === "waiting" ? this.navigation.requestedUrl : url;
    if (this.navigation.state === "waiting") this.navigation.state = "loading";
    this.isFrozen = false;
    // The client learns this together with the new document.
    this._pendingAppNavigation = undefined;
    this.documentNumber = ++lastDocumentNumber;
    this.documentFirstPaintedAt = undefined;
    this._setUrl(url);
    if (!url.startsWith("about:")) this.userActions.onNewDocument();
    // Removes the blank first document from the history, as the user shouldn't go back to it.
    if (this.isStillBlank && !url.startsWith("about:")) {
      this.isStillBlank = false;
      this._historyTaskQueue = this._historyTaskQueue.then(() => this.sendWithRetries("Page.resetNavigationHistory"));
    }
    this.scrollPositions.onNewDocument(this.navigation.type === "historyStep");
    this.events.emit("newDocument", undefined);
    this.emit({ is: "loadStart", url, ...(requestedUrl !== url && { redirectedFrom: requestedUrl }) });
    this.emit({ is: "loadPhase", phase: "started" });
    this._emitAddressAndHistory();
    if (frame.unreachableUrl) unawaited(this._emitLoadError(url), "web view");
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
    this.emit({ is: "replacedUrls", urls: replacedUrls });
  }

  /** Reports a failed load. Chromium gives the reason only in the text of its error page. */
  private async _emitLoadError(url: string) {
    const code = await this.evaluate("document.querySelector('.error-code')?.textContent ?? ''").catch(() => "");
    this.emit({ is: "loadError", url, text: String(code || "The page can't be reached") });
  }

  /** Returns to the former scroll position as soon as the document's history entry is known. */
  restoreScroll() {
    this._historyTaskQueue = this._historyTaskQueue.then(() => this.scrollPositions.restore());
  }

  private _emitAddressAndHistory() {
    const { url } = this;
    this._historyTaskQueue = this._historyTaskQueue
      .then(() => this.sendWithRetries("Page.getNavigationHistory"))
      .then((history) => {
        const { currentIndex, entries } = history;
        this.scrollPositions.onHistoryChanged(history);
        const canGoForward = currentIndex < entries.length - 1;
        this.emit({ is: "address", url, canGoBack: currentIndex > 0, canGoForward });
      })
      .catch(() => undefined);
  }

  private _onPageScriptMessage(message: PageScriptMessage, world: JavaScriptWorld) {
    const isFromMainFrame = world.frameId === this.targetId;
    if (message.is === "outside") {
      this.reportOtherProgramUrl(message.url, isFromMainFrame);
    } else if (message.is === "painted") {
      if (isFromMainFrame) this._recordFirstPaint(message.at);
    } else if (message.is === "scrolled") {
      if (isFromMainFrame) this.scrollPositions.onScrolled(message);
    } else if (message.is === "leaves") {
      this._isForwarding = message.isForwarding && !this.userActions.hasInputInDocument;
    } else if (message.is === "title" || message.is === "fetched") {
      // Ignores the titles of frames, and data that frames have fetched.
      if (!isFromMainFrame) return;
      if (message.is === "title") this.title = message.title;
      this.emit(message);
    } else {
      if (message.is === "pressed") this._lastPressedWorld = world;
      if (message.is === "fullScreen") this.emit(message);
      this._fields.handleMessage(message, world);
    }
  }
}
