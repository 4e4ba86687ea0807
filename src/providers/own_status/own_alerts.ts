import { compareStructural, reaction } from "mobx";
import { the } from "../../config/registry.ts";
import type { Channel } from "../../platform/notifications.ts";
import { AlarmKitServiceIos, type NotificationType, notificationTypes } from "../../services/exact_alarms.ts";
import {
  type ChannelSubject,
  channelOf,
  rareChannelOf,
  type VibrationModifier,
} from "../../services/notification_channels.ts";
import { travelAhead } from "../../services/travel/travel_alert_times.ts";
import { clock } from "../../utils/clock.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { type ReminderLook, Reminders, reminderChoices } from "../notifications/reminders.ts";
import { dueTime, type Known, levelAhead } from "./due_times.ts";
import { aheadSetting, kindSetting, type ProfileNotification, profileNotifications } from "./profile_notification.ts";

/** Notifications that the player sets by hand, wherever the event is shown. */
export const manualPurpose = "manual";

type Look = Pick<ReminderLook, "name" | "short" | "body" | "icon" | "color"> & {
  /** Of the channel, after "Manual ". */
  subject: string;
  /** What remains of the body for players who like to be discreet: a short name may be that of several alerts. */
  shortBody: string;
};

const look = (
  name: string,
  short: string,
  body: string,
  subject: string,
  icon: string,
  color: number,
  shortBody = " ",
): Look => ({
  name,
  short,
  body,
  subject,
  icon: `notification_${icon}`,
  color,
  shortBody,
});
const green = 0xff4caf50;
const red = 0xfff44336;
const blue = 0xff2196f3;
const pink = 0xffe91e63;
const amber = 0xffffa726;
const orange = 0xffef6c00;

const looks: Record<ProfileNotification, Look> = {
  travel: look("Travel", "T", "Arriving at your destination!", "travel", "travel", blue),
  energy: look("Energy", "E", "Your energy is full!", "energy", "energy", green, "Full"),
  nerve: look("Nerve", "N", "Your nerve is full!", "nerve", "nerve", red, "Full"),
  life: look("Life", "Lf", "Your life is full!", "life", "life", red, "Full"),
  hospital: look("Hospital", "H", "You are about to leave the hospital!", "hospital", "hospital", amber, "App"),
  jail: look("Jail", "J", "You are about to leave jail!", "jail", "jail", amber),
  drugs: look("Drugs", "D", "Your drug cooldown is over!", "drugs", "drugs", pink, "Exp"),
  medical: look("Medical", "Med", "Your medical cooldown is over!", "medical", "medical", pink, "Exp"),
  education: look("Education", "C", "Your course is complete!", "education", "education", green),
  virus: look("Virus", "V", "Your virus is ready!", "virus", "virus", green),
  booster: look("Booster", "B", "Your booster cooldown is over!", "booster", "booster", pink, "Exp"),
  rankedWar: look("Ranked war", "W", "Your ranked war is about to start!", "war", "war", red, "App"),
  raceStart: look("Race start", "R", "Your race is about to start!", "race start", "racing", orange, "Start"),
};

/** Courses and viruses have no channel among the standard ones. */
const channelFor = (subject: string, vibration: VibrationModifier): Channel =>
  subject === "education" || subject === "virus"
    ? rareChannelOf(subject, vibration)
    : channelOf(`Manual ${subject}` as ChannelSubject, vibration);

const events = Object.keys(profileNotifications) as ProfileNotification[];
const eventOf = (subject: number) => events.find((event) => profileNotifications[event] === subject)!;

/** Seconds before the event. */
function aheadOf(event: ProfileNotification, kind: NotificationType): number {
  const settings = the("SettingsProvider");
  switch (event) {
    case "travel": {
      const code = settings[aheadSetting(event, kind)];
      if (kind === "alarm") return travelAhead.alarmMinutes(code) * 60;
      return kind === "timer" ? travelAhead.timerSeconds(code) : travelAhead.notificationSeconds(code);
    }
    case "hospital":
    case "jail":
    case "rankedWar":
    case "raceStart":
      return settings[aheadSetting(event, kind)] * (kind === "alarm" ? 60 : 1);
    default:
      return 0;
  }
}

