import { platform } from "../platform/platform.ts";
import { errorText, log } from "../utils/log.ts";
import { runFlags } from "../utils/run_flags.ts";
import { prefs } from "./prefs.ts";

/** How the player wants to be reminded of a timed event; stored by its place in this list. */
export const notificationTypes = ["notification", "alarm", "timer"] as const;
export type NotificationType = (typeof notificationTypes)[number];

/** How far the app has gone in asking for exact alarms: 0 not at all, 1 asked once, 2 never ask again. */
export interface ExactAlarmSettings {
  exactPermissionDialogShownAndroid: number;
}

let explain: ((settings: ExactAlarmSettings) => Promise<void>) | undefined;

/** The dialog that explains exact alarms. It stores the player's answer in the settings and resolves once closed. */
export function setAlarmPermissionsDialog(dialog: typeof explain) {
  explain = dialog;
}

/** Every scheduler calls it first: it finds out whether exact alarms are allowed, asks once and reminds once. */
export async function assessExactAlarmsPermissionsAndroid(settings: ExactAlarmSettings) {
  const { notifications } = platform();
  runFlags.exactAlarmsAllowed = (await notifications.canScheduleExact()) ?? false;
  if (runFlags.exactAlarmsAllowed) return;
  if (settings.exactPermissionDialogShownAndroid === 0) {
    runFlags.exactAlarmsAllowed = (await notifications.requestExactAlarms()) ?? false;
    settings.exactPermissionDialogShownAndroid = 1;
  } else if (settings.exactPermissionDialogShownAndroid === 1) {
    await explain?.(settings);
  }
}

export interface AlarmKitProfileDescriptor {
  id: string;
  title: string;
  tag: string;
}

const profileTitles: Record<string, string> = {
  travel: "Travel alarm",
  energy: "Energy alarm",
  nerve: "Nerve alarm",
  life: "Life alarm",
  drugs: "Drugs cooldown alarm",
  medical: "Medical cooldown alarm",
  booster: "Booster cooldown alarm",
  hospital: "Hospital release alarm",
  jail: "Jail release alarm",
  rankedWar: "Ranked war alarm",
  raceStart: "Race start alarm",
};
const oddIds: Record<string, string> = { rankedWar: "ranked_war", raceStart: "race_start" };
const ofOwn = (table: Record<string, string>, key: string) => (Object.hasOwn(table, key) ? table[key] : undefined);

/** The alarms that the device keeps by itself. */
export const AlarmKitServiceIos = {
  /** How the alarm of that dashboard event is named. */
  profileDescriptor: (key: string): AlarmKitProfileDescriptor => ({
    id: `profile_${ofOwn(oddIds, key) ?? key}`,
    title: ofOwn(profileTitles, key) ?? "Alarm",
    tag: key === "travel" ? key : `profile:${key}`,
  }),

  /** Never fails for its caller; an alarm that couldn't be cancelled keeps what is stored about it. */
  async cancelAlarm(id: string) {
    try {
      await platform().alarms.cancel(id);
      await prefs.removeIosAlarmMetadata(id);
    } catch (error) {
      log(`⏰ Error canceling alarm: ${errorText(error)}`, "AlarmKit");
    }
  },
};
