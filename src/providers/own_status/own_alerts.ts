import { compareStructural, reaction } from "mobx";
import { the } from "../../config/registry.ts";
import type { NotificationChannel } from "../../platform/notifications.ts";
import { AlarmKitServiceIos, type NotificationType, notificationTypes } from "../../services/exact_alarms.ts";
import {
  type ChannelSubject,
  getChannel,
  getReminderChannel,
  type VibrationModifier,
} from "../../services/notification_channels.ts";
import { travelReminderTimes } from "../../services/travel/travel_alert_times.ts";
import { clock } from "../../utils/clock.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { getReminderSettings, type ReminderContent, Reminders } from "../notifications/reminders.ts";
import { getEventTime, getNextAlertLevel, type OwnEventData } from "./event_times.ts";
import {
  getAheadSettingName,
  getKindSettingName,
  type ProfileNotification,
  profileNotificationIds,
} from "./profile_notification.ts";

/** Purpose under which the host stores reminders that the user has set for events of their own. */
export const userSetAlertPurpose = "manual";

type AlertContent = Pick<ReminderContent, "name" | "shortName" | "body" | "icon" | "color"> & {
  /** Name of the notification channel without "Manual ". */
  channelSubject: string;
  /** Body of a discreet notification. Needed where several alerts have the same short name. */
  shortBody: string;
};

const createAlertContent = (
  name: string,
  shortName: string,
  body: string,
  channelSubject: string,
  icon: string,
  color: number,
  shortBody = " ",
): AlertContent => ({
  name,
  shortName,
  body,
  channelSubject,
  icon: `notification_${icon}`,
  color,
  shortBody,
});
const greenColor = 0xff4caf50;
const redColor = 0xfff44336;
const blueColor = 0xff2196f3;
const pinkColor = 0xffe91e63;
const amberColor = 0xffffa726;
const orangeColor = 0xffef6c00;

const alertContents: Record<ProfileNotification, AlertContent> = {
  travel: createAlertContent("Travel", "T", "Arriving at your destination!", "travel", "travel", blueColor),
  energy: createAlertContent("Energy", "E", "Your energy is full!", "energy", "energy", greenColor, "Full"),
  nerve: createAlertContent("Nerve", "N", "Your nerve is full!", "nerve", "nerve", redColor, "Full"),
  life: createAlertContent("Life", "Lf", "Your life is full!", "life", "life", redColor, "Full"),
  hospital: createAlertContent(
    "Hospital",
    "H",
    "You are about to leave the hospital!",
    "hospital",
    "hospital",
    amberColor,
    "App",
  ),
  jail: createAlertContent("Jail", "J", "You are about to leave jail!", "jail", "jail", amberColor),
  drugs: createAlertContent("Drugs", "D", "Your drug cooldown is over!", "drugs", "drugs", pinkColor, "Exp"),
  medical: createAlertContent(
    "Medical",
    "Med",
    "Your medical cooldown is over!",
    "medical",
    "medical",
    pinkColor,
    "Exp",
  ),
  education: createAlertContent("Education", "C", "Your course is complete!", "education", "education", greenColor),
  virus: createAlertContent("Virus", "V", "Your virus is ready!", "virus", "virus", greenColor),
  booster: createAlertContent("Booster", "B", "Your booster cooldown is over!", "booster", "booster", pinkColor, "Exp"),
  rankedWar: createAlertContent("Ranked war", "W", "Your ranked war is about to start!", "war", "war", redColor, "App"),
  raceStart: createAlertContent(
    "Race start",
    "R",
    "Your race is about to start!",
    "race start",
    "racing",
    orangeColor,
    "Start",
  ),
};

/** Returns the notification channel. Education and virus aren't among the standard channels. */
const getAlertChannel = (subject: string, vibration: VibrationModifier): NotificationChannel =>
  subject === "education" || subject === "virus"
    ? getReminderChannel(subject, vibration)
    : getChannel(`Manual ${subject}` as ChannelSubject, vibration);

const ownEventNames = Object.keys(profileNotificationIds) as ProfileNotification[];
const findEventById = (subject: number) => ownEventNames.find((event) => profileNotificationIds[event] === subject)!;

/** Returns how many seconds before the event the user wants the reminder. */
function getSecondsAhead(event: ProfileNotification, kind: NotificationType): number {
  const settings = the("SettingsProvider");
  switch (event) {
    case "travel": {
      const code = settings[getAheadSettingName(event, kind)];
      if (kind === "alarm") return travelReminderTimes.getAlarmLeadMinutes(code) * 60;
      return kind === "timer"
        ? travelReminderTimes.getTimerLeadSeconds(code)
        : travelReminderTimes.getNotificationLeadSeconds(code);
    }
    case "hospital":
    case "jail":
    case "rankedWar":
    case "raceStart":
      return settings[getAheadSettingName(event, kind)] * (kind === "alarm" ? 60 : 1);
    default:
      return 0;
  }
}

