import type { WebSocket } from "ws";
import { type PictureNews, type PictureRequest, type Seen, writePicture } from "../../src/platform/picture_wire.ts";
import { inTime } from "../../src/utils/in_time.ts";
import { errorText, log } from "../../src/utils/log.ts";
import { unawaited } from "../../src/utils/unawaited.ts";
import type { Place } from "./documents.ts";
import type { Engine } from "./engine.ts";
import { Input, type InputRequest } from "./input.ts";
import type { Page } from "./page.ts";
import { Presses, unmoved, type Verdict } from "./presses.ts";
import type { EventOf } from "./protocol.ts";
import { SentPictures } from "./sent_pictures.ts";
import type { ShownNews } from "./told_by_page.ts";

/** For that long after the player did something or the page scrolled, pictures come at full speed. */
const followMs = 500;
/** Otherwise twelve a second are enough. */
const restMs = 1000 / 12;
/** Nothing scrolled for that long: time for a sharp picture. */
const stillMs = 120;
const mostRatio = 2;
/** In one picture: without a graphics card more take too long to draw. */
const mostDots = 2_500_000;
const leastDetail = 0.75;

const turnMs = 3000;
/** How long to wait after a failure. */
const againMs = 200;
/**
 * A page at rest that just came to the front sometimes gives no picture until it changes. Asking anew helps; each time
 * it gets longer, for machines that need it.
 */
const firstPictureMs = 300;
const mostStarts = 6;
/** What the player did waits that long for a page that comes back to the screen or changes its size. */
const mostWaitMs = 5000;
/** So long it may take until there is a picture of a change. */
const drawMs = 100;
/** How long a press waits for the page's answer before the page is checked for having left. */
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

/** What is drawn now, and for whom. */
interface Cast {
  shown: Shown;
  page: Page;
  input: Input;
  presses: Presses;
  /** The document that the app knows to be shown. */
  document: number;
  /** Smaller pictures while things move: they are there sooner. */
  isQuick: boolean;
  stop(): void;
}

/** Shows the page's views on this socket and plays its input, until it closes. */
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

