import { the } from "../config/registry.ts";
import { anyAsText, int, record, required, text, withDefault } from "../models/record.ts";
import { platform } from "../platform/platform.ts";
import { DialogQueue } from "../services/dialog_queue.ts";
import { getRawAccessors, prefs } from "../services/prefs.ts";
import { currentRunInfo } from "../utils/current_run_info.ts";
import { readJsonObject } from "../utils/exact_json.ts";
import { log } from "../utils/log.ts";
import { parseBoolean } from "../utils/parse_boolean.ts";
import { createSessionStorageValue } from "../utils/session_storage_value.ts";

/** The offer to update the app, as remote configuration contains it. */
const UpdateOffer = record({
  latest_version_code: required(int),
  details: withDefault(text, ""),
  isActive: withDefault(anyAsText, "true"),
});

/** Returns null if there is no active offer. */
function parseUpdateOffer(json: string): { version: number; details: string } | null {
  if (json.trim() === "") return null;
  try {
    const { latestVersionCode: version, details, isActive } = UpdateOffer.fromJson(readJsonObject(json));
    if (!parseBoolean(isActive, true)) throw new Error();
    return { version, details };
  } catch {
    log("The update offer can't be read");
    return null;
  }
}

/** True until the user has closed the list of changes after an update. Kept over a reload. */
const changelogUnreadInSessionStorage = createSessionStorageValue<true>("kuvo_unreadNews");

/**
 * Queues the list of changes after an update of the app. Until the user has closed it, a reload shows it again. Also
 * holds back all start-up dialogs for a moment, so that the most important one comes first.
 */
export async function enqueueChangelogAfterUpdate() {
  const navigation = the("Navigation");
  DialogQueue.startCollectingDialogs();
  if (currentRunInfo.appUpdatedThisRun || changelogUnreadInSessionStorage.get()) {
    changelogUnreadInSessionStorage.set(true);
    const showChangelog = async () => {
      await navigation.openDialog("LatestChangesDialog", {});
      changelogUnreadInSessionStorage.set(null);
    };
    DialogQueue.enqueue(showChangelog, "Changelog", 100);
  }
}

/** App version whose update offer has been queued since the client started; 0: none. */
let queuedOfferVersion = 0;

/**
 * Queues the update offer from remote configuration, unless the user has already closed the offer for that version.
 */
export async function enqueueUpdateOffer() {
  const settings = the("SettingsProvider");
  const updateOffer = parseUpdateOffer(settings.kuvoUpdateDetailsRC);
  if (!updateOffer || settings.disableUpdateDialog) return;
  if (updateOffer.version <= Number(platform().config.buildNumber)) return;
  if (updateOffer.version <= (await prefs.getKuvoUpdateDialogVersion()) || updateOffer.version === queuedOfferVersion)
    return;
  queuedOfferVersion = updateOffer.version;
  const showUpdateOffer = async () => {
    await the("Navigation").openDialog("UpdateDialog", { details: updateOffer.details });
    await prefs.setKuvoUpdateDialogVersion(updateOffer.version);
  };
  DialogQueue.enqueue(showUpdateOffer, "Kuvo Update", 90);
}

/** Queues the server's announcement, unless the user has already closed it. */
export async function enqueueAnnouncement() {
  const { cloud, config } = platform();
  if (!config.hasCloudDatabase) return;
  const version = await cloud.readRealtimeValue("announcement/version");
  if (typeof version !== "number" || version <= (await prefs.getAppStatsAnnouncementDialogVersion())) return;
  const text = await cloud.readRealtimeValue("announcement/text");
  if (typeof text !== "string" || text === "") return;
  const showAnnouncement = async () => {
    await the("Navigation").openDialog("AnnouncementDialog", { text });
    await getRawAccessors("kuvo_appAnnouncementDialogVersion").write(version);
  };
  DialogQueue.enqueue(showAnnouncement, "Announcement", 50);
}
