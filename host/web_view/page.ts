import { PlatformError } from "../../src/platform/platform_error.ts";
import type { HitResult, WebViewEvent } from "../../src/platform/web_views.ts";
import { Allowance } from "../../src/utils/allowance.ts";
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
/** True for what only another program could open. */
export const isOutside = (url: string) =>
  /^[a-z][\w+.-]*:/i.test(url) && !/^(https?|about|blob|data|javascript):/i.test(url);

type Patient =
  | "Page.getNavigationHistory"
  | "Page.resetNavigationHistory"
  | "Emulation.setPageScaleFactor"
  | "FindInPage.findFirst"
  | "FindInPage.findNext"
  | "FindInPage.findPrev";

/** Another one for each document, also after the host was started anew. */
let documents = Date.now();
/** So long an old page may take to make room. */
const hangMs = 5000;
/** What the player does by these is as good as a tap to the page: it may then open a window or copy. */
const deeds: readonly (keyof InPage)[] = ["copy", "pastes", "choose", "pick"];
/** A page that nobody looks at may load for that long before it is stopped half-way. */
const mostLoadMs = 60_000;
const leadOutEveryMs = 10_000;
/** A page that has loaded draws itself within that time. */
const paintMs = 500;
/** As long as browsers themselves take a tap for the reason of what a page does. */
const tapCountsMs = 5000;
const stillCounts = (at: number) => Date.now() - at < tapCountsMs;
const nothingHit: HitResult = { type: 0, extra: null, url: null };

/**
 * One page of Chromium: a tab, or a window that a page opened and nobody has taken yet. It knows where the page is and
 * tells the app through the view that shows it.
 */
export class Page {
  /** Also the id of the page's main frame. */
  readonly target: string;
  readonly session: Session;
  readonly opener: Page | undefined;
  /** Its opener and it can see each other. */
  readonly canAccessOpener: boolean;
  /** The view that shows this page, or "". */
  view = "";
  url = "about:blank";
  title = "";
  /** Its process is gone: it never answers again. */
  isLost = false;
  isClosed = false;
  /**
   * On its way to another document, perhaps waiting for the app's decision. Until it is there, the engine keeps back
   * whatever is asked of the page: nothing that the decision needs may depend on an answer.
   */
  isMoving = false;
  /** The page itself asked for its next move: such a one is the app's to decide. */
  isAsking = false;
  /** It is on its way to what it shows already. */
  isReloading = false;
  /** What it shows is the answer to a form that was sent. */
  isFormAnswer = false;
  /** It never showed anything yet. */
  isFresh = true;
  /** Number of the document that is there, and when it first drew itself, in milliseconds since 1970. */
  document = ++documents;
  paintedAt: number | undefined;
  /** The app leads it to another document: nothing that the player does to the one before counts any more. */
  isLed = false;
  /** The engine shows it; to any other page a touch gets lost. */
  isInFront = false;
  /** Its timers and requests are stopped. */
  isStopped = false;
  /** It loads, and hasn't done so for too long: stopped now, it would be half there when the player comes back. */
  isUnderWay = false;
  /** When the player last did something with it, by finger, mouse, key or a move of the app's. */
  touchedAt = 0;
  readonly logins = new Allowance(5, 60_000);
  readonly windows = new Allowance(10, 5000);
  readonly downloads = new Allowance(10, 5000);
  /** Address of the window that it opened last. */
  opens = "";
  /** The player tapped for that window, which is then told it. */
  opensByTap = false;
  readonly isOpenedByTap: boolean;
  /** What the last tap or click hit. */
  pressed: HitResult = nothingHit;
  readonly frames = new Map<string, string>();
  readonly documents: Documents;
  readonly scripts: PageScripts;
  /** For whoever shows the page and takes its input. */
  onInput: ((news: ShownNews, place: Place) => void) | undefined;
  /** The document has drawn itself for the first time. */
  onPainted: (() => void) | undefined;
  /** The app begins to lead it elsewhere, or it stays after all. */
  onLed: (() => void) | undefined;
  onBridge: ((text: string, place: Place) => void) | undefined;
  /** The page leads to another program: a mail address, an app. The engine itself opens none. */
  onOutside: ((url: string, isMainFrame: boolean) => void) | undefined;
  /** A new document is there. */
  onDocument: (() => void) | undefined;
  /** It never gets to that address. */
  onHang: ((url: string) => void) | undefined;
  private _arrival: ReturnType<typeof setTimeout> | undefined;
  /** Also told of one that takes too long. */
  onLoaded: (() => void) | undefined;
  /** When the player last did something in the document that is there now. */
  private _tappedAt = 0;
  /** What the player did lately that isn't the reason for a file yet. */
  private _reasons: number[];
  /** The newest move of the app's own. */
  private _move = { isStep: false };
  private _ledOut = { touchedAt: -1, at: 0 };
  private readonly _context: HostContext;
  private readonly _fields: PageFields;
  /** The document that the player's finger or mouse last came down in. */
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

