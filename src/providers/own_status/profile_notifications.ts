import { the } from "../../config/registry.ts";
import type { PostponableOwnEvent } from "../../platform/notifications.ts";
import {
  type DataForEventTimes,
  type ProfileWithEventTimes,
  postponableEventTimeGetters,
  type SecondsOrUnknown,
} from "../../services/event_times.ts";
import type { NotificationType } from "../../services/exact_alarms.ts";
import type { ChannelSubject } from "../../services/notification_channels.ts";
import { travelReminderLeadTimes } from "../../services/travel/travel_reminder_times.ts";
import type { SettingsProvider } from "../settings_provider.ts";
import {
  getItemsDestination,
  getTravelAlertDestination,
  type TapDestination,
  type TapDestinationSettings,
} from "../tap_destination.ts";

/** Everything that differs between the dashboard's reminders. */
interface ProfileNotificationConfig {
  /** Id of the event's notification. */
  id: number;
  /** Name of the event in toasts, alarms and settings. */
  eventName: string;
  /** Text of the notification. For travel, the user can change it in the settings. */
  body: string;
  /** Title of a discreet notification. */
  discreetName: string;
  /** Body of a discreet notification, e.g. "Full". Missing if the title says enough. */
  discreetBody?: string;
  icon: `notification_${string}`;
  /** Colour of the notification, as 0xAARRGGBB. */
  color: number;
  /** Subject of the notification channel. If missing, the notification gets a channel named after the event. */
  channelSubject?: ChannelSubject;
  /** Setting in which the user chooses between notification, alarm and timer. */
  notificationTypeSetting: Extract<keyof SettingsProvider, `${string}NotificationType`>;
  /** Returns how many seconds before the event the user wants the reminder. Default: 0. */
  getSecondsAhead?(notificationType: NotificationType): number;
  /**
   * Returns when the event happens, in epoch seconds: 0 if no such event is coming, null or undefined if that isn't
   * known. The name of a function in `postponableEventTimeGetters` if the event can be postponed: the host then calls
   * that function, too, before it shows the reminder.
   */
  eventTime:
    | PostponableOwnEvent["name"]
    | ((profile: ProfileWithEventTimes, eventData: DataForEventTimes) => SecondsOrUnknown);
  /** Whether only the dashboard fetches the event's time, which isn't part of the user's status. */
  isFetchedByDashboardOnly?: boolean;
  /** Whether the event comes again by itself, as a bar fills up again once the user has spent some of it. */
  canRecur?: boolean;
  /** Whether another player can end the event early. */
  canEndEarly?: boolean;
  /** Returns whether the user has hidden the event's line on the dashboard. Missing if that isn't possible. */
  isHiddenOnDashboard?(): boolean;
  /** Returns what a tap on the notification opens. Null opens the app without a page. */
  getTapDestination(choices: TapDestinationSettings): TapDestination | null;
}

const greenArgb = 0xff4caf50;
const redArgb = 0xfff44336;
const blueArgb = 0xff2196f3;
const pinkArgb = 0xffe91e63;
const amberArgb = 0xffffa726;
const orangeArgb = 0xffef6c00;

/** Events for which the user can choose how many seconds or minutes earlier the reminder comes. */
export type EventWithNumericAheadTime = "hospital" | "jail" | "rankedWar" | "raceStart";
export type EventWithAheadTime = EventWithNumericAheadTime | "travel";

const notificationAlarmTimerSettingWords = { notification: "Notification", alarm: "Alarm", timer: "Timer" } as const;

/**
 * Returns the name of the setting for how early a reminder comes: in seconds, for an alarm in minutes. For travel the
 * setting is a code.
 */
export const getNameOfAheadSetting = <E extends EventWithAheadTime>(event: E, notificationType: NotificationType) =>
  `${event}${notificationAlarmTimerSettingWords[notificationType]}Ahead` as const;

const createSecondsAheadGetter = (event: EventWithNumericAheadTime) => (notificationType: NotificationType) =>
  the("SettingsProvider")[getNameOfAheadSetting(event, notificationType)] * (notificationType === "alarm" ? 60 : 1);

