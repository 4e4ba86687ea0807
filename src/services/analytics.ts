import { platform } from "../platform/platform.ts";
import { runFlags } from "../utils/run_flags.ts";
import { unawaited } from "../utils/unawaited.ts";

/** Sends usage statistics, once the cloud services have started. */
export const analytics = {
  event(name: string, fields: Record<string, string | number> = {}) {
    if (runFlags.cloudServicesReady) unawaited(platform().telemetry.event(name, fields), "analytics");
  },
  userProperty(name: string, value: string) {
    if (runFlags.cloudServicesReady) unawaited(platform().telemetry.userProperty(name, value), "analytics");
  },
  screen(name: string) {
    if (runFlags.cloudServicesReady) unawaited(platform().telemetry.screen(name), "analytics");
  },
};
