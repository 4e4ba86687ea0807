import type { AwardsWebsite } from "../../src/platform/awards.ts";
import { decodeReplyText, type HttpReply, type HttpRequest } from "../../src/platform/http.ts";
import { PlatformError } from "../../src/platform/platform_error.ts";
import { readJson } from "../../src/utils/exact_json.ts";
import { keepOutOfLogs } from "../../src/utils/log.ts";
import type { HostContext } from "../context.ts";
import { createHttpService } from "./http.ts";

interface AwardsWebsiteSession {
  /** Base URL of the website after a redirect to its right host. The website checks it as the referrer of changes. */
  siteUrl: string;
  cookie: string;
  csrfToken: string;
}

/** Maximum time for a response. The website calculates hundreds of awards, and a new attempt would begin from zero. */
const maxCalculationMs = 600_000;

const signInPath = "/api/v1/auth/";
const cookiePairPattern = /^\s*([^=;]+=[^;]*)/;

/**
 * Returns the website's JSON. Undefined: the website refused the request or sent an HTML page, as the session has
 * ended.
 */
function getReplyTextIfJson(reply: HttpReply): string | undefined {
  if (reply.status >= 400) return undefined;
  const text = decodeReplyText(reply);
  try {
    readJson(text);
    return text;
  } catch {
    return undefined;
  }
}

export function createAwardsService(context: HostContext): AwardsWebsite {
  const http = createHttpService(context);
  const configuredSiteUrl = context.config.client.serviceUrls.ovik;
  const { awardsLogin: credentials } = context.config;
  let session: Promise<AwardsWebsiteSession> | undefined;
  /** API key of the player to whom the session belongs. */
  let sessionApiKey = "";
  /** Resolves when all pins have been changed. A client that reloads meanwhile then gets a list with the changes. */
  let pendingPinChanges: Promise<unknown> = Promise.resolve();

  async function signIn(key: string): Promise<AwardsWebsiteSession> {
    if (!configuredSiteUrl || !credentials) throw new PlatformError("notConfigured", "The awards are switched off");
    const basicCredentials = Buffer.from(`${credentials.user}:${credentials.password}`).toString("base64");
    for (const secret of [basicCredentials, credentials.password, key]) keepOutOfLogs(secret);
    const headers = { authorization: `Basic ${basicCredentials}`, referer: configuredSiteUrl, "api-key": key };
    const { status, setCookieHeaders, url } = await http.request({
      url: configuredSiteUrl + signInPath,
      headers,
      connectTimeoutMs: 15_000,
    });
    if (status === 400) throw new PlatformError("refused", "The site doesn't know this player");
    if (status === 401 || status === 403) throw new PlatformError("notConfigured", "The site refuses the app's login");
    const cookiePairs = setCookieHeaders.flatMap((cookie) => cookiePairPattern.exec(cookie)?.[1] ?? []);
    for (const pair of cookiePairs) keepOutOfLogs(pair.slice(pair.indexOf("=") + 1));
    const csrfCookie = cookiePairs.find((pair) => /^csrf/i.test(pair)) ?? cookiePairs[0] ?? "";
    const siteUrl = url?.endsWith(signInPath) ? url.slice(0, -signInPath.length) : configuredSiteUrl;
    return { siteUrl, cookie: cookiePairs.join("; "), csrfToken: csrfCookie.slice(csrfCookie.indexOf("=") + 1) };
  }

  /** Returns the session of the player with this API key. Players never share a session. */
  function getSession(key: string): Promise<AwardsWebsiteSession> {
    if (!session || sessionApiKey !== key) {
      sessionApiKey = key;
      const newSession = signIn(key);
      session = newSession;
      newSession.catch(() => {
        if (session === newSession) session = undefined;
      });
    }
    return session;
  }

  async function sendWithSession(
    key: string,
    request: (session: AwardsWebsiteSession) => HttpRequest,
  ): Promise<string> {
    const sendRequest = async () => getReplyTextIfJson(await http.request(request(await getSession(key))));
    const firstReply = await sendRequest();
    if (firstReply !== undefined) return firstReply;
    // Opens a new session and repeats the request, as a session ends after some weeks.
    session = undefined;
    const secondReply = await sendRequest();
    if (secondReply === undefined) throw new PlatformError("other", "The site's answer can't be read");
    return secondReply;
  }

  return {
    async fetchAwardsJson(key) {
      await pendingPinChanges;
      return sendWithSession(key, ({ siteUrl, cookie }) => ({
        url: `${siteUrl}/awards/`,
        headers: { referer: siteUrl, cookie },
        connectTimeoutMs: 25_000,
        timeoutMs: maxCalculationMs,
      }));
    },
    togglePin(key, awardId) {
      const reply = sendWithSession(key, ({ siteUrl, cookie, csrfToken }) => ({
        method: "POST",
        url: `${siteUrl}/awards/pin/`,
        headers: { referer: siteUrl, cookie, "X-CSRFToken": csrfToken },
        body: `{"awardId": ${JSON.stringify(awardId)}}`,
        connectTimeoutMs: 15_000,
      }));
      pendingPinChanges = Promise.allSettled([pendingPinChanges, reply]);
      return reply;
    },
    async signOut() {
      session = undefined;
    },
  };
}
