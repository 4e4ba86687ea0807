import { errorText, log, withoutSecrets } from "../utils/log.ts";
import { runFlags } from "../utils/run_flags.ts";
import { platform } from "./platform.ts";

/** Reports a caught error. Does nothing until the cloud services have started, and never fails. */
export function logErrorToCrashlytics(
  message: string,
  error: unknown,
  stack = error instanceof Error ? error.stack : "",
) {
  if (!runFlags.cloudServicesReady) return;
  const report = async () => {
    await platform().telemetry.crashLine(withoutSecrets(message));
    await platform().telemetry.crashReport(withoutSecrets(errorText(error)), withoutSecrets(stack ?? ""));
  };
  report().catch((failure) => log(`Failed to log to Crashlytics: ${errorText(failure)}`));
}

/** Reports something together with what led to it. */
export async function reportWithLines(error: unknown, stack: string, lines: readonly string[], reason?: string) {
  const { telemetry } = platform();
  for (const line of lines) await telemetry.crashLine(withoutSecrets(line));
  await telemetry.crashReport(withoutSecrets(errorText(error)), withoutSecrets(stack), reason);
}

/** What breaks in answer to a tap or a timer is caught by nobody else. */
export function reportUncaught() {
  const report = (error: unknown) => error && logErrorToCrashlytics("KUVO Crash, uncaught", error);
  // Without an error it only says that the browser puts some measuring off.
  window.addEventListener("error", ({ error }) => report(error));
  window.addEventListener("unhandledrejection", ({ reason }) => report(reason));
}
