import { makeAutoObservable, observableStruct } from "mobx";
import { the } from "../../config/registry.ts";
import type { Alarm, Channel, Reminder, ScheduledNotification } from "../../platform/notifications.ts";
import { platform } from "../../platform/platform.ts";
import { isFailure, PlatformError } from "../../platform/platform_error.ts";
import { assessExactAlarmsPermissionsAndroid, type NotificationType } from "../../services/exact_alarms.ts";
import { getNotificationChannelsModifiers, type VibrationModifier } from "../../services/notification_channels.ts";
import { clock } from "../../utils/clock.ts";
import { inTime } from "../../utils/in_time.ts";
import { errorText } from "../../utils/log.ts";
import { showToast, toastColors } from "../../utils/toasts.ts";
import { untilLeaving } from "../../utils/when_leaving.ts";
import { playerTime } from "../player_time.ts";
import { askForNotices, tellAlertSet } from "./alert_places.ts";
import { holdReminder, lineIsCut, type MadeReminder, sendReminder, setReminder } from "./held_reminders.ts";

/** A planned reminder follows its event only when that moves by more than this: bars and cooldowns shift by seconds. */
const driftMs = 120_000;
/** What is about to come is left alone: a new plan could lose it. */
const imminentMs = 5_000;
/** The player waits for the answer to their tap, and learns when none comes. */
const patienceMs = 5_000;

export interface ReminderLook {
  /** In toasts and alarms. */
  name: string;
  /** What an alarm or a timer says in place of it. */
  message?: string;
  /** What remains of it for players who like to be discreet. */
  short: string;
  /** And of the notification, where that is more than the short name. */
  discreet?: { title: string; body: string };
  title: string;
  body: string;
  /** Where a tap on the notification leads. */
  payload: string;
  channel(vibration: VibrationModifier): Channel;
  icon: string;
  color: number;
}

/** What the player can be reminded of under one purpose. A subject is a number: an event's, or a player's id. */
export interface ReminderSource {
  purpose: string;
  look(subject: number): ReminderLook | Promise<ReminderLook>;
  /** When it happens, in milliseconds since the epoch. Null: nothing lies ahead; undefined: nobody knows yet. */
  due(subject: number): number | null | undefined;
  /** How the player likes to be reminded; without it by a notification. */
  kind?(subject: number): NotificationType;
  /** Seconds before the event; without it at once. */
  ahead?(subject: number, kind: NotificationType): number;
  /** Each kind has a button of its own, and the player may set several. */
  sideBySide?(subject: number): boolean;
  /** The game tells these events to the second: a reminder follows each move of its event, up to the last moment. */
  isExact?: boolean;
  /** Somebody can end the wait before its time: its reminder then goes at once, however near it is. */
  canEndEarly?(subject: number): boolean;
  /** What the device calls its alarm. */
  alarmId?(subject: number): string;
}

interface Planned {
  subject: number;
  kind: NotificationType;
  at: number;
  due: number;
}

/** What the player chooses for all reminders: a change of it reaches those that are planned by `planAnew`. */
export function reminderChoices() {
  const { discreetNotifications, manualAlarmSound, manualAlarmVibration, vibration } = the("SettingsProvider");
  return [discreetNotifications, manualAlarmSound, manualAlarmVibration, vibration];
}

/**
 * Reminders that the player sets for events: a notification, an alarm or a timer that follows its event when that moves.
 *
 *     const releases = new Reminders({ purpose: "release", look: lookOf, due: (player) => members.get(player)?.release });
 *     <ReminderButton reminders={releases} subject={123} name="release" />
 *     releases.check(); // after each reading of the members
 */
export class Reminders {
  planned: readonly Planned[] = [];
  private readonly _source: ReminderSource;
  /** Taps and checks change the plan one after the other. */
  private _last: Promise<unknown> = Promise.resolve();

  constructor(source: ReminderSource) {
    this._source = source;
    makeAutoObservable<this, "_source" | "_last">(
      this,
      { planned: observableStruct, _source: false, _last: false },
      { autoBind: true },
    );
  }

  /** When the event comes; null: nothing to be reminded of. */
  due(subject: number): number | null {
    return this._source.due(subject) ?? null;
  }

  /** Without a kind: in whatever way. */
  isSet(subject: number, kind?: NotificationType): boolean {
    return this._of(subject, kind).length > 0;
  }

  /** How the player is reminded of it, or would be. */
  kind(subject: number): NotificationType {
    return this._of(subject)[0]?.kind ?? this._source.kind?.(subject) ?? "notification";
  }

