import { compareStructural, reaction } from "mobx";
import { the } from "../../config/registry.ts";
import type { NotificationChannel } from "../../platform/notifications.ts";
import { AlarmKitServiceIos, allNotificationTypes, type NotificationType } from "../../services/exact_alarms.ts";
import {
  type ChannelSubject,
  getChannel,
  getUnlistedReminderChannel,
  type VibrationModifier,
} from "../../services/notification_channels.ts";
import { travelReminderLeadTimes } from "../../services/travel/travel_reminder_times.ts";
import { clock } from "../../utils/clock.ts";
import { unawaited } from "../../utils/unawaited.ts";
import {
  getSettingsAffectingAllReminders,
  type ReminderContent,
  RemindersForEventKind,
} from "../notifications/reminders.ts";
import { type DataForEventTimes, getEventTime, getNextBarLevelForReminder } from "./event_times.ts";
import {
  getNameOfAheadSetting,
  getNameOfNotificationTypeSetting,
  type ProfileNotification,
  profileNotificationIds,
} from "./profile_notification.ts";

/** Purpose under which the host stores reminders for events of the user's own status, such as full energy. */
export const statusReminderPurpose = "manual";

/** Subject of the notification channel. Education and virus have no standard channel. */
type ReminderChannelSubject = ChannelSubject | "education" | "virus";

type OwnReminderContent = Pick<ReminderContent, "eventName" | "discreetName" | "body" | "icon" | "color"> & {
  channelSubject: ReminderChannelSubject;
  /** Body of a discreet notification, e.g. "Full". Missing if the title says enough. */
  discreetBody?: string;
};

// Colours of the notifications, as 0xAARRGGBB.
const greenArgb = 0xff4caf50;
const redArgb = 0xfff44336;
const blueArgb = 0xff2196f3;
const pinkArgb = 0xffe91e63;
const amberArgb = 0xffffa726;
const orangeArgb = 0xffef6c00;

const reminderContents: Record<ProfileNotification, OwnReminderContent> = {
  travel: {
    eventName: "Travel",
    discreetName: "T",
    body: "Arriving at your destination!",
    channelSubject: "Manual travel",
    icon: "notification_travel",
    color: blueArgb,
  },
  energy: {
    eventName: "Energy",
    discreetName: "E",
    body: "Your energy is full!",
    channelSubject: "Manual energy",
    icon: "notification_energy",
    color: greenArgb,
    discreetBody: "Full",
  },
  nerve: {
    eventName: "Nerve",
    discreetName: "N",
    body: "Your nerve is full!",
    channelSubject: "Manual nerve",
    icon: "notification_nerve",
    color: redArgb,
    discreetBody: "Full",
  },
  life: {
    eventName: "Life",
    discreetName: "Lf",
    body: "Your life is full!",
    channelSubject: "Manual life",
    icon: "notification_life",
    color: redArgb,
    discreetBody: "Full",
  },
  hospital: {
    eventName: "Hospital",
    discreetName: "H",
    body: "You are about to leave the hospital!",
    channelSubject: "Manual hospital",
    icon: "notification_hospital",
    color: amberArgb,
    discreetBody: "App",
  },
  jail: {
    eventName: "Jail",
    discreetName: "J",
    body: "You are about to leave jail!",
    channelSubject: "Manual jail",
    icon: "notification_jail",
    color: amberArgb,
  },
  drugs: {
    eventName: "Drugs",
    discreetName: "D",
    body: "Your drug cooldown is over!",
    channelSubject: "Manual drugs",
    icon: "notification_drugs",
    color: pinkArgb,
    discreetBody: "Exp",
  },
  medical: {
    eventName: "Medical",
    discreetName: "Med",
    body: "Your medical cooldown is over!",
    channelSubject: "Manual medical",
    icon: "notification_medical",
    color: pinkArgb,
    discreetBody: "Exp",
  },
  education: {
    eventName: "Education",
    discreetName: "C",
    body: "Your course is complete!",
    channelSubject: "education",
    icon: "notification_education",
    color: greenArgb,
  },
  virus: {
    eventName: "Virus",
    discreetName: "V",
    body: "Your virus is ready!",
    channelSubject: "virus",
    icon: "notification_virus",
    color: greenArgb,
  },
  booster: {
    eventName: "Booster",
    discreetName: "B",
    body: "Your booster cooldown is over!",
    channelSubject: "Manual booster",
    icon: "notification_booster",
    color: pinkArgb,
    discreetBody: "Exp",
  },
  rankedWar: {
    eventName: "Ranked war",
    discreetName: "W",
    body: "Your ranked war is about to start!",
    channelSubject: "Manual war",
    icon: "notification_war",
    color: redArgb,
    discreetBody: "App",
  },
  raceStart: {
    eventName: "Race start",
    discreetName: "R",
    body: "Your race is about to start!",
    channelSubject: "Manual race start",
    icon: "notification_racing",
    color: orangeArgb,
    discreetBody: "Start",
  },
};

