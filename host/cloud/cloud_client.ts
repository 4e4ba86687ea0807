import { type IncomingMessage, request as plainRequest } from "node:http";
import { request as secureRequest } from "node:https";
import { setTimeout } from "node:timers/promises";
import { replyText } from "../../src/platform/http.ts";
import { type FailureKind, isFailure, PlatformError } from "../../src/platform/platform_error.ts";
import { JsonObject, type JsonValue, readJson, type Writable, writeJson } from "../../src/utils/exact_json.ts";
import type { HostConfig } from "../config.ts";
import type { HostContext } from "../context.ts";
import { lookupOf, resolvePlace } from "../services/addresses.ts";
import { createHttp } from "../services/http.ts";

export type CloudConfig = NonNullable<HostConfig["cloud"]>;

/** Rejects at once when this host has no cloud. */
export function cloudOf({ config }: HostContext): CloudConfig {
  if (!config.cloud) throw new PlatformError("notConfigured", "The cloud is off in the configuration");
  return config.cloud;
}

/** The vendor's services by host name; the local stand-in has them all under its one base. */
export function addressOf({ local, base }: CloudConfig, host: string): string {
  return local ? `${base}/${host}` : `https://${host}`;
}

const kinds: Record<string, FailureKind> = {
  UNAUTHENTICATED: "refused",
  PERMISSION_DENIED: "refused",
  NOT_FOUND: "missing",
  DEADLINE_EXCEEDED: "timeout",
  UNAVAILABLE: "network",
  // Too many asked at once, or today: it answers again later.
  RESOURCE_EXHAUSTED: "network",
};

const firstWaitMs = 1000;
const longestWaitMs = 300_000;

export interface CloudReply {
  status: number;
  headers: Record<string, string>;
  body: JsonValue;
}

export interface CloudRequest {
  method?: "GET" | "POST" | "DELETE";
  url: string;
  headers?: Record<string, string>;
  /** Sent as JSON; a text goes as a form. */
  body?: Writable | string;
  totalMs?: number;
}

const contentType = (body: CloudRequest["body"]) =>
  typeof body === "string" ? "application/x-www-form-urlencoded" : "application/json";

/** The cloud's one way out: JSON over HTTP. It neither logs nor repeats anything. */
export class CloudClient {
  private readonly _context: HostContext;
  private readonly _http: ReturnType<typeof createHttp>;

  constructor(context: HostContext) {
    this._context = context;
    this._http = createHttp(context);
  }

  /** Gives successful and unchanged replies; others reject with the server's own message and status. */
  async send({ method = "POST", url, headers, body, totalMs = 30_000 }: CloudRequest): Promise<CloudReply> {
    const reply = await this._http.request({
      method,
      url,
      totalMs,
      headers: body === undefined ? headers : { ...headers, "content-type": contentType(body) },
      body: body === undefined || typeof body === "string" ? body : writeJson(body),
    });
    const text = replyText(reply);
    let read: JsonValue | undefined;
    try {
      read = text === "" ? null : readJson(text);
    } catch {
      // A proxy's error page says nothing about the player.
      throw new PlatformError("network", "The cloud gave no readable answer", reply.status);
    }
    if (reply.status < 400) return { status: reply.status, headers: reply.headers, body: read };
    // Where the answer would be a list, a refusal comes in one, too.
    const [told] = Array.isArray(read) ? read : [read];
    const error = told instanceof JsonObject && told.get("error") instanceof JsonObject ? told.object("error") : null;
    const status = error?.text("status", "") || reply.status;
    const message = error?.text("message", "") || `The cloud refused (${status})`;
    throw new PlatformError(kinds[status] ?? (reply.status === 401 ? "refused" : "other"), message, status);
  }

  /** Reads an endless reply until it ends or the signal comes. `opened` is called once the server has accepted. */
  async stream(request: CloudRequest, signal: AbortSignal, opened: () => void, take: (part: string) => void) {
    const url = new URL(request.url);
    const secure = url.protocol === "https:";
    const standardPort = secure ? 443 : 80;
    const { localNames } = this._context.config;
    const place = await resolvePlace(url.hostname, Number(url.port) || standardPort, localNames, true);
    const options = {
      host: url.hostname,
      port: place.port,
      lookup: lookupOf(place),
      path: url.pathname + url.search,
      method: request.method ?? "GET",
      headers: { ...request.headers, host: url.host, "content-type": "application/json" },
      agent: false as const,
      signal,
    };
    const reply = await new Promise<IncomingMessage>((done, fail) => {
      const call = (secure ? secureRequest : plainRequest)(options, done);
      call.on("error", fail);
      // A machine that slept may hold a line that is dead without saying so.
      call.on("socket", (socket) => socket.setKeepAlive(true, 60_000));
      call.end(request.body === undefined ? undefined : writeJson(request.body));
    });
    if (reply.statusCode !== 200) {
      reply.destroy();
      const kind = reply.statusCode === 404 ? "missing" : "other";
      throw new PlatformError(kind, "The stream was refused", reply.statusCode);
    }
    opened();
    reply.setEncoding("utf8");
    for await (const part of reply) take(part);
  }

  /**
   * Keeps such a reply open until the signal comes, with growing waits between the attempts; `request` is made anew for
   * each. Rejects when the server no longer knows the address.
   */
  async keepStream(request: () => Promise<CloudRequest>, signal: AbortSignal, take: (part: string) => void) {
    let waitMs = firstWaitMs;
    while (!signal.aborted) {
      try {
        const opened = () => {
          waitMs = firstWaitMs;
        };
        await this.stream(await request(), signal, opened, take);
      } catch (error) {
        if (isFailure(error, "missing")) throw error;
        // Anything else passes: no network, a restart of the server.
      }
      await setTimeout(waitMs, undefined, { ref: false, signal }).catch(() => undefined);
      waitMs = Math.min(waitMs * 2, longestWaitMs);
    }
  }
}
