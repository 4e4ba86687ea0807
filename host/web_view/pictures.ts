import type { WebSocket } from "ws";
import { type PictureNews, type PictureRequest, type Seen, writePicture } from "../../src/platform/picture_wire.ts";
import { errorText, log } from "../../src/utils/log.ts";
import { unawaited } from "../../src/utils/unawaited.ts";
import { withTimeout } from "../../src/utils/with_timeout.ts";
import type { ScriptWorld } from "./documents.ts";
import type { Engine } from "./engine.ts";
import { Input, type InputRequest } from "./input.ts";
import type { Page } from "./page.ts";
import { Presses, unmoved, type Verdict } from "./presses.ts";
import type { EventOf } from "./protocol.ts";
import { SentPictures } from "./sent_pictures.ts";
import type { ShownNews } from "./told_by_page.ts";

/** Time after user input or scrolling in which pictures come at full speed. */
const followMs = 500;
/** Interval between pictures of a page at rest. */
const restMs = 1000 / 12;
/** Time after the last scrolling at which a sharp picture is made. */
const stillMs = 120;
const mostRatio = 2;
/** Maximum number of pixels in a picture. Without a graphics card, larger ones take too long to draw. */
const mostDots = 2_500_000;
const leastDetail = 0.75;

const turnMs = 3000;
/** Delay before another attempt to show a page after a failure. */
const againMs = 200;
/**
 * Time to wait for the first picture of a page that has just come to the front. Some pages at rest deliver none until
 * the screencast is restarted. Each restart doubles the time, for slow machines.
 */
const firstPictureMs = 300;
const mostStarts = 6;
/** Maximum time that user input waits for a page that comes to the front or changes its size. */
const mostWaitMs = 5000;
/** Maximum time between a change on the page and a picture that shows it. */
const drawMs = 100;
/** Time that a press waits for the page's answer before the host checks whether the page is navigating. */
const patienceMs = 500;
const maxBusyMs = 5000;

type HoldRequest = Extract<PictureRequest, { is: "hold" }>;

interface Shown {
  view: number;
  id: string;
  width: number;
  height: number;
  ratio: number;
}

const ratioFor = ({ width, height, ratio }: Shown) =>
  Math.min(ratio, mostRatio, Math.max(1, Math.round(10 * Math.sqrt(mostDots / (width * height))) / 10));

/** The running screencast: the page that is drawn, and the view in the client that shows it. */
interface Cast {
  shown: Shown;
  page: Page;
  input: Input;
  presses: Presses;
  /** Number of the document that was last reported to the client. */
  document: number;
  /** Whether pictures are smaller, and so arrive sooner, because the page scrolls. */
  isQuick: boolean;
  stop(): void;
}

/** Shows views on this WebSocket as live pictures, and plays the user's input to them, until the connection closes. */
export function attachPictures(engine: Engine, socket: WebSocket) {
  const line = new PictureLine(engine, socket);
  socket.on("message", (data, isBinary) => {
    if (isBinary) return;
    try {
      line.receive(JSON.parse(String(data)) as PictureRequest);
    } catch (error) {
      log(`pictures: ${errorText(error)}`, "browser");
    }
  });
  socket.on("close", () => line.end());
  socket.on("error", () => socket.terminate());
}

/** Reads the size of a JPEG from its frame header. */
export function sizeOf(jpeg: Uint8Array): { width: number; height: number } {
  const view = new DataView(jpeg.buffer, jpeg.byteOffset, jpeg.length);
  for (let at = 2; at + 9 < jpeg.length; at += 2 + view.getUint16(at + 2)) {
    const mark = view.getUint8(at + 1);
    if (mark >= 0xc0 && mark <= 0xc2) return { width: view.getUint16(at + 7), height: view.getUint16(at + 5) };
  }
  return { width: 0, height: 0 };
}

class PictureLine {
  private readonly _engine: Engine;
  private readonly _socket: WebSocket;
  private readonly _stopListening: () => void;
  /** All views that the client shows, the topmost last. Only the topmost one gets new pictures. */
  private _shown: Shown[] = [];
  private _cast: Cast | undefined;
  private _arranging = false;
  private _again = false;
  private _turns = 0;
  /** User input for the topmost view that came before its page was ready. */
  private _early: { request: PictureRequest; at: number }[] = [];