/** Whether the user has hidden an event's line on the dashboard. Events that can't be hidden are missing. */
const isDashboardLineHidden: Partial<Record<ProfileNotification, () => boolean>> = {
  education: () => !the("SettingsProvider").educationBarEnabled,
  virus: () => !the("SettingsProvider").virusBarEnabled,
  rankedWar: () => !the("SettingsProvider").rankedWarsInProfile,
};

/**
 * The user's alerts for events of their own, such as a full bar, a landing or the end of a hospital stay. Each event
 * has its own settings for the kind of alert and for how early the alert comes.
 */
export class OwnAlerts {
  readonly reminders: Reminders;
  private _hasAppliedSettings = false;
  private readonly _getEventData: () => OwnEventData;

  constructor(getEventData: () => OwnEventData) {
    this._getEventData = getEventData;
    this.reminders = new Reminders({
      purpose: userSetAlertPurpose,
      getContent: (subject) => this._getReminderContent(findEventById(subject)),
      getEventTime: (subject) => getEventTime(findEventById(subject), this._getEventData(), clock.now()),
      getPreferredKind: (subject) => the("SettingsProvider")[getKindSettingName(findEventById(subject))],
      getSecondsAhead: (subject, kind) => getSecondsAhead(findEventById(subject), kind),
      canHaveSeveralReminders: (subject) => subject === profileNotificationIds.travel,
      canEndEarly: (subject) => ["hospital", "jail"].includes(findEventById(subject)),
      getAlarmId: (subject) => AlarmKitServiceIos.profileDescriptor(findEventById(subject)).id,
    });
  }

  /** Returns when the event happens, in epoch milliseconds, or null if there is nothing to remind of. */
  getEventTime(event: ProfileNotification): number | null {
    return this.reminders.getEventTime(profileNotificationIds[event]);
  }
  isAlertSet(event: ProfileNotification, type?: NotificationType): boolean {
    return this.reminders.isReminderSet(profileNotificationIds[event], type);
  }
  toggleAlert(event: ProfileNotification, type?: NotificationType): Promise<void> {
    return this.reminders.toggleReminder(profileNotificationIds[event], type);
  }

  /** Reschedules the set alerts whenever the user changes a setting for alerts. Returns a function that ends this. */
  rescheduleOnSettingsChange(): () => void {
    return reaction(getAlertSettings, () => unawaited(this._applySettings(), "alert options"), {
      equals: compareStructural,
    });
  }

  /**
   * Updates the alerts after each fetch from the game. The first call also applies the current settings, because the
   * host may have restarted before the last change reached the alerts.
   */
  async syncWithEvents() {
    if (!this._hasAppliedSettings) {
      this._hasAppliedSettings = true;
      await this._applySettings();
    }
    await this.reminders.syncWithEvents();
  }

  private async _applySettings() {
    await this.reminders.rescheduleAll();
    // Cancels alerts whose line on the dashboard is hidden, because the user could neither see nor cancel them.
    for (const event of ownEventNames)
      if (isDashboardLineHidden[event]?.() && this.isAlertSet(event)) await this.toggleAlert(event);
  }

  private _getReminderContent(event: ProfileNotification): ReminderContent {
    const { channelSubject, shortBody, ...content } = alertContents[event];
    const texts = this._getTitleAndBody(event);
    // Says "full" in the notification only if the alert doesn't come at a lower level that the user has chosen.
    const discreetTexts = { title: content.shortName, body: texts.body === content.body ? shortBody : " " };
    return {
      ...content,
      ...texts,
      discreetTexts,
      payload: event,
      createChannel: (vibration) => getAlertChannel(channelSubject, vibration),
    };
  }

  private _getTitleAndBody(event: ProfileNotification): { title: string; body: string } {
    const { name, body } = alertContents[event];
    const settings = the("SettingsProvider");
    if (event === "travel") return { title: settings.travelNotificationTitle, body: settings.travelNotificationBody };
    const title = `ZENDRA ${name.toUpperCase()}`;
    if (event !== "energy" && event !== "nerve") return { title, body };
    const bar = this._getEventData().profile?.[event];
    const level = bar ? getNextAlertLevel(bar, settings[`${event}NotificationValue`]) : null;
    return { title, body: bar && level !== bar.maximum ? `Your ${event} has reached ${level}!` : body };
  }
}

/** Returns all settings that affect the user's alerts, so that changes can be observed. */
function getAlertSettings() {
  const settings = the("SettingsProvider");
  return [
    ownEventNames.map((event) => [
      settings[getKindSettingName(event)],
      notificationTypes.map((kind) => getSecondsAhead(event, kind)),
      isDashboardLineHidden[event]?.(),
    ]),
    [settings.dedicatedTravelCard, settings.energyNotificationValue, settings.nerveNotificationValue],
    [settings.travelNotificationTitle, settings.travelNotificationBody],
    getReminderSettings(),
  ];
}
