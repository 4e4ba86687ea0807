/**
 * Reminders that the user sets for events: a full bar, a landing, another player's release from hospital. A reminder is
 * a notification, an alarm or a timer. The host stores it and shows it in time, even if no client is open.
 *
 * A page creates one `Reminders` object for each kind of event, which tells when an event happens and which texts the
 * reminder has. `<ReminderButton>` sets and cancels reminders. After each fetch from the game, `syncWithEvents` moves
 * reminders to the new times of their events, and cancels those whose event is over:
 *
 *     const releases = new Reminders({ purpose: "release", getContent, getEventTime });
 *     <ReminderButton reminders={releases} subject={playerId} name="release" />
 *     releases.syncWithEvents();
 *
 * Changes that the user makes while the host is unavailable are queued in `reminder_queue.ts`, also over a reload.
 */
import { makeAutoObservable, observableStruct } from "mobx";
import { the } from "../../config/registry.ts";
import type { Alarm, Channel, Reminder, ScheduledNotification } from "../../platform/notifications.ts";
import { platform } from "../../platform/platform.ts";
import { isFailure, PlatformError } from "../../platform/platform_error.ts";
import { assessExactAlarmsPermissionsAndroid, type NotificationType } from "../../services/exact_alarms.ts";
import { getNotificationChannelsModifiers, type VibrationModifier } from "../../services/notification_channels.ts";
import { untilClientLeaves } from "../../utils/client_leave.ts";
import { clock } from "../../utils/clock.ts";
import { errorText } from "../../utils/log.ts";
import { showToast, toastColors } from "../../utils/toasts.ts";
import { withTimeout } from "../../utils/with_timeout.ts";
import { createTimeFormatter } from "../create_time_formatter.ts";
import { requestNotificationPermission, showAlertSetToast } from "./alert_toasts.ts";
import { type HostReminder, isConnectionLost, queueReminder, sendReminder, setReminder } from "./reminder_queue.ts";

/** An event must move by more than this before its reminder moves too, because bars and cooldowns shift by seconds. */
const minShiftMs = 120_000;
/** Reminders due within this time are left alone, because rescheduling could lose them. */
const imminentReminderMs = 5_000;
/** Maximum wait for the host before the user sees an error. */
const maxHostWaitMs = 5_000;

export interface ReminderContent {
  /** Name of the event in toasts and alarms. */
  name: string;
  /** Text of an alarm or timer, if different from the name. */
  message?: string;
  /** Short name, shown if the user has chosen discreet notifications. */
  shortName: string;
  /**
   * Title and body of the notification if the user has chosen discreet notifications. By default only the short name is
   * shown.
   */
  discreet?: { title: string; body: string };
  title: string;
  body: string;
  /** Data that decides which page a tap on the notification opens. */
  payload: string;
  channel(vibration: VibrationModifier): Channel;
  icon: string;
  color: number;
}

/** Describes the events of one kind that can have reminders. A `subject` is the event's number or a player's id. */
export interface ReminderSource {
  purpose: string;
  getContent(subject: number): ReminderContent | Promise<ReminderContent>;
  /**
   * Returns when the event happens, in epoch milliseconds: null if no such event is coming, undefined if the time isn't
   * known yet.
   */
  getEventTime(subject: number): number | null | undefined;
  /** Returns whether the user prefers a notification, an alarm or a timer. Default: notification. */
  getPreferredKind?(subject: number): NotificationType;
  /** Returns how many seconds before the event the reminder comes. Default: 0. */
  getSecondsAhead?(subject: number, kind: NotificationType): number;
  /** Returns whether several kinds of reminder can be set for the event at once, each with its own button. */
  canHaveSeveralKinds?(subject: number): boolean;
  /**
   * Whether event times are exact to the second. If so, reminders follow every change of the time, up to the last
   * moment.
   */
  isExact?: boolean;
  /**
   * Returns whether another player can end the event early, as with a stay in hospital. Its reminder is then cancelled
   * even when it is almost due.
   */
  canEndEarly?(subject: number): boolean;
  /** Returns the id under which the device stores the event's alarm. */
  getAlarmId?(subject: number): string;
}

