import { find, the } from "../../config/registry.ts";
import { platform } from "../../platform/platform.ts";
import { clock } from "../../utils/clock.ts";
import { currentRunInfo } from "../../utils/current_run_info.ts";
import { log, redactSecrets } from "../../utils/log.ts";
import { showBrowserToast, toastPalette } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { isOnGameSite } from "../web_view/game_address.ts";

const hourMs = 3_600_000;
const maxFailuresBeforeErasing = 3;

export const hasNativeLogin = () => find("NativeUserProvider")?.hasStoredLogin ?? false;

/**
 * Checks whether the game still accepts the user's login. Runs when a page of the game opens, at most every seven
 * hours. The user is told about a refusal. After several refusals in a row, the stored login is deleted.
 */
export async function assessNativeAuth(url: string) {
  await find("NativeUserProvider")?.whenLoaded;
  if (!hasNativeLogin()) {
    log("No native user enabled, skipping auth!");
    return;
  }
  // Skips the check on attack pages, where an error message would distract the user.
  if (!isOnGameSite(url) || url.includes("page.php?sid=attack&user")) return;
  const [auth, user] = [the("NativeAuthProvider"), the("NativeUserProvider")];
  await auth.whenLoaded;
  const lastLoginAt = auth.lastAuthRedirect;
  // Skips the check within seven hours of the last login. 0 means that the web page logs the user in by itself when
  // it loads.
  if (lastLoginAt === 0 || Math.floor(clock.getMsSince(lastLoginAt) / hourMs) <= 6) return;
  log("Entering auth process!");
  const checkedAt = clock.now();
  auth.lastAuthRedirect = checkedAt;
  const loginRenewal = await auth.requestZendraRecurrentInitData();
  if (loginRenewal.success) {
    auth.authErrorCount = 0;
    return;
  }
  // Restores the time of the last login after two seconds, so that the next page of the game repeats the failed check.
  setTimeout(() => {
    if (auth.lastAuthRedirect === checkedAt) auth.lastAuthRedirect = lastLoginAt;
  }, 2000);
  // Keeps the login after a transient error or with an untrusted certificate, as in a hotel's network, because the
  // response didn't come from the game.
  if (loginRenewal.retryable || loginRenewal.message === "certificate") {
    const line = `Transient native auth error: ${loginRenewal.message} (status: ${loginRenewal.statusCode ?? "n/a"})`;
    if (currentRunInfo.cloudServicesReady)
      unawaited(platform().telemetry.addCrashLogLine(redactSecrets(line)), "crash line");
    return;
  }
  if (auth.authErrorCount < maxFailuresBeforeErasing) {
    auth.authErrorCount++;
    const text = "Authentication error, please check your username and password in Settings!";
    showBrowserToast({ text, color: toastPalette.red, seconds: 4 });
    return;
  }
  auth.authErrorCount = 0;
  unawaited(user.eraseUserPreferences(), "native login");
  const text =
    "Too many authentication errors, your username and password have been erased in Zendra Kuvo settings as a precaution!";
  showBrowserToast({ text, color: toastPalette.red, seconds: 4 });
}
