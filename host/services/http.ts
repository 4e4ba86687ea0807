import { Agent, type IncomingMessage, request as plainRequest, STATUS_CODES } from "node:http";
import { Agent as SecureAgent, request as secureRequest } from "node:https";
import { isIP } from "node:net";
import { setTimeout as pause } from "node:timers/promises";
import { brotliDecompressSync, gunzipSync, inflateRawSync, inflateSync } from "node:zlib";
import type { Http, HttpReply, HttpRequest } from "../../src/platform/http.ts";
import { PlatformError } from "../../src/platform/platform_error.ts";
import { getSecretForms } from "../../src/utils/log.ts";
import type { HostContext } from "../context.ts";
import { correctClockByReply } from "../game_clock.ts";
import { CookieJar } from "./cookie_jar.ts";
import { createFixedLookup, resolveHost } from "./resolve_host.ts";

const defaultTimeoutMs = 120_000;
const maxRedirects = 5;
const maxReplyBytes = 64 * 1024 * 1024;
type Decompress = (bytes: Uint8Array, options: { maxOutputLength: number }) => Uint8Array;
/** Decompresses "deflate" content. Some servers omit the zlib header, which the first byte reveals. */
const decompressDeflate: Decompress = (bytes, options) =>
  ((bytes[0]! & 15) === 8 ? inflateSync : inflateRawSync)(bytes, options);
const decompressors: Record<string, Decompress> = {
  gzip: gunzipSync,
  "x-gzip": gunzipSync,
  deflate: decompressDeflate,
  br: brotliDecompressSync,
};

/** Codes of errors before a connection was open. The server hasn't received the request then. */
const connectErrorCodes: unknown[] = ["ENOTFOUND", "ECONNREFUSED", "ENETUNREACH", "ENETDOWN", "EHOSTUNREACH"];

/** Returns whether the error concerns the server's certificate instead of the connection. */
const isCertificateError = (code: string) => /CERT|SELF_SIGNED|ALTNAME|UNABLE_TO_VERIFY/.test(code);

function toPlatformError(error: unknown): PlatformError {
  if (error instanceof PlatformError) return error;
  const code = (error as NodeJS.ErrnoException).code ?? "";
  if (isCertificateError(code)) return new PlatformError("certificate", "The server's certificate isn't trusted", code);
  // Leaves out the original message, as it contains the address.
  return new PlatformError("network", `The connection failed${code ? ` (${code})` : ""}`, code || undefined);
}

function readHeaders(reply: IncomingMessage) {
  const headers: Record<string, string> = {};
  for (const [name, value] of Object.entries(reply.headersDistinct)) headers[name] = (value ?? []).join(", ");
  return headers;
}

async function readDecompressedBody(reply: IncomingMessage): Promise<Uint8Array> {
  const chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of reply) {
    size += chunk.length;
    if (size > maxReplyBytes) throw new PlatformError("other", "The reply is too large");
    chunks.push(chunk);
  }
  let body: Uint8Array = Buffer.concat(chunks);
  if (body.length === 0) return body;
  // Reverses the encodings, as the one that was applied last is removed first.
  const encodings = (reply.headers["content-encoding"] ?? "").toLowerCase().split(",").reverse();
  for (const encoding of encodings)
    body = decompressors[encoding.trim()]?.(body, { maxOutputLength: maxReplyBytes }) ?? body;
  return body;
}

/** Removes keys and cookies from a request that is redirected to another server. */
const removeSecretHeaders = (headers: Record<string, string> = {}) =>
  Object.fromEntries(Object.entries(headers).filter(([name]) => !/^(authorization|cookie|api-|x-)/i.test(name)));
const removeBodyHeaders = (headers: Record<string, string> = {}) =>
  Object.fromEntries(Object.entries(headers).filter(([name]) => !/^(content-|transfer-encoding$)/i.test(name)));

/**
 * Returns whether both URLs lead to the same website, which has its pages either with "www." or without. False if the
 * second one would give up https.
 */
export function isSameWebsite(url: URL, otherUrl: URL): boolean {
  const [host, otherHost] = [url, otherUrl].map((one) => one.host.replace(/^www\./, ""));
  return host === otherHost && [url.protocol, "https:"].includes(otherUrl.protocol);
}

/** Returns the URL to which a redirect leads. Keeps https within a website, even if the server gives it up. */
function resolveRedirectUrl(location: string, from: URL): URL {
  const url = new URL(location, from);
  const secureUrl = new URL(url);
  secureUrl.protocol = "https:";
  return from.protocol === "https:" && isSameWebsite(from, secureUrl) ? secureUrl : url;
}

/** Returns whether a URL contains the API key of the request's own URL, also if it is encoded. */
function containsKeyOfRequest({ href }: URL, { url, keyInUrl }: HttpRequest): boolean {
  const key = keyInUrl ?? new URL(url).searchParams.get("key");
  return Boolean(key) && getSecretForms(key!).some((form) => href.includes(form));
}

