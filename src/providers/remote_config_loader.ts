import { runHookInAllFeatures } from "../config/features.ts";
import { the } from "../config/registry.ts";
import { platform } from "../platform/platform.ts";
import { prefs } from "../services/prefs.ts";
import { currentRunInfo } from "../utils/current_run_info.ts";
import { errorText, log } from "../utils/log.ts";
import { parseBoolean } from "../utils/parse_boolean.ts";
import { unawaited } from "../utils/unawaited.ts";
import { remoteConfigDefaultsAndKeys } from "./setting_fields.ts";
import { enqueueUpdateOffer } from "./start_up_dialogs.ts";

const minFetchIntervalSeconds = 86_400;

/** Default texts for keys that remote configuration doesn't contain. */
const textsForMissingConfigKeys: Record<string, string> = {
  use_browser_cache: "user",
  revive_wolverines: "1 million or 1 Xanax",
  revive_midnight: "1.8 million or 2 Xanax",
  revive_nuke: "1.8 million or 2 Xanax",
  revive_uhc: "1.8 million or 2 Xanax",
  revive_wtf: "1.8 million or 2 Xanax",
  revive_combat_ready: "1.5 million or 2 Xanax",
};

/**
 * Copies the values of remote configuration into settings and features, after the first fetch and after every live
 * change.
 */
export class RemoteConfigLoader {
  /** Applies the cloud's current values, at most a day old, and again after every change. */
  loadAndListen() {
    if (!platform().config.hasCloud) return;
    platform().on("remoteConfig", (values) => this.applyConfigValues(values));
    unawaited(this._fetchAndApplyConfig(), "remote configuration");
  }

  private async _fetchAndApplyConfig() {
    const { remoteConfig } = platform();
    const values = await remoteConfig.getValuesNoOlderThanSeconds(minFetchIntervalSeconds).catch((error) => {
      log(`Remote configuration: ${errorText(error)}`);
      // Uses the last known values while the server can't be reached.
      return remoteConfig.getValues();
    });
    this.applyConfigValues(values);
  }

  applyConfigValues(values: Record<string, string>) {
    try {
      const settings = the("SettingsProvider") as unknown as Record<string, unknown>;
      for (const [field, [defaultValue, key]] of Object.entries(remoteConfigDefaultsAndKeys)) {
        settings[field] =
          typeof defaultValue === "boolean"
            ? parseBoolean(values[key], true)
            : (values[key] ?? textsForMissingConfigKeys[key] ?? "");
      }
      currentRunInfo.apiV2LegacyRequests = values.apiV2LegacyRequests ?? "";
      unawaited(
        prefs.setKuvoConnectivityCheck(parseBoolean(values.kuvo_connectivity_check, false)),
        "connectivity check",
      );
      unawaited(prefs.setAuthRecoveryEnabledRC(parseBoolean(values.auth_recovery_enabled, true)), "auth recovery");
      unawaited(enqueueUpdateOffer(), "update offer");
      unawaited(runHookInAllFeatures("onRemoteConfigLoaded", values), "remote configuration");
    } catch (error) {
      log(`Error updating Remote Config values: ${errorText(error)}`);
    }
  }
}
