import { EventEmitter } from "node:events";
import { createServer, type IncomingMessage, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import type { WebSocket } from "ws";
import {
  decodePicture,
  type LiveViewEvent,
  type LiveViewRequest,
  type PictureMetadata,
} from "../../src/platform/live_view_protocol.ts";
import type { TestPlatform } from "../testing.ts";

/** Stands for a response that never comes. */
export const noResponse = Symbol("never");
type SiteResponse =
  typeof noResponse | string | { status?: number; headers?: Record<string, string | string[]>; body?: string | Buffer };

/** A web server for tests, which provide its pages. */
export class TestSite {
  readonly pages = new Map<
    string,
    SiteResponse | ((request: IncomingMessage) => SiteResponse | Promise<SiteResponse>)
  >();
  /** Received requests, such as "GET www.game.test/a". */
  readonly requests: string[] = [];
  private readonly _server: Server;

  constructor() {
    this._server = createServer(async (request, response) => {
      const path = request.url ?? "/";
      this.requests.push(`${request.method} ${request.headers.host}${path}`);
      const page = this.pages.get(path) ?? { status: 404 };
      const pageResponse = typeof page === "function" ? await page(request) : page;
      if (pageResponse === noResponse) return;
      const siteResponse = typeof pageResponse === "string" ? { body: pageResponse } : pageResponse;
      response.writeHead(siteResponse.status ?? 200, {
        "content-type": "text/html; charset=utf-8",
        ...siteResponse.headers,
      });
      response.end(siteResponse.body);
    });
  }
  /** Starts the server. Resolves to its address for `addressesByHostName` in the configuration. */
  async startAndGetAddress(): Promise<string> {
    await new Promise<void>((done) => this._server.listen(0, "127.0.0.1", done));
    return `127.0.0.1:${(this._server.address() as AddressInfo).port}`;
  }
  close() {
    this._server.closeAllConnections();
    this._server.close();
  }
}

/** How long a simulated user looks at a new page before the first tap. */
const reactionMs = 200;

/** A client without a screen that receives pictures in tests. Reports each picture as drawn at once. */
export class TestScreen {
  readonly receivedEvents: LiveViewEvent[] = [];
  pictures: (PictureMetadata & { jpeg: Uint8Array; at: number })[] = [];
  onPicture: (() => void) | undefined;
  private readonly _fakeSocket = new EventEmitter();
  private readonly _transferMsEachWay: number;
  /** For each view: the number of its document, the first picture that shows it, and when this was reported. */
  private readonly _lastDocumentReportByView = new Map<number, { document: number; picture: number; at: number }>();
  private _lastPictureNumber = 0;
  private _lastInputPromise: Promise<void> = Promise.resolve();

  /** `delayMs`: duration of the transfer in each direction. */
  constructor(platform: TestPlatform, delayMs = 0) {
    this._transferMsEachWay = delayMs;
    const socket = Object.assign(this._fakeSocket, {
      readyState: 1,
      send: (message: string | Uint8Array<ArrayBuffer>) => this._afterDelay(() => this._receive(message)),
      ping: () => void setTimeout(() => this._fakeSocket.emit("pong"), 2 * delayMs),
    });
    platform.socketHandlers.get("/pictures")!(socket as unknown as WebSocket, "page");
  }

  /**
   * Sends a message. User input waits until the page has been visible for a moment, as the host ignores faster
   * reactions.
   */
  send(request: LiveViewRequest) {
    if (request.is === "show" || request.is === "hide" || request.is === "drawn")
      this._sendWithoutReactionDelay(request);
    else {
      this._lastInputPromise = this._lastInputPromise.then(async () => {
        const { document, picture, at } = await this._waitForVisibleDocument(request.view);
        const remainingMs = at + reactionMs - performance.now();
        if (remainingMs > 0) await new Promise((done) => setTimeout(done, remainingMs));
        this._sendWithoutReactionDelay({
          seen: { document, picture: Math.max(picture, this._lastPictureNumber) },
          ...request,
        });
      });
    }
  }
  /** Waits until a picture shows the view's current document. */
  private async _waitForVisibleDocument(view: number) {
    for (;;) {
      const shownDocument = this._lastDocumentReportByView.get(view);
      if (shownDocument && shownDocument.picture <= this._lastPictureNumber) return shownDocument;
      await new Promise((done) => setTimeout(done, 5));
    }
  }
  private _sendWithoutReactionDelay(request: LiveViewRequest) {
    const text = JSON.stringify(request);
    this._afterDelay(() => this._fakeSocket.emit("message", Buffer.from(text), false));
  }
  tap(view: number, x: number, y: number) {
    this.send({ is: "touch", view, type: "start", points: [{ id: 0, x, y }] });
    this.send({ is: "touch", view, type: "end", points: [] });
  }
  close() {
    this._fakeSocket.emit("close");
  }

  private _afterDelay(work: () => void) {
    if (this._transferMsEachWay > 0) setTimeout(work, this._transferMsEachWay);
    else work();
  }
  private _receive(message: string | Uint8Array<ArrayBuffer>) {
    if (typeof message === "string") {
      const event = JSON.parse(message) as LiveViewEvent;
      this.receivedEvents.push(event);
      if (event.is === "document")
        this._lastDocumentReportByView.set(event.view, {
          document: event.document,
          picture: event.from,
          at: performance.now(),
        });
      return;
    }
    const picture = decodePicture(message.buffer);
    this.pictures.push({ ...picture, at: performance.now() });
    this._lastPictureNumber = picture.picture;
    this.send({ is: "drawn", view: picture.view, picture: picture.picture });
    this.onPicture?.();
  }
}
