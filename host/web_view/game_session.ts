import { log } from "../../src/utils/log.ts";
import { getSecureStore } from "../services/secure_store.ts";
import { deleteCookie, deleteFromCopy, getCookies, setCookie } from "./cookies.ts";
import type { Engine, EngineRun } from "./engine.ts";

// Saves the user's session on the game's website in the secure store, and never sends it to the client.

const cookieName = "PHPSESSID";
const storageKey = "kuvo_webViewSessionCookie";

const getGameSite = ({ context }: Engine) => context.config.client.gameSite;

const findSessionCookies = async ({ chromium }: EngineRun, site: string) =>
  (await getCookies(chromium, site)).filter((cookie) => cookie.name === cookieName);

/**
 * Deletes all session cookies of a site and returns the first. With a remaining old one, the game could ignore a new
 * session.
 */
async function deleteSessionCookies(running: EngineRun, site: string) {
  const sessions = await findSessionCookies(running, site);
  for (const session of sessions) await deleteCookie(running.chromium, site, session);
  return sessions[0];
}

export async function keepSession(engine: Engine) {
  const [session] = await findSessionCookies(await engine.start(), getGameSite(engine));
  if (session) await getSecureStore(engine.context).set(storageKey, session.value);
}

/** Restores the saved session. If none is saved, the browser keeps its current one. */
export async function restoreSession(engine: Engine, newValue = "") {
  const secure = getSecureStore(engine.context);
  if (newValue !== "") await secure.set(storageKey, newValue);
  const value = await secure.get(storageKey);
  if (!value) return;
  const site = getGameSite(engine);
  const running = await engine.start();
  const former = await deleteSessionCookies(running, site);
  // Hides the cookie from scripts of web pages, unless the game's own cookie was visible to them.
  const { secure: isSecure, httpOnly, sameSite } = former ?? { secure: site.startsWith("https:"), httpOnly: true };
  // Uses the same domain as the game. With another one, the cookie would stay beside that of the next login, and the
  // game would use the older.
  const domain = former?.domain ?? new URL(site).hostname;
  const cookie = { name: cookieName, value, domain, path: "/", secure: isSecure, httpOnly, sameSite };
  await setCookie(running.chromium, site, cookie);
  log("The session cookie was restored");
}

export const forgetSession = ({ context }: Engine) => getSecureStore(context).delete(storageKey);

export async function endSession(engine: Engine) {
  await forgetSession(engine);
  const running = await engine.currentRun?.catch(() => undefined);
  if (!running) return deleteFromCopy(engine.context.folder, cookieName, new URL(getGameSite(engine)));
  await deleteSessionCookies(running, getGameSite(engine));
  // Saves the copy of the cookies at once, as a crash would otherwise restore the session.
  await running.cookies.save();
}
