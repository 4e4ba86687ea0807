import { the } from "../config/registry.ts";
import { asText, int, needed, or, record, text } from "../models/record.ts";
import { platform } from "../platform/platform.ts";
import { DialogQueue } from "../services/dialog_queue.ts";
import { plainAccess, prefs } from "../services/prefs.ts";
import { readJsonObject } from "../utils/exact_json.ts";
import { isOn } from "../utils/is_on.ts";
import { log } from "../utils/log.ts";
import { overReload } from "../utils/over_reload.ts";
import { runFlags } from "../utils/run_flags.ts";

/** The update offer as remote configuration brings it. */
const UpdateOffer = record({ latest_version_code: needed(int), details: or(text, ""), isActive: or(asText, "true") });

function readUpdateOffer(json: string): { version: number; details: string } | null {
  if (json.trim() === "") return null;
  try {
    const { latestVersionCode: version, details, isActive } = UpdateOffer.fromJson(readJsonObject(json));
    if (!isOn(isActive, true)) throw new Error();
    return { version, details };
  } catch {
    log("The update offer can't be read");
    return null;
  }
}

const unreadNews = overReload<true>("kuvo_unreadNews");

/** Puts what a start has to tell into the queue, by importance. */
export async function enqueueStartUpDialogs() {
  const navigation = the("Navigation");
  DialogQueue.startCollectingDialogs();
  if (runFlags.appUpdatedThisRun || unreadNews.get()) {
    unreadNews.set(true);
    const show = async () => {
      await navigation.ask("ChangelogDialog", {});
      unreadNews.set(null);
    };
    DialogQueue.enqueue(show, "Changelog", 100);
  }
}

/** The version in the queue or on screen. */
let offered = 0;

/** Called at each intake of remote configuration: an offer is made until the player has closed it once. */
export async function offerUpdate() {
  const settings = the("SettingsProvider");
  const offer = readUpdateOffer(settings.kuvoUpdateDetailsRC);
  if (!offer || settings.disableUpdateDialog) return;
  if (offer.version <= Number(platform().config.buildNumber)) return;
  if (offer.version <= (await prefs.getKuvoUpdateDialogVersion()) || offer.version === offered) return;
  offered = offer.version;
  const show = async () => {
    await the("Navigation").ask("UpdateDialog", { details: offer.details });
    await prefs.setKuvoUpdateDialogVersion(offer.version);
  };
  DialogQueue.enqueue(show, "Kuvo Update", 90);
}

/** What the server announces is shown until the player has closed it once. */
export async function enqueueAnnouncement() {
  const { cloud } = platform();
  const version = await cloud.readRealtime("announcement/version");
  if (typeof version !== "number" || version <= (await prefs.getAppStatsAnnouncementDialogVersion())) return;
  const text = await cloud.readRealtime("announcement/text");
  if (typeof text !== "string" || text === "") return;
  const show = async () => {
    await the("Navigation").ask("AnnouncementDialog", { text });
    await plainAccess("kuvo_appAnnouncementDialogVersion").write(version);
  };
  DialogQueue.enqueue(show, "Announcement", 50);
}