  private _picture = 0;
  private readonly _sent = new SentPictures();
  private _drawn = 0;
  private _unanswered: number[] = [];
  private _answeredAt = 0;
  /** The JPEG data of the last picture, to recognise one that is the same. */
  private _last = "";
  /** When the newest picture was made, in epoch seconds. */
  private _newest = 0;
  /** Since when the engine has been free to make another picture, in epoch milliseconds. Infinity while it isn't. */
  private _freeSince = 0;
  /** Whether the page may have changed since the newest picture without a message from the engine. */
  private _isBehind = false;
  private _touchedAt = 0;
  private _movedAt = 0;
  private _timer: NodeJS.Timeout | undefined;
  private _expecting: NodeJS.Timeout | undefined;
  private _roundTripMs = 0;
  /** Picture pixels per CSS pixel while the page scrolls. */
  private _detail = 1;
  private _paced: number[] = [];
  private readonly _beat: NodeJS.Timeout;

  constructor(engine: Engine, socket: WebSocket) {
    this._engine = engine;
    this._socket = socket;
    this._stopListening = engine.onPageChange(() => this._arrange());
    const measure = () => {
      const sentAt = performance.now();
      socket.once("pong", () => {
        this._roundTripMs = performance.now() - sentAt;
      });
      socket.ping();
    };
    measure();
    this._beat = setInterval(measure, 5000);
  }

  end() {
    this._shown = [];
    clearInterval(this._beat);
    clearTimeout(this._timer);
    clearTimeout(this._expecting);
    this._stopListening();
    this._arrange();
  }

  receive(request: PictureRequest) {
    if (request.is === "show") {
      const { view, id, width, height, ratio } = request;
      const shown = { view, id, width: Math.round(width), height: Math.round(height), ratio };
      const at = this._shown.findIndex((one) => one.view === view);
      if (at === -1) this._shown.push(shown);
      else this._shown[at] = shown;
      this._arrange();
      return;
    }
    if (request.is === "hide") {
      this._shown = this._shown.filter(({ view }) => view !== request.view);
      this._arrange();
      return;
    }
    if (request.is === "drawn") {
      this._drawn = Math.max(this._drawn, request.picture);
      this._sent.markDrawn(request.picture);
      this._answer();
      return;
    }
    const cast = this._cast;
    if (cast?.shown.view !== request.view || !cast.page.isInFront) {
      if (this._shown.at(-1)?.view === request.view)
        this._early = [...this._takeEarly(), { request, at: performance.now() }];
      return;
    }
    this._touchedAt = performance.now();
    const isMove = request.is === "wheel" || (request.is === "touch" && request.type === "move");
    if (isMove) this._moved(cast);
    this._answer();
    if (request.is === "touch" || request.is === "mouse") cast.presses.take(request);
    else if (request.is === "wheel") cast.input.play(request);
    else cast.presses.after(() => this._play(cast, request));
  }

  private _play(cast: Cast, request: Exclude<InputRequest, { is: "touch" | "mouse" | "wheel" }> | HoldRequest) {
    // Ignores input that the user meant for a former document.
    if (cast.page.isNavigatedByApp || request.seen?.document !== cast.page.documentNumber) return;
    if (request.is === "hold") unawaited(this._hold(cast, request), "pictures");
    else cast.input.play(request);
  }

  /** Finds out where the element is now that the user saw at this point. */
  private async _judge(page: Page, x: number, y: number, seen: Seen | undefined): Promise<Verdict> {
    const span = seen?.picture ? this._sent.spanBehind(seen.picture) : undefined;
    const isSeen = () => !page.isNavigatedByApp && seen?.document === page.documentNumber;
    if (!span || !isSeen()) return "missed";
    // A navigating page answers only from its next document, which itself refuses presses meant for the old one.
    if (page.isNavigating || !page.hasPageScripts) return unmoved;
    const answer = page.callPageScript("findTapped", [x, y, span.from, span.to]);
    const late = new Error("The page is busy");
    const found = await withTimeout(answer, patienceMs, late).catch((error) => {
      if (error !== late) throw error;
      // A page that has begun to navigate answers only from the next document. Any other page is busy, and gets more
      // time.
      return page.isNavigating ? unmoved : withTimeout(answer, maxBusyMs, late);
    });
    return isSeen() && found ? found : "missed";
  }

  private _tell(news: PictureNews) {
    if (this._socket.readyState === 1) this._socket.send(JSON.stringify(news));
  }

