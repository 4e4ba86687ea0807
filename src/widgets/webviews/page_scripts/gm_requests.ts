/*
 * Sends the HTTP requests of userscripts and reports their course through listeners and a promise.
 * A call encodes the body, takes one of two routes by the origin of the URL, and races the reply
 * against an abort or timeout. Both routes yield the same raw form, from which the response object
 * is made. Success and failure each end with `onloadend`.
 */
import type { PageBridge } from "../handlers/page_bridge.ts";

export interface RequestDetails {
  url?: string | URL;
  method?: string;
  headers?: Record<string, unknown>;
  data?: unknown;
  /** Whether `data` is a binary string, with one character for each byte. */
  binary?: boolean;
  /** Whether to send the request without cookies. */
  anonymous?: boolean;
  /** Maximum duration in milliseconds; 0 means no limit. Default: 30 seconds. */
  timeout?: number;
  responseType?: string;
  overrideMimeType?: string;
  context?: unknown;
  onloadstart?(reply: object): void;
  onprogress?(reply: object): void;
  onreadystatechange?(reply: object): void;
  onload?(reply: object): void;
  onloadend?(reply: object): void;
  onabort?(error: Error): void;
  ontimeout?(error: Error): void;
  onerror?(error: Error): void;
}

interface RawGmResponse {
  status: number;
  statusText: string;
  responseHeaders: string;
  finalUrl: string;
  /** The bytes as received. They are decoded only when a script reads the text. */
  bodyBytes: Uint8Array<ArrayBuffer>;
}

/**
 * Creates the function behind `GM_xmlhttpRequest`. Requests to the web page's own site are sent by the page, with its
 * cookies. All others are sent by the app, without cookies and without cross-origin restrictions.
 */