/** A JPEG's own size, from its frame header. */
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
  /** The last one is on top and alive. */
  private _shown: Shown[] = [];
  private _cast: Cast | undefined;
  private _arranging = false;
  private _again = false;
  private _turns = 0;
  /** What the player did to the page on top before it could take it. */
  private _early: { request: PictureRequest; at: number }[] = [];

  private _picture = 0;
  private readonly _sent = new SentPictures();
  private _drawn = 0;
  private _unanswered: number[] = [];
  private _answeredAt = 0;
  /** The newest one, as it came. */
  private _last = "";
  /** When that was made, in seconds since 1970. */
  private _newest = 0;
  /** Since when the engine may make another while none is on its way, in milliseconds since 1970. */
  private _freeSince = 0;
  /** The page may have changed since the newest one was made, and the engine won't tell. */
  private _isBehind = false;
  private _touchedAt = 0;
  private _movedAt = 0;
  private _timer: NodeJS.Timeout | undefined;
  private _expecting: NodeJS.Timeout | undefined;
  private _roundTripMs = 0;
  /** Dots for each of the page's pixels while it moves. */
  private _detail = 1;
  private _paced: number[] = [];
  private readonly _beat: NodeJS.Timeout;

  constructor(engine: Engine, socket: WebSocket) {
    this._engine = engine;
    this._socket = socket;
    this._stopListening = engine.onPage(() => this._arrange());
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
    // It was meant for what the player saw then.
    if (cast.page.isLed || request.seen?.document !== cast.page.document) return;
    if (request.is === "hold") unawaited(this._hold(cast, request), "pictures");
    else cast.input.play(request);
  }

  /** Finds where the thing is that the player saw at this place. */
  private async _judge(page: Page, x: number, y: number, seen: Seen | undefined): Promise<Verdict> {
    const span = seen?.picture ? this._sent.spanBehind(seen.picture) : undefined;
    const isSeen = () => !page.isLed && seen?.document === page.document;
    if (!span || !isSeen()) return "missed";
    // On its way elsewhere the page answers only once it is there. The next document refuses what isn't meant for it.
    if (page.isMoving || !page.hasWorld) return unmoved;
    const answer = page.inWorld("findTapped", [x, y, span.from, span.to]);
    const late = new Error("The page is busy");
    const found = await inTime(answer, patienceMs, late).catch((error) => {
      if (error !== late) throw error;
      // A page that left meanwhile answers only from the next document. Any other page takes the press once it is free.
      return page.isMoving ? unmoved : inTime(answer, maxBusyMs, late);
    });
    return isSeen() && found ? found : "missed";
  }

  private _tell(news: PictureNews) {
    if (this._socket.readyState === 1) this._socket.send(JSON.stringify(news));
  }

  /** Puts the right page on the line; however often that changes meanwhile, the last wish counts. */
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
          // A browser that breaks down leaves some of its answers open for ever.
          await inTime(this._turn(), turnMs, new Error("the browser didn't answer"));
        } catch (error) {
          // The browser may be on its way down or up: what is shown must come again by itself.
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
      if (!shown && old) await engine.watch(undefined);
      return;
    }
    if (this._cast) {
      this._playEarly();
      return;
    }
    await engine.setSize({ ...shown, ratio: ratioFor(shown) }, page);
    await engine.watch(view);
    // One that came late has been given up, and another took its place.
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
    // A page that has drawn itself before the engine looks at it would leave the former one on screen.
    const stopLoads = page.session.on("Page.frameStoppedLoading", ({ frameId }) => {
      if (frameId === page.target && this._cast?.page === page) this._expectPicture(this._cast);
    });
    const stopMoves = page.session.on("Page.frameNavigated", ({ frame }) => {
      if (!frame.parentId && this._cast?.page === page) this._forget(this._cast);
    });
    page.onInput = (news, place) => this._heard(news, place);
    const tellLed = () => this._tell({ is: "led", view: shown.view, yes: page.isLed });
    page.onLed = tellLed;
    page.onPainted = () => {
      if (this._cast?.page !== page) return;
      this._tellDocument(this._cast);
      // An empty one looks like the one before, and gives no picture by itself.
      if (this._cast.document !== page.document) this._expectPicture(this._cast, 1, page.paintedAt);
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
        page.onInput = undefined;
        page.onLed = undefined;
        page.onPainted = undefined;
        page.session.post("Page.stopScreencast");
      },
    };
    this._last = "";
    this._start(this._cast);
    this._expectPicture(this._cast);
    page.tellAll();
    // Else the picture on the screen may still be the former document's, until the new one's comes.
    if (page.isLed) tellLed();
    this._playEarly();
  }

  private _playEarly() {
    if (this._cast?.page.isInFront) for (const { request } of this._takeEarly()) this.receive(request);
  }
  private _takeEarly() {
    const since = performance.now() - mostWaitMs;
    return this._early.splice(0).filter(({ at }) => at > since);
  }

  /** A document doesn't tell that it goes, and with it the field in focus, what is selected, and an open list. */
  private _forget({ shown: { view }, input }: Cast) {
    input.focused = undefined;
    input.opened = undefined;
    input.onTyped = undefined;
    this._tell({ is: "focus", view, field: null });
    this._tell({ is: "selection", view, selection: null });
    this._tell({ is: "listGone", view });
  }

  /** Once a picture shows the document that is there now: until then the player still acts on the one before. */
  private _tellDocument(cast: Cast) {
    const { document, paintedAt } = cast.page;
    if (cast.document === document || paintedAt === undefined || this._newest * 1000 < paintedAt - drawMs) return;
    cast.document = document;
    this._sent.startDocument();
    this._tell({ is: "document", view: cast.shown.view, document, from: this._picture, isLed: cast.page.isLed });
  }

  /** `since`: what was on its way already may show the former page. */
  private _expectPicture(cast: Cast, starts = 1, since = Date.now()) {
    // Two of them would cut each other's pictures short.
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

  /** After each second of scrolling: as much detail as this machine and the line can move. */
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
    // After a change of size some are still cut like the old ones.
    const isCut = Math.abs((width / height) * (deviceHeight / deviceWidth) - 1) > 0.02;
    // Two are packed at a time, and the later one may be done first.
    if (isCut || timestamp < this._newest) {
      this._take(cast, sessionId);
      return;
    }
    this._newest = timestamp;
    // While two are on their way the engine leaves out what changes, and never makes up for it.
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
    // A page that was only asked whether it has changed looks the same.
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
    // The engine makes no more of them now, whatever changes.
    if (this._unanswered.length > 1) this._sent.endNewest(Date.now());
    this._answer();
  }

  /**
   * Asks for the next picture: at once while the player's hand is on the page, but never more than the line and the
   * page's screen can take, or each would show an older state than the last.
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

  /** Tells the engine that this one is through. */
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
    const { place, point } = await page.pressedAt(x + verdict.dx, y + verdict.dy);
    if (byMouse) {
      const hit = page.isMoving ? page.pressed : await page.inWorld("hitAt", point, place);
      if (hit) this._tell({ is: "held", view, x, y, hit, editable: false, takes: hit.type !== 0 });
      return;
    }
    const { gesture, focused } = input;
    const held = await page.inWorld("hold", point, place);
    if (held?.takes) input.takeTouch(gesture);
    const isElsewhere = focused && focused.frame !== (place?.frame ?? page.target);
    // Else copying would still mean the field of another document.
    if (isElsewhere && held?.takes && held.hit.type === 0 && !held.editable) await page.inWorld("blur", [], focused);
    if (held) this._tell({ is: "held", view, x, y, ...held });
  }

  private _heard(news: ShownNews, place: Place) {
    const cast = this._cast;
    if (!cast) return;
    const { view } = cast.shown;
    const { input } = cast;
    if (news.is === "scale") {
      input.scale = news.scale;
      return;
    }
    if (news.is === "leftFullScreen") {
      this._engine.layOutAnew(cast.page);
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
      // Perhaps the field told this before the engine said that it is done.
      input.onTyped = tell;
      tell();
      return;
    }
    if (news.is === "list" || news.is === "picker") input.opened = place;
    if (news.is === "copied" && news.text) this._engine.copied = news.isFormatted ? news.text : "";
    this._tell({ ...news, view } as PictureNews);
  }
}
