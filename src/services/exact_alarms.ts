import { platform } from "../platform/platform.ts";
import { currentRunInfo } from "../utils/current_run_info.ts";
import { errorText, log } from "../utils/log.ts";
import { prefs } from "./prefs.ts";

/** The types of reminder that the user can choose. Settings store the index in this list. */
export const allNotificationTypes = ["notification", "alarm", "timer"] as const;
export type NotificationType = (typeof allNotificationTypes)[number];

export interface AlarmPermissionDialogSettings {
  /** Whether to ask for permission to set exact alarms: 0 = not asked yet, 1 = ask again next time, 2 = never again. */
  exactPermissionDialogShownAndroid: number;
}

let showExplanationDialog: ((settings: AlarmPermissionDialogSettings) => Promise<void>) | undefined;

/**
 * Sets the function that shows the dialog about exact alarms. The dialog stores the user's choice and resolves when it
 * is closed.
 */
export function setAlarmPermissionsDialog(dialog: typeof showExplanationDialog) {
  showExplanationDialog = dialog;
}

/**
 * Checks whether exact alarms are allowed, and stores the result in `currentRunInfo`. The first call without
 * permission requests it; later calls show a dialog that explains it, until the user has given a final answer. Must be
 * called before any reminder is scheduled.
 */
export async function assessExactAlarmsPermissionsAndroid(settings: AlarmPermissionDialogSettings) {
  const { notifications } = platform();
  currentRunInfo.exactAlarmsAllowed = (await notifications.canScheduleExact()) ?? false;
  if (currentRunInfo.exactAlarmsAllowed) return;
  if (settings.exactPermissionDialogShownAndroid === 0) {
    currentRunInfo.exactAlarmsAllowed = (await notifications.requestExactAlarms()) ?? false;
    settings.exactPermissionDialogShownAndroid = 1;
  } else if (settings.exactPermissionDialogShownAndroid === 1) {
    await showExplanationDialog?.(settings);
  }
}

/** Describes the alarm for an event of the dashboard, such as "energy". */
export interface AlarmKitProfileDescriptor {
  id: string;
  title: string;
  tag: string;
}

const alarmTitlesByEvent: Record<string, string> = {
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
/** Events whose alarm id doesn't end with the event's own name. */
const irregularAlarmIdSuffixes: Record<string, string> = { rankedWar: "ranked_war", raceStart: "race_start" };
const getOwnPropertyValue = (texts: Record<string, string>, key: string) =>
  Object.hasOwn(texts, key) ? texts[key] : undefined;

/** Describes and cancels alarms that the device rings by itself. */
export const AlarmKitServiceIos = {
  /** Returns the alarm's id, title and tag for an event of the dashboard. */
  profileDescriptor: (key: string): AlarmKitProfileDescriptor => ({
    id: `profile_${getOwnPropertyValue(irregularAlarmIdSuffixes, key) ?? key}`,
    title: getOwnPropertyValue(alarmTitlesByEvent, key) ?? "Alarm",
    tag: key === "travel" ? key : `profile:${key}`,
  }),

  /** Cancels an alarm. Errors are logged; the stored details of an alarm that couldn't be cancelled are kept. */
  async cancelAlarm(id: string) {
    try {
      await platform().alarms.cancelAlarm(id);
      await prefs.removeIosAlarmMetadata(id);
    } catch (error) {
      log(`⏰ Error canceling alarm: ${errorText(error)}`, "AlarmKit");
    }
  },
};
