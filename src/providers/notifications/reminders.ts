/**
 * Reminders that the user sets for events: a full bar, a landing, another player's release from hospital. A reminder is
 * a notification, an alarm or a timer. The host stores it and shows it in time, even if no client is open.
 *
 * A new kind of event needs:
 * - a `RemindersForEventKind` object, which tells when an event happens and which texts the reminder has;
 * - a `<ReminderButton>` for each event, and `loadReminders` when the user opens the page with these buttons;
 * - `syncWithEvents` after each fetch from the game. It moves reminders to the new times of their events, and cancels
 *   those whose event is over;
 * - `startFollowingSettings` at the start of the app, if the object exists from then on;
 * - the `checkedEvent` in the reminder's content, whose current time the host requests before it shows the reminder, as
 *   no client may have been open for hours. `host/due_reminders.ts` sends that request;
 * - the page that a tap opens, in `notification_and_link_destinations.ts`.
 *
 *     const releases = new RemindersForEventKind({ purpose: "release", getContent, getEventTime });
 *     <ReminderButton reminders={releases} eventId={playerId} eventName="release" />
 *
 * Changes that the user makes while the host is unavailable are queued in `reminder_queue.ts`, also over a reload.
 */
import { compareStructural, makeAutoObservable, observableStruct, reaction } from "mobx";
import { the } from "../../config/registry.ts";
import type {
  Alarm,
  CheckedReminderEvent,
  EventWithReminder,
  NotificationChannel,
  ScheduledNotification,
} from "../../platform/notifications.ts";
import { platform } from "../../platform/platform.ts";
import { PlatformError } from "../../platform/platform_error.ts";
import { assessExactAlarmsPermissionsAndroid, type NotificationType } from "../../services/exact_alarms.ts";
import { isHostConnected } from "../../services/is_host_connected.ts";
import { getNotificationChannelsModifiers, type VibrationModifier } from "../../services/notification_channels.ts";
import { waitForResponseOrLeave } from "../../utils/client_leave.ts";
import { clock } from "../../utils/clock.ts";
import { showToast, toastPalette } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { withTimeout } from "../../utils/with_timeout.ts";
import { createFormatterForGivenTime } from "../create_formatter_for_time.ts";
import { requestNotificationPermissionOnce } from "./alert_toasts.ts";
import {
  changeHostReminder,
  describeHostError,
  type HostReminder,
  noHostResponseMessage,
  setHostReminder,
} from "./reminder_queue.ts";

/** An event must move by more than this before its reminder moves too, because bars and cooldowns shift by seconds. */
const minEventShiftMs = 120_000;
/** Reminders due within this time are left alone, because rescheduling could lose them. */
const imminentReminderMs = 5_000;
/** Maximum wait for the host before the user sees an error. */
const maxHostWaitMs = 5_000;

export interface ReminderContent {
  /** Name of the event in toasts and alarms. */
  eventName: string;
  /** Text of an alarm or timer, if different from the name. */
  alarmText?: string;
  /** Short name of the event for discreet notifications, e.g. "E" for energy. */
  discreetName: string;
  /**
   * Title and body of the notification if the user has chosen discreet notifications. By default only the discreet
   * name is shown.
   */
  discreetTexts?: { title: string; body: string };
  title: string;
  body: string;
  /** Data that decides which page a tap on the notification opens. */
  payload: string;
  /**
   * The event whose time the host requests before it shows the reminder. Null only if neither the user nor anybody else
   * can change that time.
   */
  checkedEvent: CheckedReminderEvent | null;
  createChannel(vibration: VibrationModifier): NotificationChannel;
  icon: string;
  color: number;
}

