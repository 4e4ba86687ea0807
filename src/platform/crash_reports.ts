import { currentRunInfo } from "../utils/current_run_info.ts";
import { errorText, log, redactSecrets } from "../utils/log.ts";
import { platform } from "./platform.ts";

/** Reports a caught error to the cloud. Does nothing until the cloud services have started. Never throws. */
export function logErrorToCrashlytics(
  message: string,
  error: unknown,
  stack = error instanceof Error ? error.stack : "",
) {
  if (!currentRunInfo.cloudServicesReady) return;
  const sendReport = async () => {
    await platform().telemetry.addCrashLogLine(redactSecrets(message));
    await platform().telemetry.sendCrashReport(redactSecrets(errorText(error)), redactSecrets(stack ?? ""));
  };
  sendReport().catch((failure) => log(`Failed to log to Crashlytics: ${errorText(failure)}`));
}

/** Reports an error together with the log lines before it. */
export async function reportErrorWithLog(error: unknown, stack: string, lines: readonly string[], reason?: string) {
  const { telemetry } = platform();
  for (const line of lines) await telemetry.addCrashLogLine(redactSecrets(line));
  await telemetry.sendCrashReport(redactSecrets(errorText(error)), redactSecrets(stack), reason);
}

/** Reports errors that nothing catches, such as those in handlers of taps and timers. */
export function reportUncaughtErrors() {
  const reportError = (error: unknown) => error && logErrorToCrashlytics("KUVO Crash, uncaught", error);
  // Error events without an error object are harmless: the browser has only postponed some layout measurements.
  window.addEventListener("error", ({ error }) => reportError(error));
  window.addEventListener("unhandledrejection", ({ reason }) => reportError(reason));
}
