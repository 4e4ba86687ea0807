/*
 * Turns the dashboard's events into reminders that the player can set and cancel. Events are named
 * by keys, while the reminders know them by number, so the callbacks given to `Reminders`
 * translate each number back before they look anything up. Those callbacks read the types, lead
 * times and levels when they are called, so a planned reminder follows new options only once it is
 * planned again. `loadPreferences` has to run first: until then each event has the type
 * "notification", no lead time and level 0. `applyOptions` repeats the loading, cancels what the
 * dashboard no longer shows and plans the rest anew.
 */
import { makeAutoObservable, observableRef } from "mobx";
import { the } from "../../config/registry.ts";
import type { Channel } from "../../platform/notifications.ts";
import { type ReminderLook, Reminders } from "../../providers/notifications/reminders.ts";
import { AlarmKitServiceIos, type NotificationType, notificationTypes } from "../../services/exact_alarms.ts";
import { type ChannelSubject, channelOf, type VibrationModifier } from "../../services/notification_channels.ts";
import { prefs } from "../../services/prefs.ts";
import { travelAhead } from "../../services/travel/travel_alert_times.ts";
import { clock } from "../../utils/clock.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { dueTime, type Known, levelAhead } from "./due_times.ts";
import { type ProfileNotification, profileNotifications } from "./profile_notification.ts";

/** Notifications that the player sets by hand. The travel page finds the dashboard's under the same purpose. */
export const manualPurpose = "manual";

/**
 * The fixed part of a reminder's look. `_look` takes `subject` out again, because it serves to
 * find the channel and is not part of what the reminders receive.
 */
type Look = Pick<ReminderLook, "name" | "short" | "body" | "icon" | "color"> & {
  /** Of the channel, after "Manual ". */
  subject: string;
};

/**
 * Adds the common prefix to the icon, so "racing" becomes "notification_racing".
 */
const look = (name: string, short: string, body: string, subject: string, icon: string, color: number): Look => ({
  name,
  short,
  body,
  subject,
  icon: `notification_${icon}`,
  color,
});
/**
 * The colors have their opacity in the first byte, then red, green and blue: 0xff4caf50 is the
 * opaque form of #4caf50.
 */
const green = 0xff4caf50;
const red = 0xfff44336;
const blue = 0xff2196f3;
const pink = 0xffe91e63;
const amber = 0xffffa726;
const orange = 0xffef6c00;

