import type { SettingsStore } from "../../platform/stores.ts";
import { readJson, readJsonObject, writeJson } from "../../utils/exact_json.ts";
import { errorText, log } from "../../utils/log.ts";

/**
 * Completes the copy of the user's alerts that a backup of an older version has brought, and lets the client recover
 * the alerts from it. Older versions didn't store whose copy it is, and stored the watched foreign stocks separately.
 * Does nothing if there is no such copy.
 */
export async function completeAlertsOfOldBackup(settings: SettingsStore) {
  const copyText = await settings.get("_local_user_model_snapshot");
  if (typeof copyText !== "string" || copyText === "") return;
  try {
    const alerts = readJsonObject(copyText);
    if (alerts.hasValue("playerId")) return;
    const profile = readJsonObject(String(await settings.get("kuvo_ownDetails")));
    // Skips the copy of a player who had used the older version before: that kept the copy until it could replace it.
    const name = profile.text("name");
    if (alerts.text("name", name) !== name) return;
    alerts.set("playerId", profile.int("player_id"));
    alerts.set("restockActiveAlerts", readJson(String((await settings.get("kuvo_activeRestocks")) ?? "{}")));
    await settings.putAll([
      ["_local_user_model_snapshot", writeJson(alerts)],
      ["kuvo_alertsToRecover", true],
    ]);
  } catch (error) {
    log(`The alerts of the backup can't be read: ${errorText(error)}`, "Backup");
  }
}
