import { replyText } from "../platform/http.ts";
import { platform } from "../platform/platform.ts";
import { PlatformError } from "../platform/platform_error.ts";
import type { ServiceName } from "../platform/service_names.ts";

interface Options {
  /** Makes it a POST of JSON. */
  body?: string;
  headers?: Record<string, string>;
  /** Absent: the host's own limit. */
  totalMs?: number;
  /** The name by which `http.cancel` ends it. */
  id?: string;
}

export interface SiteAnswer {
  status: number;
  /** "Bad Request" for 400. */
  reason: string;
  text: string;
}

export const isConfigured = (service: ServiceName): boolean => platform().config.services[service] !== undefined;

export const sendsJson = { "Content-Type": "application/json; charset=UTF-8" };

/**
 * Asks an outside service, at the address that the configuration gives it. What its answer means, also one that refuses,
 * is the caller's to say; without an answer it rejects with a PlatformError.
 */
export async function askSite(service: ServiceName, path: string, options: Options = {}): Promise<SiteAnswer> {
  const { body, headers = body === undefined ? undefined : sendsJson, totalMs, id } = options;
  const base = platform().config.services[service];
  if (!base) throw new PlatformError("notConfigured", "the service has no address in the configuration");
  const method = body === undefined ? "GET" : "POST";
  const reply = await platform().http.request({ method, url: base + path, headers, body, totalMs, id });
  return { status: reply.status, reason: reply.reason, text: replyText(reply) };
}
