import { existsSync, readdirSync, readFileSync } from "node:fs";
import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import { createServer as createSecureServer, type Server as SecureServer } from "node:https";
import { extname, join, relative } from "node:path";
import type { Duplex } from "node:stream";
import { brotliCompressSync, constants } from "node:zlib";
import { type WebSocket, WebSocketServer } from "ws";
import { mostMessageBytes } from "../src/platform/wire.ts";
import { errorText, log } from "../src/utils/log.ts";
import { type Access, getBrowserId } from "./access.ts";
import type { SignedInBrowser } from "./context.ts";
import type { Place } from "./place.ts";

const types: Record<string, string> = {
  ".html": "text/html; charset=utf-8",
  ".js": "text/javascript; charset=utf-8",
  ".css": "text/css; charset=utf-8",
  ".json": "application/json",
  ".webmanifest": "application/manifest+json",
  ".svg": "image/svg+xml",
  ".png": "image/png",
  ".ico": "image/x-icon",
  ".woff2": "font/woff2",
  ".wav": "audio/wav",
};

const policyWith = (reached: readonly string[]) =>
  [
    "default-src 'self'",
    "script-src 'self'",
    "style-src 'self' 'unsafe-inline'",
    "img-src 'self' data: blob:",
    "media-src 'self' blob:",
    "worker-src 'self' blob:",
    ["connect-src 'self'", ...reached].join(" "),
    "object-src 'none'",
    "base-uri 'none'",
    "form-action 'none'",
    "frame-ancestors 'none'",
  ].join("; ");

const safety = {
  "content-security-policy": policyWith([]),
  "x-content-type-options": "nosniff",
  "referrer-policy": "no-referrer",
  "cross-origin-opener-policy": "same-origin",
  "cross-origin-resource-policy": "same-origin",
};

interface File {
  type: string;
  content: Buffer;
  /** Brotli-compressed content, created at the first request that accepts it. */
  small?: Buffer;
  /** Copies of an HTML file, by the theme attribute of their `<html>` tag. */
  byTheme?: Map<string, File>;
}

/** Timeouts for connections that send nothing or send slowly, as anybody in the network can connect. */
const limits = {
  headersTimeout: 10_000,
  requestTimeout: 10_000,
  handshakeTimeout: 10_000,
  connectionsCheckingInterval: 2000,
};
const mostConnections = 1000;
const pages = {
  "/": "/index.html",
  "/trust": "/trust.html",
  "/widgets": "/widgets.html",
  "/widgets/short": "/widgets.html",
  "/widgets/war": "/widgets.html",
};
/** Maximum length of a service worker's request. Push services deliver at most 4 kB. */
const mostPushed = 10_000;

export interface AppServerOptions {
  /** Folder of the built client. */
  folder: string;
  access: Access;
  /** Handles a new socket on "/link", the client's main connection. */
  onLink(socket: WebSocket, browser: SignedInBrowser): void;
  isActivePage(page: string): boolean;
  /** Handles a new socket of an open home-screen widget, which works without a client. */
  onWidget(socket: WebSocket): void;
  /**
   * Handlers for requests from a browser's service worker, by path. Null: the browser with this key isn't signed in.
   */
  fromWorker: Record<string, (key: string, text: string) => Promise<object | null>>;
  /**
   * Returns the `<html>` attribute that sets the theme of the page at this path. Null: the page follows the device's
   * theme.
   */
  themeOf(path: string): Promise<string | null>;
  /** Origins of other servers that the client may contact. */
  reached: readonly string[];
  place: Place;
}

/**
 * Serves the built client and accepts its WebSockets. Static files are public. Requests must use a known host name, and
 * those from other origins are refused.
 *
 * A service that needs a socket of its own, so that calls don't wait behind its pictures, adds it with
 * `context.addSocket("/pictures", (socket, clientId) => ...)`. The client, or a worker of the client, opens it with
 * `const { url, protocols } = platform().socketParams("/pictures"); new WebSocket(url, protocols)`. Only the active
 * client can connect; its socket is closed when another client becomes active.
 */
export class AppServer {
  private readonly _options: AppServerOptions;
  private readonly _server: Server;
  /**
   * Listens on ::1, where browsers look for "localhost" first. Another account's program on that port would receive the
   * user's sign-in link.
   */
  private readonly _beside: Server;
  private readonly _sockets = new WebSocketServer({
    noServer: true,
    perMessageDeflate: false,
    maxPayload: mostMessageBytes,
  });
  private readonly _lines = new Map<string, (socket: WebSocket, pageId: string) => void>();
  private readonly _owners = new Map<WebSocket, { page: string; path: string }>();
  private readonly _files: Map<string, File>;
  private readonly _hosts = new Set<string>();
  private _secure: Place["secure"];
  port = 0;

  constructor(options: AppServerOptions) {
    this._options = options;
    const answer = (request: IncomingMessage, response: ServerResponse) => {
      this._answer(request, response).catch((error) => {
        log(`request: ${errorText(error)}`, "host");
        response.destroy();
      });
    };
    const { secure } = options.place;
    this._secure = secure;
    this._server = secure ? createSecureServer({ ...limits, ...secure }, answer) : createServer(limits, answer);
    this._beside = createServer(limits, answer);
    for (const server of [this._server, this._beside]) {
      server.maxConnections = mostConnections;
      server.on("upgrade", (request, socket, head) => this._upgrade(request, socket, head));
    }
    this._files = readFiles(options.folder);
  }

