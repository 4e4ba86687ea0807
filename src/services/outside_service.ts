import { decodeReplyText } from "../platform/http.ts";
import type { OutsideServiceName } from "../platform/outside_service_names.ts";
import { platform } from "../platform/platform.ts";
import { PlatformError } from "../platform/platform_error.ts";
import { findSecret } from "../utils/log.ts";

interface RequestOptions {
  /** JSON for a POST request. Without a body, the request is a GET. */
  body?: string;
  headers?: Record<string, string>;
  /** Timeout in milliseconds; the host's default if absent. */
  timeoutMs?: number;
  /** Id for cancelling the request with `http.cancel`. */
  cancellationId?: string;
}

export interface ServiceResponse {
  status: number;
  /** The status text, such as "Bad Request" for 400. */
  statusText: string;
  text: string;
}

export const hasServiceAddress = (service: OutsideServiceName): boolean =>
  platform().config.serviceUrls[service] !== undefined;

export const jsonHeaders = { "Content-Type": "application/json; charset=UTF-8" };

/**
 * Sends a request to an outside service at its configured address. Returns responses with an error status, too; rejects
 * with a `PlatformError` if there is no response.
 */
export async function requestService(
  service: OutsideServiceName,
  path: string,
  options: RequestOptions = {},
): Promise<ServiceResponse> {
  const { body, headers = body === undefined ? undefined : jsonHeaders, timeoutMs, cancellationId } = options;
  const baseUrl = platform().config.serviceUrls[service];
  if (!baseUrl) throw new PlatformError("notConfigured", "the service has no address in the configuration");
  const method = body === undefined ? "GET" : "POST";
  const httpResponse = await platform().http.request({
    method,
    url: baseUrl + path,
    headers,
    body,
    timeoutMs,
    id: cancellationId,
    keyInUrl: findSecret(path),
  });
  return { status: httpResponse.status, statusText: httpResponse.reason, text: decodeReplyText(httpResponse) };
}
