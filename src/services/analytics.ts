import { platform } from "../platform/platform.ts";
import { runFlags } from "../utils/run_flags.ts";
import { unawaited } from "../utils/unawaited.ts";

/** Sends usage statistics, once the cloud services have started. */
export const analytics = {
  logEvent(name: string, fields: Record<string, string | number> = {}) {
    if (runFlags.cloudServicesReady) unawaited(platform().telemetry.logEvent(name, fields), "analytics");
  },
  setUserProperty(name: string, value: string) {
    if (runFlags.cloudServicesReady) unawaited(platform().telemetry.setUserProperty(name, value), "analytics");
  },
  logScreenView(name: string) {
    if (runFlags.cloudServicesReady) unawaited(platform().telemetry.logScreenView(name), "analytics");
  },
};
