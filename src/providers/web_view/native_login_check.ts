import { find, the } from "../../config/registry.ts";
import { platform } from "../../platform/platform.ts";
import { clock } from "../../utils/clock.ts";
import { errorText, log, withoutSecrets } from "../../utils/log.ts";
import { runFlags } from "../../utils/run_flags.ts";
import { showBrowserToast, toastColors } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { isOnGameSite } from "./game_address.ts";

const hourMs = 3_600_000;
const failuresBeforeErasing = 3;

export const hasNativeLogin = () => (find("NativeUserProvider")?.playerLastLoginMethod ?? "none") !== "none";

/**
 * Renews the player's native login before a page of the game opens, at most every seven hours. The page opens whatever
 * comes of it.
 */
export async function assessNativeAuth(url: string) {
  if (!hasNativeLogin()) {
    log("No native user enabled, skipping auth!");
    return;
  }
  // An attack can't wait.
  if (!isOnGameSite(url) || url.includes("page.php?sid=attack&user")) return;
  const [auth, user] = [the("NativeAuthProvider"), the("NativeUserProvider")];
  if (Math.floor(clock.since(auth.lastAuthRedirect) / hourMs) <= 6) return;
  log("Entering auth process!");
  auth.lastAuthRedirect = clock.now();
  log("Getting auth URL!");
  const request = { playerId: the("UserController").playerId, sToken: user.playerSToken };
  const reply = await auth.requestZendraRecurrentInitData(request).catch((error) => {
    log(`Auth URL catch: ${errorText(error)}`);
    return { success: false, retryable: false, message: "", statusCode: null, authUrl: "" };
  });
  if (reply.success) {
    auth.authErrorCount = 0;
    return;
  }
  // The next opening tries again.
  setTimeout(() => {
    auth.lastAuthRedirect = 0;
  }, 2000);
  if (reply.retryable) {
    const line = `Transient native auth error: ${reply.message} (status: ${reply.statusCode ?? "n/a"})`;
    if (runFlags.cloudServicesReady) unawaited(platform().telemetry.crashLine(withoutSecrets(line)), "crash line");
    return;
  }
  if (auth.authErrorCount < failuresBeforeErasing) {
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