function getSecondsBeforeLanding(notificationType: NotificationType): number {
  const code = the("SettingsProvider")[getNameOfAheadSetting("travel", notificationType)];
  if (notificationType === "alarm") return travelReminderLeadTimes.getAlarmLeadMinutes(code) * 60;
  return notificationType === "timer"
    ? travelReminderLeadTimes.getTimerLeadSeconds(code)
    : travelReminderLeadTimes.getNotificationLeadSeconds(code);
}

/** The dashboard's reminders, in the order in which the settings show them. */
const configs = {
  travel: {
    id: 201,
    eventName: "Travel",
    body: "Arriving at your destination!",
    discreetName: "T",
    icon: "notification_travel",
    color: blueArgb,
    channelSubject: "Manual travel",
    notificationTypeSetting: "travelNotificationType",
    getSecondsAhead: getSecondsBeforeLanding,
    eventTime: ({ travel }) => (travel?.timeLeft === 0 ? 0 : travel?.timestamp),
    getTapDestination: (choices) => getTravelAlertDestination(choices.travelNotificationTapAction),
  },
  energy: {
    id: 101,
    eventName: "Energy",
    body: "Your energy is full!",
    discreetName: "E",
    discreetBody: "Full",
    icon: "notification_energy",
    color: greenArgb,
    channelSubject: "Manual energy",
    notificationTypeSetting: "energyNotificationType",
    eventTime: "energy",
    canRecur: true,
    getTapDestination: () => ({ game: "gym.php" }),
  },
  nerve: {
    id: 102,
    eventName: "Nerve",
    body: "Your nerve is full!",
    discreetName: "N",
    discreetBody: "Full",
    icon: "notification_nerve",
    color: redArgb,
    channelSubject: "Manual nerve",
    notificationTypeSetting: "nerveNotificationType",
    eventTime: "nerve",
    canRecur: true,
    getTapDestination: () => ({ game: "crimes.php" }),
  },
  life: {
    id: 103,
    eventName: "Life",
    body: "Your life is full!",
    discreetName: "Lf",
    discreetBody: "Full",
    icon: "notification_life",
    color: redArgb,
    channelSubject: "Manual life",
    notificationTypeSetting: "lifeNotificationType",
    eventTime: "life",
    canRecur: true,
    getTapDestination: (choices) => getItemsDestination(choices.lifeNotificationTapAction, "medical"),
  },
  hospital: {
    id: 107,
    eventName: "Hospital",
    body: "You are about to leave the hospital!",
    discreetName: "H",
    discreetBody: "App",
    icon: "notification_hospital",
    color: amberArgb,
    channelSubject: "Manual hospital",
    notificationTypeSetting: "hospitalNotificationType",
    getSecondsAhead: createSecondsAheadGetter("hospital"),
    eventTime: "hospital",
    canEndEarly: true,
    getTapDestination: () => ({ game: "" }),
  },
  jail: {
    id: 108,
    eventName: "Jail",
    body: "You are about to leave jail!",
    discreetName: "J",
    icon: "notification_jail",
    color: amberArgb,
    channelSubject: "Manual jail",
    notificationTypeSetting: "jailNotificationType",
    getSecondsAhead: createSecondsAheadGetter("jail"),
    eventTime: "jail",
    canEndEarly: true,
    getTapDestination: () => ({ game: "" }),
  },
  drugs: {
    id: 104,
    eventName: "Drugs",
    body: "Your drug cooldown is over!",
    discreetName: "D",
    discreetBody: "Exp",
    icon: "notification_drugs",
    color: pinkArgb,
    channelSubject: "Manual drugs",
    notificationTypeSetting: "drugNotificationType",
    eventTime: "drugs",
    getTapDestination: (choices) => getItemsDestination(choices.drugsNotificationTapAction, "drugs"),
  },
  medical: {
    id: 105,
    eventName: "Medical",
    body: "Your medical cooldown is over!",
    discreetName: "Med",
    discreetBody: "Exp",
    icon: "notification_medical",
    color: pinkArgb,
    channelSubject: "Manual medical",
    notificationTypeSetting: "medicalNotificationType",
    eventTime: "medical",
    getTapDestination: (choices) => getItemsDestination(choices.medicalNotificationTapAction, "medical"),
  },
  education: {
    id: 113,
    eventName: "Education",
    body: "Your course is complete!",
    discreetName: "C",
    icon: "notification_education",
    color: greenArgb,
    notificationTypeSetting: "educationNotificationType",
    eventTime: (_profile, { miscProfile }) => miscProfile && (miscProfile.education.current?.until ?? 0),
    isFetchedByDashboardOnly: true,
    isHiddenOnDashboard: () => !the("SettingsProvider").educationBarEnabled,
    getTapDestination: () => ({ game: "education.php#/step=main" }),
  },
  virus: {
    id: 114,
    eventName: "Virus",
    body: "Your virus is ready!",
    discreetName: "V",
    icon: "notification_virus",
    color: greenArgb,
    notificationTypeSetting: "virusNotificationType",
    eventTime: (_profile, { virus }) => (virus === undefined ? undefined : (virus?.until ?? 0)),
    isFetchedByDashboardOnly: true,
    isHiddenOnDashboard: () => !the("SettingsProvider").virusBarEnabled,
    getTapDestination: () => ({ game: "" }),
  },
  booster: {
    id: 106,
    eventName: "Booster",
    body: "Your booster cooldown is over!",
    discreetName: "B",
    discreetBody: "Exp",
    icon: "notification_booster",
    color: pinkArgb,
    channelSubject: "Manual booster",
    notificationTypeSetting: "boosterNotificationType",
    eventTime: "booster",
    getTapDestination: (choices) => getItemsDestination(choices.boosterNotificationTapAction, "boosters"),
  },
  rankedWar: {
    id: 109,
    eventName: "Ranked war",
    body: "Your ranked war is about to start!",
    discreetName: "W",
    discreetBody: "App",
    icon: "notification_war",
    color: redArgb,
    channelSubject: "Manual war",
    notificationTypeSetting: "rankedWarNotificationType",
    getSecondsAhead: createSecondsAheadGetter("rankedWar"),
    eventTime: (_profile, { rankedWar }) => (rankedWar === undefined ? undefined : (rankedWar?.war?.start ?? 0)),
    isFetchedByDashboardOnly: true,
    isHiddenOnDashboard: () => !the("SettingsProvider").rankedWarsInProfile,
    getTapDestination: () => ({ game: "factions.php?step=your#/war/rank" }),
  },
  raceStart: {
    id: 110,
    eventName: "Race start",
    body: "Your race is about to start!",
    discreetName: "R",
    discreetBody: "Start",
    icon: "notification_racing",
    color: orangeArgb,
    channelSubject: "Manual race start",
    notificationTypeSetting: "raceStartNotificationType",
    getSecondsAhead: createSecondsAheadGetter("raceStart"),
    eventTime: "raceStart",
    getTapDestination: () => ({ game: "page.php?sid=racing" }),
  },
} satisfies Record<string, ProfileNotificationConfig>;

/** An event for which the dashboard offers reminders. */
export type ProfileNotification = keyof typeof configs;
export type ProfileNotificationIcon = (typeof configs)[ProfileNotification]["icon"];

export const profileNotifications: Readonly<Record<ProfileNotification, ProfileNotificationConfig>> = configs;
export const allProfileNotifications = Object.keys(configs) as ProfileNotification[];

/**
 * Returns when an event happens, in epoch milliseconds: null if no such event is coming, undefined if that isn't known.
 */
export function getEventTime(event: ProfileNotification, eventData: DataForEventTimes): number | null | undefined {
  const { profile, chosenReminderLevels } = eventData;
  const { eventTime } = profileNotifications[event];
  const eventEpochSeconds =
    profile &&
    (typeof eventTime === "string"
      ? postponableEventTimeGetters[eventTime](profile, chosenReminderLevels[eventTime])
      : eventTime(profile, eventData));
  if (eventEpochSeconds === null || eventEpochSeconds === undefined) return undefined;
  return eventEpochSeconds * 1000 || null;
}
