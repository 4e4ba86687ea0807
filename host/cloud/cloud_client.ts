import { type IncomingMessage, request as plainRequest } from "node:http";
import { request as secureRequest } from "node:https";
import { setTimeout } from "node:timers/promises";
import { decodeReplyText } from "../../src/platform/http.ts";
import { hasErrorKind, PlatformError, type PlatformErrorKind } from "../../src/platform/platform_error.ts";
import { JsonObject, type JsonValue, type JsonWritable, readJson, writeJson } from "../../src/utils/exact_json.ts";
import type { HostContext } from "../context.ts";
import type { HostConfig } from "../host_config.ts";
import { createHttpService } from "../services/http.ts";
import { createFixedLookup, resolveHost } from "../services/resolve_host.ts";

export type CloudConfig = NonNullable<HostConfig["cloud"]>;

/** Returns the cloud's configuration. Throws if the cloud is off. */
export function getCloudConfigOrThrow({ config }: HostContext): CloudConfig {
  if (!config.cloud) throw new PlatformError("notConfigured", "The cloud is off in the configuration");
  return config.cloud;
}

/** Returns the base URL of a cloud service by its host name. The local cloud has all services under one base URL. */
export function getCloudServiceUrl({ local, base }: CloudConfig, host: string): string {
  return local ? `${base}/${host}` : `https://${host}`;
}

/** Kinds of errors by the status text in the cloud's error responses. */
const errorKindsByCloudStatus: Record<string, PlatformErrorKind> = {
  UNAUTHENTICATED: "refused",
  PERMISSION_DENIED: "refused",
  NOT_FOUND: "missing",
  DEADLINE_EXCEEDED: "timeout",
  UNAVAILABLE: "network",
  // Too many requests at once or on this day. Counts as a network error, because later requests succeed.
  RESOURCE_EXHAUSTED: "network",
};

const minStreamReconnectPauseMs = 1000;
const maxStreamReconnectPauseMs = 300_000;

export interface CloudReply {
  status: number;
  headers: Record<string, string>;
  parsedBody: JsonValue;
}

export interface CloudRequest {
  method?: "GET" | "POST" | "DELETE";
  url: string;
  headers?: Record<string, string>;
  /** An object is sent as JSON, a string as form data. */
  body?: JsonWritable | string;
  timeoutMs?: number;
}

const getContentType = (body: CloudRequest["body"]) =>
  typeof body === "string" ? "application/x-www-form-urlencoded" : "application/json";

/** Sends JSON requests to the cloud. Requests are neither logged nor repeated. */
export class CloudHttpClient {
  private readonly _hostContext: HostContext;
  private readonly _http: ReturnType<typeof createHttpService>;

  constructor(context: HostContext) {
    this._hostContext = context;
    this._http = createHttpService(context);
  }

  /**
   * Sends a request. Rejects with the server's message and status if the HTTP status is 400 or higher, and with a
   * "network" error if something other than the cloud responds.
   */
  async send({ method = "POST", url, headers, body, timeoutMs = 30_000 }: CloudRequest): Promise<CloudReply> {
    const reply = await this._http.request({
      method,
      url,
      timeoutMs,
      headers: body === undefined ? headers : { ...headers, "content-type": getContentType(body) },
      body: body === undefined || typeof body === "string" ? body : writeJson(body),
    });
    const text = decodeReplyText(reply);
    // The HTTP service doesn't follow a POST request's redirect to another website, such as a proxy's login page.
    const isRedirect = [301, 302, 303, 307, 308].includes(reply.status);
    let parsedBody: JsonValue | undefined;
    try {
      if (isRedirect) throw new Error("Redirected");
      parsedBody = text === "" ? null : readJson(text);
    } catch {
      // Treats an unreadable response, such as a proxy's error page, as a network error.
      throw new PlatformError("network", "The cloud gave no readable answer", reply.status);
    }
    if (reply.status < 400) return { status: reply.status, headers: reply.headers, parsedBody };
    // If a successful response would be a list, the cloud sends its error as the only element of a list.
    const [errorReply] = Array.isArray(parsedBody) ? parsedBody : [parsedBody];
    const error =
      errorReply instanceof JsonObject && errorReply.get("error") instanceof JsonObject
        ? errorReply.object("error")
        : null;
    const status = error?.text("status", "") || reply.status;
    const message = error?.text("message", "") || `The cloud refused (${status})`;
    throw new PlatformError(
      errorKindsByCloudStatus[status] ?? (reply.status === 401 ? "refused" : "other"),
      message,
      status,
    );
  }

  /**
   * Reads an endless response until it ends or the signal aborts. `onOpened` is called when the server has accepted the
   * request.
   */
  async readStreamChunksUntilEnd(
    request: CloudRequest,
    signal: AbortSignal,
    onOpened: () => void,
    onData: (chunk: string) => void,
  ) {
    const url = new URL(request.url);
    const secure = url.protocol === "https:";
    const standardPort = secure ? 443 : 80;
    const { addressesByHostName } = this._hostContext.config;
    const resolvedAddress = await resolveHost(
      url.hostname,
      Number(url.port) || standardPort,
      addressesByHostName,
      true,
    );
    const options = {
      host: url.hostname,
      port: resolvedAddress.port,
      lookup: createFixedLookup(resolvedAddress),
      path: url.pathname + url.search,
      method: request.method ?? "GET",
      headers: { ...request.headers, host: url.host, "content-type": "application/json" },
      agent: false as const,
      signal,
    };
    const reply = await new Promise<IncomingMessage>((done, fail) => {
      const clientRequest = (secure ? secureRequest : plainRequest)(options, done);
      clientRequest.on("error", fail);
      // Sends keep-alive packets, as the connection may break without an error while the computer sleeps.
      clientRequest.on("socket", (socket) => socket.setKeepAlive(true, 60_000));
      clientRequest.end(request.body === undefined ? undefined : writeJson(request.body));
    });
    if (reply.statusCode !== 200) {
      reply.destroy();
      const failureKind = reply.statusCode === 404 ? "missing" : "other";
      throw new PlatformError(failureKind, "The stream was refused", reply.statusCode);
    }
    onOpened();
    reply.setEncoding("utf8");
    for await (const chunk of reply) onData(chunk);
  }

  /**
   * Reads an endless response until the signal aborts, and reconnects with growing pauses. `createRequest` is called
   * for each attempt. Rejects if the server no longer knows the URL.
   */
  async keepStreamOpen(
    createRequest: () => Promise<CloudRequest>,
    signal: AbortSignal,
    onData: (chunk: string) => void,
  ) {
    let waitMs = minStreamReconnectPauseMs;
    while (!signal.aborted) {
      try {
        const onOpened = () => {
          waitMs = minStreamReconnectPauseMs;
        };
        await this.readStreamChunksUntilEnd(await createRequest(), signal, onOpened, onData);
      } catch (error) {
        if (hasErrorKind(error, "missing")) throw error;
        // Ignores all other errors, such as a missing network or a restart of the server, and tries again.
      }
      await setTimeout(waitMs, undefined, { ref: false, signal }).catch(() => undefined);
      waitMs = Math.min(waitMs * 2, maxStreamReconnectPauseMs);
    }
  }
}