/**
 * Returns the request to send after a redirect. Undefined: the redirect itself is the reply.
 *
 * Users often write a service's address without "www.", and the service redirects each request to its right host. That
 * host gets the same request with its keys and body, another website doesn't. The app's POST requests never become GET
 * requests, whose reply could look like a success. Only those of web pages do, as in browsers.
 */
function createRedirectRequest(request: HttpRequest, status: number, from: URL, to: URL): HttpRequest | undefined {
  const isSameSite = isSameWebsite(from, to);
  if (!isSameSite && !request.isFromWebPage && containsKeyOfRequest(to, request)) return undefined;
  const headers = isSameSite ? request.headers : removeSecretHeaders(request.headers);
  const keepsMethod = status === 307 || status === 308;
  if ((request.method ?? "GET") === "GET" || (keepsMethod && request.isFromWebPage)) return { ...request, headers };
  if (request.isFromWebPage) return { ...request, headers: removeBodyHeaders(headers), method: "GET", body: undefined };
  const changesOnlyHost = to.origin !== from.origin && to.pathname + to.search === from.pathname + from.search;
  return isSameSite && (keepsMethod || (changesOnlyHost && status !== 303)) ? request : undefined;
}

/**
 * After this time without requests, the computer is assumed to have slept. Node.js can't detect sleep on every system.
 */
const maxConnectionPoolIdleMs = 120_000;
/** Maximum time that requests wait for the network after the computer has woken, and time between two attempts. */
const maxNetworkReturnWaitMs = 12_000;
const networkRetryIntervalMs = 1000;