export function createGmRequestFunction(bridgeName: string) {
  // Keeps the original function, as web pages may replace `fetch` later.
  const originalFetch = window.fetch.bind(window);

  // Turns a script's data into something that `Response` can encode. A plain object becomes form
  // fields, so `{ a: 1 }` is sent as `a=1`. In a binary string each character gives one byte, and
  // codes above 255 keep just their low eight bits: 257 becomes 1.
  const encodeBody = ({ data, binary }: RequestDetails): BodyInit | null => {
    if (data === undefined || data === null) return null;
    if (typeof data === "string" && binary) return Uint8Array.from(data, (character) => character.charCodeAt(0));
    if (data instanceof Document) {
      const type = data.contentType === "text/html" ? data.contentType : "application/xml";
      return new Blob([new XMLSerializer().serializeToString(data)], { type: `${type};charset=UTF-8` });
    }
    const isPlainObject = Object.prototype.toString.call(data) === "[object Object]";
    return isPlainObject ? new URLSearchParams(data as Record<string, string>) : (data as BodyInit);
  };
  // Converts in pieces of 32,768 bytes, as spreading a large array into one call can exceed the
  // engine's limit for arguments. 70,000 bytes give pieces of 32,768, 32,768 and 4,464. They are
  // joined before `btoa`, since encoding each alone could put padding in the middle.
  const toBase64 = (bytes: Uint8Array) => {
    const textParts: string[] = [];
    for (let at = 0; at < bytes.length; at += 0x8000) {
      textParts.push(String.fromCharCode(...bytes.subarray(at, at + 0x8000)));
    }
    return btoa(textParts.join(""));
  };

  const sendRequest = async (details: RequestDetails, url: URL, signal: AbortSignal): Promise<RawGmResponse> => {
    const method = String(details.method || "GET").toUpperCase();
    // `Response` does the encoding and also derives the content type, including the boundary of a
    // multipart form. GET and HEAD lose their data here, because `fetch` refuses a body with them.
    const encodedBody = new Response(/^(GET|HEAD)$/.test(method) ? null : encodeBody(details));
    const headers = new Headers();
    for (const [name, value] of Object.entries(details.headers ?? {})) headers.set(name, String(value));
    const contentType = encodedBody.headers.get("content-type");
    // A content type set by the script wins over the derived one.
    if (contentType && !headers.has("content-type")) headers.set("content-type", contentType);
    const bodyBytes = encodedBody.body && new Uint8Array(await encodedBody.arrayBuffer());

    if (url.origin === location.origin) {
      const credentials = details.anonymous ? "omit" : "include";
      const reply = await originalFetch(url, { method, headers, body: bodyBytes, credentials, signal });
      return {
        status: reply.status,
        statusText: reply.statusText,
        responseHeaders: [...reply.headers].map(([name, value]) => `${name}: ${value}`).join("\r\n"),
        finalUrl: reply.url,
        bodyBytes: new Uint8Array(await reply.arrayBuffer()),
      };
    }
    const bridge = Reflect.get(window, bridgeName) as PageBridge;
    const request = {
      method,
      url: url.href,
      headers: Object.fromEntries(headers),
      body: bodyBytes && toBase64(bodyBytes),
      timeout: details.timeout || undefined,
    };
    const { body, ...replyFields } = (await bridge.callHandler("KUVO_request", request)) as Omit<
      RawGmResponse,
      "bodyBytes"
    > & {
      body: string;
    };
    // The app's reply carries its body as base64; decoded to bytes, it matches what the page's own
    // route returns.
    return { ...replyFields, bodyBytes: Uint8Array.from(atob(body), (character) => character.charCodeAt(0)) };
  };

  /** Builds the response object. Text and documents are decoded only when a script reads them. */
  const createResponse = (details: RequestDetails, { bodyBytes, ...responseFields }: RawGmResponse) => {
    const contentTypeHeader = /^content-type: *(.*)$/im.exec(responseFields.responseHeaders)?.[1] ?? "";
    const contentType = details.overrideMimeType ?? contentTypeHeader;
    // From `text/html; charset=iso-8859-1` this takes `text/html`, while `responseText` finds the
    // charset in the full value. An `overrideMimeType` replaces the header for both.
    const mimeType = contentType.split(";")[0]!.trim().toLowerCase();
    let text: string | undefined;
    const reply = {
      ...responseFields,
      readyState: 4,
      context: details.context,
      lengthComputable: true,
      loaded: bodyBytes.length,
      total: bodyBytes.length,
      // Decodes once and keeps the result; an empty text counts as decoded too. `TextDecoder`
      // throws on a charset it doesn't know, and then UTF-8 is used.
      get responseText(): string {
        if (text !== undefined) return text;
        try {
          text = new TextDecoder(/charset="?([\w-]+)/i.exec(contentType)?.[1] ?? "utf-8").decode(bodyBytes);
        } catch {
          text = new TextDecoder().decode(bodyBytes);
        }
        return text;
      },
      get responseXML(): Document {
        const documentType = /xml/.test(mimeType) ? "application/xml" : "text/html";
        return new DOMParser().parseFromString(reply.responseText, documentType);
      },
      // Evaluated at each read: a blob or document is built anew, while `arraybuffer` gives the
      // same buffer each time. Invalid JSON gives null instead of an error.
      get response(): unknown {
        if (details.responseType === "arraybuffer") return bodyBytes.buffer;
        if (details.responseType === "blob") return new Blob([bodyBytes], { type: contentType });
        if (details.responseType === "document") return reply.responseXML;
        if (details.responseType !== "json") return reply.responseText;
        try {
          return JSON.parse(reply.responseText);
        } catch {
          return null;
        }
      },
    };
    return reply;
  };

  /** Calls a script's event listener. An error in it is reported and doesn't prevent the next call. */
  const callListener = <T>(listener: ((event: T) => void) | undefined, event: T) => {
    try {
      listener?.(event);
    } catch (error) {
      reportError(error);
    }
  };

  return (details: RequestDetails) => {
    const abortController = new AbortController();
    // Rejects with the reason of the abort. The race needs it for requests through the app, which
    // are not given the signal: without it, they would keep the script waiting until the app
    // answers.
    const abortion = new Promise<never>((_, fail) => {
      abortController.signal.onabort = () => fail(abortController.signal.reason);
    });
    const runRequest = async () => {
      const timeoutError = new DOMException("Request timed out", "TimeoutError");
      // `??` keeps a timeout of 0, which then starts no timer.
      const ms = details.timeout ?? 30_000;
      const timeoutTimer = ms > 0 ? setTimeout(() => abortController.abort(timeoutError), ms) : undefined;
      const startedAt = performance.now();
      try {
        // Thrown inside the async function, so that a missing URL reaches the script's listeners
        // like a failed request, not as an exception from the call itself.
        if (!details.url) throw new TypeError("Failed to fetch: No URL supplied");
        const url = new URL(details.url, document.baseURI);
        // Runs before the first `await`, so the script hears this before it has received `abort`.
        callListener(details.onloadstart, { readyState: 1, status: 0, finalUrl: url.href, context: details.context });
        return createResponse(
          details,
          await Promise.race([sendRequest(details, url, abortController.signal), abortion]),
        );
      } catch (error) {
        // Recognises a timeout by the duration, too: in a background tab, where timers are late, the app reports it first.
        const hasTimedOut = ms > 0 && performance.now() - startedAt >= ms && !abortController.signal.aborted;
        // With the default limit, an error that arrives after 31 seconds counts as a timeout.
        // After an abort the error stays as it is, so it keeps its own listener.
        throw hasTimedOut ? timeoutError : error;
      } finally {
        clearTimeout(timeoutTimer);
      }
    };
    const finished = runRequest().then(
      (reply) => {
        callListener(details.onprogress, reply);
        callListener(details.onreadystatechange, reply);
        callListener(details.onload, reply);
        callListener(details.onloadend, reply);
        return reply;
      },
      (reason: unknown) => {
        // A rejection with a plain text becomes an error with that message, so that the fields
        // below can be attached to it.
        const error = reason instanceof Error ? reason : new Error(reason ? String(reason) : "Unknown Error");
        const emptyResponseFields = {
          readyState: 4,
          status: 0,
          statusText: "",
          responseHeaders: "",
          responseText: "",
          response: null,
        };
        const event = Object.assign(error, emptyResponseFields, { error: error.message, context: details.context });
        // The error's name picks the listener. An abort without `onabort`, or a timeout without
        // `ontimeout`, falls back to `onerror`.
        const specificListener = { AbortError: details.onabort, TimeoutError: details.ontimeout }[error.name];
        const listener = specificListener ?? details.onerror;
        callListener(listener, event);
        callListener(details.onloadend, event);
        // Rejects just when no listener was there to take the error; otherwise the promise
        // resolves with undefined.
        if (!listener) throw event;
        return undefined;
      },
    );
    return { finished, abort: () => abortController.abort(new DOMException("Request aborted", "AbortError")) };
  };
}
