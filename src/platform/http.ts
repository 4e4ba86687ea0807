export interface HttpRequest {
  method?: "GET" | "POST" | "PUT" | "PATCH" | "DELETE" | "HEAD" | "OPTIONS";
  url: string;
  /** Sent literally; no content type is added. */
  headers?: Record<string, string>;
  body?: string | Uint8Array;
  /** Limit of the whole exchange; none: the host's own 120 s. */
  totalMs?: number;
  /** Limit until the reply's headers are there. */
  openMs?: number;
  /** Keep cookies for the run in the jar of this name. */
  jar?: string;
  /** The name by which `cancel` ends it. */
  id?: string;
  /** Called by a page's script: local addresses are refused, also after redirects. */
  untrusted?: boolean;
  /** From an https address no redirect leads to http, where anybody on the way could change the answer. */
  staysSecure?: boolean;
}

export interface HttpReply {
  /** The address that answered, after all redirects. */
  url?: string;
  status: number;
  /** "Bad Request" for 400 also where the server sent none. */
  reason: string;
  /** Lower-case names; repeated ones keep all their values in `cookies`, others are joined by ", ". */
  headers: Record<string, string>;
  cookies: string[];
  /** Undecoded: see `replyText`. */
  body: Uint8Array;
}

/** HTTP without CORS. Rejects with a PlatformError: "timeout", "network", "certificate", "cancelled", "notConfigured". */
export interface Http {
  request(request: HttpRequest): Promise<HttpReply>;
  /** Closes the connection of the request with this id, which rejects as "cancelled". */
  cancel(id: string): Promise<void>;
}

/** The body as text, by the charset that the reply names, else UTF-8. */
export function replyText(reply: Pick<HttpReply, "headers" | "body">): string {
  const charset = /charset="?([\w-]+)/i.exec(reply.headers["content-type"] ?? "")?.[1] ?? "utf-8";
  try {
    return new TextDecoder(charset).decode(reply.body);
  } catch {
    return new TextDecoder().decode(reply.body);
  }
}