  /** Starts the screencast of the topmost view and stops any other. Changes that come meanwhile cause one more run. */
  private _arrange() {
    if (this._arranging) {
      this._again = true;
      return;
    }
    this._arranging = true;
    unawaited(async () => {
      do {
        this._again = false;
        try {
          // An engine that crashes leaves some commands unanswered.
          await withTimeout(this._turn(), turnMs, new Error("the browser didn't answer"));
        } catch (error) {
          // Tries again, as the engine may be restarting.
          log(`pictures: ${errorText(error)}`, "browser");
          await new Promise((done) => setTimeout(done, againMs));
          this._again ||= this._shown.length > 0;
        }
      } while (this._again);
      this._arranging = false;
    }, "pictures");
  }

  private async _turn() {
    const turn = ++this._turns;
    const engine = this._engine;
    const shown = this._shown.at(-1);
    const view = shown && engine.views.get(shown.id);
    const page = view?.page;
    const old = this._cast;
    if (old && (old.page !== page || old.shown !== shown || page?.isClosed)) {
      this._cast = undefined;
      this._sent.endNewest(Date.now());
      old.stop();
    }
    if (!shown || !view || !page || page.isClosed) {
      if (!shown && old) await engine.showView(undefined);
      return;
    }
    if (this._cast) {
      this._playEarly();
      return;
    }
    await engine.setSize({ ...shown, ratio: ratioFor(shown) }, page);
    await engine.showView(view);
    // This run took too long, and a newer one has replaced it.
    if (turn !== this._turns) return;
    const input = old?.page === page ? old.input : new Input(page, this._engine);
    const presses =
      old?.page === page
        ? old.presses
        : new Presses(
            (request) => input.play(request),
            (x, y, seen) => this._judge(page, x, y, seen),
            (isScrolling) => this._tell({ is: "missed", view: shown.view, isScrolling }),
          );
    const stopFrames = page.session.on("Page.screencastFrame", (frame) => this._send(frame));
    // Makes sure that a picture follows each load. A page that draws itself early may cause none, and the former page
    // would stay on the screen.
    const stopLoads = page.session.on("Page.frameStoppedLoading", ({ frameId }) => {
      if (frameId === page.targetId && this._cast?.page === page) this._expectPicture(this._cast);
    });
    const stopMoves = page.session.on("Page.frameNavigated", ({ frame }) => {
      if (!frame.parentId && this._cast?.page === page) this._forget(this._cast);
    });
    page.onViewerMessage = (news, place) => this._heard(news, place);
    const tellLed = () => this._tell({ is: "led", view: shown.view, yes: page.isNavigatedByApp });
    page.onNavigatedByAppChange = tellLed;
    page.onFirstPaint = () => {
      if (this._cast?.page !== page) return;
      this._tellDocument(this._cast);
      // An empty document looks like a former empty one, and causes no picture.
      if (this._cast.document !== page.documentNumber) this._expectPicture(this._cast, 1, page.paintedAt);
    };
    this._cast = {
      shown,
      page,
      input,
      presses,
      document: 0,
      isQuick: false,
      stop() {
        stopFrames();
        stopLoads();
        stopMoves();
        page.onViewerMessage = undefined;
        page.onNavigatedByAppChange = undefined;
        page.onFirstPaint = undefined;
        page.session.post("Page.stopScreencast");
      },
    };
    this._last = "";
    this._start(this._cast);
    this._expectPicture(this._cast);
    page.reportAllDocuments();
    // Reports a navigation that is under way, as the user may still see the old document, whose input is ignored.
    if (page.isNavigatedByApp) tellLed();
    this._playEarly();
  }

  private _playEarly() {
    if (this._cast?.page.isInFront) for (const { request } of this._takeEarly()) this.receive(request);
  }
  private _takeEarly() {
    const since = performance.now() - mostWaitMs;
    return this._early.splice(0).filter(({ at }) => at > since);
  }

  /** Resets focus, selection and open lists, whose end a replaced document doesn't report. */
  private _forget({ shown: { view }, input }: Cast) {
    input.focused = undefined;
    input.opened = undefined;
    input.onTyped = undefined;
    this._tell({ is: "focus", view, field: null });
    this._tell({ is: "selection", view, selection: null });
    this._tell({ is: "listGone", view });
  }

