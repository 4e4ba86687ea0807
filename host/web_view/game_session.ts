import { log } from "../../src/utils/log.ts";
import { getPrivateFileSecretStore } from "../services/secure_store.ts";
import { deleteCookie, deleteCookieFromBackup, getCookies, setCookie } from "./cookies.ts";
import type { Engine, EngineRun } from "./engine.ts";

// Saves the user's session on the game's website in the secret store, and never sends it to the client.

const sessionCookieName = "PHPSESSID";
const storedSessionKey = "kuvo_webViewSessionCookie";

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
  const [session] = await findSessionCookies(await engine.getOrStartRun(), getGameSiteUrl(engine));
  if (session) await getPrivateFileSecretStore(engine.hostContext).set(storedSessionKey, session.value);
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
  // Hides the cookie from scripts of web pages, unless the game's own cookie was visible to them.
  const {
    secure: isSecure,
    httpOnly,
    sameSite,
  } = formerCookie ?? { secure: siteUrl.startsWith("https:"), httpOnly: true };
  // Uses the same domain as the game. With another one, the cookie would stay beside that of the next login, and the
  // game would use the older.
  const domain = formerCookie?.domain ?? new URL(siteUrl).hostname;
  const cookie = {
    name: sessionCookieName,
    value: sessionValue,
    domain,
    path: "/",
    secure: isSecure,
    httpOnly,
    sameSite,
  };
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