const getOwnReminderChannel = (subject: ReminderChannelSubject, vibration: VibrationModifier): NotificationChannel =>
  subject === "education" || subject === "virus"
    ? getUnlistedReminderChannel(subject, vibration)
    : getChannel(subject, vibration);

const allOwnEvents = Object.keys(profileNotificationIds) as ProfileNotification[];
const findEventByNotificationId = (subject: number) =>
  allOwnEvents.find((event) => profileNotificationIds[event] === subject)!;

/** Events whose times only the dashboard fetches. */
const eventsOutsideStatus: readonly ProfileNotification[] = ["education", "virus", "rankedWar"];

/** Returns how many seconds before the event the user wants the reminder. */
function getSecondsAhead(event: ProfileNotification, notificationType: NotificationType): number {
  const settings = the("SettingsProvider");
  switch (event) {
    case "travel": {
      const code = settings[getNameOfAheadSetting(event, notificationType)];
      if (notificationType === "alarm") return travelReminderLeadTimes.getAlarmLeadMinutes(code) * 60;
      return notificationType === "timer"
        ? travelReminderLeadTimes.getTimerLeadSeconds(code)
        : travelReminderLeadTimes.getNotificationLeadSeconds(code);
    }
    case "hospital":
    case "jail":
    case "rankedWar":
    case "raceStart":
      return settings[getNameOfAheadSetting(event, notificationType)] * (notificationType === "alarm" ? 60 : 1);
    default:
      return 0;
  }
}

/** Functions that return whether the user has hidden an event's line on the dashboard. Other lines can't be hidden. */
const hiddenDashboardLineChecks: Partial<Record<ProfileNotification, () => boolean>> = {
  education: () => !the("SettingsProvider").educationBarEnabled,
  virus: () => !the("SettingsProvider").virusBarEnabled,
  rankedWar: () => !the("SettingsProvider").rankedWarsInProfile,
};

/**
 * The user's reminders for events of their own, such as a full bar, a landing or the end of a hospital stay. Each event
 * has its own settings for the notification type and for how early the reminder comes.
 */
export class OwnReminders {
  readonly reminders: RemindersForEventKind;
  private _hasAppliedSettings = false;
  private readonly _getDataOfAllEvents: () => DataForEventTimes;

  constructor(getEventData: () => DataForEventTimes) {
    this._getDataOfAllEvents = getEventData;
    this.reminders = new RemindersForEventKind({
      purpose: statusReminderPurpose,
      getContent: (subject) => this._getReminderContent(findEventByNotificationId(subject)),
      getEventTime: (subject) =>
        getEventTime(findEventByNotificationId(subject), this._getDataOfAllEvents(), clock.now()),
      getPreferredNotificationType: (subject) =>
        the("SettingsProvider")[getNameOfNotificationTypeSetting(findEventByNotificationId(subject))],
      getSecondsAhead: (subject, notificationType) =>
        getSecondsAhead(findEventByNotificationId(subject), notificationType),
      canHaveSeveralReminders: (subject) => subject === profileNotificationIds.travel,
      canEndEarly: (subject) => ["hospital", "jail"].includes(findEventByNotificationId(subject)),
      getAlarmId: (subject) => AlarmKitServiceIos.profileDescriptor(findEventByNotificationId(subject)).id,
    });
  }

