import { PlatformError } from "../../src/platform/platform_error.ts";
import type { HitResult, WebViewEvent } from "../../src/platform/web_views.ts";
import { RateLimiter } from "../../src/utils/rate_limiter.ts";
import { unawaited } from "../../src/utils/unawaited.ts";
import type { HostContext } from "../context.ts";
import { Documents, type Place } from "./documents.ts";
import { PageFields } from "./page_fields.ts";
import { PageScripts } from "./page_scripts.ts";
import type { EventOf, Params, Result, Session } from "./protocol.ts";
import { type BridgeNames, bridgeSource, longestAddress, worldBinding } from "./scripts_in_page.ts";
import type { InPage, ShownNews, ToldByPage } from "./told_by_page.ts";

type Without<T, K extends string> = T extends unknown ? Omit<T, K> : never;
export type PageNews = Without<WebViewEvent, "view">;

export const gone = () => new PlatformError("disposed", "The web view is gone");
const lost = () => new PlatformError("disposed", "The page in the web view broke down");
/** Whether only another program can open the URL, such as a mail or phone app. */
export const isOutside = (url: string) =>
  /^[a-z][\w+.-]*:/i.test(url) && !/^(https?|about|blob|data|javascript):/i.test(url);

type Patient =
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
let documents = Date.now();
/** Maximum time that an old document may delay the next one. */
const hangMs = 5000;
/**
 * Functions that run with user activation, as after a tap, so that the web page may open a window or copy in response.
 */
const deeds: readonly (keyof InPage)[] = ["copy", "pastes", "choose", "pick"];
/** Maximum time that a hidden page may load before it is frozen. */
const mostLoadMs = 60_000;
const leadOutEveryMs = 10_000;
/** Time after loading at which a document counts as drawn, even if it hasn't reported that. */
const paintMs = 500;
/** Time after a tap in which it counts as the reason for what the page does, as in ordinary browsers. */
const tapCountsMs = 5000;
const stillCounts = (at: number) => Date.now() - at < tapCountsMs;
const nothingHit: HitResult = { type: 0, extra: null, url: null };

/**
 * One page of the engine: a tab, or a popup that has no view yet. Tracks how the page navigates and loads, and emits
 * its events to the client.
 */
export class Page {
  /** Id of the page in the engine, which is also the id of its main frame. */
  readonly target: string;
  readonly session: Session;
  readonly opener: Page | undefined;
  /** Whether scripts of the page and of its opener can access each other. */
  readonly canAccessOpener: boolean;
  /** Id of the view that shows this page. Empty if there is none. */
  view = "";
  url = "about:blank";
  title = "";
  /** Whether the page's process has crashed or hangs. The page never answers again. */
  isLost = false;
  isClosed = false;
  /**
   * Whether the page is navigating to another document, and perhaps waits for the client's decision. The engine answers
   * no requests about the page meanwhile, so the decision must not need any.
   */
  isMoving = false;
  /** Whether the web page itself, not the app, has requested the next navigation. The client decides on those. */
  isAsking = false;
  /** Whether the current navigation is a reload. */
  isReloading = false;
  /** Whether the document is the response to a submitted form. */
  isFormAnswer = false;
  /** Whether the page still has the blank document with which every tab begins. */
  isFresh = true;
  /** Number of the current document. `paintedAt`: when it first drew itself, in epoch milliseconds. */
  document = ++documents;
  paintedAt: number | undefined;
  /** Whether the app is navigating the page to another document. Input for the old document is ignored meanwhile. */
  isLed = false;
  /** Whether the engine shows this page. Touches on any other page get lost. */
  isInFront = false;
  /** Whether the engine has frozen the timers and requests of the page. */
  isStopped = false;
  /**
   * Whether the page is loading and hasn't exceeded the time limit. It isn't frozen meanwhile, as the user would come
   * back to a half-loaded page.
   */
  isUnderWay = false;
  /** When the user last tapped, typed or navigated in this page, in epoch milliseconds. 0: never. */
  touchedAt = 0;
  readonly logins = new RateLimiter(5, 60_000);
  readonly windows = new RateLimiter(10, 5000);
  readonly downloads = new RateLimiter(10, 5000);
  /** URL of the last window that the page opened. */
  opens = "";
  /** Whether the page opened its last window because of a tap. */
  opensByTap = false;
  readonly isOpenedByTap: boolean;
  /** The link or image that the last tap or click hit. */
  pressed: HitResult = nothingHit;
  readonly frames = new Map<string, string>();
  readonly documents: Documents;
  readonly scripts: PageScripts;
  /** Receives messages about fields, focus and selection, for the connection that shows the page. */
  onInput: ((news: ShownNews, place: Place) => void) | undefined;
  /** Called when the current document has drawn itself for the first time. */
  onPainted: (() => void) | undefined;
  /** Called when `isNavigatedByApp` changes. */
  onLed: (() => void) | undefined;
  onBridge: ((text: string, place: Place) => void) | undefined;
  /**
   * Called when the page tries to open a URL of another program, such as a mail address. The engine itself opens none.
   */
  onOutside: ((url: string, isMainFrame: boolean) => void) | undefined;
  /** Called when a new document has replaced the old one. */
  onDocument: (() => void) | undefined;
  /** Called when the old document has delayed the navigation to this URL for too long. */
  onHang: ((url: string) => void) | undefined;
  private _arrival: ReturnType<typeof setTimeout> | undefined;
  /** Called when the page has loaded, or has exceeded the time limit for loading. */
  onLoaded: (() => void) | undefined;
  /** When the user last tapped or typed in the current document, in epoch milliseconds. 0: never. */
  private _tappedAt = 0;
  /** Times of recent user actions that haven't allowed a download yet, in epoch milliseconds. */
  private _reasons: number[];
  /** The last navigation that the app started. `isStep`: whether it goes through the history. */
  private _move = { isStep: false };
  private _ledOut = { touchedAt: -1, at: 0 };
  private readonly _context: HostContext;
  private readonly _fields: PageFields;
  /** The document in which the user last pressed a finger or mouse button. */
  private _pressedIn: Place | undefined;
  private _isLoading = false;
  private _hasDocument = false;
  private _loadLimit: NodeJS.Timeout | undefined;
  private _told: Promise<unknown> = Promise.resolve();

