import type { WebSocket } from "ws";
import { encodePicture, type LiveViewEvent } from "../../src/platform/live_view_protocol.ts";
import { FramePacer } from "./frame_pacer.ts";
import type { Page } from "./page.ts";
import type { EventParams } from "./protocol.ts";
import { ScrollingResolution } from "./scrolling_resolution.ts";
import { SentPictureHistory } from "./sent_pictures.ts";

const maxPixelRatio = 2;
/** Maximum number of pixels in a picture. Without a graphics card, larger ones take too long to draw. */
const maxPicturePixels = 2_500_000;
/** Time after the last scrolling at which a sharp picture is made. */
const sharpPictureAfterScrollMs = 120;
/**
 * Time to wait for the first picture of a page that has just come to the front. Some pages at rest deliver none until
 * the screencast is restarted. Each restart doubles the time, for slow machines.
 */
const firstPictureTimeoutMs = 300;
const maxScreencastStarts = 6;
/**
 * A picture shows a new document even if it was made up to this long before the time that the document reports as its
 * first paint.
 */
const maxPictureAgeAtFirstPaintMs = 100;

/** A view that the client shows. */
export interface ShownView {
  /** Number that the client has given the view on this connection. */
  clientViewNumber: number;
  /** Id of the view, and size of the box that shows it in CSS pixels. */
  id: string;
  width: number;
  height: number;
  /** The `devicePixelRatio` of the client's screen. */
  screenPixelRatio: number;
  /** Whether the client's main pointer is a mouse. */
  hasMouse: boolean;
}

/** Returns the picture pixels per CSS pixel: as sharp as the screen, but no more than can be drawn in time. */
export const choosePixelRatioForView = ({ width, height, screenPixelRatio }: ShownView) =>
  Math.min(
    screenPixelRatio,
    maxPixelRatio,
    Math.max(1, Math.round(10 * Math.sqrt(maxPicturePixels / (width * height))) / 10),
  );

/** Reads the size of a JPEG from its frame header. */
export function readJpegSize(jpeg: Uint8Array): { width: number; height: number } {
  const view = new DataView(jpeg.buffer, jpeg.byteOffset, jpeg.length);
  for (let offset = 2; offset + 9 < jpeg.length; offset += 2 + view.getUint16(offset + 2)) {
    const marker = view.getUint8(offset + 1);
    if (marker >= 0xc0 && marker <= 0xc2)
      return { width: view.getUint16(offset + 7), height: view.getUint16(offset + 5) };
  }
  return { width: 0, height: 0 };
}

/** The page whose pictures are being sent. */
interface Source {
  page: Page;
  shownView: ShownView;
  /** Number of the document that was last reported to the client. */
  reportedDocumentNumber: number;
  /** Whether pictures are smaller, and so arrive sooner, because the page scrolls. */
  hasReducedResolution: boolean;
  removeListeners(): void;
}

/** Zoom and scroll position of a page in its last picture. */
interface PicturedPart {
  pageScaleFactor: number;
  scrollOffsetX: number;
  scrollOffsetY: number;
}

/**
 * Sends the pictures of one page at a time through the socket. The engine makes a picture whenever the page changes, and
 * `FramePacer` tells it how fast. While the page scrolls, pictures are smaller.
 */
export class PictureStream {
  /** What the user has seen, and when. */
  readonly history = new SentPictureHistory();
  private readonly _socket: WebSocket;
  private readonly _sendEvent: (event: LiveViewEvent) => void;
  private readonly _onPageScaleChange: (pageScale: number) => void;
  private readonly _pacer: FramePacer;
  private _source: Source | undefined;
  private _lastPictureNumber = 0;
  /** The JPEG data of the last picture. Identical pictures are skipped. */
  private _lastJpegBase64 = "";
  /** When the newest picture was made, in epoch milliseconds. */
  private _newestPictureMadeAt = 0;
  private _picturedPart: (PicturedPart & { page: Page }) | undefined;
  private readonly _scrollingResolution = new ScrollingResolution();
  private _sharpPictureTimer: NodeJS.Timeout | undefined;
  /**
   * Set if a finger has moved on the page since the last sharp picture: the number of the document, and whether the page
   * has scrolled.
   */
  private _fingerMove: { document: number; hasScrolledPage: boolean } | undefined;
  /** Restarts the screencast if the engine sends no picture in time. */
  private _missingPictureTimer: NodeJS.Timeout | undefined;

  constructor(
    socket: WebSocket,
    sendEvent: PictureStream["_sendEvent"],
    onPageScaleChange: PictureStream["_onPageScaleChange"],
  ) {
    this._socket = socket;
    this._sendEvent = sendEvent;
    this._onPageScaleChange = onPageScaleChange;
    this._pacer = new FramePacer(socket, {
      acknowledgeToEngine: async (sessionId) =>
        this._source?.page.session.send("Page.screencastFrameAck", { sessionId }),
      onEngineBlocked: () => this.history.markNewestAsOutdated(Date.now()),
      onChangePossiblyMissed: () => this._restartIfNoPicture(),
    });
  }