  /**
   * Reports a new document to the client once a picture shows it. Until then, the user's input is meant for the old
   * one.
   */
  private _tellDocument(cast: Cast) {
    const { documentNumber: document, paintedAt } = cast.page;
    if (cast.document === document || paintedAt === undefined || this._newest * 1000 < paintedAt - drawMs) return;
    cast.document = document;
    this._sent.startDocument();
    this._tell({
      is: "document",
      view: cast.shown.view,
      document,
      from: this._picture,
      isLed: cast.page.isNavigatedByApp,
    });
  }

  /**
   * Restarts the screencast if no picture comes that was made after `since`, in epoch milliseconds. An older picture
   * may still show the former page.
   */
  private _expectPicture(cast: Cast, starts = 1, since = Date.now()) {
    // Two restarts at a time would interrupt each other's pictures.
    clearTimeout(this._expecting);
    this._expecting = setTimeout(
      () => {
        if (this._cast !== cast || this._newest * 1000 > since || starts >= mostStarts) return;
        this._restart(cast, cast.isQuick);
        this._expectPicture(cast, starts + 1);
      },
      firstPictureMs * 2 ** (starts - 1),
    );
    this._expecting.unref();
  }

  private _start({ page, shown, isQuick }: Cast) {
    this._unanswered = [];
    this._drawn = this._picture;
    this._newest = 0;
    const { width, height } = shown;
    page.session.post("Page.startScreencast", {
      format: "jpeg",
      maxFramesInFlight: 2,
      ...(isQuick
        ? { quality: 60, maxWidth: Math.round(width * this._detail), maxHeight: Math.round(height * this._detail) }
        : { quality: 80 }),
    });
  }

  /**
   * Adapts the resolution after each second of scrolling, to as much detail as the machine and the connection can
   * transfer.
   */
  private _pace(cast: Cast) {
    if (!cast.isQuick || performance.now() - this._movedAt > stillMs) this._paced = [];
    this._paced.push(performance.now());
    const [first = 0] = this._paced;
    const seconds = (performance.now() - first) / 1000;
    if (seconds < 1) return;
    const rate = this._paced.length / seconds;
    this._paced = [];
    if (rate > 54) this._detail = Math.min(this._detail * 1.2, ratioFor(cast.shown));
    else if (rate < 40) this._detail = Math.max(this._detail / 1.2, leastDetail);
  }

  private _restart(cast: Cast, isQuick: boolean) {
    cast.isQuick = isQuick;
    cast.page.session.post("Page.stopScreencast");
    this._start(cast);
  }

  private _send({ data, metadata, sessionId }: EventOf<"Page.screencastFrame">) {
    const cast = this._cast;
    if (!cast) return;
    const { pageScaleFactor, scrollOffsetX, scrollOffsetY, deviceWidth, deviceHeight, timestamp = 0 } = metadata;
    const jpeg = Buffer.from(data, "base64");
    const { width, height } = sizeOf(jpeg);
    // Some pictures still have the proportions of the old size after a resize.
    const isCut = Math.abs((width / height) * (deviceHeight / deviceWidth) - 1) > 0.02;
    // Skips pictures that are older than the last one. The engine encodes two at a time, and the newer one may be ready
    // first.
    if (isCut || timestamp < this._newest) {
      this._take(cast, sessionId);
      return;
    }
    this._newest = timestamp;
    // While two pictures are unacknowledged, the engine skips changes and never sends them later.
    this._isBehind = this._unanswered.length > 0 || timestamp * 1000 < this._freeSince;
    const { input } = cast;
    const isFirst = input.scrollX === undefined;
    const hasMoved =
      scrollOffsetX !== input.scrollX || scrollOffsetY !== input.scrollY || pageScaleFactor !== input.drawnScale;
    if (hasMoved) {
      Object.assign(input, { scrollX: scrollOffsetX, scrollY: scrollOffsetY, drawnScale: pageScaleFactor });
      if (!input.isTouched) input.scale = pageScaleFactor;
      if (!isFirst) this._moved(cast);
    }
    this._pace(cast);
    // Skips a picture that equals the last one. The engine also sends pictures of unchanged pages.
    if (hasMoved || data !== this._last) {
      const picture = {
        view: cast.shown.view,
        picture: ++this._picture,
        width: deviceWidth,
        height: deviceHeight,
        pageScale: pageScaleFactor,
        scrollX: scrollOffsetX,
        scrollY: scrollOffsetY,
      };
      this._sent.add(this._picture, timestamp * 1000);
      this._socket.send(writePicture(picture, jpeg));
    } else this._sent.renewNewest(timestamp * 1000);
    this._last = data;
    this._tellDocument(cast);
    this._unanswered.push(sessionId);
    // The engine makes no further pictures until one of the two is acknowledged, so changes from now on stay unseen.
    if (this._unanswered.length > 1) this._sent.endNewest(Date.now());
    this._answer();
  }