  /** Finds out what is planned, also by other pages. */
  async retrieve() {
    const answer = await untilLeaving(Promise.all([platform().notifications.pending(), platform().alarms.pending()]));
    if (!answer) return;
    const [notifications, alarms] = answer;
    const { playerId } = the("UserController");
    const planned = [...notifications, ...alarms].flatMap((one: ScheduledNotification | Alarm) => {
      const { at, reminder } = one;
      if (reminder?.purpose !== this._source.purpose || reminder.player !== playerId) return [];
      const { subject, due } = reminder;
      return { subject, kind: "kind" in one ? one.kind : ("notification" as const), at, due };
    });
    this._become(planned);
  }

  /**
   * The player's tap: sets the reminder, or cancels it. It means what they saw then: on a slow line they tap again before
   * the first tap shows, and that must not undo it.
   */
  toggle(subject: number, kind?: NotificationType): Promise<void> {
    const isWanted = !this.isSet(subject, kind);
    if (isWanted) askForNotices();
    return this._change(subject, kind, async (name) => {
      const set = this._of(subject, kind);
      if (isWanted === set.length > 0) return;
      for (const one of set) {
        if (lineIsCut()) await this._hold(one, false, name);
        else {
          const about = `${name} ${one.kind}`;
          await this._send(one, false, about);
          showToast({ text: `${about} cancelled!`, about, color: toastColors.orange });
        }
      }
      if (isWanted) await this._set(subject, kind ?? this.kind(subject), name);
    });
  }

  /** Moves the event's reminders to the time that the player has just chosen for it, and tells them the new time. */
  reschedule(subject: number): Promise<void> {
    return this._change(subject, undefined, async (name) => {
      for (const { kind } of this._of(subject)) await this._set(subject, kind, name);
    });
  }

  /** Runs a change that the player asked for on the current plan. A failure is shown to them. */
  private _change(
    subject: number,
    kind: NotificationType | undefined,
    change: (name: string) => Promise<void>,
  ): Promise<void> {
    return this._next(async () => {
      const { name } = await this._source.look(subject);
      try {
        if (!lineIsCut()) await this._retrieveInTime();
        await change(name);
        if (!lineIsCut()) await this.retrieve();
      } catch (error) {
        const text = `${name} ${kind ?? this.kind(subject)} not changed: ${reasonOf(error)}`;
        showToast({ text, color: toastColors.red, seconds: 6 });
      }
    });
  }

  /** What was given up with its events, once these are back. */
  setAgain(planned: readonly Planned[]): Promise<void> {
    return this._next(async () => {
      for (const { subject, kind } of planned) {
        const due = this.due(subject);
        if (due !== null) await this._plan(subject, kind, due);
      }
      await this.retrieve();
    });
  }

  /** After each reading of the game: what is planned follows its event, and goes when the game says that it is over. */
  check(): Promise<void> {
    return this._next(async () => {
      await this.retrieve();
      const now = clock.now();
      const [drift, imminent] = this._source.isExact ? [0, 0] : [driftMs, imminentMs];
      let changed = false;
      for (const one of this.planned) {
        const { subject, kind, at } = one;
        const due = this._source.due(subject);
        if (due === undefined || at <= now + imminent) continue;
        const wanted = due === null ? now : due - this._ahead(subject, kind);
        const hasEnded = due === null && this._source.canEndEarly?.(subject);
        if (!hasEnded && Math.abs(wanted - at) <= drift) continue;
        if (due === null) await this._cancel(one);
        else await this._plan(subject, kind, due);
        changed = true;
      }
      if (changed) await this.retrieve();
    });
  }

  /** The player wants to be reminded in another way, or earlier or later: each is planned anew, exactly. */
  planAnew(): Promise<void> {
    return this._next(async () => {
      await this.retrieve();
      for (const subject of new Set(this.planned.map((one) => one.subject))) {
        const set = this._of(subject);
        const told = this._source.due(subject);
        if (told === null) continue;
        const kinds = this._source.sideBySide?.(subject)
          ? set.map(({ kind }) => kind)
          : [this._source.kind?.(subject) ?? "notification"];
        const isImminent = (kind: NotificationType) =>
          set.some((one) => one.kind === kind && one.at <= clock.now() + imminentMs);
        for (const kind of kinds) if (!isImminent(kind)) await this._plan(subject, kind, told ?? set[0]!.due);
        for (const one of set) if (!kinds.includes(one.kind)) await this._cancel(one);
      }
      await this.retrieve();
    });
  }