/**
 * The record type demands an entry for each event, so a new key in `profileNotifications` doesn't
 * compile until it has a look here. The travel text is a mere default that `_texts` replaces, and
 * the energy and nerve texts hold for a full bar.
 */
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
function channelFor(subject: string, vibration: VibrationModifier): Channel {
  // The cast hides spelling mistakes from the compiler: a subject in `looks` has to match a
  // channel name exactly, such as "war" for `rankedWar`.
  if (subject !== "education" && subject !== "virus")
    return channelOf(`Manual ${subject}` as ChannelSubject, vibration);
  // The vibration is part of the id, so each vibration gets a separate channel. All settings that
  // aren't replaced below come from the energy channel.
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

/**
 * Keeps the order in which `profileNotifications` declares its keys. `loadPreferences` relies on
 * that order.
 */
const events = Object.keys(profileNotifications) as ProfileNotification[];
/**
 * The way back from a number to its event, for example from 201 to "travel". A number that isn't
 * in the table would give undefined despite the `!`.
 */
const eventOf = (subject: number) => events.find((event) => profileNotifications[event] === subject)!;
/**
 * The stored text is an index into `notificationTypes`. A text that is no number, or an index past
 * the end, falls back to "notification".
 */
const storedType = (text: string): NotificationType => notificationTypes[Number(text)] ?? "notification";

/** Events whose line on the dashboard the player can switch off. */
const hidden: Partial<Record<ProfileNotification, () => boolean>> = {
  // These are functions so that each check sees the current setting. An event without an entry
  // counts as shown.
  education: () => !the("SettingsProvider").educationBarEnabled,
  virus: () => !the("SettingsProvider").virusBarEnabled,
  rankedWar: () => !the("SettingsProvider").rankedWarsInProfile,
};

/** The alerts that the player sets from the dashboard, each as they like it. */
export class ProfileAlerts {
  readonly reminders: Reminders;
  /**
   * Replaced as a whole when the preferences are loaded. A change inside the object would not
   * reach observers, because MobX watches just the reference.
   */
  types = Object.fromEntries(events.map((event) => [event, "notification"])) as Record<
    ProfileNotification,
    NotificationType
  >;
  /**
   * The energy and nerve levels that the player wants to hear about. Replace the object instead of
   * changing it, as with `types`.
   */
  triggers = { energy: 0, nerve: 0 };
  /**
   * Lead times in seconds. Events without an entry, such as energy, are alerted to without one.
   */
  private _ahead: Partial<Record<ProfileNotification, Ahead>> = {};
  private _travelCard = false;
  /**
   * Asked anew for each calculation, so that due times and texts rest on the latest data instead
   * of a copy from the start.
   */
  private readonly _known: () => Known;

  /**
   * The fields get their values before `makeAutoObservable`, because it converts the properties
   * that exist at that moment. `autoBind` lets methods be handed over as plain callbacks.
   */
  constructor(known: () => Known) {
    this._known = known;
    this.reminders = new Reminders({
      purpose: manualPurpose,
      look: (subject) => this._look(eventOf(subject)),
      due: (subject) => dueTime(eventOf(subject), this._known(), clock.now()),
      kind: (subject) => this.types[eventOf(subject)],
      ahead: (subject, kind) => this._ahead[eventOf(subject)]?.[kind] ?? 0,
      // Applies to the travel reminder alone, and just while the player uses the dedicated travel
      // card.
      sideBySide: (subject) => this._travelCard && subject === profileNotifications.travel,
      alarmId: (subject) => AlarmKitServiceIos.profileDescriptor(eventOf(subject)).id,
    });
    makeAutoObservable<this, "_known">(
      this,
      { reminders: false, types: observableRef, triggers: observableRef, _known: false },
      { autoBind: true },
    );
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

  /**
   * Reads everything first and assigns it in one step at the end. If a read fails, the old values
   * stay complete, and observers don't see new types next to old lead times.
   */
  async loadPreferences() {
    // The order must be that of the keys in `profileNotifications`, because the results are
    // matched by position below. Swapping two lines would give two events each other's type
    // without any compiler error.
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
    // Everything ends up in seconds. Alarms are stored in minutes, so a stored 2 becomes 120,
    // while the other two kinds are taken as seconds.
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
    const travelCard = await prefs.getDedicatedTravelCard();
    this._become({
      types: Object.fromEntries(events.map((event, place) => [event, storedType(types[place]!)])) as typeof this.types,
      _ahead: ahead,
      _travelCard: travelCard,
      triggers,
    });
  }

  /** A level above the bar's maximum can never come: it becomes the maximum. */
  clampTriggers(energyMax: number, nerveMax: number) {
    // With a level of 150 and a maximum of 100, the level becomes 100 and is saved. A level at or
    // below the maximum stays as it is.
    const { energy, nerve } = this.triggers;
    const clamped = { energy: Math.min(energy, energyMax), nerve: Math.min(nerve, nerveMax) };
    // Without this exit each call would create a new object and wake the observers, even if
    // nothing has changed.
    if (clamped.energy === energy && clamped.nerve === nerve) return;
    this.triggers = clamped;
    if (clamped.energy !== energy) unawaited(prefs.setEnergyNotificationValue(clamped.energy), "energy trigger");
    if (clamped.nerve !== nerve) unawaited(prefs.setNerveNotificationValue(clamped.nerve), "nerve trigger");
  }

  /** The player has chosen other types, levels, lead times or cards. */
  async applyOptions() {
    // The new options must be in place before the loop and the planning, which both work with
    // them.
    await this.loadPreferences();
    // What has no line any more could be neither seen nor cancelled.
    for (const event of events) if (hidden[event]?.() && this.isPending(event)) await this.toggle(event);
    // Comes last, so that the plan no longer includes the reminders that were just cancelled.
    await this.reminders.planAnew();
  }

  private async _look(event: ProfileNotification): Promise<ReminderLook> {
    const { subject, ...own } = looks[event];
    const texts = await this._texts(event);
    // The texts come after the fixed look, so their body replaces the one from `looks`. The
    // channel is a function because the vibration is not known yet.
    return { ...own, ...texts, payload: event, channel: (vibration) => channelFor(subject, vibration) };
  }

  private async _texts(event: ProfileNotification): Promise<{ title: string; body: string }> {
    const { name, body } = looks[event];
    if (event === "travel") {
      return { title: await prefs.getTravelNotificationTitle(), body: await prefs.getTravelNotificationBody() };
    }
    // For example "ZENDRA RANKED WAR".
    const title = `ZENDRA ${name.toUpperCase()}`;
    if (event !== "energy" && event !== "nerve") return { title, body };
    // The bar is missing as long as there is no profile. The text then falls back to the one for a
    // full bar. With a level of 50 and a maximum of 100 it is "Your energy has reached 50!".
    const bar = this._known().profile?.[event];
    const level = bar ? levelAhead(bar, this.triggers[event]) : null;
    return { title, body: bar && level !== bar.maximum ? `Your ${event} has reached ${level}!` : body };
  }

  /**
   * A method of its own, so that MobX runs the assignments as one action: code after an `await` is
   * no longer part of the action that started it. The keys must be names of fields, which the type
   * `object` doesn't check.
   */
  private _become(values: object) {
    Object.assign(this, values);
  }
}
