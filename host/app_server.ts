import { createReadStream, existsSync, readdirSync, readFileSync, statSync } from "node:fs";
import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import { createServer as createSecureServer } from "node:https";
import { extname, join } from "node:path";
import type { Duplex } from "node:stream";
import { brotliCompressSync, constants } from "node:zlib";
import { type WebSocket, WebSocketServer } from "ws";
import { errorText, log } from "../src/utils/log.ts";
import type { Access } from "./access.ts";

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

const policy = [
  "default-src 'self'",
  "script-src 'self'",
  "style-src 'self' 'unsafe-inline'",
  "img-src 'self' data: blob:",
  "worker-src 'self' blob:",
  "connect-src 'self'",
  "object-src 'none'",
  "base-uri 'none'",
  "form-action 'none'",
  "frame-ancestors 'none'",
].join("; ");

const safety = {
  "content-security-policy": policy,
  "x-content-type-options": "nosniff",
  "referrer-policy": "no-referrer",
  "cross-origin-opener-policy": "same-origin",
  "cross-origin-resource-policy": "same-origin",
};

interface Page {
  path: string;
  type: string;
  /** Compressed once, for text. */
  small?: Buffer;
}

export interface AppServerOptions {
  folder: string;
  access: Access;
  /** The page's sockets by path; a handler gets only sockets that passed the checks. */
  sockets: Map<string, (socket: WebSocket, request: IncomingMessage) => void>;
  secure?: { cert: string; key: string };
}

/**
 * Serves the built page and takes its sockets. Loading the page gives nothing away; every request must name this host
 * and come from this page. Sockets of other paths than "/link" show the token as their protocol.
 */
export class AppServer {
  private readonly _options: AppServerOptions;
  private readonly _server: Server;
  private readonly _sockets = new WebSocketServer({
    noServer: true,
    perMessageDeflate: false,
    maxPayload: 64 * 1024 * 1024,
  });
  private _pages = new Map<string, Page>();
  private _hosts = new Set<string>();
  port = 0;

  constructor(options: AppServerOptions) {
    this._options = options;
    const answer = (request: IncomingMessage, response: ServerResponse) => {
      this._answer(request, response).catch((error) => {
        log(`request: ${errorText(error)}`, "host");
        response.destroy();
      });
    };
    this._server = options.secure ? createSecureServer(options.secure, answer) : createServer(answer);
    this._server.on("upgrade", (request, socket, head) => this._upgrade(request, socket, head));
    this._readPages();
  }

  /** `names` are the host names that the page may be opened under. */
  async listen(port: number, address: string, names: string[]): Promise<number> {
    await new Promise<void>((done, fail) => {
      this._server.once("error", fail);
      this._server.listen(port, address, () => {
        this._server.off("error", fail);
        done();
      });
    });
    const bound = this._server.address();
    this.port = typeof bound === "object" && bound ? bound.port : port;
    this._hosts = new Set(names.map((name) => `${name.includes(":") ? `[${name}]` : name}:${this.port}`));
    return this.port;
  }

  close() {
    for (const socket of this._sockets.clients) socket.terminate();
    this._server.closeAllConnections();
    return new Promise((done) => this._server.close(done));
  }

  private _readPages() {
    const { folder } = this._options;
    if (!existsSync(folder)) return;
    for (const name of readdirSync(folder, { recursive: true, encoding: "utf8" })) {
      const path = join(folder, name);
      if (!statSync(path).isFile()) continue;
      const type = types[extname(name)] ?? "application/octet-stream";
      this._pages.set(`/${name.replaceAll("\\", "/")}`, { path, type });
    }
    const index = this._pages.get("/index.html");
    if (index) this._pages.set("/", index);
  }

  private _isOurs(request: IncomingMessage): boolean {
    const { host, origin } = request.headers;
    if (!host || !this._hosts.has(host)) return false;
    return origin === undefined || origin === `${this._options.secure ? "https" : "http"}://${host}`;
  }

  private async _answer(request: IncomingMessage, response: ServerResponse) {
    if (!this._isOurs(request)) {
      response.writeHead(403, safety).end();
      return;
    }
    const path = new URL(request.url ?? "/", "http://page").pathname;
    if (request.method === "POST" && path === "/session") return this._session(request, response);
    const page = request.method === "GET" || request.method === "HEAD" ? this._pages.get(decodeURI(path)) : undefined;
    if (!page) {
      response.writeHead(404, safety).end();
      return;
    }
    const headers: Record<string, string | number> = {
      ...safety,
      "content-type": page.type,
      // Built files carry a hash in their name and never change.
      "cache-control": path.startsWith("/assets/") ? "public, max-age=31536000, immutable" : "no-cache",
    };
    const isText = /^text|json|svg|javascript/.test(page.type);
    if (isText && /\bbr\b/.test(String(request.headers["accept-encoding"]))) {
      page.small ??= brotliCompressSync(readFileSync(page.path), { params: { [constants.BROTLI_PARAM_QUALITY]: 6 } });
      response.writeHead(200, { ...headers, "content-encoding": "br", "content-length": page.small.length });
      response.end(request.method === "HEAD" ? undefined : page.small);
      return;
    }
    response.writeHead(200, { ...headers, "content-length": statSync(page.path).size });
    if (request.method === "HEAD") response.end();
    else createReadStream(page.path).pipe(response);
  }

  private async _session(request: IncomingMessage, response: ServerResponse) {
    let code = "";
    for await (const part of request) {
      code += part;
      if (code.length > 200) break;
    }
    // Only a page of this origin sends an Origin header that fits; a form of another site would name its own.
    const token = request.headers.origin ? await this._options.access.swap(code) : null;
    response.writeHead(token ? 200 : 403, { ...safety, "content-type": "text/plain", "cache-control": "no-store" });
    response.end(token ?? "");
  }

  private _upgrade(request: IncomingMessage, socket: Duplex, head: Buffer) {
    socket.on("error", () => socket.destroy());
    const path = new URL(request.url ?? "/", "http://page").pathname;
    const handler = this._options.sockets.get(path);
    const token = path === "/link" ? undefined : request.headers["sec-websocket-protocol"];
    const isKnown = path === "/link" || (token !== undefined && this._options.access.isToken(token));
    if (!handler || !request.headers.origin || !this._isOurs(request) || !isKnown) {
      socket.end("HTTP/1.1 403 Forbidden\r\nconnection: close\r\n\r\n");
      return;
    }
    this._sockets.handleUpgrade(request, socket, head, (open) => handler(open, request));
  }
}
