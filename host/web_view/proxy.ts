import { Agent, createServer, type IncomingMessage, request, type Server, type ServerResponse } from "node:http";
import { connect } from "node:net";
import { networkInterfaces } from "node:os";
import type { Duplex } from "node:stream";
import { PlatformError } from "../../src/platform/platform_error.ts";
import { lookupOf, type Place, resolvePlace } from "../services/addresses.ts";

/** Chromium's own errands, which no page asks for. */
const errands = new Set([
  "clients2.google.com",
  "optimizationguide-pa.googleapis.com",
  "safebrowsing.googleapis.com",
  "update.googleapis.com",
]);

const ownLine = new Set(["connection", "proxy-connection", "proxy-authorization", "keep-alive", "te", "upgrade"]);

/**
 * The only way from the pages to any server, WebSockets included: what runs in a page must not reach this machine or its
 * network, under whatever name. It resolves each name itself and connects to exactly the addresses that it checked.
 */
export class FilteringProxy {
  private readonly _localNames: Record<string, string>;
  private readonly _server: Server;
  /** Its own: a line that trusted code opened elsewhere must not be taken up for a page. */
  private readonly _agent = new Agent({ keepAlive: true });
  private _port: Promise<number> | undefined;

  constructor(localNames: Record<string, string>) {
    this._localNames = localNames;
    this._server = createServer((question, answer) => this._pass(question, answer));
    this._server.on("connect", (question, socket, head) => this._connect(question, socket, head));
    // A page may take its time between two requests, and a download all the time it needs.
    this._server.keepAliveTimeout = 60_000;
    this._server.requestTimeout = 0;
  }

  listen(): Promise<number> {
    this._port ??= new Promise((done, fail) => {
      this._server.once("error", fail);
      this._server.listen(0, "127.0.0.1", () => {
        const address = this._server.address();
        done(typeof address === "object" && address ? address.port : 0);
      });
    });
    return this._port;
  }

  close() {
    this._agent.destroy();
    this._server.closeAllConnections();
    this._server.close();
  }

  private async _placeOf(host: string, port: number): Promise<Place> {
    if (errands.has(host)) throw new PlatformError("refused", "Not asked for by any page");
    const place = await resolvePlace(host, port, this._localNames, false);
    if (this._localNames[host]) return place;
    // The host may be reachable from the network, or this machine have a public address.
    const own = Object.values(networkInterfaces()).flat();
    if (place.addresses.some(({ address }) => own.some((one) => one?.address === address)))
      throw new PlatformError("refused", "This machine can't be reached from here");
    return place;
  }

  private _pass(question: IncomingMessage, answer: ServerResponse) {
    const url = URL.canParse(question.url ?? "") ? new URL(question.url ?? "") : undefined;
    if (url?.protocol !== "http:") {
      answer.writeHead(400).end();
      return;
    }
    const refuse = () => {
      if (answer.headersSent) answer.destroy();
      else answer.writeHead(502).end();
    };
    this._placeOf(url.hostname, Number(url.port) || 80)
      .then((place) => {
        const onward = request({
          agent: this._agent,
          host: url.hostname,
          port: place.port,
          lookup: lookupOf(place),
          method: question.method,
          path: url.pathname + url.search,
          headers: withoutOwnLine(question.rawHeaders),
          setHost: false,
        });
        onward.on("response", (reply) => {
          answer.writeHead(reply.statusCode ?? 502, reply.statusMessage, withoutOwnLine(reply.rawHeaders));
          reply.pipe(answer);
          reply.on("error", refuse);
        });
        onward.on("error", refuse);
        answer.on("close", () => onward.destroy());
        question.pipe(onward);
      })
      .catch(refuse);
  }

  private _connect(question: IncomingMessage, socket: Duplex, head: Buffer) {
    const refuse = () => socket.end("HTTP/1.1 502 Bad Gateway\r\nconnection: close\r\n\r\n");
    socket.on("error", () => socket.destroy());
    const [, host, port] = /^(.+):(\d+)$/.exec(question.url ?? "") ?? [];
    if (!host || !port) {
      refuse();
      return;
    }
    this._placeOf(host.toLowerCase(), Number(port))
      .then((place) => {
        const onward = connect({ host, port: place.port, lookup: lookupOf(place), noDelay: true });
        socket.on("close", () => onward.destroy());
        onward.on("connect", () => {
          onward.on("close", () => socket.destroy());
          socket.write("HTTP/1.1 200 OK\r\n\r\n");
          if (head.length > 0) onward.write(head);
          onward.pipe(socket);
          socket.pipe(onward);
        });
        onward.on("error", () => (onward.bytesRead > 0 ? socket.destroy() : refuse()));
      })
      .catch(refuse);
  }
}

/** Name and value in turn, as they came, without what only concerns one of the two connections. */
function withoutOwnLine(raw: string[]): string[] {
  const kept: string[] = [];
  for (let at = 0; at < raw.length; at += 2) {
    if (!ownLine.has(raw[at]!.toLowerCase())) kept.push(raw[at]!, raw[at + 1]!);
  }
  return kept;
}
