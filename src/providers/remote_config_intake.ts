import { tellFeatures } from "../config/features.ts";
import { the } from "../config/registry.ts";
import { platform } from "../platform/platform.ts";
import { prefs } from "../services/prefs.ts";
import { isOn } from "../utils/is_on.ts";
import { errorText, log } from "../utils/log.ts";
import { runFlags } from "../utils/run_flags.ts";
import { unawaited } from "../utils/unawaited.ts";
import { remoteRows } from "./settings_rows.ts";
import { offerUpdate } from "./start_up_dialogs.ts";

const fetchEverySeconds = 86_400;

/** What holds where the server says nothing. */
const texts: Record<string, string> = {
  use_browser_cache: "user",
  revive_wolverines: "1 million or 1 Xanax",
  revive_midnight: "1.8 million or 2 Xanax",
  revive_nuke: "1.8 million or 2 Xanax",
  revive_uhc: "1.8 million or 2 Xanax",
  revive_wtf: "1.8 million or 2 Xanax",
  revive_combat_ready: "1.5 million or 2 Xanax",
};

/** Hands the server's switches and texts to whoever holds them, at the first fetch and at every live change. */
export class RemoteConfigIntake {
  start() {
    platform().on("remoteConfig", (values) => this.apply(values));
    unawaited(this._fetch(), "remote configuration");
  }

  private async _fetch() {
    const { remoteConfig } = platform();
    const values = await remoteConfig.fetch(fetchEverySeconds).catch((error) => {
      log(`Remote configuration: ${errorText(error)}`);
      // What the server said last goes on while it can't be reached.
      return remoteConfig.values();
    });
    this.apply(values);
  }

  apply(values: Record<string, string>) {
    try {
      const settings = the("SettingsProvider") as unknown as Record<string, unknown>;
      for (const [field, [start, key]] of Object.entries(remoteRows)) {
        settings[field] = typeof start === "boolean" ? isOn(values[key], true) : (values[key] ?? texts[key] ?? "");
      }
      runFlags.apiV2LegacyRequests = values.apiV2LegacyRequests ?? "";
      unawaited(prefs.setKuvoConnectivityCheck(isOn(values.kuvo_connectivity_check, false)), "connectivity check");
      unawaited(prefs.setAuthRecoveryEnabledRC(isOn(values.auth_recovery_enabled, true)), "auth recovery");
      unawaited(offerUpdate(), "update offer");
      unawaited(tellFeatures("configured", values), "remote configuration");
    } catch (error) {
      log(`Error updating Remote Config values: ${errorText(error)}`);
    }
  }
}