interface PlannedReminder {
  subject: number;
  kind: NotificationType;
  at: number;
  due: number;
}

/**
 * Returns the settings that change how reminders look and sound. Callers observe them and reschedule reminders after a
 * change.
 */
export function getReminderSettings() {
  const { discreetNotifications, manualAlarmSound, manualAlarmVibration, vibration } = the("SettingsProvider");
  return [discreetNotifications, manualAlarmSound, manualAlarmVibration, vibration];
}

/** The reminders for one kind of event. All changes run one after the other. */
export class Reminders {
  plannedReminders: readonly PlannedReminder[] = [];
  private readonly _source: ReminderSource;
  /**
   * The last operation in the queue. Taps and checks run one after the other, so that they don't change the same
   * reminders at once.
   */
  private _lastOperation: Promise<unknown> = Promise.resolve();

  constructor(source: ReminderSource) {
    this._source = source;
    makeAutoObservable<this, "_source" | "_lastOperation">(
      this,
      { plannedReminders: observableStruct, _source: false, _lastOperation: false },
      { autoBind: true },
    );
  }

  /** Returns when the event happens, in epoch milliseconds, or null if there is nothing to remind of. */
  getEventTime(subject: number): number | null {
    return this._source.getEventTime(subject) ?? null;
  }

  /** Returns whether a reminder of this kind is set, or of any kind if none is given. */
  isSet(subject: number, kind?: NotificationType): boolean {
    return this._find(subject, kind).length > 0;
  }

  /** Returns the kind of the reminder that is set, else the kind that the user prefers. */
  getKind(subject: number): NotificationType {
    return this._find(subject)[0]?.kind ?? this._source.getPreferredKind?.(subject) ?? "notification";
  }

  /** Loads the reminders from the host, including those that other clients have set. */
  async load() {
    const pending = await untilClientLeaves(
      Promise.all([platform().notifications.pending(), platform().alarms.pending()]),
    );
    if (!pending) return;
    const [notifications, alarms] = pending;
    const { playerId } = the("UserController");
    const planned = [...notifications, ...alarms].flatMap((alert: ScheduledNotification | Alarm) => {
      const { at, reminder } = alert;
      if (reminder?.purpose !== this._source.purpose || reminder.player !== playerId) return [];
      const { subject, due } = reminder;
      return { subject, kind: "kind" in alert ? alert.kind : ("notification" as const), at, due };
    });
    this._setPlannedReminders(planned);
  }

  /**
   * Sets or cancels a reminder after a tap. What to do is decided from the state shown at the time of the tap, so that
   * a second tap on a slow connection doesn't undo the first.
   */
  toggle(subject: number, kind?: NotificationType): Promise<void> {
    const isWanted = !this.isSet(subject, kind);
    if (isWanted) requestNotificationPermission();
    return this._runChange(subject, kind, async (name) => {
      const set = this._find(subject, kind);
      if (isWanted === set.length > 0) return;
      for (const reminder of set) {
        if (isConnectionLost()) await this._queueChange(reminder, false, name);
        else {
          const reminderName = `${name} ${reminder.kind}`;
          await this._sendChange(reminder, false, reminderName);
          showToast({ text: `${reminderName} cancelled!`, subject: reminderName, color: toastColors.orange });
        }
      }
      if (isWanted) await this._setReminder(subject, kind ?? this.getKind(subject), name);
    });
  }

  /** Moves the event's reminders to a new time that the user has just chosen, and shows that time. */
  reschedule(subject: number): Promise<void> {
    return this._runChange(subject, undefined, async (name) => {
      for (const { kind } of this._find(subject)) await this._setReminder(subject, kind, name);
    });
  }