  /** Sends all that must be there before the page's first script. Nothing here may wait: the opener stands still. */
  prepare(names: BridgeNames) {
    const { session } = this;
    this.documents.prepare();
    session.post("Log.enable");
    session.post("Runtime.addBinding", { name: names.binding });
    session.post("Page.addScriptToEvaluateOnNewDocument", { source: bridgeSource(names) });
    session.post("Page.setInterceptFileChooserDialog", { enabled: true });
    // A passkey is asked for in a window that nobody sees; without that it fails.
    session.post("WebAuthn.enable", { enableUI: false });
    session.post("Emulation.setTouchEmulationEnabled", { enabled: true, maxTouchPoints: 5 });
  }

  tell(news: PageNews) {
    if (!this.view) return;
    const event = { view: this.view, ...news } as WebViewEvent;
    if ("url" in event) event.url = event.url.slice(0, longestAddress);
    this._context.emit("webView", event);
  }

  /** The player's finger, mouse or key did something in it. */
  touch() {
    this._acted();
    this._tappedAt = this.touchedAt;
  }
  private _acted() {
    this.touchedAt = Date.now();
    this._reasons = [...this._reasons.filter(stillCounts), this.touchedAt];
  }

  /** Whether the page may say that the player wants what it does. A tap on what it showed before is no reason. */
  get isTapped() {
    return stillCounts(this._tappedAt);
  }

  /** Whether something that the player did may be the reason for a file. It is that for one only. */
  takeTap(): boolean {
    this._reasons = this._reasons.filter(stillCounts);
    return this._reasons.shift() !== undefined;
  }

  /** The first of the pages that can reach each other by script. All of them stand still while one shows a dialog. */
  get group(): Page {
    return this.opener && this.canAccessOpener ? this.opener.group : this;
  }

  /** Throws when no answer can come. */
  check() {
    if (this.isClosed) throw gone();
    if (this.isLost) throw lost();
  }

  /** The page's own script world in its main frame; none until it has a document. */
  get main(): Place | undefined {
    return this.documents.placeIn(this.target, false);
  }

  /**
   * What JSON can hold of the value. What the source throws goes to the page's console, as the page's own errors do. With
   * a place it never runs in a later document.
   */
  async evaluate(expression: string, place?: Place): Promise<unknown> {
    this.check();
    const options = { expression, returnByValue: true, uniqueContextId: place?.uniqueId };
    const reply = await this.session.send("Runtime.evaluate", options).catch((error) => {
      // A value that can't be sent, such as the window itself.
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

  /** Whether the main frame has our functions. Documents that the engine makes itself may lack them. */
  get hasWorld(): boolean {
    return this.documents.placeIn(this.target, true) !== undefined;
  }

  /** Calls a function of ours in the page's hidden world; in the main frame unless a place is given. */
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

  /** The frame that the player last pressed in; undefined: it was the page itself. */
  get pressedFrame(): Place | undefined {
    const place = this._pressedIn;
    return place && place.frame !== this.target && this.documents.ours.includes(place) ? place : undefined;
  }

  /** The same for a place where they still are or drag to, with its own coordinates. */
  async pressedAt(x: number, y: number): Promise<{ place: Place | undefined; point: [x: number, y: number] }> {
    const place = this.pressedFrame;
    const point = place && (await this._fields.pointIn(place, x, y));
    return point ? { place, point } : { place: undefined, point: [x, y] };
  }

  /** Somebody new looks at the page: each of its documents tells all again. */
  tellAll() {
    for (const place of this.documents.ours) this.inWorld("tellAll", [], place).catch(() => undefined);
  }

  /** A move of the app's own, which is never its to decide again. */
  go<M extends "Page.navigate" | "Page.reload" | "Page.navigateToHistoryEntry">(method: M, params?: Params<M>) {
    if (this.isClosed) throw gone();
    this.isAsking = false;
    this._acted();
    const move = { isStep: method === "Page.navigateToHistoryEntry" };
    this._move = move;
    this._lead(method !== "Page.reload");
    // The answer only comes with the document. Without one, as for a download, the page stays as it is.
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

  /** What the app asked for has come. A script of the old page that never ends would keep it out for ever. */
  comes(url: string) {
    clearTimeout(this._arrival);
    // A first page finds nothing in its way.
    if (!this.isFresh) this._arrival = setTimeout(() => this.onHang?.(url), hangMs);
  }

  /** Waits until all that was sent to the page took effect. On its way to another document it would wait for that. */
  async settled() {
    if (!this.isMoving) await this.session.send("Runtime.evaluate", { expression: "0" });
  }

  /** What the engine refuses for some moments: right after a move to another site, or while the last search goes on. */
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

  /** Several events tell of one link, and a page may try it in a loop: each touch leads out once, else it takes its time. */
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
      // A download or a move that was refused ends without a new document.
      if (this._hasDocument) this.tell({ is: "loadStop", url: this.url });
      if (this._move.isStep) this._lead(false);
      this._setUnderWay(false);
      const { document } = this;
      // The engine's own pages, such as for an error, don't say so.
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
      // A frame of another site led the whole page there, which nothing inside it could keep.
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
    // The blank page that every tab begins with is nothing to go back to.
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

  /** Chromium says why only on the page that it shows instead. */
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
      // No frame speaks for the page around it.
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