  constructor(context: HostContext, target: string, session: Session, opener?: Page, canAccessOpener = false) {
    this._context = context;
    this.target = target;
    this.session = session;
    this.opener = opener;
    this.canAccessOpener = canAccessOpener;
    this._fields = new PageFields(this);
    this.documents = new Documents(session, this._called, (place) => this._fields.forget(place));
    this.scripts = new PageScripts(this);
    this.touchedAt = opener?.touchedAt ?? 0;
    this._tappedAt = opener?._tappedAt ?? 0;
    this._reasons = [this.touchedAt];
    this.isOpenedByTap = opener?.opensByTap ?? false;
    this._listen();
  }

  /**
   * Installs everything that must exist before the page's first script. Must not wait, as the opener's scripts are
   * blocked until then.
   */
  prepare(names: BridgeNames) {
    const { session } = this;
    this.documents.prepare();
    session.post("Log.enable");
    session.post("Runtime.addBinding", { name: names.binding });
    session.post("Page.addScriptToEvaluateOnNewDocument", { source: bridgeSource(names) });
    session.post("Page.setInterceptFileChooserDialog", { enabled: true });
    // Makes passkeys fail at once, as their dialog would open in a window that nobody sees.
    session.post("WebAuthn.enable", { enableUI: false });
    session.post("Emulation.setTouchEmulationEnabled", { enabled: true, maxTouchPoints: 5 });
  }

  tell(news: PageNews) {
    if (!this.view) return;
    const event = { view: this.view, ...news } as WebViewEvent;
    if ("url" in event) event.url = event.url.slice(0, longestAddress);
    this._context.emit("webView", event);
  }

  /** Records that the user has tapped, clicked or typed in the page. */
  touch() {
    this._acted();
    this._tappedAt = this.touchedAt;
  }
  private _acted() {
    this.touchedAt = Date.now();
    this._reasons = [...this._reasons.filter(stillCounts), this.touchedAt];
  }

  /** Whether the user has tapped or typed in the current document within the last seconds. */
  get isTapped() {
    return stillCounts(this._tappedAt);
  }

  /** Returns whether a recent user action allows the page to start a download. Each action allows only one. */
  takeTap(): boolean {
    this._reasons = this._reasons.filter(stillCounts);
    return this._reasons.shift() !== undefined;
  }