  /**
   * Runs a change that the user asked for, with the latest reminders from the host. Shows a toast if the change fails.
   */
  private _runChange(
    subject: number,
    kind: NotificationType | undefined,
    change: (name: string) => Promise<void>,
  ): Promise<void> {
    return this._enqueue(async () => {
      const { name } = await this._source.getContent(subject);
      try {
        if (!isConnectionLost()) await this._loadInTime();
        await change(name);
        if (!isConnectionLost()) await this.load();
      } catch (error) {
        const text = `${name} ${kind ?? this.getKind(subject)} not changed: ${describeError(error)}`;
        showToast({ text, color: toastColors.red, seconds: 6 });
      }
    });
  }

  /** Sets reminders again that were cancelled with their events, e.g. after the user restores a deleted player. */
  restore(planned: readonly PlannedReminder[]): Promise<void> {
    return this._enqueue(async () => {
      for (const { subject, kind } of planned) {
        const due = this.getEventTime(subject);
        if (due !== null) await this._schedule(subject, kind, due);
      }
      await this.load();
    });
  }

  /**
   * Moves reminders to the current times of their events, and cancels those whose event is over. Call it after each
   * fetch from the game.
   */
  syncWithEvents(): Promise<void> {
    return this._enqueue(async () => {
      await this.load();
      const now = clock.now();
      const [minShift, imminent] = this._source.isExact ? [0, 0] : [minShiftMs, imminentReminderMs];
      let changed = false;
      for (const planned of this.plannedReminders) {
        const { subject, kind, at } = planned;
        const due = this._source.getEventTime(subject);
        if (due === undefined || at <= now + imminent) continue;
        const wanted = due === null ? now : due - this._getMsAhead(subject, kind);
        const hasEnded = due === null && this._source.canEndEarly?.(subject);
        if (!hasEnded && Math.abs(wanted - at) <= minShift) continue;
        if (due === null) await this._cancel(planned);
        else await this._schedule(subject, kind, due);
        changed = true;
      }
      if (changed) await this.load();
    });
  }

  /** Reschedules all reminders after the user has changed the settings for their kind, their time or their look. */
  rescheduleAll(): Promise<void> {
    return this._enqueue(async () => {
      await this.load();
      for (const subject of new Set(this.plannedReminders.map((planned) => planned.subject))) {
        const set = this._find(subject);
        const eventTime = this._source.getEventTime(subject);
        if (eventTime === null) continue;
        const kinds = this._source.canHaveSeveralKinds?.(subject)
          ? set.map(({ kind }) => kind)
          : [this._source.getPreferredKind?.(subject) ?? "notification"];
        const isImminent = (kind: NotificationType) =>
          set.some((one) => one.kind === kind && one.at <= clock.now() + imminentReminderMs);
        for (const kind of kinds) if (!isImminent(kind)) await this._schedule(subject, kind, eventTime ?? set[0]!.due);
        for (const one of set) if (!kinds.includes(one.kind)) await this._cancel(one);
      }
      await this.load();
    });
  }

  /** Resolves when all earlier taps and checks are done. */
  waitUntilIdle(): Promise<void> {
    return this._enqueue(async () => undefined);
  }

  /**
   * Loads the reminders from the host. If the connection is lost during that, the reminders known to the client are
   * used.
   */
  private _loadInTime() {
    return withTimeout(this.load(), maxHostWaitMs, new PlatformError("timeout", noHostResponse)).catch((error) => {
      if (!isConnectionLost()) throw error;
    });
  }

  /** Queues a change until the host is available again, and shows it at once. */
  private async _queueChange(planned: PlannedReminder, isWanted: boolean, name: string) {
    const reminder = await this._buildReminder(planned.subject, planned.kind, planned.due);
    queueReminder({ name: `${name} ${planned.kind}`, made: reminder, isWanted });
    const others = this.plannedReminders.filter(
      ({ subject, kind }) => subject !== planned.subject || kind !== planned.kind,
    );
    this._setPlannedReminders(isWanted ? [...others, planned] : others);
  }