/** Events whose line on the dashboard the player can switch off. */
const hidden: Partial<Record<ProfileNotification, () => boolean>> = {
  education: () => !the("SettingsProvider").educationBarEnabled,
  virus: () => !the("SettingsProvider").virusBarEnabled,
  rankedWar: () => !the("SettingsProvider").rankedWarsInProfile,
};

/** The alerts that the player sets for events of their own life, each as they like it. */
export class OwnAlerts {
  readonly reminders: Reminders;
  private _isUpToDate = false;
  private readonly _known: () => Known;

  constructor(known: () => Known) {
    this._known = known;
    this.reminders = new Reminders({
      purpose: manualPurpose,
      look: (subject) => this._look(eventOf(subject)),
      due: (subject) => dueTime(eventOf(subject), this._known(), clock.now()),
      kind: (subject) => the("SettingsProvider")[kindSetting(eventOf(subject))],
      ahead: (subject, kind) => aheadOf(eventOf(subject), kind),
      sideBySide: (subject) => subject === profileNotifications.travel,
      canEndEarly: (subject) => ["hospital", "jail"].includes(eventOf(subject)),
      alarmId: (subject) => AlarmKitServiceIos.profileDescriptor(eventOf(subject)).id,
    });
  }

  /** When the event comes; null: nothing to alert to. */
  due(event: ProfileNotification): number | null {
    return this.reminders.due(profileNotifications[event]);
  }
  isPending(event: ProfileNotification, type?: NotificationType): boolean {
    return this.reminders.isSet(profileNotifications[event], type);
  }
  toggle(event: ProfileNotification, type?: NotificationType): Promise<void> {
    return this.reminders.toggle(profileNotifications[event], type);
  }

  /** What is set follows the player's choices from now on. Returns how to end that. */
  follow(): () => void {
    return reaction(choices, () => unawaited(this._applyChoices(), "alert options"), { equals: compareStructural });
  }

  /**
   * After each reading of the game. The first one also applies what the player chose last: the host may have been started
   * anew before that had reached the alerts.
   */
  async check() {
    if (!this._isUpToDate) {
      this._isUpToDate = true;
      await this._applyChoices();
    }
    await this.reminders.check();
  }

  private async _applyChoices() {
    await this.reminders.planAnew();
    // What has no line any more could be neither seen nor cancelled.
    for (const event of events) if (hidden[event]?.() && this.isPending(event)) await this.toggle(event);
  }

  private _look(event: ProfileNotification): ReminderLook {
    const { subject, shortBody, ...own } = looks[event];
    const texts = this._texts(event);
    // At a level that the player chose the bar isn't full.
    const discreet = { title: own.short, body: texts.body === own.body ? shortBody : " " };
    return { ...own, ...texts, discreet, payload: event, channel: (vibration) => channelFor(subject, vibration) };
  }

  private _texts(event: ProfileNotification): { title: string; body: string } {
    const { name, body } = looks[event];
    const settings = the("SettingsProvider");
    if (event === "travel") return { title: settings.travelNotificationTitle, body: settings.travelNotificationBody };
    const title = `ZENDRA ${name.toUpperCase()}`;
    if (event !== "energy" && event !== "nerve") return { title, body };
    const bar = this._known().profile?.[event];
    const level = bar ? levelAhead(bar, settings[`${event}NotificationValue`]) : null;
    return { title, body: bar && level !== bar.maximum ? `Your ${event} has reached ${level}!` : body };
  }
}

/** All that the player can choose about alerts. */
function choices() {
  const settings = the("SettingsProvider");
  return [
    events.map((event) => [
      settings[kindSetting(event)],
      notificationTypes.map((kind) => aheadOf(event, kind)),
      hidden[event]?.(),
    ]),
    [settings.dedicatedTravelCard, settings.energyNotificationValue, settings.nerveNotificationValue],
    [settings.travelNotificationTitle, settings.travelNotificationBody],
    reminderChoices(),
  ];
}