  /** The first of the pages that can access each other by script. A dialog in one of them blocks all. */
  get group(): Page {
    return this.opener && this.canAccessOpener ? this.opener.group : this;
  }

  /** Throws if the page is closed or has crashed. */
  check() {
    if (this.isClosed) throw gone();
    if (this.isLost) throw lost();
  }

  /** The world of the web page's own scripts in the main frame. Undefined before the first document. */
  get main(): Place | undefined {
    return this.documents.placeIn(this.target, false);
  }

  /**
   * Evaluates an expression in the page. Returns null for values that JSON can't hold, and for errors, which go to the
   * page's console. With `world`, the expression never runs in a later document.
   */
  async evaluate(expression: string, place?: Place): Promise<unknown> {
    this.check();
    const options = { expression, returnByValue: true, uniqueContextId: place?.uniqueId };
    const reply = await this.session.send("Runtime.evaluate", options).catch((error) => {
      // Some values can't be sent, such as the window itself.
      if (error instanceof PlatformError && error.kind === "other") return null;
      throw error;
    });
    const { exceptionDetails, result } = reply ?? {};
    if (exceptionDetails) {
      this.tell({
        is: "console",
        level: "error",
        text: exceptionDetails.exception?.description ?? exceptionDetails.text,
      });
      return null;
    }
    return result?.value ?? null;
  }

  async callAsync(body: string, args: Record<string, unknown>): Promise<unknown> {
    this.check();
    const names = Object.keys(args);
    const { main } = this;
    if (!main) throw new PlatformError("other", "The page has no document yet");
    const { exceptionDetails, result } = await this.session.send("Runtime.callFunctionOn", {
      functionDeclaration: `async function (${names.join(", ")}) {\n${body}\n}`,
      arguments: names.map((name) => ({ value: args[name] })),
      uniqueContextId: main.uniqueId,
      awaitPromise: true,
      returnByValue: true,
      userGesture: true,
    });
    if (exceptionDetails)
      throw new PlatformError("other", exceptionDetails.exception?.description ?? exceptionDetails.text);
    return result.value ?? null;
  }

  async loadedFile(url: string): Promise<Uint8Array | null> {
    this.check();
    const file = await this.session.send("Page.getResourceContent", { frameId: this.target, url }).catch(() => null);
    return file && new Uint8Array(Buffer.from(file.content, file.base64Encoded ? "base64" : "utf8"));
  }

  /** Whether the main frame has our page scripts. They may be missing in documents that the engine itself creates. */
  get hasWorld(): boolean {
    return this.documents.placeIn(this.target, true) !== undefined;
  }

  /**
   * Calls one of our page scripts' functions in the isolated world of a document, by default in the main frame. Returns
   * undefined if the document is gone.
   */
  async inWorld<N extends keyof InPage>(
    name: N,
    args: Parameters<InPage[N]>,
    place?: Place,
  ): Promise<ReturnType<InPage[N]> | undefined> {
    this.check();
    const { session, uniqueId } = place ?? this.documents.placeIn(this.target, true) ?? {};
    if (!session) return undefined;
    const expression = `kuvo.${name}(${args.map((arg) => JSON.stringify(arg)).join()})`;
    const userGesture = deeds.includes(name);
    const options = { expression, uniqueContextId: uniqueId, returnByValue: true, userGesture };
    const { result } = await session.send("Runtime.evaluate", options);
    return result.value as ReturnType<InPage[N]>;
  }

  /** The frame in which the user last pressed. Undefined if that was the main document. */
  get pressedFrame(): Place | undefined {
    const place = this._pressedIn;
    return place && place.frame !== this.target && this.documents.ours.includes(place) ? place : undefined;
  }

  /** Converts a point of the picture to the coordinates of the frame in which the user last pressed. */
  async pressedAt(x: number, y: number): Promise<{ place: Place | undefined; point: [x: number, y: number] }> {
    const place = this.pressedFrame;
    const point = place && (await this._fields.pointIn(place, x, y));
    return point ? { place, point } : { place: undefined, point: [x, y] };
  }

  /** Makes all documents report their whole state again, for a connection that has just begun to show the page. */
  tellAll() {
    for (const place of this.documents.ours) this.inWorld("tellAll", [], place).catch(() => undefined);
  }

