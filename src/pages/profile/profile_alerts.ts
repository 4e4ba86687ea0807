import { makeAutoObservable, observableRef } from "mobx";
import { the } from "../../config/registry.ts";
import type { Channel } from "../../platform/notifications.ts";
import { platform } from "../../platform/platform.ts";
import { clock } from "../../utils/clock.ts";
import {
  AlarmKitServiceIos,
  assessExactAlarmsPermissionsAndroid,
  notificationTypes,
} from "../../utils/exact_alarms.ts";
import {
  type ChannelSubject,
  channelOf,
  getNotificationChannelsModifiers,
  type VibrationModifier,
} from "../../utils/notification_channels.ts";
import { prefs } from "../../utils/prefs.ts";
import { TimeFormatter } from "../../utils/time_formatter.ts";
import { showToast, toastColors } from "../../utils/toasts.ts";
import { travelAhead } from "../../utils/travel/travel_alert_times.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { dueTime, type Known, levelAhead } from "./due_times.ts";
import { type NotificationType, type ProfileNotification, profileNotifications } from "./profile_notification.ts";

/** Notifications that the player sets by hand. The travel page finds the dashboard's under the same purpose. */
export const manualPurpose = "manual";

/** A planned alert follows its event only when that moves by more than this: bars and cooldowns shift by seconds. */
const driftMs = 120_000;
/** What is about to come is left alone: a new plan could lose it. */
const imminentMs = 5_000;

interface Look {
  /** In toasts and alarms. */
  name: string;
  /** What remains of it in discreet notifications. */
  short: string;
  body: string;
  /** Of the channel, after "Manual ". */
  subject: string;
  icon: string;
  color: number;
}

const look = (name: string, short: string, body: string, subject: string, icon: string, color: number): Look => ({
  name,
  short,
  body,
  subject,
  icon: `notification_${icon}`,
  color,
});
const green = 0xff4caf50;
const red = 0xfff44336;
const blue = 0xff2196f3;
const pink = 0xffe91e63;
const amber = 0xffffa726;
const orange = 0xffef6c00;

const looks: Record<ProfileNotification, Look> = {
  travel: look("Travel", "T", "Arriving at your destination!", "travel", "travel", blue),
  energy: look("Energy", "E", "Your energy is full!", "energy", "energy", green),
  nerve: look("Nerve", "N", "Your nerve is full!", "nerve", "nerve", red),
  life: look("Life", "L", "Your life is full!", "life", "life", red),
  hospital: look("Hospital", "H", "You are about to leave the hospital!", "hospital", "hospital", amber),
  jail: look("Jail", "J", "You are about to leave jail!", "jail", "jail", amber),
  drugs: look("Drugs", "D", "Your drug cooldown is over!", "drugs", "drugs", pink),
  medical: look("Medical", "M", "Your medical cooldown is over!", "medical", "medical", pink),
  education: look("Education", "C", "Your course is complete!", "education", "education", green),
  virus: look("Virus", "V", "Your virus is ready!", "virus", "virus", green),
  booster: look("Booster", "B", "Your booster cooldown is over!", "booster", "booster", pink),
  rankedWar: look("Ranked war", "W", "Your ranked war is about to start!", "war", "war", red),
  raceStart: look("Race start", "R", "Your race is about to start!", "race start", "racing", orange),
};

/** Courses and viruses have no channel of their own among the standard ones: the device makes it with the first alert. */
function channelFor({ subject }: Look, vibration: VibrationModifier): Channel {
  if (subject !== "education" && subject !== "virus")
    return channelOf(`Manual ${subject}` as ChannelSubject, vibration);
  const name = `Manual ${subject} ${vibration.name}`;
  return {
    ...channelOf("Manual energy", vibration),
    id: name,
    name,
    description: `Manual notifications for ${subject}`,
  };
}

/** Seconds before the event. */
type Ahead = Record<NotificationType, number>;
const atOnce: Ahead = { notification: 0, alarm: 0, timer: 0 };

const events = Object.keys(profileNotifications) as ProfileNotification[];
const keyOf = (event: ProfileNotification, type: NotificationType) => `${event} ${type}`;
const alarmId = (event: ProfileNotification, type: NotificationType) => {
  const { id } = AlarmKitServiceIos.profileDescriptor(event);
  return type === "timer" ? `${id}_timer` : id;
};
const storedType = (text: string): NotificationType => notificationTypes[Number(text)] ?? "notification";

