import { existsSync, readdirSync, readFileSync } from "node:fs";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { Socket } from "node:net";
import { extname, join, relative } from "node:path";
import { type Duplex, Readable } from "node:stream";
import { TLSSocket } from "node:tls";
import { brotliCompressSync, constants } from "node:zlib";
import { type WebSocket, WebSocketServer } from "ws";
import { maxMessageBytes } from "../src/platform/connection_protocol.ts";
import { createProofText } from "../src/platform/host_proof.ts";
import { errorText, log } from "../src/utils/log.ts";
import { type Access, hashTokenToBrowserId } from "./access.ts";
import type { SignedInBrowser } from "./context.ts";
import { HttpAndHttpsServer } from "./http_and_https_server.ts";
import { createOrigin, localHostNames, type ServerAddressAndCertificate } from "./server_address.ts";
import { createServiceWorkerRequest, type ServiceWorkerRequest } from "./service_worker_request.ts";

const contentTypes: Record<string, string> = {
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

const createContentSecurityPolicy = (connectableOrigins: readonly string[]) =>
  [
    "default-src 'self'",
    "script-src 'self'",
    "style-src 'self' 'unsafe-inline'",
    "img-src 'self' data: blob:",
    "media-src 'self' blob:",
    "worker-src 'self' blob:",
    ["connect-src 'self'", ...connectableOrigins].join(" "),
    "object-src 'none'",
    "base-uri 'none'",
    "form-action 'none'",
    "frame-ancestors 'none'",
  ].join("; ");

const securityHeaders = {
  "content-security-policy": createContentSecurityPolicy([]),
  "x-content-type-options": "nosniff",
  "referrer-policy": "no-referrer",
  "cross-origin-opener-policy": "same-origin",
  "cross-origin-resource-policy": "same-origin",
};

interface StaticFile {
  contentType: string;
  content: Buffer;
  /** Brotli-compressed content, created at the first request that accepts it. */
  compressedContent?: Buffer;
  /** Copies of an HTML file whose `<html>` tag sets a theme, by that attribute. */
  copiesByTheme?: Map<string, StaticFile>;
}

/** Timeouts in ms that close connections which send nothing or too slowly. Anybody in the network can connect. */
const requestTimeouts = { headersTimeout: 10_000, requestTimeout: 10_000, connectionsCheckingInterval: 2000 };
/** Time in ms after which a connection is closed if the client reads nothing of a file that it has requested. */
const fileReadTimeoutMs = 60_000;
/** Files are sent in pieces of this size, as the whole response would be encrypted in memory before the client reads. */
const filePieceBytes = 65_536;
/** Maximum number of unanswered requests on one connection. Browsers send the next request after the response. */
const maxUnansweredRequests = 10;
const loopbackAddresses = ["127.0.0.1", "::1"];
const htmlFileNamesByPath = {
  "/": "/index.html",
  "/trust": "/trust.html",
  "/widgets": "/widgets.html",
  "/widgets/short": "/widgets.html",
  "/widgets/war": "/widgets.html",
};
/** Maximum number of characters in a service worker's request. Push services deliver at most 4 kB. */
const maxServiceWorkerRequestCharacters = 10_000;

export interface AppServerOptions {
  /** Folder of the built client. */
  clientFolder: string;
  access: Access;
  /** Handles a new socket on "/link", the client's main connection. */
  onClientSocket(socket: WebSocket, browser: SignedInBrowser): void;
  isActiveClient(clientId: string): boolean;
  /** Handles a new socket of an open home-screen widget, which works without a client. */
  onWidgetSocket(socket: WebSocket): void;
  /**
   * Handlers for requests from a browser's service worker, by path. Each returns the response, or null if the worker's
   * browser isn't signed in.
   */
  serviceWorkerHandlers: Record<string, (request: ServiceWorkerRequest) => Promise<object | null>>;
  /**
   * Returns the `<html>` attribute that sets the theme of the page at this path. Null: the page follows the device's
   * theme.
   */
  getThemeAttribute(path: string): Promise<string | null>;
  /** Origins of other servers that the client may contact. */
  connectableOrigins: readonly string[];
  /** The IP address to listen on, and the host names and certificate, which may change while the host runs. */
  addressAndCertificate: Pick<
    ServerAddressAndCertificate,
    "listenAddress" | "hostNames" | "acceptsOtherDevices" | "getCertificate" | "getAuthorityCertificate"
  >;
}

/**
 * Serves the built client and accepts its WebSockets. Static files are public. Requests must use a known host name, and
 * those from other origins are refused.
 *
 * A service that needs a socket of its own, so that calls don't wait behind its pictures, adds it with
 * `context.addSocketHandler("/pictures", (socket, clientId) => ...)`. The client, or a worker of the client, opens it
 * with `const { url, protocols } = platform().getHostWebSocketArgs("/pictures"); new WebSocket(url, protocols)`.
 * Only the active client can connect; its socket is closed when another client becomes active.
 */
export class AppServer {
  private readonly _options: AppServerOptions;
  private readonly _server: HttpAndHttpsServer;
  private readonly _socketServer = new WebSocketServer({
    noServer: true,
    perMessageDeflate: true,
    maxPayload: maxMessageBytes,
  });
  private readonly _socketHandlers = new Map<string, (socket: WebSocket, clientId: string) => void>();
  /** Clients by their sockets for a single service, such as "/pictures". Their main sockets aren't included. */
  private readonly _clientsByServiceSocket = new Map<WebSocket, { clientId: string; path: string }>();
  private readonly _unansweredRequestCounts = new WeakMap<Socket, number>();
  private readonly _staticFiles: Map<string, StaticFile>;
  /**
   * Origins at which browsers may use the app. No other program can answer there: this server occupies the port on the
   * loopback addresses, and only it has the certificate for https.
   */
  private readonly _ownOrigins = new Set<string>();
  private _listenAddresses = new Set<string>();
  port = 0;

  constructor(options: AppServerOptions) {
    this._options = options;
    const handleRequest = (request: IncomingMessage, response: ServerResponse) => {
      if (this._countUnansweredRequests(request, response) > maxUnansweredRequests) {
        request.socket.destroy();
        return;
      }
      this._handleRequest(request, response).catch((error) => {
        log(`request: ${errorText(error)}`, "host");
        response.destroy();
      });
    };
    const httpServer = createServer(requestTimeouts, handleRequest);
    httpServer.on("upgrade", (request, socket, head) => this._handleUpgrade(request, socket, head));
    this._server = new HttpAndHttpsServer(httpServer, (localAddress) =>
      options.addressAndCertificate.getCertificate(localAddress),
    );
    this._staticFiles = readStaticFiles(options.clientFolder);
  }

  /**
   * Starts the server and returns its port. The server always listens on both loopback addresses, too. Browsers look for
   * "localhost" there, and another account's program would receive the user's sign-in link or token.
   */
  async listen(port: number): Promise<number> {
    const { listenAddress } = this._options.addressAndCertificate;
    const bound = await this._server.listen(port, listenAddress);
    this._listenAddresses = new Set(["127.0.0.1", listenAddress]);
    this.port = bound.port;
    const boundAddresses = { "0.0.0.0": ["127.0.0.1"], "::": loopbackAddresses }[bound.address] ?? [bound.address];
    for (const address of loopbackAddresses.filter((one) => !boundAddresses.includes(one))) {
      try {
        await this._server.listen(this.port, address);
      } catch (error) {
        // Ignores all errors but a taken port, as the computer may have no IPv6.
        if ((error as NodeJS.ErrnoException).code !== "EADDRINUSE") continue;
        if (port !== 0) throw error;
        // Tries another free port.
        await this._server.close();
        return this.listen(0);
      }
    }
    await this.applyCurrentAddresses();
    return this.port;
  }

  /**
   * Accepts requests for the host's current host names, and listens on its current address. Former ones stay valid: a
   * laptop that wakes may be back in its network before its addresses are updated.
   */
  async applyCurrentAddresses() {
    const { hostNames, acceptsOtherDevices, listenAddress } = this._options.addressAndCertificate;
    for (const name of hostNames) {
      if (acceptsOtherDevices) this._ownOrigins.add(createOrigin("https", name, this.port));
      if (localHostNames.includes(name)) this._ownOrigins.add(createOrigin("http", name, this.port));
    }
    if (this._listenAddresses.has(listenAddress)) return;
    await this._server.listen(this.port, listenAddress);
    this._listenAddresses.add(listenAddress);
  }

  addSocketHandler(path: string, onSocket: (socket: WebSocket, clientId: string) => void) {
    this._socketHandlers.set(path, onSocket);
  }

  /** Closes the sockets for single services that belong to other clients than this one, which has become active. */
  closeServiceSocketsOfOtherClients(activeClientId: string) {
    for (const [socket, { clientId }] of this._clientsByServiceSocket)
      if (clientId !== activeClientId) socket.terminate();
  }

  /** Closes all WebSockets. Clients that are still signed in reconnect by themselves. */
  closeAllSockets() {
    for (const socket of this._socketServer.clients) socket.terminate();
  }

  close() {
    this.closeAllSockets();
    return this._server.close();
  }

  /**
   * Returns the origin that the browser has requested, or undefined if it isn't one of this server's. Plain http works
   * on this computer only.
   */
  private _findRequestedOrigin({ headers, socket }: IncomingMessage): string | undefined {
    const isSecure = socket instanceof TLSSocket;
    const origin = `${isSecure ? "https" : "http"}://${headers.host}`;
    return this._ownOrigins.has(origin) && (isSecure || isLoopbackAddress(socket.remoteAddress)) ? origin : undefined;
  }

  /** Counts this request until it is answered, and returns the number of unanswered ones on its connection. */
  private _countUnansweredRequests({ socket }: IncomingMessage, response: ServerResponse): number {
    const changeCount = (difference: number) => {
      const count = (this._unansweredRequestCounts.get(socket) ?? 0) + difference;
      this._unansweredRequestCounts.set(socket, count);
      return count;
    };
    response.once("close", () => changeCount(-1));
    return changeCount(1);
  }

  /** Returns the https URL for an http request that needs one, or undefined if there is none. */
  private _findSecureUrl({ headers, socket, url }: IncomingMessage): string | undefined {
    const secureUrl = socket instanceof TLSSocket ? null : URL.parse(`https://${headers.host}`);
    if (!secureUrl) return undefined;
    // Adds the port, which browsers omit for http on port 80.
    secureUrl.port = String(this.port);
    return this._ownOrigins.has(secureUrl.origin) ? `${secureUrl.origin}${url}` : undefined;
  }

  private async _handleRequest(request: IncomingMessage, response: ServerResponse) {
    const requestedOrigin = this._findRequestedOrigin(request);
    if (!requestedOrigin) {
      const secureUrl = this._findSecureUrl(request);
      // Unknown host names get 421: the computer may have a new address that the host hasn't noticed yet. 403 would
      // tell the client that its browser is signed out.
      if (secureUrl) response.writeHead(307, { ...securityHeaders, location: secureUrl }).end();
      else response.writeHead(421, securityHeaders).end();
      return;
    }
    const senderOrigin = request.headers.origin;
    if (senderOrigin !== undefined && senderOrigin !== requestedOrigin) {
      response.writeHead(403, securityHeaders).end();
      return;
    }
    const path = getRequestPath(request);
    if (request.method === "POST" && (path === "/session/proof" || path === "/session"))
      return this._sendHostProofOrToken(request, response, path === "/session/proof");
    const handleMessage = this._options.serviceWorkerHandlers[path];
    if (request.method === "POST" && handleMessage)
      return this._handleRequestFromServiceWorker(request, response, handleMessage);
    const isReadRequest = request.method === "GET" || request.method === "HEAD";
    const originalFile = isReadRequest
      ? (this._staticFiles.get(path) ?? this._getAuthorityCertificateFile(path, request))
      : undefined;
    if (!originalFile) {
      response.writeHead(404, securityHeaders).end();
      return;
    }
    const file =
      originalFile.contentType === contentTypes[".html"]
        ? applyTheme(originalFile, await this._options.getThemeAttribute(path))
        : originalFile;
    let { content } = file;
    const headers: Record<string, string | number> = {
      ...securityHeaders,
      "content-security-policy": createContentSecurityPolicy(this._options.connectableOrigins),
      "content-type": file.contentType,
      // Lets browsers keep files in "/assets/" forever, as a changed file gets another name.
      "cache-control": path.startsWith("/assets/") ? "public, max-age=31536000, immutable" : "no-cache",
    };
    if (/^text|json|svg/.test(file.contentType) && /\bbr\b/.test(String(request.headers["accept-encoding"]))) {
      file.compressedContent ??= brotliCompressSync(content, { params: { [constants.BROTLI_PARAM_QUALITY]: 6 } });
      content = file.compressedContent;
      headers["content-encoding"] = "br";
    }
    const requestedRange = file.contentType === "audio/wav" ? getRequestedRange(request, content.length) : undefined;
    if (requestedRange) {
      headers["content-range"] = `bytes ${requestedRange.from}-${requestedRange.to}/${content.length}`;
      content = content.subarray(requestedRange.from, requestedRange.to + 1);
    }
    response.writeHead(requestedRange ? 206 : 200, { ...headers, "content-length": content.length });
    if (request.method === "HEAD") response.end();
    else Readable.from(splitIntoPieces(content)).pipe(response.setTimeout(fileReadTimeoutMs));
  }

  /**
   * Returns the root certificate that phones install to trust this host, if the path asks for it and there is one.
   * Phones recognise it by its content type.
   */
  private _getAuthorityCertificateFile(path: string, { headers }: IncomingMessage): StaticFile | undefined {
    if (path !== "/trust/zendra-kuvo.crt") return undefined;
    const { hostname } = new URL(`https://${headers.host}`);
    const certificate = this._options.addressAndCertificate.getAuthorityCertificate(hostname.replace(/^\[|\]$/g, ""));
    return certificate ? { contentType: "application/x-x509-ca-cert", content: Buffer.from(certificate) } : undefined;
  }

  /**
   * Answers a request about the browser's access: with the proof that a page demands before it sends a secret, or with
   * a token for a one-time code.
   */
  private async _sendHostProofOrToken(request: IncomingMessage, response: ServerResponse, isProofRequested: boolean) {
    const { origin } = request.headers;
    const requestText = await readRequestText(request, 200);
    // Refuses requests without an Origin header, which browsers always send with a POST request. Other origins were
    // refused earlier.
    let text: string | null = null;
    if (origin && isProofRequested) {
      const [nonce = "", ...secretIds] = requestText.split(" ");
      text = this._options.access.getHostProof(secretIds, createProofText(nonce, origin));
    } else if (origin) {
      text = await this._options.access.exchangeOneTimeCode(requestText);
    }
    response.writeHead(text ? 200 : 403, {
      ...securityHeaders,
      "content-type": "text/plain",
      "cache-control": "no-store",
    });
    response.end(text ?? "");
  }

  private async _handleRequestFromServiceWorker(
    request: IncomingMessage,
    response: ServerResponse,
    handleMessage: AppServerOptions["serviceWorkerHandlers"][string],
  ) {
    const { origin, authorization } = request.headers;
    const text = await readRequestText(request, maxServiceWorkerRequestCharacters);
    const result =
      origin && authorization
        ? await handleMessage(createServiceWorkerRequest(origin, getRequestPath(request), text, authorization))
        : null;
    response.writeHead(result ? 200 : 401, { ...securityHeaders, "content-type": "application/json" });
    response.end(result ? JSON.stringify(result) : "");
  }

  private _handleUpgrade(request: IncomingMessage, socket: Duplex, head: Buffer) {
    socket.on("error", () => socket.destroy());
    const onSocket =
      request.headers.origin && request.headers.origin === this._findRequestedOrigin(request)
        ? this._getAllowedSocketHandler(request)
        : undefined;
    if (onSocket) this._socketServer.handleUpgrade(request, socket, head, onSocket);
    else socket.end("HTTP/1.1 403 Forbidden\r\nconnection: close\r\n\r\n", () => socket.destroy());
  }

  /**
   * Returns a handler for the new socket, or undefined to refuse it. A valid token is required, as messages of any
   * length are read into memory.
   */
  private _getAllowedSocketHandler(request: IncomingMessage): ((socket: WebSocket) => void) | undefined {
    const [token = "", clientId = ""] = (request.headers["sec-websocket-protocol"] ?? "").split(/, */);
    if (!this._options.access.checkTokenAndCancelCode(token)) return undefined;
    const path = getRequestPath(request);
    if (path === "/link") {
      const { remoteAddress, localAddress } = request.socket;
      const isOnHostComputer = remoteAddress === localAddress;
      const browser = {
        id: hashTokenToBrowserId(token),
        isOnHostComputer,
        origin: request.headers.origin,
        deviceAddress: remoteAddress,
      };
      return (socket) => this._options.onClientSocket(socket, browser);
    }
    if (path === "/widgets") return (socket) => this._options.onWidgetSocket(socket);
    const onSocket = this._socketHandlers.get(path);
    if (!onSocket || !this._options.isActiveClient(clientId)) return undefined;
    return (socket) => {
      // Closes this client's former socket on the same path: a broken connection can go unnoticed for minutes.
      for (const [otherSocket, owner] of this._clientsByServiceSocket)
        if (owner.clientId === clientId && owner.path === path) otherSocket.terminate();
      socket.on("error", () => socket.terminate());
      socket.on("close", () => this._clientsByServiceSocket.delete(socket));
      this._clientsByServiceSocket.set(socket, { clientId, path });
      onSocket(socket, clientId);
    };
  }
}

const isLoopbackAddress = (address = "") => /^(::ffff:)?127\.|^::1$/.test(address);

/**
 * Adds the theme attribute to the `<html>` tag. Scripts set the theme too late: the first frames would have another
 * colour.
 */
function applyTheme(page: StaticFile, themeAttribute: string | null): StaticFile {
  if (themeAttribute === null) return page;
  page.copiesByTheme ??= new Map();
  const existingFile = page.copiesByTheme.get(themeAttribute);
  if (existingFile) return existingFile;
  const text = page.content.toString("utf8").replace("<html", `<html ${themeAttribute}`);
  const themedFile = { contentType: page.contentType, content: Buffer.from(text) };
  page.copiesByTheme.set(themeAttribute, themedFile);
  return themedFile;
}

/**
 * Returns the requested byte range, or undefined to send the whole file. iPhones only play sounds that are sent in
 * ranges.
 */
function getRequestedRange({ headers }: IncomingMessage, length: number): { from: number; to: number } | undefined {
  const [, first, last] = /^bytes=(\d+)-(\d*)$/.exec(headers.range ?? "") ?? [];
  if (first === undefined) return undefined;
  const from = Number(first);
  const to = Math.min(last ? Number(last) : length, length - 1);
  return from <= to ? { from, to } : undefined;
}

function* splitIntoPieces(content: Buffer) {
  for (let start = 0; start < content.length; start += filePieceBytes)
    yield content.subarray(start, start + filePieceBytes);
}

async function readRequestText(request: IncomingMessage, maxLength: number): Promise<string> {
  // Joins characters whose bytes come in two chunks.
  request.setEncoding("utf8");
  let text = "";
  for await (const chunk of request) {
    text += chunk;
    if (text.length > maxLength) break;
  }
  return text;
}

/**
 * Reads all files of the built client into memory, by URL path. Otherwise a newer build on disk would break clients
 * that are open.
 */
function readStaticFiles(folder: string): Map<string, StaticFile> {
  const files = new Map<string, StaticFile>();
  if (!existsSync(folder)) return files;
  for (const entry of readdirSync(folder, { recursive: true, withFileTypes: true })) {
    if (!entry.isFile() || entry.name.startsWith(".")) continue;
    const path = join(entry.parentPath, entry.name);
    const contentType = contentTypes[extname(entry.name)] ?? "application/octet-stream";
    files.set(`/${relative(folder, path).replaceAll("\\", "/")}`, { contentType, content: readFileSync(path) });
  }
  for (const [path, name] of Object.entries(htmlFileNamesByPath)) {
    const page = files.get(name);
    if (page) files.set(path, page);
  }
  return files;
}

function getRequestPath(request: IncomingMessage): string {
  try {
    return decodeURI((request.url ?? "/").replace(/[?#].*$/s, ""));
  } catch {
    return "";
  }
}