/** Describes the events of one kind that can have reminders. A `subject` is the event's number or a player's id. */
export interface ReminderEventSource {
  /** Name under which the host stores all reminders of this kind of event. */
  purpose: string;
  getContent(subject: number): ReminderContent | Promise<ReminderContent>;
  /**
   * Returns when the event happens, in epoch milliseconds: null if no such event is coming, undefined if the time isn't
   * known yet.
   */
  getEventTime(subject: number): number | null | undefined;
  /** Returns whether the user prefers a notification, an alarm or a timer. Default: notification. */
  getPreferredNotificationType?(subject: number): NotificationType;
  /** Returns how many seconds before the event the reminder comes. Default: 0. */
  getSecondsAhead?(subject: number, notificationType: NotificationType): number;
  /** Returns whether reminders of several types can be set for the event at once, each with its own button. */
  canHaveSeveralReminders?(subject: number): boolean;
  /**
   * Whether event times are exact to the second. If so, reminders follow every change of the time, up to the last
   * moment.
   */
  hasExactTimes?: boolean;
  /**
   * Returns whether another player can end the event early, as with a stay in hospital. Its reminder is then cancelled
   * even when it is almost due.
   */
  canEndEarly?(subject: number): boolean;
  /**
   * Returns whether the event comes again after it is over, as a bar fills up again. Its reminder then stays at its time
   * until the next event is known.
   */
  canRecur?(subject: number): boolean;
  /**
   * Returns whether the user has hidden the event. Its reminders are then cancelled, as the user could neither see nor
   * cancel them.
   */
  isHidden?(subject: number): boolean;
  /** Returns the id under which the device stores the event's alarm. */
  getAlarmId?(subject: number): string;
  /** Returns the settings for this kind of event on which its reminders depend. See `startFollowingSettings`. */
  getSettings?(): unknown;
}

interface PlannedReminder {
  subject: number;
  notificationType: NotificationType;
  /** When the reminder comes, in epoch milliseconds. */
  at: number;
  /** When the event happens, in epoch milliseconds. */
  eventTime: number;
}

/** Returns the settings that change how reminders of all kinds look and sound. */
function getSettingsForAllReminders() {
  const { discreetNotifications, manualAlarmSound, manualAlarmVibration, vibration } = the("SettingsProvider");
  return [discreetNotifications, manualAlarmSound, manualAlarmVibration, vibration];
}

/** The reminders for one kind of event. All changes run one after the other. */
export class RemindersForEventKind {
  plannedReminders: readonly PlannedReminder[] = [];
  readonly #eventSource: ReminderEventSource;
  /**
   * The last operation in the queue. The user's changes and automatic updates run one after the other, so that they
   * don't change the same reminders at once.
   */
  #lastOperation: Promise<unknown> = Promise.resolve();

  constructor(source: ReminderEventSource) {
    this.#eventSource = source;
    makeAutoObservable(this, { plannedReminders: observableStruct }, { autoBind: true });
    // Removes a delivered reminder. A page that stays open would otherwise show it as still set.
    platform().on("notification.shown", ({ reminder }) => {
      if (reminder?.purpose === source.purpose)
        unawaited(this._enqueueOperation(this.loadReminders), `${source.purpose} reminders`);
    });
  }

  /** Returns when the event happens, in epoch milliseconds, or null if there is nothing to remind of. */
  getEventTime(subject: number): number | null {
    return this._getComingEventTime(subject) ?? null;
  }

  /**
   * Returns the event's time like `ReminderEventSource.getEventTime`, but undefined if that time has passed: the data are
   * then outdated, and the host may have found a later time and postponed the reminder.
   */
  private _getComingEventTime(subject: number): number | null | undefined {
    const eventTime = this.#eventSource.getEventTime(subject);
    return eventTime && eventTime <= clock.now() ? undefined : eventTime;
  }

  /** Returns whether a reminder can be set or cancelled: its event is ahead, or the reminder waits for the next one. */
  canToggleReminder(subject: number, now: number): boolean {
    return (this.getEventTime(subject) ?? 0) > now || (this._isBetweenEvents(subject) && this.isReminderSet(subject));
  }

  /** Returns whether no such event is coming now, but will again. */
  private _isBetweenEvents(subject: number): boolean {
    const eventTime = this.#eventSource.getEventTime(subject);
    return this.#eventSource.canRecur?.(subject) === true && eventTime !== undefined && (eventTime ?? 0) <= clock.now();
  }

  /** Returns whether a reminder of this type is set, or of any type if none is given. */
  isReminderSet(subject: number, notificationType?: NotificationType): boolean {
    return this._findReminders(subject, notificationType).length > 0;
  }