  /**
   * Starts a navigation for the app. The client isn't asked for permission, as it is for navigations by the web page.
   */
  go<M extends "Page.navigate" | "Page.reload" | "Page.navigateToHistoryEntry">(method: M, params?: Params<M>) {
    if (this.isClosed) throw gone();
    this.isAsking = false;
    this._acted();
    const move = { isStep: method === "Page.navigateToHistoryEntry" };
    this._move = move;
    this._lead(method !== "Page.reload");
    // The engine responds only when the new document exists. Without one, as for a download, the page stays as it is.
    const answered = (reply?: { loaderId?: string; errorText?: string }) => {
      const hasDocument = reply?.loaderId && !reply.errorText;
      if (this._move === move && !move.isStep && !hasDocument) this._lead(false);
    };
    this.session.send(method, params).then(
      (reply) => answered(reply ?? undefined),
      () => answered(),
    );
  }

  private _painted(at: number) {
    this.paintedAt = at;
    this.onPainted?.();
  }

  private _lead(yes: boolean) {
    if (yes === this.isLed) return;
    this.isLed = yes;
    this.onLed?.();
  }

  /**
   * Starts a time limit for the new document once the server has responded. An endless script in the old document could
   * block it forever.
   */
  comes(url: string) {
    clearTimeout(this._arrival);
    // A blank first document can't block the next one.
    if (!this.isFresh) this._arrival = setTimeout(() => this.onHang?.(url), hangMs);
  }

  /**
   * Waits until all commands to the page have taken effect. Doesn't wait during a navigation, as the engine would
   * respond only after it.
   */
  async settled() {
    if (!this.isMoving) await this.session.send("Runtime.evaluate", { expression: "0" });
  }

  /**
   * Repeats a command that the engine may refuse for a moment, e.g. right after a navigation to another site or during
   * a search.
   */
  async insist<M extends Patient>(method: M, params?: Params<M>): Promise<Result<M>> {
    for (let tries = 1; ; tries++) {
      try {
        return await this.session.send(method, params);
      } catch (error) {
        if (tries === 20 || this.isClosed || this.isLost) throw error;
        await new Promise((done) => setTimeout(done, 15));
      }
    }
  }

  lose(didCrash: boolean) {
    if (this.isLost || this.isClosed) return;
    this.isLost = true;
    clearTimeout(this._arrival);
    this.session.rejectCalls(lost());
    this.documents.forget();
    this.tell({ is: "rendererGone", didCrash });
  }

  /**
   * Reports a URL that only another program can open. Ignores repetitions until the next user action or for ten
   * seconds, as several events announce the same link and a page may retry in a loop.
   */
  leadOut(url: string, isMainFrame: boolean) {
    const { touchedAt } = this;
    const now = Date.now();
    if (touchedAt === this._ledOut.touchedAt && now - this._ledOut.at < leadOutEveryMs) return;
    this._ledOut = { touchedAt, at: now };
    this.onOutside?.(url, isMainFrame);
  }

  private _called = (binding: string, payload: string, place: Place) => {
    if (binding === worldBinding) this._heard(JSON.parse(payload) as ToldByPage, place);
    else this.onBridge?.(payload, place);
  };

