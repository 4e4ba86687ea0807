/*
 * Sends HTTP requests for userscripts through the platform's client and converts the replies to
 * plain objects. `sendScriptRequest` takes text or form bodies and returns decoded text, while
 * `sendBase64ScriptRequest` carries bytes in both directions as base64. Both check the given
 * headers with `readHeaders`, format the reply's headers as lines of text and mark the request as
 * coming from a web page. Invalid input throws before a request is sent.
 */
import { decodeReplyText, type HttpReply, type HttpRequest } from "../../../platform/http.ts";
import { platform } from "../../../platform/platform.ts";
import { fromBase64, toBase64 } from "../../../utils/base64.ts";
import { isNonArrayObject } from "../../../utils/is_plain_object.ts";
import { isInt, readFieldOrThrow } from "./arguments.ts";

interface ScriptReply {
  status: number;
  statusText: string | null;
  responseText: string;
  responseHeaders: string;
}

const findCharsetInHeaders = ({ headers }: HttpReply) => /charset="?([\w-]+)/i.exec(headers["content-type"] ?? "")?.[1];

/**
 * Decodes bytes as Latin-1, which scripts expect if the response names no charset: some decode such text again
 * themselves.
 */
function decodeLatin1(bytes: Uint8Array): string {
  const textParts: string[] = [];
  // Works in blocks of 32768 bytes, because spreading a large array into one call can exceed the
  // engine's limit on arguments. 70000 bytes give blocks of 32768, 32768 and 4464.
  for (let at = 0; at < bytes.length; at += 0x8000) {
    textParts.push(String.fromCharCode(...bytes.subarray(at, at + 0x8000)));
  }
  return textParts.join("");
}

/**
 * Without a body there is no type either, so no content type is added. An object becomes form
 * text: `{ a: "1 2" }` gives `a=1+2`.
 */
function getBodyTextAndType(body: unknown): { text?: string; type?: string; isForm?: boolean } {
  if (body === undefined || body === null) return {};
  if (typeof body === "string") return { text: body, type: "text/plain; charset=utf-8" };
  if (!isNonArrayObject(body) || !Object.values(body).every((value) => typeof value === "string")) {
    throw new Error("The body must be a text, or an object of texts");
  }
  const text = new URLSearchParams(body as Record<string, string>).toString();
  return { text, type: "application/x-www-form-urlencoded; charset=utf-8", isForm: true };
}

function readHeaders(given: unknown): Record<string, string> {
  if (!isNonArrayObject(given)) throw new Error("The headers must be an object");
  // Builds a new object, so `sendScriptRequest` can change the content type without altering the
  // script's own object.
  const headers: Record<string, string> = {};
  for (const [name, value] of Object.entries(given)) {
    if (typeof value !== "string") throw new Error(`The header ${name} must be a text`);
    headers[name] = value;
  }
  return headers;
}

/**
 * Takes cookies from `setCookieHeaders`, joined on one line: `a=1` and `b=2` give `set-cookie:
 * a=1, b=2`.
 */
const formatHeaders = ({ headers, setCookieHeaders }: HttpReply) =>
  Object.entries(headers)
    .map(([name, value]) => `${name}: ${name === "set-cookie" ? setCookieHeaders.join(", ") : value}`)
    .join("\r\n");

/**
 * Sends a request for a userscript. It isn't subject to cross-origin rules. On the host's computer and local network,
 * it only reaches servers from the app's configuration.
 */
export async function sendScriptRequest(
  method: NonNullable<HttpRequest["method"]>,
  url: unknown,
  givenHeaders: unknown,
  body?: unknown,
): Promise<ScriptReply> {
  if (typeof url !== "string") throw new Error("The address must be a text");
  const headers = readHeaders(givenHeaders);
  const { text, type, isForm } = getBodyTextAndType(body);
  // Header names ignore case, so a script may have written `Content-Type`. For a form, that entry
  // is deleted first; otherwise two entries differing only in case would remain. For a text body,
  // the script's own type wins over `text/plain`.
  const contentTypeHeaderName = Object.keys(headers).find((name) => name.toLowerCase() === "content-type");
  if (type && isForm && contentTypeHeaderName) delete headers[contentTypeHeaderName];
  if (type && (isForm || !contentTypeHeaderName)) headers["content-type"] = type;

  const reply = await platform().http.request({ method, url, headers, body: text, isFromWebPage: true });
  return {
    status: reply.status,
    statusText: reply.reason || null,
    responseText: /^(iso-8859-1|latin-?1)$/i.test(findCharsetInHeaders(reply) ?? "latin1")
      ? decodeLatin1(reply.body)
      : decodeReplyText(reply),
    responseHeaders: formatHeaders(reply),
  };
}

/**
 * `as const` gives `find` below the exact method names as its result type. The comparison is
 * case-sensitive, so "get" is refused.
 */
const httpMethods = ["GET", "POST", "PUT", "PATCH", "DELETE", "HEAD", "OPTIONS"] as const;

/** Sends a userscript's request with binary content. The bodies of the request and the response are base64. */
export async function sendBase64ScriptRequest(given: unknown) {
  // Anything but an object counts as empty, so the call then fails on the missing `method`.
  const fields = isNonArrayObject(given) ? given : {};
  const methodName = readFieldOrThrow(fields, "method", "text");
  const method = httpMethods.find((one) => one === methodName);
  if (!method) throw new Error(`There is no method ${methodName}`);
  const url = readFieldOrThrow(fields, "url", "text");
  const body = readFieldOrThrow(fields, "body", "text", "");
  // An empty body is sent as none. A `timeout` that isn't an integer is ignored instead of
  // throwing, unlike the other fields.
  const reply = await platform().http.request({
    method,
    url,
    headers: readHeaders(fields.headers),
    body: body === "" ? undefined : fromBase64(body),
    timeoutMs: isInt(fields.timeout) ? fields.timeout : undefined,
    isFromWebPage: true,
  });
  // The body is encoded from the raw bytes without looking at the charset, so binary content stays
  // intact. `finalUrl` falls back to the requested address if the reply names none.
  return {
    status: reply.status,
    statusText: reply.reason,
    responseHeaders: formatHeaders(reply),
    finalUrl: reply.url ?? url,
    body: toBase64(reply.body),
  };
}