  async listen(port: number): Promise<number> {
    const { address } = this._options.place;
    await listenAt(this._server, port, address);
    const bound = this._server.address();
    this.port = typeof bound === "object" && bound ? bound.port : port;
    if (address === "127.0.0.1" && !this._secure) {
      await listenAt(this._beside, this.port, "::1").catch((error: NodeJS.ErrnoException) => {
        // Ignored if the computer has no IPv6. A taken port only matters if it was known in advance: another program
        // may wait there for the sign-in link.
        if (error.code === "EADDRINUSE" && port !== 0) throw error;
      });
    }
    this.settle();
    return this.port;
  }

  /**
   * Applies the host's current host names and certificate. Former host names stay valid: a laptop that wakes may be
   * back in its network before its addresses are updated.
   */
  settle() {
    const { names, secure } = this._options.place;
    // Browsers leave the default port out of the Host header.
    const tail = this.port === (secure ? 443 : 80) ? "" : `:${this.port}`;
    for (const name of names) this._hosts.add(`${name.includes(":") ? `[${name}]` : name}${tail}`);
    if (secure && secure !== this._secure) (this._server as SecureServer).setSecureContext(secure);
    this._secure = secure;
  }

  addSocket(path: string, accept: (socket: WebSocket, pageId: string) => void) {
    this._lines.set(path, accept);
  }

  /** Closes the sockets of all clients except this one, which has become active. */
  giveTo(pageId: string) {
    for (const [socket, { page }] of this._owners) if (page !== pageId) socket.terminate();
  }

  /** Closes all sockets. Clients that are still signed in reconnect by themselves. */
  cutLines() {
    for (const socket of this._sockets.clients) socket.terminate();
  }

  close() {
    this.cutLines();
    const open = [this._server, this._beside].filter(({ listening }) => listening);
    for (const server of open) server.closeAllConnections();
    return Promise.all(open.map((server) => new Promise((done) => server.close(done))));
  }

  private _isOurs({ headers }: IncomingMessage): boolean {
    const { host, origin } = headers;
    if (!host || !this._hosts.has(host)) return false;
    return origin === undefined || origin === `${this._secure ? "https" : "http"}://${host}`;
  }

  private async _answer(request: IncomingMessage, response: ServerResponse) {
    if (!this._isOurs(request)) {
      // Unknown host names get 421: the computer may have a new address that the host hasn't noticed yet. 403 would
      // tell the client that its browser is signed out.
      response.writeHead(this._hosts.has(request.headers.host ?? "") ? 403 : 421, safety).end();
      return;
    }
    const path = pathOf(request);
    if (request.method === "POST" && path === "/session") return this._session(request, response);
    const take = this._options.fromWorker[path];
    if (request.method === "POST" && take) return this._fromWorker(request, response, take);
    const isRead = request.method === "GET" || request.method === "HEAD";
    const found = isRead ? (this._files.get(path) ?? this._authority(path, request)) : undefined;
    if (!found) {
      response.writeHead(404, safety).end();
      return;
    }
    const file = found.type === types[".html"] ? inTheme(found, await this._options.themeOf(path)) : found;
    let { content } = file;
    const headers: Record<string, string | number> = {
      ...safety,
      "content-security-policy": policyWith(this._options.reached),
      "content-type": file.type,
      // Files in "/assets/" have a hash in their name and never change.
      "cache-control": path.startsWith("/assets/") ? "public, max-age=31536000, immutable" : "no-cache",
    };
    if (/^text|json|svg/.test(file.type) && /\bbr\b/.test(String(request.headers["accept-encoding"]))) {
      file.small ??= brotliCompressSync(content, { params: { [constants.BROTLI_PARAM_QUALITY]: 6 } });
      content = file.small;
      headers["content-encoding"] = "br";
    }
    const part = file.type === "audio/wav" ? partAsked(request, content.length) : undefined;
    if (part) {
      headers["content-range"] = `bytes ${part.from}-${part.to}/${content.length}`;
      content = content.subarray(part.from, part.to + 1);
    }
    response.writeHead(part ? 206 : 200, { ...headers, "content-length": content.length });
    response.end(request.method === "HEAD" ? undefined : content);
  }

  /**
   * Returns the certificate that phones install to trust this host, if there is one. Phones recognise it by its content
   * type.
   */
  private _authority(path: string, { headers }: IncomingMessage): File | undefined {
    if (path !== "/trust/zendra-kuvo.crt") return undefined;
    const { hostname } = new URL(`https://${headers.host}`);
    const certificate = this._options.place.authorityFor(hostname.replace(/^\[|\]$/g, ""));
    return certificate ? { type: "application/x-x509-ca-cert", content: Buffer.from(certificate) } : undefined;
  }

