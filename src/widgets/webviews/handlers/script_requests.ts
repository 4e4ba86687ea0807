import { type HttpReply, type HttpRequest, replyText } from "../../../platform/http.ts";
import { platform } from "../../../platform/platform.ts";
import { isFields } from "./arguments.ts";

export interface ScriptReply {
  status: number;
  statusText: string | null;
  responseText: string;
  responseHeaders: string;
}

const charsetOf = ({ headers }: HttpReply) => /charset="?([\w-]+)/i.exec(headers["content-type"] ?? "")?.[1];

/** Scripts count on Latin-1 where no charset is named, byte for byte: some decode such text once more themselves. */
function latin1(bytes: Uint8Array): string {
  const parts: string[] = [];
  for (let at = 0; at < bytes.length; at += 0x8000) {
    parts.push(String.fromCharCode(...bytes.subarray(at, at + 0x8000)));
  }
  return parts.join("");
}

function bodyOf(body: unknown): { text?: string; type?: string; isForm?: boolean } {
  if (body === undefined || body === null) return {};
  if (typeof body === "string") return { text: body, type: "text/plain; charset=utf-8" };
  if (!isFields(body) || !Object.values(body).every((value) => typeof value === "string")) {
    throw new Error("The body must be a text, or an object of texts");
  }
  const text = new URLSearchParams(body as Record<string, string>).toString();
  return { text, type: "application/x-www-form-urlencoded; charset=utf-8", isForm: true };
}

/** A request for a page's script: no cross-origin rules, but nothing on this machine or in this network either. */
export async function scriptRequest(
  method: NonNullable<HttpRequest["method"]>,
  url: unknown,
  given: unknown,
  body?: unknown,
): Promise<ScriptReply> {
  if (typeof url !== "string") throw new Error("The address must be a text");
  if (!isFields(given)) throw new Error("The headers must be an object");
  const headers: Record<string, string> = {};
  for (const [name, value] of Object.entries(given)) {
    if (typeof value !== "string") throw new Error(`The header ${name} must be a text`);
    headers[name] = value;
  }
  const { text, type, isForm } = bodyOf(body);
  const named = Object.keys(headers).find((name) => name.toLowerCase() === "content-type");
  if (type && isForm && named) delete headers[named];
  if (type && (isForm || !named)) headers["content-type"] = type;

  const reply = await platform().http.request({ method, url, headers, body: text, untrusted: true });
  const lines = Object.entries(reply.headers).map(
    ([name, value]) => `${name}: ${name === "set-cookie" ? reply.cookies.join(",") : value}`,
  );
  return {
    status: reply.status,
    statusText: reply.reason || null,
    responseText: /^(iso-8859-1|latin-?1)$/i.test(charsetOf(reply) ?? "latin1") ? latin1(reply.body) : replyText(reply),
    responseHeaders: lines.join("\r\n"),
  };
}