  private async _setReminder(subject: number, kind: NotificationType, name: string) {
    const due = this.getEventTime(subject);
    if (due === null) return;
    const at = due - this._getMsAhead(subject, kind);
    const time = createTimeFormatter(at).formatHourWithDaysElapsed();
    if (at <= clock.now()) {
      showToast({ text: `Too late for this ${kind}: it was due at ${time}`, color: toastColors.orange });
      return;
    }
    if (isConnectionLost()) return this._queueChange({ subject, kind, at, due }, true, name);
    if (kind === "notification") await untilClientLeaves(assessExactAlarmsPermissionsAndroid(the("SettingsProvider")));
    const about = `${name} ${kind}`;
    await this._sendChange({ subject, kind, at, due }, true, about);
    const toast = { text: `${about} set for ${time}`, subject: about, color: toastColors.green, seconds: 5 };
    showAlertSetToast(kind, toast, async () => {
      await this.load();
      return this.isSet(subject, kind);
    });
  }

  /** Sends a change that the user has tapped. */
  private async _sendChange({ subject, kind, due }: PlannedReminder, isWanted: boolean, name: string) {
    await untilClientLeaves(sendReminder({ name, made: await this._buildReminder(subject, kind, due), isWanted }));
  }

  private async _schedule(subject: number, kind: NotificationType, due: number) {
    await untilClientLeaves(setReminder(await this._buildReminder(subject, kind, due)));
  }

  private async _buildReminder(subject: number, kind: NotificationType, due: number): Promise<HostReminder> {
    const { purpose } = this._source;
    const { name, message, shortName, discreet, title, body, channel, ...look } =
      await this._source.getContent(subject);
    const isDiscreet = the("SettingsProvider").discreetNotifications;
    // If the reminder's time is already over but the event is still ahead, the reminder comes at once.
    const at = Math.max(due - this._getMsAhead(subject, kind), clock.now() + 1000);
    const reminder: Reminder = { purpose, subject, due, player: the("UserController").playerId };
    if (kind === "notification") {
      return {
        ...look,
        purpose,
        id: subject,
        at,
        ...(isDiscreet ? (discreet ?? { title: shortName, body: " " }) : { title, body }),
        channel: channel(await getNotificationChannelsModifiers()),
        priority: "high",
        reminder,
      };
    }
    return {
      id: this._getAlarmId(subject, kind),
      kind,
      at,
      message: isDiscreet ? shortName : (message ?? `ZENDRA KUVO ${name}`),
      vibrate: the("SettingsProvider").manualAlarmVibration,
      silent: !the("SettingsProvider").manualAlarmSound,
      reminder,
    };
  }

  private _cancel({ subject, kind }: PlannedReminder): Promise<void> {
    return untilClientLeaves(
      kind === "notification"
        ? platform().notifications.cancel(this._source.purpose, subject)
        : platform().alarms.cancel(this._getAlarmId(subject, kind)),
    );
  }

  private _getAlarmId(subject: number, kind: NotificationType): string {
    const id = this._source.getAlarmId?.(subject) ?? `${this._source.purpose}_${subject}`;
    return kind === "timer" ? `${id}_timer` : id;
  }

  private _getMsAhead(subject: number, kind: NotificationType): number {
    return (this._source.getSecondsAhead?.(subject, kind) ?? 0) * 1000;
  }

  private _find(subject: number, kind?: NotificationType): readonly PlannedReminder[] {
    return this.plannedReminders.filter((one) => one.subject === subject && (kind === undefined || one.kind === kind));
  }

  private _enqueue(operation: () => Promise<void>): Promise<void> {
    const nextOperation = this._lastOperation.then(operation);
    this._lastOperation = nextOperation.catch(() => undefined);
    return nextOperation;
  }

  private _setPlannedReminders(planned: readonly PlannedReminder[]) {
    this.plannedReminders = planned;
  }
}

const noHostResponse = "your computer doesn't answer";

function describeError(error: unknown): string {
  if (isFailure(error, "gone")) return "the app was started anew meanwhile. Please try again";
  return isFailure(error, "timeout") ? noHostResponse : errorText(error);
}