  /** Once all that was tapped and checked until now is done. */
  settled(): Promise<void> {
    return this._next(async () => undefined);
  }

  /** The line may turn out to be cut: then what this page knows has to do. */
  private _retrieveInTime() {
    return inTime(this.retrieve(), patienceMs, new PlatformError("timeout", noAnswer)).catch((error) => {
      if (!lineIsCut()) throw error;
    });
  }

  /** Shows at once, and reaches the host when that is back. */
  private async _hold(one: Planned, isWanted: boolean, name: string) {
    const made = await this._make(one.subject, one.kind, one.due);
    holdReminder({ name: `${name} ${one.kind}`, made, isWanted });
    const others = this.planned.filter(({ subject, kind }) => subject !== one.subject || kind !== one.kind);
    this._become(isWanted ? [...others, one] : others);
  }

  private async _set(subject: number, kind: NotificationType, name: string) {
    const due = this.due(subject);
    if (due === null) return;
    const at = due - this._ahead(subject, kind);
    const time = playerTime(at).formatHourWithDaysElapsed();
    if (at <= clock.now()) {
      showToast({ text: `Too late for this ${kind}: it was due at ${time}`, color: toastColors.orange });
      return;
    }
    if (lineIsCut()) return this._hold({ subject, kind, at, due }, true, name);
    if (kind === "notification") await untilLeaving(assessExactAlarmsPermissionsAndroid(the("SettingsProvider")));
    const about = `${name} ${kind}`;
    await this._send({ subject, kind, at, due }, true, about);
    const toast = { text: `${about} set for ${time}`, about, color: toastColors.green, seconds: 5 };
    tellAlertSet(kind, toast, async () => {
      await this.retrieve();
      return this.isSet(subject, kind);
    });
  }

  /** What the player has tapped. */
  private async _send({ subject, kind, due }: Planned, isWanted: boolean, name: string) {
    await untilLeaving(sendReminder({ name, made: await this._make(subject, kind, due), isWanted }));
  }

  private async _plan(subject: number, kind: NotificationType, due: number) {
    await untilLeaving(setReminder(await this._make(subject, kind, due)));
  }

  private async _make(subject: number, kind: NotificationType, due: number): Promise<MadeReminder> {
    const { purpose } = this._source;
    const { name, message, short, discreet, title, body, channel, ...look } = await this._source.look(subject);
    const isDiscreet = the("SettingsProvider").discreetNotifications;
    // Its moment may already be over while the event itself is still ahead: better late than never.
    const at = Math.max(due - this._ahead(subject, kind), clock.now() + 1000);
    const reminder: Reminder = { purpose, subject, due, player: the("UserController").playerId };
    if (kind === "notification") {
      return {
        ...look,
        purpose,
        id: subject,
        at,
        ...(isDiscreet ? (discreet ?? { title: short, body: " " }) : { title, body }),
        channel: channel(await getNotificationChannelsModifiers()),
        priority: "high",
        reminder,
      };
    }
    return {
      id: this._alarmId(subject, kind),
      kind,
      at,
      message: isDiscreet ? short : (message ?? `ZENDRA KUVO ${name}`),
      vibrate: the("SettingsProvider").manualAlarmVibration,
      silent: !the("SettingsProvider").manualAlarmSound,
      reminder,
    };
  }

  private _cancel({ subject, kind }: Planned): Promise<void> {
    return untilLeaving(
      kind === "notification"
        ? platform().notifications.cancel(this._source.purpose, subject)
        : platform().alarms.cancel(this._alarmId(subject, kind)),
    );
  }

  private _alarmId(subject: number, kind: NotificationType): string {
    const id = this._source.alarmId?.(subject) ?? `${this._source.purpose}_${subject}`;
    return kind === "timer" ? `${id}_timer` : id;
  }

  private _ahead(subject: number, kind: NotificationType): number {
    return (this._source.ahead?.(subject, kind) ?? 0) * 1000;
  }

  private _of(subject: number, kind?: NotificationType): readonly Planned[] {
    return this.planned.filter((one) => one.subject === subject && (kind === undefined || one.kind === kind));
  }

  private _next(work: () => Promise<void>): Promise<void> {
    const next = this._last.then(work);
    this._last = next.catch(() => undefined);
    return next;
  }

  private _become(planned: readonly Planned[]) {
    this.planned = planned;
  }
}

const noAnswer = "your computer doesn't answer";

function reasonOf(error: unknown): string {
  if (isFailure(error, "gone")) return "the app was started anew meanwhile. Please try again";
  return isFailure(error, "timeout") ? noAnswer : errorText(error);
}
