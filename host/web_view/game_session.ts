import type { Cookie } from "../../src/platform/web_views.ts";
import { log } from "../../src/utils/log.ts";
import { getPrivateFileSecretStore } from "../services/secure_store.ts";
import { deleteCookie, deleteCookieFromBackup, getCookies, setCookie } from "./cookies.ts";
import type { Engine, EngineRun } from "./engine.ts";

// Saves the user's session on the game's website in the secret store, and never sends it to the client.

const sessionCookieName = "PHPSESSID";
const storedSessionKey = "kuvo_webViewSessionCookie";
/** Key for the cookie's domain and other attributes as JSON. */
const storedAttributesKey = "kuvo_webViewSessionCookieAttributes";

type SessionAttributes = Omit<Cookie, "name" | "value" | "expiresMs">;

const getGameSiteUrl = ({ hostContext }: Engine) => hostContext.config.client.gameSite;

const findSessionCookies = async ({ chromium }: EngineRun, site: string) =>
  (await getCookies(chromium, site)).filter((cookie) => cookie.name === sessionCookieName);

/**
 * Deletes all session cookies of a site and returns the first. With a remaining old one, the game could ignore a new
 * session.
 */
async function deleteAllSessionCookiesAndReturnOne(engineRun: EngineRun, site: string) {
  const sessionCookies = await findSessionCookies(engineRun, site);
  for (const session of sessionCookies) await deleteCookie(engineRun.chromium, site, session);
  return sessionCookies[0];
}

export async function storeGameSession(engine: Engine) {
  const siteUrl = getGameSiteUrl(engine);
  const engineRun = await engine.getOrStartRun();
  const secretStore = getPrivateFileSecretStore(engine.hostContext);
  const sessionCookies = await findSessionCookies(engineRun, siteUrl);
  const isDomainUnknown = (await secretStore.get(storedAttributesKey)) === null;
  const storedValue = await secretStore.get(storedSessionKey);
  const isPossiblyGuessed = ({ value, domain }: Cookie) =>
    isDomainUnknown && value === storedValue && domain === new URL(siteUrl).hostname;
  const session = sessionCookies.find((cookie) => !isPossiblyGuessed(cookie));
  if (!session) return;
  // Deletes a restored cookie that has turned out to have the wrong domain, as the game would ignore the newer session.
  for (const cookie of sessionCookies.filter(isPossiblyGuessed))
    await deleteCookie(engineRun.chromium, siteUrl, cookie);
  const { name: _name, value, expiresMs: _expiresMs, ...attributes } = session;
  await secretStore.setOrDeleteSecrets({
    [storedSessionKey]: value,
    [storedAttributesKey]: JSON.stringify(attributes),
  });
}

/**
 * Restores the saved session in the browser. `newSessionValue` is saved first, unless it is empty. If no session is
 * saved, the browser keeps its current one.
 */
export async function restoreGameSession(engine: Engine, newSessionValue = "") {
  const secretStore = getPrivateFileSecretStore(engine.hostContext);
  if (newSessionValue !== "") await secretStore.set(storedSessionKey, newSessionValue);
  const sessionValue = await secretStore.get(storedSessionKey);
  if (!sessionValue) return;
  const siteUrl = getGameSiteUrl(engine);
  const engineRun = await engine.getOrStartRun();
  const formerCookie = await deleteAllSessionCookiesAndReturnOne(engineRun, siteUrl);
  const storedAttributes = await secretStore.get(storedAttributesKey);
  // Uses the same domain as the game. With another one, the cookie would stay beside that of the next login, and the
  // game would use the older. Older versions and backups have stored only the value: the domain is then a guess.
  const attributes: SessionAttributes = (storedAttributes && JSON.parse(storedAttributes)) ??
    formerCookie ?? {
      domain: new URL(siteUrl).hostname,
      path: "/",
      secure: siteUrl.startsWith("https:"),
      // Hides the cookie from scripts of web pages.
      httpOnly: true,
    };
  const cookie = { ...attributes, name: sessionCookieName, value: sessionValue, expiresMs: undefined };
  await setCookie(engineRun.chromium, siteUrl, cookie);
  log("The session cookie was restored");
}

export const deleteStoredGameSessionCopy = ({ hostContext }: Engine) =>
  getPrivateFileSecretStore(hostContext).delete(storedSessionKey);

export async function endAndForgetGameSession(engine: Engine) {
  await deleteStoredGameSessionCopy(engine);
  const engineRun = await engine.currentRunPromise?.catch(() => undefined);
  if (!engineRun)
    return deleteCookieFromBackup(engine.hostContext.folder, sessionCookieName, new URL(getGameSiteUrl(engine)));
  await deleteAllSessionCookiesAndReturnOne(engineRun, getGameSiteUrl(engine));
  // Saves the backup of the cookies at once, as a crash would otherwise restore the session.
  await engineRun.cookieBackup.save();
}