  /**
   * Acknowledges pictures, so that the engine makes new ones: at once after user input, otherwise at intervals. Limits
   * the pictures on their way, as a slow connection would otherwise show ever older ones.
   */
  private _answer() {
    clearTimeout(this._timer);
    const cast = this._cast;
    if (!cast) return;
    const now = performance.now();
    const onTheWay = 2 + Math.min(6, Math.floor(this._roundTripMs / 16));
    const isFollowing = now - Math.max(this._touchedAt, this._movedAt) < followMs;
    while (this._unanswered.length > 0 && this._picture - this._drawn < onTheWay) {
      const wait = isFollowing ? 0 : this._answeredAt + restMs - now;
      if (wait > 0) {
        this._timer = setTimeout(() => this._answer(), wait);
        return;
      }
      this._answeredAt = now;
      this._take(cast, this._unanswered.shift()!);
      if (this._isBehind && this._unanswered.length === 0) this._expectPicture(cast);
    }
    if (!cast.isQuick) return;
    const restIn = stillMs - (now - this._movedAt);
    if (restIn <= 0) this._restart(cast, false);
    else this._timer = setTimeout(() => this._answer(), restIn);
  }

  /** Acknowledges a picture, so that the engine can make another one. */
  private _take(cast: Cast, sessionId: number) {
    this._freeSince = Number.POSITIVE_INFINITY;
    const free = () => {
      this._freeSince = Date.now();
    };
    cast.page.session.send("Page.screencastFrameAck", { sessionId }).then(free, free);
  }

  private _moved(cast: Cast) {
    this._movedAt = performance.now();
    if (!cast.isQuick) this._restart(cast, true);
  }

  private async _hold(cast: Cast, { x, y, byMouse }: HoldRequest) {
    const { view } = cast.shown;
    const { page, input } = cast;
    const verdict = await cast.presses.verdict;
    if (typeof verdict === "string") return;
    const { place, point } = await page.locateInPressedFrame(x + verdict.dx, y + verdict.dy);
    if (byMouse) {
      const hit = page.isNavigating ? page.lastHit : await page.callPageScript("hitAt", point, place);
      if (hit) this._tell({ is: "held", view, x, y, hit, editable: false, takes: hit.type !== 0 });
      return;
    }
    const { gesture, focused } = input;
    const held = await page.callPageScript("hold", point, place);
    if (held?.takes) input.takeTouch(gesture);
    const isElsewhere = focused && focused.frameId !== (place?.frameId ?? page.targetId);
    // Removes the focus from a field in another document, as copying would otherwise still use that field.
    if (isElsewhere && held?.takes && held.hit.type === 0 && !held.editable)
      await page.callPageScript("blur", [], focused);
    if (held) this._tell({ is: "held", view, x, y, ...held });
  }

  private _heard(news: ShownNews, place: ScriptWorld) {
    const cast = this._cast;
    if (!cast) return;
    const { view } = cast.shown;
    const { input } = cast;
    if (news.is === "scale") {
      input.scale = news.scale;
      return;
    }
    if (news.is === "leftFullScreen") {
      this._engine.forceLayout(cast.page);
      return;
    }
    if (news.is === "pressed") return;
    if (news.is === "pulls") {
      if (!input.scrollY) this._tell({ is: "pull", view });
      return;
    }
    if (news.is === "focus") {
      input.focused = news.field ? place : undefined;
      const tell = () => this._tell({ ...news, view, turn: input.turn });
      // Repeats the message when all typed input is handled, as the page may report the focus before the engine
      // confirms the input.
      input.onTyped = tell;
      tell();
      return;
    }
    if (news.is === "list" || news.is === "picker") input.opened = place;
    if (news.is === "copied" && news.text) this._engine.copiedText = news.isFormatted ? news.text : "";
    this._tell({ ...news, view } as PictureNews);
  }
}
