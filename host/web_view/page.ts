import { PlatformError } from "../../src/platform/platform_error.ts";
import type { WebViewEvent } from "../../src/platform/web_views.ts";
import { RateLimiter } from "../../src/utils/rate_limiter.ts";
import type { HostContext } from "../context.ts";
import { EventEmitter } from "../events.ts";
import { PageClientScripts } from "./client_scripts.ts";
import { PageDialogs } from "./dialogs.ts";
import { Documents, type JavaScriptWorld } from "./documents.ts";
import type { PageEvent, PageEvents } from "./page_events.ts";
import { PageFields } from "./page_fields.ts";
import { PageNavigation, shortenUrlToKeep } from "./page_navigation.ts";
import type { PageFunctionsCalledByHost, PageScriptMessage } from "./page_script_messages.ts";
import {
  type BridgeGlobalNames,
  buildBridgeSource,
  maxReportedUrlLength,
  messageBindingName,
} from "./page_script_sources.ts";
import type { CommandParams, CommandResult, EventParams, ProtocolSession } from "./protocol.ts";
import { UserActions } from "./user_actions.ts";

export const createViewGoneError = () => new PlatformError("disposed", "The web view is gone");
const createCrashError = () => new PlatformError("disposed", "The page in the web view broke down");
/** Whether only another program can open the URL, such as a mail or phone app. */
export const needsOtherProgram = (url: string) =>
  /^[a-z][\w+.-]*:/i.test(url) && !/^(https?|about|blob|data|javascript):/i.test(url);

type RetriedCommand =
  | "Page.getNavigationHistory"
  | "Page.resetNavigationHistory"
  | "Emulation.setPageScaleFactor"
  | "FindInPage.findFirst"
  | "FindInPage.findNext"
  | "FindInPage.findPrev";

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
/**
 * One page of the engine: a tab, or a popup that has no view yet. Runs scripts in the page, and emits its events to the
 * client.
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
  title = "";
  /** Whether the page's process has crashed or hangs. The page never answers again. */
  hasCrashedOrHung = false;
  isClosed = false;
  /** Whether the engine shows this page. Touches on any other page get lost. */
  isInFront = false;
  /** Whether the engine has frozen the timers and requests of the page. */
  isFrozen = false;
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
  readonly navigation: PageNavigation;
  readonly events = new EventEmitter<PageEvents>();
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
    this.userActions = new UserActions(opener?.userActions, () => {
      this.reportUserActionInGame();
      this.events.emit("freezingDelayEnded", undefined);
    });
    this.isOpenedByTap = opener?.lastOpenedWindow.isByTap ?? false;
    this.isOpenedInBackground = opener?.lastOpenedWindow.isInBackground ?? false;
    this.navigation = new PageNavigation(this);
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

  /**
   * Tells the client that the server has carried out the user's last action, if this is a page of the game. Also works
   * once the user has closed the tab.
   */
  reportUserActionInGame() {
    if (URL.parse(this.navigation.url)?.origin === this._hostContext.config.client.gameSite)
      this._hostContext.emitToHostAndClient("userActionInGame", null);
  }

  /** Prepares for the page of a link that opens in a new tab. */
  onNewTabOpened() {
    Object.assign(this.lastOpenedWindow, this.userActions.consumeNewTabPress());
  }

  throwIfClosed() {
    if (this.isClosed) throw createViewGoneError();
  }
  throwIfClosedOrCrashed() {
    this.throwIfClosed();
    if (this.hasCrashedOrHung) throw createCrashError();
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
    const values = Object.values(args).map((value) => JSON.stringify(value));
    // Passes no id of a document: a call during a navigation then waits and runs in the new one.
    const { exceptionDetails, result } = await this.session.send("Runtime.evaluate", {
      expression: `(async function (${Object.keys(args).join(", ")}) {\n${body}\n})(${values.join(", ")})`,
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
    return this.documents.findIsolatedWorld(this.targetId) !== undefined;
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
    const { session, uniqueId } = world ?? this.documents.findIsolatedWorld(this.targetId) ?? {};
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
    this.navigation.stopStalledNavigationTimer();
    this.session.rejectPendingCalls(createCrashError());
    this.documents.removeDocumentsOfSession();
    this.emit({ is: "rendererGone", didCrash });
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
      else if (frameId === targetId && disposition === "currentTab") this.navigation.onRequestedByWebPage(url);
    });
    session.on("Page.windowOpen", ({ url, userGesture }) => {
      this.lastOpenedWindow = { url, isByTap: userGesture, isInBackground: false };
      if (needsOtherProgram(url)) this.reportOtherProgramUrl(url, true);
    });
    session.on("Page.frameAttached", ({ frameId }) => void this.frameUrls.set(frameId, "about:blank"));
    session.on("Page.frameNavigated", ({ frame }) => this._onNavigated(frame));
    session.on("Page.frameDetached", ({ frameId, reason }) => {
      if (reason === "remove") this.frameUrls.delete(frameId);
    });
    session.on("Page.navigatedWithinDocument", ({ frameId, url }) => {
      this.frameUrls.set(frameId, shortenUrlToKeep(url));
    });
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
    this.isFrozen = false;
    this.navigation.onNewDocument(url, frame.unreachableUrl !== undefined);
  }

  private _onPageScriptMessage(message: PageScriptMessage, world: JavaScriptWorld) {
    const isFromMainFrame = world.frameId === this.targetId;
    if (message.is === "outside") {
      this.reportOtherProgramUrl(message.url, isFromMainFrame);
    } else if (message.is === "painted") {
      if (isFromMainFrame) this.navigation.recordFirstPaint(message.at);
    } else if (message.is === "scrolled") {
      if (isFromMainFrame) this.navigation.scrollPositions.onScrolled(message);
    } else if (message.is === "leaves") {
      this.navigation.onLeaving(message.isForwarding);
    } else if (message.is === "clickAnswered") {
      this.reportUserActionInGame();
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