  private async _session(request: IncomingMessage, response: ServerResponse) {
    const { access } = this._options;
    const [code = "", known = "", nonce] = (await textOf(request, 200)).split(" ");
    // A client that was loaded before an update sends its token here instead of a token id and a nonce.
    const answer = () => (nonce ? access.answerChallenge(code, known, nonce) : access.signIn(code, known));
    // Refuses requests without an Origin header, which browsers always send with a POST request. Other origins were
    // refused earlier.
    const text = request.headers.origin ? await answer() : null;
    response.writeHead(text ? 200 : 403, { ...safety, "content-type": "text/plain", "cache-control": "no-store" });
    response.end(text ?? "");
  }

  private async _fromWorker(
    request: IncomingMessage,
    response: ServerResponse,
    take: AppServerOptions["fromWorker"][string],
  ) {
    const { origin, authorization } = request.headers;
    const text = await textOf(request, mostPushed);
    const answer = origin && authorization ? await take(authorization, text) : null;
    response.writeHead(answer ? 200 : 401, { ...safety, "content-type": "application/json" });
    response.end(answer ? JSON.stringify(answer) : "");
  }

  private _upgrade(request: IncomingMessage, socket: Duplex, head: Buffer) {
    socket.on("error", () => socket.destroy());
    const accept = request.headers.origin && this._isOurs(request) ? this._accepts(request) : undefined;
    if (accept) this._sockets.handleUpgrade(request, socket, head, accept);
    else socket.end("HTTP/1.1 403 Forbidden\r\nconnection: close\r\n\r\n", () => socket.destroy());
  }

  /**
   * Returns a handler for the new socket, or undefined to refuse it. A valid token is required, as messages of any
   * length are read into memory.
   */
  private _accepts(request: IncomingMessage): ((socket: WebSocket) => void) | undefined {
    const [token = "", page = ""] = (request.headers["sec-websocket-protocol"] ?? "").split(/, */);
    if (!this._options.access.checkToken(token)) return undefined;
    const path = pathOf(request);
    if (path === "/link") {
      const { remoteAddress, localAddress } = request.socket;
      const browser = { id: getBrowserId(token), isHere: remoteAddress === localAddress };
      return (socket) => this._options.onLink(socket, browser);
    }
    if (path === "/widgets") return (socket) => this._options.onWidget(socket);
    const accept = this._lines.get(path);
    if (!accept || !this._options.isActivePage(page)) return undefined;
    return (socket) => {
      // Closes this client's former socket on the same path: a broken connection can go unnoticed for minutes.
      for (const [old, owner] of this._owners) if (owner.page === page && owner.path === path) old.terminate();
      socket.on("error", () => socket.terminate());
      socket.on("close", () => this._owners.delete(socket));
      this._owners.set(socket, { page, path });
      accept(socket, page);
    };
  }
}

const listenAt = (server: Server, port: number, address: string) =>
  new Promise<void>((done, fail) => {
    server.once("error", fail);
    server.listen(port, address, () => {
      server.off("error", fail);
      done();
    });
  });

/**
 * Adds the theme attribute to the `<html>` tag. Scripts set the theme too late: the first frames would have another
 * colour.
 */
function inTheme(page: File, theme: string | null): File {
  if (theme === null) return page;
  page.byTheme ??= new Map();
  const known = page.byTheme.get(theme);
  if (known) return known;
  const text = page.content.toString("utf8").replace("<html", `<html ${theme}`);
  const themed = { type: page.type, content: Buffer.from(text) };
  page.byTheme.set(theme, themed);
  return themed;
}

/**
 * Returns the requested byte range, or undefined to send the whole file. iPhones only play sounds that are sent in
 * ranges.
 */
function partAsked({ headers }: IncomingMessage, length: number): { from: number; to: number } | undefined {
  const [, first, last] = /^bytes=(\d+)-(\d*)$/.exec(headers.range ?? "") ?? [];
  if (first === undefined) return undefined;
  const from = Number(first);
  const to = Math.min(last ? Number(last) : length, length - 1);
  return from <= to ? { from, to } : undefined;
}

async function textOf(request: IncomingMessage, most: number): Promise<string> {
  let text = "";
  for await (const part of request) {
    text += part;
    if (text.length > most) break;
  }
  return text;
}

/** Reads all files into memory at start-up, so that a newer build on disk doesn't break open clients. */
function readFiles(folder: string): Map<string, File> {
  const files = new Map<string, File>();
  if (!existsSync(folder)) return files;
  for (const entry of readdirSync(folder, { recursive: true, withFileTypes: true })) {
    if (!entry.isFile() || entry.name.startsWith(".")) continue;
    const path = join(entry.parentPath, entry.name);
    const type = types[extname(entry.name)] ?? "application/octet-stream";
    files.set(`/${relative(folder, path).replaceAll("\\", "/")}`, { type, content: readFileSync(path) });
  }
  for (const [short, name] of Object.entries(pages)) {
    const page = files.get(name);
    if (page) files.set(short, page);
  }
  return files;
}

function pathOf(request: IncomingMessage): string {
  try {
    return decodeURI((request.url ?? "/").replace(/[?#].*$/s, ""));
  } catch {
    return "";
  }
}