  private _listen() {
    const { session, target } = this;
    session.on("Page.frameRequestedNavigation", ({ frameId, url, disposition }) => {
      if (isOutside(url)) this.leadOut(url, frameId === target);
      else if (frameId === target && disposition === "currentTab") this.isAsking = /^https?:/i.test(url);
    });
    session.on("Page.windowOpen", ({ url, userGesture }) => {
      this.opens = url;
      this.opensByTap = userGesture;
      if (isOutside(url)) this.leadOut(url, true);
    });
    session.on("Page.frameStartedNavigating", ({ frameId, url, navigationType }) => {
      if (frameId !== target || navigationType === "sameDocument" || navigationType === "historySameDocument") return;
      if (!/^(https?|about|blob):/.test(url)) return;
      this.isMoving = true;
      this.isReloading = /^reload/.test(navigationType);
      this._isLoading = true;
      this._hasDocument = false;
      this._setUnderWay(true);
      this.tell({ is: "progress", percent: 10 });
    });
    session.on("Page.frameAttached", ({ frameId }) => void this.frames.set(frameId, "about:blank"));
    session.on("Page.frameNavigated", ({ frame }) => this._navigated(frame));
    session.on("Page.frameDetached", ({ frameId, reason }) => {
      if (reason === "remove") this.frames.delete(frameId);
    });
    session.on("Page.navigatedWithinDocument", ({ frameId, url }) => {
      this.frames.set(frameId, url);
      if (frameId !== target) return;
      this.isAsking = false;
      this.url = url;
      if (this._move.isStep) this._lead(false);
      this._tellAddress();
    });
    session.on("Page.domContentEventFired", () => this.tell({ is: "progress", percent: 80 }));
    session.on("Page.frameStoppedLoading", ({ frameId }) => {
      if (frameId !== target || !this._isLoading) return;
      clearTimeout(this._arrival);
      this.isMoving = false;
      this._isLoading = false;
      this.tell({ is: "progress", percent: 100 });
      // Downloads and refused navigations end without a new document.
      if (this._hasDocument) this.tell({ is: "loadStop", url: this.url });
      if (this._move.isStep) this._lead(false);
      this._setUnderWay(false);
      const { document } = this;
      // Documents that the engine itself creates, such as error pages, don't report when they are drawn.
      setTimeout(() => {
        if (this.document === document && this.paintedAt === undefined) this._painted(Date.now());
      }, paintMs).unref();
    });
  }

  private _setUnderWay(yes: boolean) {
    clearTimeout(this._loadLimit);
    this.isUnderWay = yes;
    if (yes) this._loadLimit = setTimeout(() => this._setUnderWay(false), mostLoadMs).unref();
    else this.onLoaded?.();
  }

  private _navigated(frame: EventOf<"Page.frameNavigated">["frame"]) {
    const url = frame.unreachableUrl ?? frame.url + (frame.urlFragment ?? "");
    this.frames.set(frame.id, url);
    if (isOutside(url)) this.leadOut(url, !frame.parentId);
    if (frame.parentId) return;
    if (isOutside(url)) {
      // Goes back. A frame of another site has sent the whole page to a URL of another program, which no script in the
      // frame can prevent.
      this.session.post("Runtime.evaluate", { expression: "history.back()" });
      return;
    }
    clearTimeout(this._arrival);
    this.isMoving = false;
    this.isStopped = false;
    this.isLed = false;
    this.document = ++documents;
    this.paintedAt = undefined;
    this.url = url;
    if (!url.startsWith("about:")) this._tappedAt = 0;
    // Removes the blank first document from the history, as the user shouldn't go back to it.
    if (this.isFresh && !url.startsWith("about:")) {
      this.isFresh = false;
      this._told = this._told.then(() => this.insist("Page.resetNavigationHistory"));
    }
    this.onDocument?.();
    this._hasDocument = true;
    this.tell({ is: "loadStart", url });
    this.tell({ is: "progress", percent: 30 });
    this._tellAddress();
    if (frame.unreachableUrl) unawaited(this._tellError(url), "web view");
  }

  /** Reports a failed load. Chromium gives the reason only in the text of its error page. */
  private async _tellError(url: string) {
    const code = await this.evaluate("document.querySelector('.error-code')?.textContent ?? ''").catch(() => "");
    this.tell({ is: "loadError", url, text: String(code || "The page can't be reached") });
  }

  private _tellAddress() {
    const { url } = this;
    this._told = this._told
      .then(() => this.insist("Page.getNavigationHistory"))
      .then(({ currentIndex, entries }) => {
        const canGoForward = currentIndex < entries.length - 1;
        this.tell({ is: "address", url, canGoBack: currentIndex > 0, canGoForward });
      })
      .catch(() => undefined);
  }

  private _heard(news: ToldByPage, place: Place) {
    const isMain = place.frame === this.target;
    if (news.is === "outside") {
      this.leadOut(news.url, isMain);
    } else if (news.is === "painted") {
      if (isMain) this._painted(news.at);
    } else if (news.is === "title" || news.is === "fetched") {
      // Ignores titles and requests of frames.
      if (!isMain) return;
      if (news.is === "title") this.title = news.title;
      this.tell(news);
    } else {
      if (news.is === "pressed") {
        this.pressed = news.hit;
        this._pressedIn = place;
      }
      this._fields.hear(news, place);
    }
  }
}
