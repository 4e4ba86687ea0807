import type { Awards } from "../../src/platform/awards.ts";
import { decodeReplyText, type HttpReply, type HttpRequest } from "../../src/platform/http.ts";
import { PlatformError } from "../../src/platform/platform_error.ts";
import { readJson } from "../../src/utils/exact_json.ts";
import { keepOutOfLogs } from "../../src/utils/log.ts";
import type { HostContext } from "../context.ts";
import { createHttp } from "./http.ts";

interface Session {
  cookie: string;
  csrfToken: string;
}

const cookiePattern = /^\s*([^=;]+=[^;]*)/;

/**
 * Returns the website's JSON. Undefined: the website refused the request or sent an HTML page, as the session has
 * ended.
 */
function parseReply(reply: HttpReply): string | undefined {
  if (reply.status >= 400) return undefined;
  const text = decodeReplyText(reply);
  try {
    readJson(text);
    return text;
  } catch {
    return undefined;
  }
}

export function createAwards(context: HostContext): Awards {
  const http = createHttp(context);
  const site = context.config.client.services.ovik;
  const { awards: credentials } = context.config;
  let session: Promise<Session> | undefined;
  /** API key of the player to whom the session belongs. */
  let sessionKey = "";
  /** Resolves when all pins have been changed. A client that reloads meanwhile then gets a list with the changes. */
  let pendingPins: Promise<unknown> = Promise.resolve();

  async function signIn(key: string): Promise<Session> {
    if (!site || !credentials) throw new PlatformError("notConfigured", "The awards are switched off");
    const basic = Buffer.from(`${credentials.user}:${credentials.password}`).toString("base64");
    for (const secret of [basic, credentials.password, key]) keepOutOfLogs(secret);
    const headers = { authorization: `Basic ${basic}`, referer: site, "api-key": key };
    const { status, cookies } = await http.request({ url: `${site}/api/v1/auth/`, headers, openMs: 15_000 });
    if (status === 400) throw new PlatformError("refused", "The site doesn't know this player");
    const pairs = cookies.flatMap((cookie) => cookiePattern.exec(cookie)?.[1] ?? []);
    for (const pair of pairs) keepOutOfLogs(pair.slice(pair.indexOf("=") + 1));
    const guard = pairs.find((pair) => /^csrf/i.test(pair)) ?? pairs[0] ?? "";
    return { cookie: pairs.join("; "), csrfToken: guard.slice(guard.indexOf("=") + 1) };
  }

  /** Returns the session of the player with this API key. Players never share a session. */
  function sessionOf(key: string): Promise<Session> {
    if (!session || sessionKey !== key) {
      sessionKey = key;
      const newSession = signIn(key);
      session = newSession;
      newSession.catch(() => {
        if (session === newSession) session = undefined;
      });
    }
    return session;
  }

  async function sendWithSession(key: string, request: (session: Session) => HttpRequest): Promise<string> {
    const send = async () => parseReply(await http.request(request(await sessionOf(key))));
    const firstReply = await send();
    if (firstReply !== undefined) return firstReply;
    // The session ends after some weeks. A new one is opened and the request repeated.
    session = undefined;
    const secondReply = await send();
    if (secondReply === undefined) throw new PlatformError("other", "The site's answer can't be read");
    return secondReply;
  }

  return {
    async list(key) {
      await pendingPins;
      return sendWithSession(key, ({ cookie }) => ({
        url: `${site}/awards/`,
        headers: { referer: `${site}`, cookie },
        openMs: 25_000,
      }));
    },
    togglePin(key, awardId) {
      const reply = sendWithSession(key, ({ cookie, csrfToken }) => ({
        method: "POST",
        url: `${site}/awards/pin/`,
        headers: { referer: `${site}`, cookie, "X-CSRFToken": csrfToken },
        body: `{"awardId": ${JSON.stringify(awardId)}}`,
        openMs: 15_000,
      }));
      pendingPins = Promise.allSettled([pendingPins, reply]);
      return reply;
    },
    async signOut() {
      session = undefined;
    },
  };
}