  /** Returns the type of the reminder that is set, else the type that the user prefers. */
  getCurrentOrPreferredNotificationType(subject: number): NotificationType {
    return (
      this._findReminders(subject)[0]?.notificationType ??
      this.#eventSource.getPreferredNotificationType?.(subject) ??
      "notification"
    );
  }

  /** Loads the reminders from the host, including those that other clients have set. */
  async loadReminders() {
    const pendingAlerts = await waitForResponseOrLeave(
      Promise.all([platform().notifications.getScheduledNotifications(), platform().alarms.getScheduledAlarms()]),
    );
    if (!pendingAlerts) return;
    const [notifications, alarms] = pendingAlerts;
    const { playerId } = the("UserController");
    const planned = [...notifications, ...alarms].flatMap((alert: ScheduledNotification | Alarm) => {
      const { at, reminder } = alert;
      if (reminder?.purpose !== this.#eventSource.purpose || reminder.player !== playerId) return [];
      const { subject, due } = reminder;
      return {
        subject,
        notificationType: "kind" in alert ? alert.kind : ("notification" as const),
        at,
        eventTime: due,
      };
    });
    this._setPlannedRemindersInMemory(planned);
  }

  /**
   * Sets or cancels a reminder after a tap. What to do is decided from the state shown at the time of the tap, so that
   * a second tap on a slow connection doesn't undo the first.
   */
  toggleReminder(subject: number, notificationType?: NotificationType): Promise<void> {
    const shouldBeSet = !this.isReminderSet(subject, notificationType);
    if (shouldBeSet) requestNotificationPermissionOnce();
    return this._runUserChange(subject, notificationType, async (name) => {
      const existingReminders = this._findReminders(subject, notificationType);
      if (shouldBeSet === existingReminders.length > 0) return;
      for (const reminder of existingReminders) await this._changeReminderWithToast(reminder, false, name);
      if (shouldBeSet)
        await this._setReminderWithToast(
          subject,
          notificationType ?? this.getCurrentOrPreferredNotificationType(subject),
          name,
        );
    });
  }

  /** Moves the event's reminders to a new time that the user has just chosen, and shows that time. */
  rescheduleReminder(subject: number): Promise<void> {
    return this._runUserChange(subject, undefined, async (name) => {
      for (const { notificationType } of this._findReminders(subject))
        await this._setReminderWithToast(subject, notificationType, name);
    });
  }

  /**
   * Runs a change that the user asked for, with the latest reminders from the host. Shows a toast if the change fails.
   */
  private _runUserChange(
    subject: number,
    notificationType: NotificationType | undefined,
    applyChange: (name: string) => Promise<void>,
  ): Promise<void> {
    return this._enqueueOperation(async () => {
      const { eventName } = await this.#eventSource.getContent(subject);
      try {
        if (isHostConnected()) await this._loadRemindersWithTimeout();
        await applyChange(eventName);
        if (isHostConnected()) await this.loadReminders();
      } catch (error) {
        const text = `${eventName} ${notificationType ?? this.getCurrentOrPreferredNotificationType(subject)} not changed: ${describeHostError(error)}`;
        showToast({ text, color: toastPalette.red, seconds: 6 });
      }
    });
  }

  /** Sets reminders again that were cancelled with their events, e.g. after the user restores a deleted player. */
  restoreCancelledReminders(planned: readonly PlannedReminder[]): Promise<void> {
    return this._enqueueOperation(async () => {
      for (const { subject, notificationType } of planned) {
        const eventTime = this.getEventTime(subject);
        if (eventTime !== null) await this._scheduleReminder(subject, notificationType, eventTime);
      }
      await this.loadReminders();
    });
  }

  /**
   * Moves reminders to the current times of their events, and cancels those whose event is over. Call it after each
   * fetch from the game.
   */
  syncWithEvents(): Promise<void> {
    return this._enqueueOperation(async () => {
      await this.loadReminders();
      const now = clock.now();
      const [minShift, imminentMs] = this.#eventSource.hasExactTimes ? [0, 0] : [minEventShiftMs, imminentReminderMs];
      let hasChanged = false;
      for (const planned of this.plannedReminders) {
        const { subject, notificationType, at } = planned;
        const eventTime = this._getComingEventTime(subject);
        if (eventTime === undefined || this._isBetweenEvents(subject) || at <= now + imminentMs) continue;
        const newReminderTime = eventTime === null ? now : eventTime - this._getMsAhead(subject, notificationType);
        const hasEnded = eventTime === null && this.#eventSource.canEndEarly?.(subject);
        if (!hasEnded && Math.abs(newReminderTime - at) <= minShift) continue;
        if (eventTime === null) await this._cancelReminder(planned);
        else await this._scheduleReminder(subject, notificationType, eventTime);
        hasChanged = true;
      }
      if (hasChanged) await this.loadReminders();
    });
  }

  /**
   * Reschedules the reminders from now on whenever the user changes a setting for their type, their time or their look.
   * Call it once the settings are loaded. Returns a function that ends this.
   */
  startFollowingSettings(): () => void {
    const { purpose, getSettings } = this.#eventSource;
    return reaction(
      () => [getSettingsForAllReminders(), getSettings?.()],
      () => unawaited(this.rescheduleAll, `${purpose} reminders`),
      { equals: compareStructural },
    );
  }

  /** Applies the present settings to all reminders. */
  rescheduleAll(): Promise<void> {
    return this._enqueueOperation(async () => {
      await this.loadReminders();
      for (const subject of new Set(this.plannedReminders.map((planned) => planned.subject))) {
        const existingReminders = this._findReminders(subject);
        if (this.#eventSource.isHidden?.(subject)) {
          const { eventName } = await this.#eventSource.getContent(subject);
          for (const reminder of existingReminders) await this._changeReminderWithToast(reminder, false, eventName);
          continue;
        }
        const eventTime = this._getComingEventTime(subject);
        if (eventTime === null && !this._isBetweenEvents(subject)) continue;
        const notificationTypes = this.#eventSource.canHaveSeveralReminders?.(subject)
          ? existingReminders.map(({ notificationType }) => notificationType)
          : [this.#eventSource.getPreferredNotificationType?.(subject) ?? "notification"];
        const isImminent = (notificationType: NotificationType) =>
          existingReminders.some(
            (reminder) =>
              reminder.notificationType === notificationType && reminder.at <= clock.now() + imminentReminderMs,
          );
        for (const notificationType of notificationTypes)
          if (!isImminent(notificationType))
            await this._scheduleReminder(subject, notificationType, eventTime ?? existingReminders[0]!.eventTime);
        for (const one of existingReminders)
          if (!notificationTypes.includes(one.notificationType)) await this._cancelReminder(one);
      }
      await this.loadReminders();
    });
  }

  /** Resolves when all queued operations are done. */
  waitUntilIdle(): Promise<void> {
    return this._enqueueOperation(async () => undefined);
  }

  /**
   * Loads the reminders from the host. If the connection is lost during that, the reminders known to the client are
   * used.
   */
  private _loadRemindersWithTimeout() {
    return withTimeout(this.loadReminders(), maxHostWaitMs, new PlatformError("timeout", noHostResponseMessage)).catch(
      (error) => {
        if (isHostConnected()) throw error;
      },
    );
  }

  /** Sets or cancels a reminder after the user's tap, and shows it at once. A toast tells the outcome. */
  private async _changeReminderWithToast(planned: PlannedReminder, shouldBeSet: boolean, name: string) {
    const { subject, notificationType, eventTime } = planned;
    const made = await this._buildReminder(subject, notificationType, eventTime);
    const others = this.plannedReminders.filter(
      (one) => one.subject !== subject || one.notificationType !== notificationType,
    );
    this._setPlannedRemindersInMemory(shouldBeSet ? [...others, planned] : others);
    await waitForResponseOrLeave(
      changeHostReminder({ name: `${name} ${notificationType}`, made, isWanted: shouldBeSet }, async () => {
        await this.loadReminders();
        return this.isReminderSet(subject, notificationType);
      }),
    );
  }

  /** Sets a reminder that the user has asked for. A toast shows its time, or says that it is too late. */
  private async _setReminderWithToast(subject: number, notificationType: NotificationType, name: string) {
    const eventTime = this.#eventSource.getEventTime(subject);
    if (!eventTime) return;
    const at = eventTime - this._getMsAhead(subject, notificationType);
    const time = createFormatterForGivenTime(at).formatHourWithDaysElapsed();
    if (at <= clock.now()) {
      showToast({ text: `Too late for this ${notificationType}: it was due at ${time}`, color: toastPalette.orange });
      return;
    }
    if (notificationType === "notification" && isHostConnected())
      await waitForResponseOrLeave(assessExactAlarmsPermissionsAndroid(the("SettingsProvider")));
    await this._changeReminderWithToast({ subject, notificationType, at, eventTime }, true, name);
  }

  /** Sets or moves a reminder without a toast. */
  private async _scheduleReminder(subject: number, notificationType: NotificationType, eventTime: number) {
    await waitForResponseOrLeave(setHostReminder(await this._buildReminder(subject, notificationType, eventTime)));
  }

  private async _buildReminder(
    subject: number,
    notificationType: NotificationType,
    eventTime: number,
  ): Promise<HostReminder> {
    const { purpose } = this.#eventSource;
    const {
      eventName,
      alarmText,
      discreetName,
      discreetTexts,
      title,
      body,
      createChannel,
      checkedEvent,
      ...appearance
    } = await this.#eventSource.getContent(subject);
    const isDiscreet = the("SettingsProvider").discreetNotifications;
    // Shows the reminder at once if its time is over but the event is still ahead.
    const at = Math.max(eventTime - this._getMsAhead(subject, notificationType), clock.now() + 1000);
    const reminder: EventWithReminder = {
      purpose,
      subject,
      due: eventTime,
      player: the("UserController").playerId,
      checkedEvent,
    };
    if (notificationType === "notification") {
      return {
        ...appearance,
        purpose,
        id: subject,
        at,
        ...(isDiscreet ? (discreetTexts ?? { title: discreetName, body: " " }) : { title, body }),
        channel: createChannel(await getNotificationChannelsModifiers()),
        priority: "high",
        reminder,
      };
    }
    return {
      id: this._getAlarmOrTimerId(subject, notificationType),
      kind: notificationType,
      at,
      message: isDiscreet ? discreetName : (alarmText ?? `ZENDRA KUVO ${eventName}`),
      vibrate: the("SettingsProvider").manualAlarmVibration,
      silent: !the("SettingsProvider").manualAlarmSound,
      reminder,
    };
  }

  private _cancelReminder({ subject, notificationType }: PlannedReminder): Promise<void> {
    return waitForResponseOrLeave(
      notificationType === "notification"
        ? platform().notifications.cancel(this.#eventSource.purpose, subject)
        : platform().alarms.cancelAlarm(this._getAlarmOrTimerId(subject, notificationType)),
    );
  }

  private _getAlarmOrTimerId(subject: number, notificationType: NotificationType): string {
    const id = this.#eventSource.getAlarmId?.(subject) ?? `${this.#eventSource.purpose}_${subject}`;
    return notificationType === "timer" ? `${id}_timer` : id;
  }

  private _getMsAhead(subject: number, notificationType: NotificationType): number {
    return (this.#eventSource.getSecondsAhead?.(subject, notificationType) ?? 0) * 1000;
  }

  private _findReminders(subject: number, notificationType?: NotificationType): readonly PlannedReminder[] {
    return this.plannedReminders.filter(
      (one) => one.subject === subject && (notificationType === undefined || one.notificationType === notificationType),
    );
  }

  private _enqueueOperation(operation: () => Promise<void>): Promise<void> {
    const nextOperation = this.#lastOperation.then(operation);
    this.#lastOperation = nextOperation.catch(() => undefined);
    return nextOperation;
  }

  private _setPlannedRemindersInMemory(planned: readonly PlannedReminder[]) {
    this.plannedReminders = planned;
  }
}
