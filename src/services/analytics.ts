import { platform } from "../platform/platform.ts";
import { currentRunInfo } from "../utils/current_run_info.ts";
import { unawaited } from "../utils/unawaited.ts";

/** Sends usage statistics. Does nothing before the cloud services have started. */
export const analytics = {
  logEvent(name: string, fields: Record<string, string | number> = {}) {
    if (currentRunInfo.cloudServicesReady) unawaited(platform().telemetry.logEvent(name, fields), "analytics");
  },
  setUserProperty(name: string, value: string) {
    if (currentRunInfo.cloudServicesReady) unawaited(platform().telemetry.setUserProperty(name, value), "analytics");
  },
  logScreenView(name: string) {
    if (currentRunInfo.cloudServicesReady) unawaited(platform().telemetry.logScreenView(name), "analytics");
  },
};