/** The alerts that the player sets from the dashboard: a notification, an alarm or a timer for whatever comes next. */
export class ProfileAlerts {
  types = Object.fromEntries(events.map((event) => [event, "notification"])) as Record<
    ProfileNotification,
    NotificationType
  >;
  /** When each planned alert comes, by event and type. */
  pending: ReadonlyMap<string, number> = new Map();
  triggers = { energy: 0, nerve: 0 };
  private _ahead: Partial<Record<ProfileNotification, Ahead>> = {};
  private _sound = true;
  private _vibration = true;
  private readonly _known: () => Known;
  /** Taps and checks change the plan one after the other. */
  private _last: Promise<unknown> = Promise.resolve();

  constructor(known: () => Known) {
    this._known = known;
    makeAutoObservable<this, "_known" | "_last">(
      this,
      { types: observableRef, pending: observableRef, triggers: observableRef, _known: false, _last: false },
      { autoBind: true },
    );
  }

  /** When the event comes; null: nothing to alert to. */
  due(event: ProfileNotification): number | null {
    return dueTime(event, this._known(), clock.now()) ?? null;
  }

  isPending(event: ProfileNotification, type: NotificationType = this.types[event]): boolean {
    return this.pending.has(keyOf(event, type));
  }

  async loadPreferences() {
    const types = await Promise.all([
      prefs.getTravelNotificationType(),
      prefs.getEnergyNotificationType(),
      prefs.getNerveNotificationType(),
      prefs.getLifeNotificationType(),
      prefs.getHospitalNotificationType(),
      prefs.getJailNotificationType(),
      prefs.getDrugNotificationType(),
      prefs.getMedicalNotificationType(),
      prefs.getEducationNotificationType(),
      prefs.getVirusNotificationType(),
      prefs.getBoosterNotificationType(),
      prefs.getRankedWarNotificationType(),
      prefs.getRaceStartNotificationType(),
    ]);
    const ahead = {
      travel: {
        notification: travelAhead.notificationSeconds(await prefs.getTravelNotificationAhead()),
        alarm: travelAhead.alarmMinutes(await prefs.getTravelAlarmAhead()) * 60,
        timer: travelAhead.timerSeconds(await prefs.getTravelTimerAhead()),
      },
      hospital: {
        notification: await prefs.getHospitalNotificationAhead(),
        alarm: (await prefs.getHospitalAlarmAhead()) * 60,
        timer: await prefs.getHospitalTimerAhead(),
      },
      jail: {
        notification: await prefs.getJailNotificationAhead(),
        alarm: (await prefs.getJailAlarmAhead()) * 60,
        timer: await prefs.getJailTimerAhead(),
      },
      rankedWar: {
        notification: await prefs.getRankedWarNotificationAhead(),
        // Older versions stored 0.
        alarm: ((await prefs.getRankedWarAlarmAhead()) || 1) * 60,
        timer: await prefs.getRankedWarTimerAhead(),
      },
      raceStart: {
        notification: await prefs.getRaceStartNotificationAhead(),
        alarm: (await prefs.getRaceStartAlarmAhead()) * 60,
        timer: await prefs.getRaceStartTimerAhead(),
      },
    };
    const triggers = {
      energy: await prefs.getEnergyNotificationValue(),
      nerve: await prefs.getNerveNotificationValue(),
    };
    const sound = await prefs.getManualAlarmSound();
    const vibration = await prefs.getManualAlarmVibration();
    this._become({
      types: Object.fromEntries(events.map((event, place) => [event, storedType(types[place]!)])) as typeof this.types,
      _ahead: ahead,
      triggers,
      _sound: sound,
      _vibration: vibration,
    });
  }

  /** A level above the bar's maximum can never come: it becomes the maximum. */
  clampTriggers(energyMax: number, nerveMax: number) {
    const { energy, nerve } = this.triggers;
    const clamped = { energy: Math.min(energy, energyMax), nerve: Math.min(nerve, nerveMax) };
    if (clamped.energy === energy && clamped.nerve === nerve) return;
    this.triggers = clamped;
    if (clamped.energy !== energy) unawaited(prefs.setEnergyNotificationValue(clamped.energy), "energy trigger");
    if (clamped.nerve !== nerve) unawaited(prefs.setNerveNotificationValue(clamped.nerve), "nerve trigger");
  }

  /** Finds out what is planned, also by other pages. */
  async retrievePending() {
    const [notifications, alarms] = await Promise.all([
      platform().notifications.pending(),
      platform().alarms.pending(),
    ]);
    const pending = new Map<string, number>();
    for (const event of events) {
      const planned = notifications.find(
        ({ purpose, id }) => purpose === manualPurpose && id === profileNotifications[event],
      );
      if (planned) pending.set(keyOf(event, "notification"), planned.at);
      for (const type of ["alarm", "timer"] as const) {
        const alarm = alarms.find(({ id }) => id === alarmId(event, type));
        if (alarm) pending.set(keyOf(event, type), alarm.at);
      }
    }
    const isNew = pending.size !== this.pending.size || [...pending].some(([key, at]) => this.pending.get(key) !== at);
    if (isNew) this._become({ pending });
  }

