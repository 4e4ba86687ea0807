import { log } from "../../src/utils/log.ts";
import { createSecure } from "../services/secure_file.ts";
import { cookiesOf, deleteCookie, deleteFromCopy, setCookie } from "./cookies.ts";
import type { Engine, Running } from "./engine.ts";

// The player's session on the game's website. It lies with the passwords and never reaches the app's page.

const name = "PHPSESSID";
const key = "kuvo_webViewSessionCookie";

const siteOf = ({ context }: Engine) => context.config.page.gameSite;

const sessionsIn = async ({ chromium }: Running, site: string) =>
  (await cookiesOf(chromium, site)).filter((cookie) => cookie.name === name);

/** However many places hold one: else an old one would count beside the new. */
async function logOut(running: Running, site: string) {
  const sessions = await sessionsIn(running, site);
  for (const session of sessions) await deleteCookie(running.chromium, site, session);
  return sessions[0];
}

export async function keepSession(engine: Engine) {
  const [session] = await sessionsIn(await engine.start(), siteOf(engine));
  if (session) await createSecure(engine.context).set(key, session.value);
}

/** Without a kept session the browser's own stays. */
export async function restoreSession(engine: Engine, inClear = "") {
  const secure = createSecure(engine.context);
  if (inClear !== "") await secure.set(key, inClear);
  const value = await secure.get(key);
  if (!value) return;
  const site = siteOf(engine);
  const running = await engine.start();
  const former = await logOut(running, site);
  // Scripts in the page have no business with the session, unless the game itself lets them read it.
  const { secure: isSecure, httpOnly, sameSite } = former ?? { secure: site.startsWith("https:"), httpOnly: true };
  // Under another domain it would stay beside the one of the next login, and the game would go by the older.
  const domain = former?.domain ?? new URL(site).hostname;
  const cookie = { name, value, domain, path: "/", secure: isSecure, httpOnly, sameSite };
  await setCookie(running.chromium, site, cookie);
  log("The session cookie was restored");
}

export const forgetSession = ({ context }: Engine) => createSecure(context).delete(key);

export async function endSession(engine: Engine) {
  await forgetSession(engine);
  const running = await engine.running?.catch(() => undefined);
  if (!running) return deleteFromCopy(engine.context.folder, name, new URL(siteOf(engine)));
  await logOut(running, siteOf(engine));
  // Else a crash right now would bring it back.
  await running.cookies.save();
}
