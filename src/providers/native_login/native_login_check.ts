import { find, the } from "../../config/registry.ts";
import { platform } from "../../platform/platform.ts";
import { clock } from "../../utils/clock.ts";
import { log, redactSecrets } from "../../utils/log.ts";
import { runFlags } from "../../utils/run_flags.ts";
import { showBrowserToast, toastColors } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { isOnGameSite } from "../web_view/game_address.ts";

const hourMs = 3_600_000;
const maxFailuresBeforeErasing = 3;

export const hasNativeLogin = () => find("NativeUserProvider")?.isLoggedIn ?? false;

/**
 * Checks whether the game still accepts the player's login. Runs when a page of the game opens, at most every seven
 * hours.
 */
export async function assessNativeAuth(url: string) {
  await find("NativeUserProvider")?.loaded;
  if (!hasNativeLogin()) {
    log("No native user enabled, skipping auth!");
    return;
  }
  // During an attack the player has no time for messages.
  if (!isOnGameSite(url) || url.includes("page.php?sid=attack&user")) return;
  const [auth, user] = [the("NativeAuthProvider"), the("NativeUserProvider")];
  await auth.loaded;
  const before = auth.lastAuthRedirect;
  // If the time of the last login is 0, the web page itself logs in as soon as it is loaded.
  if (before === 0 || Math.floor(clock.since(before) / hourMs) <= 6) return;
  log("Entering auth process!");
  const now = clock.now();
  auth.lastAuthRedirect = now;
  const reply = await auth.requestZendraRecurrentInitData();
  if (reply.success) {
    auth.authErrorCount = 0;
    return;
  }
  // Lets the next page of the game try again.
  setTimeout(() => {
    if (auth.lastAuthRedirect === now) auth.lastAuthRedirect = before;
  }, 2000);
  // With an untrusted certificate, as in a hotel's network, the response didn't come from the game.
  if (reply.retryable || reply.message === "certificate") {
    const line = `Transient native auth error: ${reply.message} (status: ${reply.statusCode ?? "n/a"})`;
    if (runFlags.cloudServicesReady) unawaited(platform().telemetry.crashLine(redactSecrets(line)), "crash line");
    return;
  }
  if (auth.authErrorCount < maxFailuresBeforeErasing) {
    auth.authErrorCount++;
    const text = "Authentication error, please check your username and password in Settings!";
    showBrowserToast({ text, color: toastColors.red, seconds: 4 });
    return;
  }
  auth.authErrorCount = 0;
  unawaited(user.eraseUserPreferences(), "native login");
  const text =
    "Too many authentication errors, your username and password have been erased in Zendra Kuvo settings as a precaution!";
  showBrowserToast({ text, color: toastColors.red, seconds: 4 });
}