  get isPageScrolledDown(): boolean {
    return (this._picturedPart?.scrollOffsetY ?? 0) > 0;
  }

  /** Starts to send pictures of this page. */
  start(page: Page, shownView: ShownView) {
    const removers = [
      page.session.on("Page.screencastFrame", (frame) => this._onFrame(frame)),
      // Makes sure that a picture follows each load. A page that draws itself early may cause none, and the former page
      // would stay on the screen.
      page.session.on("Page.frameStoppedLoading", ({ frameId }) => {
        if (frameId === page.targetId) this._restartIfNoPicture();
      }),
      page.events.on("firstPaint", () => this._onFirstPaint()),
    ];
    this._source = {
      page,
      shownView,
      reportedDocumentNumber: 0,
      hasReducedResolution: false,
      removeListeners: () => {
        for (const remove of removers) remove();
      },
    };
    this._lastJpegBase64 = "";
    // Reports the zoom again when the user comes back to the page, as the new `PageInput` doesn't know it.
    if (this._picturedPart?.page === page) this._onPageScaleChange(this._picturedPart.pageScaleFactor);
    else this._picturedPart = undefined;
    this._startScreencast();
    this._restartIfNoPicture();
  }

  stop() {
    if (!this._source) return;
    const { page, removeListeners } = this._source;
    removeListeners();
    this._source = undefined;
    clearTimeout(this._sharpPictureTimer);
    clearTimeout(this._missingPictureTimer);
    this.history.markNewestAsOutdated(Date.now());
    page.session.post("Page.stopScreencast");
    this._pacer.onScreencastEnd();
  }

  /** Stops for good, because the socket has closed. */
  end() {
    this.stop();
    this._pacer.end();
  }

  /** `drawnAt`: in milliseconds of the client's clock. */
  onPictureDrawn(pictureNumber: number, drawnAt: number | undefined) {
    this.history.recordWhenDrawn(pictureNumber, drawnAt);
    this._pacer.onPictureDrawn(pictureNumber);
  }

  /** Called for all user input. `isScrolling`: the user may be scrolling the page. */
  onUserInput(isScrolling: boolean) {
    this._pacer.recordPageUse();
    if (isScrolling) {
      if (this._source && !this._source.shownView.hasMouse)
        this._fingerMove ??= { document: this._source.page.navigation.documentNumber, hasScrolledPage: false };
      this._reduceResolutionWhileScrolling();
    }
    this._pacer.acknowledgeDueFrames();
  }

  private _onFrame({ data, metadata, sessionId }: EventParams<"Page.screencastFrame">) {
    const source = this._source;
    if (!source) return;
    const { deviceWidth, deviceHeight } = metadata;
    const madeAt = (metadata.timestamp ?? 0) * 1000;
    const jpeg = Buffer.from(data, "base64");
    const { width, height } = readJpegSize(jpeg);
    // Skips pictures that still have the proportions of the old size after a resize.
    const hasOldProportions = Math.abs((width / height) * (deviceHeight / deviceWidth) - 1) > 0.02;
    // Skips pictures that are older than the last one. The engine encodes two at a time, and the newer one may be ready
    // first.
    const isOlderThanLast = madeAt < this._newestPictureMadeAt;
    if (hasOldProportions || isOlderThanLast) {
      this._pacer.skipFrame(sessionId);
      if (isOlderThanLast && !this._pacer.hasUnacknowledgedFrames) this._restartIfNoPicture();
      return;
    }
    this._newestPictureMadeAt = madeAt;
    const hasMoved = this._updatePicturedPart(source, metadata);
    const { pageScaleFactor, scrollOffsetX, scrollOffsetY } = metadata;
    if (source.hasReducedResolution)
      this._scrollingResolution.adaptToFrameRate(choosePixelRatioForView(source.shownView));
    // Skips a picture that equals the last one. The engine also sends pictures of unchanged pages.
    if (hasMoved || data !== this._lastJpegBase64) {
      const picture = {
        view: source.shownView.clientViewNumber,
        picture: ++this._lastPictureNumber,
        width: deviceWidth,
        height: deviceHeight,
        pageScale: pageScaleFactor,
        scrollX: scrollOffsetX,
        scrollY: scrollOffsetY,
      };
      this.history.rememberPicture(this._lastPictureNumber, madeAt);
      // Doesn't compress the picture again, as JPEG data doesn't get smaller.
      this._socket.send(encodePicture(picture, jpeg), { compress: false });
    } else this.history.markNewestAsStillMatchingPage(madeAt);
    this._lastJpegBase64 = data;
    this._reportDocumentIfInPicture(source);
    this._pacer.addFrame(sessionId, this._lastPictureNumber, madeAt);
  }