  /** The player's tap: sets the alert for the event, or cancels it. */
  toggle(event: ProfileNotification, type: NotificationType = this.types[event]): Promise<void> {
    return this._next(async () => {
      const { name } = looks[event];
      if (this.isPending(event, type)) {
        await this._cancel(event, type);
        await this.retrievePending();
        showToast({ text: `${name} ${type} cancelled!`, color: toastColors.orange });
        return;
      }
      const due = this.due(event);
      if (due === null) return;
      const at = due - this._aheadOf(event, type);
      const { currentTimeFormat, currentTimeZone } = the("SettingsProvider");
      const time = new TimeFormatter(new Date(at), currentTimeFormat, currentTimeZone).formatHourWithDaysElapsed();
      if (at <= clock.now()) {
        showToast({ text: `Too late for this ${type}: it was due at ${time}`, color: toastColors.orange });
        return;
      }
      if (type === "notification") await assessExactAlarmsPermissionsAndroid(the("SettingsProvider"));
      await this._plan(event, type, at);
      await this.retrievePending();
      showToast({ text: `${name} ${type} set for ${time}`, color: toastColors.green });
    });
  }

  /** After each reading of the game: what is planned follows its event, and goes when nothing is left to alert to. */
  check(): Promise<void> {
    return this._next(async () => {
      await this.retrievePending();
      const now = clock.now();
      let changed = false;
      for (const event of events) {
        const due = dueTime(event, this._known(), now);
        if (due === undefined) continue;
        for (const type of notificationTypes) {
          const at = this.pending.get(keyOf(event, type));
          if (at === undefined || at <= now + imminentMs) continue;
          if (due === null) {
            if (at <= now + driftMs) continue;
            await this._cancel(event, type);
          } else {
            const wanted = due - this._aheadOf(event, type);
            if (Math.abs(wanted - at) <= driftMs) continue;
            // Its moment may already be over while the event itself is still ahead: better late than never.
            await this._plan(event, type, Math.max(wanted, clock.now() + 1000));
          }
          changed = true;
        }
      }
      if (changed) await this.retrievePending();
    });
  }

  /** The player has chosen other types, levels or lead times. Travel has all three types side by side. */
  async applyOptions() {
    await this.loadPreferences();
    await this._next(async () => {
      await this.retrievePending();
      for (const event of events) {
        if (event === "travel") continue;
        for (const type of notificationTypes) {
          if (type !== this.types[event] && this.isPending(event, type)) await this._cancel(event, type);
        }
      }
    });
    await this.check();
  }

  private _aheadOf(event: ProfileNotification, type: NotificationType): number {
    return (this._ahead[event] ?? atOnce)[type] * 1000;
  }

  private async _plan(event: ProfileNotification, type: NotificationType, at: number) {
    const own = looks[event];
    const discreet = the("SettingsProvider").discreetNotifications;
    if (type !== "notification") {
      await platform().alarms.set({
        id: alarmId(event, type),
        kind: type,
        at,
        message: discreet ? own.short : `ZENDRA KUVO ${own.name}`,
        vibrate: this._vibration,
        silent: !this._sound,
      });
      return;
    }
    const { title, body } = discreet ? { title: own.short, body: " " } : await this._texts(event);
    await platform().notifications.schedule({
      purpose: manualPurpose,
      id: profileNotifications[event],
      at,
      title,
      body,
      payload: event,
      channel: channelFor(own, await getNotificationChannelsModifiers()),
      icon: own.icon,
      color: own.color,
      priority: "high",
    });
  }

  private async _texts(event: ProfileNotification): Promise<{ title: string; body: string }> {
    const { name, body } = looks[event];
    if (event === "travel") {
      return { title: await prefs.getTravelNotificationTitle(), body: await prefs.getTravelNotificationBody() };
    }
    const title = `ZENDRA ${name.toUpperCase()}`;
    if (event !== "energy" && event !== "nerve") return { title, body };
    const bar = this._known().profile?.[event];
    const level = bar ? levelAhead(bar, this.triggers[event]) : null;
    return { title, body: bar && level !== bar.maximum ? `Your ${event} has reached ${level}!` : body };
  }

  private _cancel(event: ProfileNotification, type: NotificationType): Promise<void> {
    return type === "notification"
      ? platform().notifications.cancel(manualPurpose, profileNotifications[event])
      : platform().alarms.cancel(alarmId(event, type));
  }

  private _next(work: () => Promise<void>): Promise<void> {
    const next = this._last.then(work);
    this._last = next.catch(() => undefined);
    return next;
  }

  private _become(values: object) {
    Object.assign(this, values);
  }
}
