import { the } from "../../config/registry.ts";
import { type DataForEventTimes, getNextBarLevelForReminder } from "../../services/event_times.ts";
import { AlarmKitServiceIos, allNotificationTypes, type NotificationType } from "../../services/exact_alarms.ts";
import { getChannel, getUnlistedReminderChannel } from "../../services/notification_channels.ts";
import { type ReminderContent, RemindersForEventKind } from "../notifications/reminders.ts";
import {
  allProfileNotifications,
  getEventTime,
  type ProfileNotification,
  profileNotifications,
} from "./profile_notifications.ts";

/** Purpose under which the host stores reminders for events of the user's own status, such as full energy. */
export const statusReminderPurpose = "manual";

const findEventById = (id: number) => allProfileNotifications.find((event) => profileNotifications[event].id === id)!;
const findConfigById = (id: number) => profileNotifications[findEventById(id)];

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
      getContent: (subject) => this._getReminderContent(findEventById(subject)),
      getEventTime: (subject) => getEventTime(findEventById(subject), this._getDataOfAllEvents()),
      getPreferredNotificationType: (subject) =>
        the("SettingsProvider")[findConfigById(subject).notificationTypeSetting],
      getSecondsAhead: (subject, notificationType) => findConfigById(subject).getSecondsAhead?.(notificationType) ?? 0,
      canHaveSeveralReminders: (subject) => subject === profileNotifications.travel.id,
      canRecur: (subject) => findConfigById(subject).canRecur ?? false,
      canEndEarly: (subject) => findConfigById(subject).canEndEarly ?? false,
      isHidden: (subject) => findConfigById(subject).isHiddenOnDashboard?.() ?? false,
      getSettings: getSettingsForOwnReminders,
      getAlarmId: (subject) => AlarmKitServiceIos.profileDescriptor(findEventById(subject)).id,
    });
  }

  /** Whether a reminder is set for an event whose time is part of the user's status. */
  get hasReminderDependingOnStatus(): boolean {
    return this.reminders.plannedReminders.some(({ subject }) => !findConfigById(subject).isFetchedByDashboardOnly);
  }

  /** Returns when the event happens, in epoch milliseconds, or null if there is nothing to remind of. */
  getEventTime(event: ProfileNotification): number | null {
    return this.reminders.getEventTime(profileNotifications[event].id);
  }
  isReminderSet(event: ProfileNotification, notificationType?: NotificationType): boolean {
    return this.reminders.isReminderSet(profileNotifications[event].id, notificationType);
  }
  toggleReminder(event: ProfileNotification, notificationType?: NotificationType): Promise<void> {
    return this.reminders.toggleReminder(profileNotifications[event].id, notificationType);
  }

  /**
   * Moves or cancels reminders after each fetch from the game. The first call also applies the current settings,
   * because the host may have restarted before the last change reached the reminders.
   */
  async syncWithEvents() {
    if (!this._hasAppliedSettings) {
      this._hasAppliedSettings = true;
      await this.reminders.rescheduleAll();
    }
    await this.reminders.syncWithEvents();
  }

  private _getReminderContent(event: ProfileNotification): ReminderContent {
    const {
      eventName,
      discreetName,
      body,
      discreetBody = " ",
      icon,
      color,
      channelSubject,
      eventTime,
    } = profileNotifications[event];
    const barLevel = event === "energy" || event === "nerve" ? this._getNextBarLevel(event) : 0;
    const texts = this._getTitleAndBody(event, barLevel);
    return {
      eventName,
      discreetName,
      icon,
      color,
      ...texts,
      // Says "full" in the notification only if the reminder doesn't come at a lower level that the user has chosen.
      discreetTexts: { title: discreetName, body: texts.body === body ? discreetBody : " " },
      payload: event,
      checkedEvent: typeof eventTime === "string" ? { name: eventTime, barLevel } : null,
      createChannel: (vibration) =>
        channelSubject ? getChannel(channelSubject, vibration) : getUnlistedReminderChannel(event, vibration),
    };
  }

  /** Returns the bar's level at which the next reminder comes; 0 if that is when the bar is full. */
  private _getNextBarLevel(event: "energy" | "nerve"): number {
    const chosenLevel = the("SettingsProvider")[`${event}NotificationValue`];
    const bar = this._getDataOfAllEvents().profile?.[event];
    if (!bar) return chosenLevel;
    const level = getNextBarLevelForReminder(bar, chosenLevel);
    return level === bar.maximum ? 0 : level;
  }

  private _getTitleAndBody(event: ProfileNotification, barLevel: number): { title: string; body: string } {
    const { eventName, body } = profileNotifications[event];
    const settings = the("SettingsProvider");
    if (event === "travel") return { title: settings.travelNotificationTitle, body: settings.travelNotificationBody };
    const title = `ZENDRA ${eventName.toUpperCase()}`;
    return { title, body: barLevel > 0 ? `Your ${event} has reached ${barLevel}!` : body };
  }
}

function getSettingsForOwnReminders() {
  const settings = the("SettingsProvider");
  return [
    Object.values(profileNotifications).map((config) => [
      settings[config.notificationTypeSetting],
      allNotificationTypes.map((notificationType) => config.getSecondsAhead?.(notificationType)),
      config.isHiddenOnDashboard?.(),
    ]),
    [settings.dedicatedTravelCard, settings.energyNotificationValue, settings.nerveNotificationValue],
    [settings.travelNotificationTitle, settings.travelNotificationBody],
  ];
}