  /** Whether a reminder is set for an event whose time is part of the user's status. */
  get hasReminderDependingOnStatus(): boolean {
    return this.reminders.plannedReminders.some(
      ({ subject }) => !eventsOutsideStatus.includes(findEventByNotificationId(subject)),
    );
  }

  /** Returns when the event happens, in epoch milliseconds, or null if there is nothing to remind of. */
  getEventTime(event: ProfileNotification): number | null {
    return this.reminders.getEventTime(profileNotificationIds[event]);
  }
  isReminderSet(event: ProfileNotification, notificationType?: NotificationType): boolean {
    return this.reminders.isReminderSet(profileNotificationIds[event], notificationType);
  }
  toggleReminder(event: ProfileNotification, notificationType?: NotificationType): Promise<void> {
    return this.reminders.toggleReminder(profileNotificationIds[event], notificationType);
  }

  /** Reschedules the reminders whenever the user changes a setting for them. Returns a function that ends this. */
  startReschedulingOnSettingsChange(): () => void {
    return reaction(getSettingsAffectingOwnReminders, () => unawaited(this._applySettings(), "reminder settings"), {
      equals: compareStructural,
    });
  }

  /**
   * Moves or cancels reminders after each fetch from the game. The first call also applies the current settings,
   * because the host may have restarted before the last change reached the reminders.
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
    // Cancels reminders whose line on the dashboard is hidden, because the user could neither see nor cancel them.
    for (const event of allOwnEvents)
      if (hiddenDashboardLineChecks[event]?.() && this.isReminderSet(event)) await this.toggleReminder(event);
  }

  private _getReminderContent(event: ProfileNotification): ReminderContent {
    const { channelSubject, discreetBody = " ", ...content } = reminderContents[event];
    const texts = this._getTitleAndBody(event);
    // Says "full" in the notification only if the reminder doesn't come at a lower level that the user has chosen.
    const discreetTexts = { title: content.discreetName, body: texts.body === content.body ? discreetBody : " " };
    return {
      ...content,
      ...texts,
      discreetTexts,
      payload: event,
      createChannel: (vibration) => getOwnReminderChannel(channelSubject, vibration),
    };
  }

  private _getTitleAndBody(event: ProfileNotification): { title: string; body: string } {
    const { eventName, body } = reminderContents[event];
    const settings = the("SettingsProvider");
    if (event === "travel") return { title: settings.travelNotificationTitle, body: settings.travelNotificationBody };
    const title = `ZENDRA ${eventName.toUpperCase()}`;
    if (event !== "energy" && event !== "nerve") return { title, body };
    const bar = this._getDataOfAllEvents().profile?.[event];
    const level = bar ? getNextBarLevelForReminder(bar, settings[`${event}NotificationValue`]) : null;
    return { title, body: bar && level !== bar.maximum ? `Your ${event} has reached ${level}!` : body };
  }
}

/** Returns all settings that affect the user's own reminders, so that changes can be observed. */
function getSettingsAffectingOwnReminders() {
  const settings = the("SettingsProvider");
  return [
    allOwnEvents.map((event) => [
      settings[getNameOfNotificationTypeSetting(event)],
      allNotificationTypes.map((notificationType) => getSecondsAhead(event, notificationType)),
      hiddenDashboardLineChecks[event]?.(),
    ]),
    [settings.dedicatedTravelCard, settings.energyNotificationValue, settings.nerveNotificationValue],
    [settings.travelNotificationTitle, settings.travelNotificationBody],
    getSettingsAffectingAllReminders(),
  ];
}
