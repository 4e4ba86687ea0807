import { type IncomingMessage, request as plainRequest, STATUS_CODES } from "node:http";
import { request as secureRequest } from "node:https";
import { isIP } from "node:net";
import { brotliDecompressSync, gunzipSync, inflateSync } from "node:zlib";
import type { Http, HttpReply, HttpRequest } from "../../src/platform/http.ts";
import { PlatformError } from "../../src/platform/platform_error.ts";
import type { HostContext } from "../context.ts";
import { resolvePlace } from "./addresses.ts";

const standardLimitMs = 120_000;
const mostRedirects = 5;
const mostBytes = 64 * 1024 * 1024;
const unpackers: Record<string, (bytes: Uint8Array) => Uint8Array> = {
  gzip: gunzipSync,
  deflate: inflateSync,
  br: brotliDecompressSync,
};

/** Certificates that can't be trusted are told apart from a broken line. */
const isCertificateError = (code: string) => /CERT|SELF_SIGNED|ALTNAME|UNABLE_TO_VERIFY/.test(code);

function failure(error: unknown): PlatformError {
  if (error instanceof PlatformError) return error;
  const code = (error as NodeJS.ErrnoException).code ?? "";
  if (isCertificateError(code)) return new PlatformError("certificate", "The server's certificate isn't trusted", code);
  // Node's own texts hold the address.
  return new PlatformError("network", `The connection failed${code ? ` (${code})` : ""}`, code || undefined);
}

function headersOf(reply: IncomingMessage) {
  const headers: Record<string, string> = {};
  for (const [name, value] of Object.entries(reply.headersDistinct)) headers[name] = (value ?? []).join(", ");
  return headers;
}

async function bodyOf(reply: IncomingMessage): Promise<Uint8Array> {
  const parts: Buffer[] = [];
  let size = 0;
  for await (const part of reply) {
    size += part.length;
    if (size > mostBytes) throw new PlatformError("other", "The reply is too large");
    parts.push(part);
  }
  const whole = Buffer.concat(parts);
  const unpack = unpackers[reply.headers["content-encoding"] ?? ""];
  return unpack && whole.length > 0 ? unpack(whole) : whole;
}

/** HTTP as a phone's app has it: no CORS, headers sent literally, standard certificate checks. Nothing is logged. */
export function createHttp({ config }: HostContext): Http {
  const jars = new Map<string, Map<string, string>>();

  async function once(request: HttpRequest, url: URL, signal: AbortSignal): Promise<IncomingMessage> {
    const secure = url.protocol === "https:";
    if (!secure && url.protocol !== "http:") throw new PlatformError("refused", "Only http and https can be reached");
    const place = await resolvePlace(
      url.hostname,
      Number(url.port) || (secure ? 443 : 80),
      config.localNames,
      !request.untrusted,
    );
    const jar = request.jar === undefined ? undefined : (jars.get(request.jar) ?? new Map<string, string>());
    if (jar) jars.set(request.jar!, jar);
    const headers: Record<string, string> = { "accept-encoding": "gzip, deflate, br", ...request.headers };
    if (jar && jar.size > 0 && !Object.keys(headers).some((name) => name.toLowerCase() === "cookie")) {
      headers.cookie = [...jar].map(([name, value]) => `${name}=${value}`).join("; ");
    }
    headers.host ??= url.host;
    const options = {
      host: place.address,
      port: place.port,
      path: url.pathname + url.search,
      method: request.method ?? "GET",
      headers,
      signal,
      servername: secure && !isIP(url.hostname) ? url.hostname : undefined,
    };
    const reply = await new Promise<IncomingMessage>((done, fail) => {
      const call = (secure ? secureRequest : plainRequest)(options, done);
      call.on("error", fail);
      call.end(request.body);
    });
    for (const cookie of reply.headers["set-cookie"] ?? []) {
      const pair = /^([^=;]+)=([^;]*)/.exec(cookie);
      if (pair) jar?.set(pair[1]!.trim(), pair[2]!.trim());
    }
    return reply;
  }

  return {
    async request(request): Promise<HttpReply> {
      const stop = new AbortController();
      let timedOut = false;
      const limit = (ms: number) =>
        setTimeout(() => {
          timedOut = true;
          stop.abort();
        }, ms);
      const total = limit(request.totalMs ?? standardLimitMs);
      const opening = request.openMs === undefined ? undefined : limit(request.openMs);
      try {
        if (!URL.canParse(request.url)) throw new PlatformError("refused", "The address can't be read");
        let url = new URL(request.url);
        let now = request;
        let reply = await once(now, url, stop.signal);
        for (
          let hops = 0;
          [301, 302, 303, 307, 308].includes(reply.statusCode ?? 0) && reply.headers.location;
          hops++
        ) {
          if (hops === mostRedirects) throw new PlatformError("network", "Too many redirects");
          const next = new URL(reply.headers.location, url);
          reply.resume();
          // Another server is not told what was meant for the first: keys and cookies stay behind.
          const headers = next.origin === url.origin ? now.headers : withoutSecretHeaders(now.headers);
          const keeps = reply.statusCode === 307 || reply.statusCode === 308 || (now.method ?? "GET") === "GET";
          now = { ...now, headers, ...(keeps ? {} : { method: "GET", body: undefined }) };
          url = next;
          reply = await once(now, url, stop.signal);
        }
        clearTimeout(opening);
        return {
          status: reply.statusCode ?? 0,
          reason: reply.statusMessage || STATUS_CODES[reply.statusCode ?? 0] || "",
          headers: headersOf(reply),
          cookies: reply.headers["set-cookie"] ?? [],
          body: await bodyOf(reply),
        };
      } catch (error) {
        throw timedOut ? new PlatformError("timeout", "No answer in time") : failure(error);
      } finally {
        clearTimeout(total);
        clearTimeout(opening);
      }
    },
  };
}

const withoutSecretHeaders = (headers: Record<string, string> = {}) =>
  Object.fromEntries(Object.entries(headers).filter(([name]) => !/^(authorization|cookie|api-|x-)/i.test(name)));