/** Creates the HTTP service. It has no CORS limits, sends headers unchanged, checks certificates and logs nothing. */
export function createHttpService(context: HostContext): Http {
  const { config } = context;
  const cookieJars = new Map<string, CookieJar>();
  const cancelFunctions = new Map<string, () => void>();
  // Requests from web pages can't reach local addresses, except these servers from the configuration.
  const configuredOrigins = new Set(
    [config.game.api, config.game.site, ...Object.values(config.client.serviceUrls)].map(getOrigin),
  );
  const createAgents = () => ({ plain: new Agent({ keepAlive: true }), secure: new SecureAgent({ keepAlive: true }) });
  const createAgentPools = () => ({ trusted: createAgents(), untrusted: createAgents() });
  let agentPools = createAgentPools();
  let lastRequestAt = Date.now();
  let lastWokenAt = 0;
  /**
   * Replaces the connection pools after a long pause. Connections from before a sleep may be broken without an error,
   * and requests on them would time out.
   */
  function replaceAgentPoolsAfterSleep() {
    const now = Date.now();
    if (Math.abs(now - lastRequestAt) > maxConnectionPoolIdleMs) {
      agentPools = createAgentPools();
      lastWokenAt = now;
    }
    lastRequestAt = now;
  }

  async function sendRequest(
    request: HttpRequest,
    url: URL,
    signal: AbortSignal,
    onConnected?: () => void,
  ): Promise<IncomingMessage> {
    const isHttps = url.protocol === "https:";
    if (!isHttps && url.protocol !== "http:") throw new PlatformError("refused", "Only http and https can be reached");
    const isTrusted = !request.isFromWebPage || configuredOrigins.has(url.origin);
    const resolvedAddress = await resolveHost(
      url.hostname,
      Number(url.port) || (isHttps ? 443 : 80),
      config.addressesByHostName,
      isTrusted,
    );
    signal.throwIfAborted();
    const jar =
      request.cookieJarName === undefined ? undefined : (cookieJars.get(request.cookieJarName) ?? new CookieJar());
    if (jar) cookieJars.set(request.cookieJarName!, jar);
    const cookie = jar?.getCookieHeader(url.host);
    const { method = "GET" } = request;
    const agentPool = agentPools[isTrusted ? "trusted" : "untrusted"];
    const options = {
      host: url.hostname.replace(/^\[|\]$/g, ""),
      port: resolvedAddress.port,
      lookup: createFixedLookup(resolvedAddress),
      // Reuses connections only for GET requests, which can be repeated if the connection is just closing. Repeating
      // e.g. a payment would do harm.
      agent: method === "GET" && (isHttps ? agentPool.secure : agentPool.plain),
      path: url.pathname + url.search,
      method,
      headers: {
        host: url.host,
        "accept-encoding": "gzip, deflate, br",
        // Sets a user agent, as some services refuse requests without one.
        "user-agent": config.client.agentName,
        ...(cookie && { cookie }),
        // Sets the content length, which Node.js omits for methods that seldom have a body. The server would take the
        // body for the next request.
        ...(request.body && { "content-length": String(Buffer.byteLength(request.body)) }),
        ...request.headers,
      },
      signal,
      servername: isHttps && !isIP(url.hostname) ? url.hostname : undefined,
    };
    const trySending = () =>
      new Promise<IncomingMessage>((done, fail) => {
        const clientRequest = (isHttps ? secureRequest : plainRequest)(options, done);
        clientRequest.on("error", (error: NodeJS.ErrnoException) => {
          if (clientRequest.reusedSocket && error.code === "ECONNRESET") done(trySending());
          else fail(error);
        });
        if (onConnected) {
          clientRequest.on("socket", (socket) => {
            if (clientRequest.reusedSocket) onConnected();
            else socket.once(isHttps ? "secureConnect" : "connect", onConnected);
          });
        }
        clientRequest.end(request.body);
      });
    const reply = await trySending();
    for (const setCookieHeader of reply.headers["set-cookie"] ?? []) jar?.storeCookie(url.host, setCookieHeader);
    return reply;
  }

  /**
   * Sends a request. If it fails just after the computer has woken, repeats it until the network is back. Otherwise
   * every page would show an error until its next refresh. Only GET requests are repeated if the server may have received
   * them.
   */
  async function sendRequestWhenNetworkIsBack(
    request: HttpRequest,
    url: URL,
    signal: AbortSignal,
    onConnected: () => void,
  ) {
    for (;;) {
      try {
        return await sendRequest(request, url, signal, onConnected);
      } catch (error) {
        const { kind, code } = toPlatformError(error);
        const canRepeat = (request.method ?? "GET") === "GET" || connectErrorCodes.includes(code);
        if (kind !== "network" || !canRepeat || Date.now() - lastWokenAt >= maxNetworkReturnWaitMs) throw error;
        await pause(networkRetryIntervalMs, undefined, { signal });
      }
    }
  }

  return {
    async request(request): Promise<HttpReply> {
      replaceAgentPoolsAfterSleep();
      const abortController = new AbortController();
      let abortWith!: (error: PlatformError) => void;
      const abortedPromise = new Promise<never>((_, fail) => {
        abortWith = (error) => {
          fail(error);
          abortController.abort();
        };
      });
      const startTimeout = (ms: number) =>
        setTimeout(() => abortWith(new PlatformError("timeout", "No answer in time")), ms);
      if (request.id) cancelFunctions.set(request.id, () => abortWith(new PlatformError("cancelled", "Cancelled")));
      const totalTimer = startTimeout(request.timeoutMs ?? defaultTimeoutMs);
      const connectTimer = request.connectTimeoutMs === undefined ? undefined : startTimeout(request.connectTimeoutMs);

      const runRequest = async () => {
        if (!URL.canParse(request.url)) throw new PlatformError("refused", "The address can't be read");
        let url = new URL(request.url);
        // Uses the time of day, as `performance.now()` doesn't advance during sleep on every system.
        const requestedAt = Date.now();
        let currentRequest = request;
        let reply = await sendRequestWhenNetworkIsBack(currentRequest, url, abortController.signal, () =>
          clearTimeout(connectTimer),
        );
        let status = reply.statusCode ?? 0;
        for (
          let redirectCount = 0;
          [301, 302, 303, 307, 308].includes(status) && reply.headers.location;
          redirectCount++
        ) {
          if (redirectCount === maxRedirects) throw new PlatformError("network", "Too many redirects");
          const redirectUrl = resolveRedirectUrl(reply.headers.location, url);
          const redirectRequest = createRedirectRequest(currentRequest, status, url, redirectUrl);
          if (!redirectRequest) break;
          reply.resume();
          if (request.refusesInsecureRedirects && url.protocol === "https:" && redirectUrl.protocol !== "https:")
            throw new PlatformError("refused", "The address leads on to one without https");
          currentRequest = redirectRequest;
          url = redirectUrl;
          reply = await sendRequest(currentRequest, url, abortController.signal);
          status = reply.statusCode ?? 0;
        }
        const body = await readDecompressedBody(reply);
        if (url.origin === getOrigin(config.game.api))
          correctClockByReply(context, reply.headers, body, Date.now() - requestedAt);
        return {
          url: url.href,
          status,
          reason: reply.statusMessage || STATUS_CODES[status] || "",
          headers: readHeaders(reply),
          setCookieHeaders: reply.headers["set-cookie"] ?? [],
          body,
        };
      };

      try {
        // Doesn't wait for a DNS request after a timeout, as such a request can't be cancelled.
        return await Promise.race([runRequest(), abortedPromise]);
      } catch (error) {
        abortController.abort();
        throw toPlatformError(error);
      } finally {
        clearTimeout(totalTimer);
        clearTimeout(connectTimer);
        if (request.id) cancelFunctions.delete(request.id);
      }
    },
    cancel: async (id) => cancelFunctions.get(id)?.(),
  };
}

const getOrigin = (address: string) => (URL.canParse(address) ? new URL(address).origin : "");