  /** Returns whether the page has scrolled or zoomed since the last picture. */
  private _updatePicturedPart({ page }: Source, metadata: PicturedPart): boolean {
    const { pageScaleFactor, scrollOffsetX, scrollOffsetY } = metadata;
    const last = this._picturedPart;
    if (
      last &&
      scrollOffsetX === last.scrollOffsetX &&
      scrollOffsetY === last.scrollOffsetY &&
      pageScaleFactor === last.pageScaleFactor
    )
      return false;
    this._picturedPart = { page, pageScaleFactor, scrollOffsetX, scrollOffsetY };
    this._onPageScaleChange(pageScaleFactor);
    if (last) {
      if (this._fingerMove) this._fingerMove.hasScrolledPage = true;
      this._pacer.recordPageUse();
      this._reduceResolutionWhileScrolling();
    }
    return true;
  }

  /** Reduces the resolution while the page scrolls, so that pictures arrive sooner. */
  private _reduceResolutionWhileScrolling() {
    if (!this._source) return;
    clearTimeout(this._sharpPictureTimer);
    this._sharpPictureTimer = setTimeout(() => {
      this._restartScreencast(false);
      // Doesn't wait after a tap with a slight movement, nor if a new document has moved the page to its start. The page
      // is about to show something new then.
      if (
        this._fingerMove?.hasScrolledPage &&
        this._fingerMove.document === this._source?.page.navigation.documentNumber
      )
        this._pacer.waitForScrollBarToFade();
      this._fingerMove = undefined;
    }, sharpPictureAfterScrollMs);
    if (!this._source.hasReducedResolution) {
      this._scrollingResolution.onScrollStart();
      this._restartScreencast(true);
    }
  }

  private _onFirstPaint() {
    const source = this._source;
    if (!source) return;
    this._reportDocumentIfInPicture(source);
    // Restarts the screencast for an empty document, as it looks like the previous empty one and causes no picture.
    if (source.reportedDocumentNumber !== source.page.navigation.documentNumber)
      this._restartIfNoPicture(1, source.page.navigation.documentFirstPaintedAt);
  }

  /**
   * Reports a new document to the client once a picture shows it. Until then, the user's input is meant for the old
   * one.
   */
  private _reportDocumentIfInPicture(source: Source) {
    const { documentNumber: document, documentFirstPaintedAt } = source.page.navigation;
    if (
      source.reportedDocumentNumber === document ||
      documentFirstPaintedAt === undefined ||
      this._newestPictureMadeAt < documentFirstPaintedAt - maxPictureAgeAtFirstPaintMs
    )
      return;
    source.reportedDocumentNumber = document;
    this.history.markNewestAsFirstOfDocument();
    // Fails if the page has moved on meanwhile.
    source.page.callPageScript("acceptUncheckedPresses", []).catch(() => undefined);
    this._sendEvent({
      is: "document",
      view: source.shownView.clientViewNumber,
      document,
      from: this._lastPictureNumber,
      isAppOpeningOtherAddress: source.page.navigation.isAppOpeningOtherAddress,
    });
  }

  /**
   * Restarts the screencast if no picture comes that was made after `since`, in epoch milliseconds. An older picture
   * may still show the former page.
   */
  private _restartIfNoPicture(attempt = 1, since = Date.now()) {
    const source = this._source;
    if (!source) return;
    // Two restarts at a time would interrupt each other's pictures.
    clearTimeout(this._missingPictureTimer);
    this._missingPictureTimer = setTimeout(
      () => {
        if (this._newestPictureMadeAt > since || attempt >= maxScreencastStarts) return;
        this._restartScreencast(source.hasReducedResolution);
        this._restartIfNoPicture(attempt + 1);
      },
      firstPictureTimeoutMs * 2 ** (attempt - 1),
    ).unref();
  }

  private _restartScreencast(hasReducedResolution: boolean) {
    if (!this._source) return;
    this._source.hasReducedResolution = hasReducedResolution;
    this._source.page.session.post("Page.stopScreencast");
    this._pacer.onScreencastEnd();
    this._startScreencast();
  }

  private _startScreencast() {
    const { page, shownView, hasReducedResolution } = this._source!;
    this._newestPictureMadeAt = 0;
    const { pixelRatio } = this._scrollingResolution;
    page.session.post("Page.startScreencast", {
      format: "jpeg",
      maxFramesInFlight: 2,
      ...(hasReducedResolution
        ? {
            quality: 60,
            maxWidth: Math.round(shownView.width * pixelRatio),
            maxHeight: Math.round(shownView.height * pixelRatio),
          }
        : { quality: 80 }),
    });
  }
}
