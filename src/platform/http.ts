export interface HttpRequest {
  method?: "GET" | "POST" | "PUT" | "PATCH" | "DELETE" | "HEAD" | "OPTIONS";
  url: string;
  /** Headers, sent unchanged. No content type is added. */
  headers?: Record<string, string>;
  body?: string | Uint8Array;
  /** Timeout for the whole request. Default: 120 s. */
  timeoutMs?: number;
  /** Timeout for the connection to the server. */
  connectTimeoutMs?: number;
  /** Requests with the same name share their cookies, which are kept until the host ends. Missing: no cookies. */
  cookieJarName?: string;
  /** Id by which `cancel` finds the request. */
  id?: string;
  /** Whether a web page's script makes the request. Local addresses are then refused, also after redirects. */
  isFromWebPage?: boolean;
  /** API key that the URL contains outside its parameter "key". Redirects never send it to another website. */
  keyInUrl?: string;
  /** Whether to refuse redirects from https to http, where others could change the response. */
  refusesInsecureRedirects?: boolean;
}

export interface HttpReply {
  /** The final URL, after all redirects. */
  url?: string;
  status: number;
  /** Status text, such as "Bad Request". The standard text is used if the server sends none. */
  reason: string;
  /** Headers by lower-case name. Repeated headers are joined by ", ". */
  headers: Record<string, string>;
  /** Values of the "Set-Cookie" headers, one for each cookie. */
  setCookieHeaders: string[];
  /** The raw bytes. `decodeReplyText` returns them as text. */
  body: Uint8Array;
}

/**
 * Sends HTTP requests from the host, without CORS limits. Failed requests reject with a PlatformError, e.g. of the kind
 * "timeout", "network", "certificate", "refused" or "cancelled".
 */
export interface Http {
  request(request: HttpRequest): Promise<HttpReply>;
  /** Cancels the request with this id, which then rejects with "cancelled". */
  cancel(id: string): Promise<void>;
}

/** Returns the body as text, decoded by the charset in the headers or as UTF-8. */
export function decodeReplyText(reply: Pick<HttpReply, "headers" | "body">): string {
  const charset = /charset="?([\w-]+)/i.exec(reply.headers["content-type"] ?? "")?.[1] ?? "utf-8";
  try {
    return new TextDecoder(charset).decode(reply.body);
  } catch {
    return new TextDecoder().decode(reply.body);
  }
}
