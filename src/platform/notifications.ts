import type { LiveUpdate } from "./live_updates.ts";

export type NotificationImportance = "min" | "low" | "default" | "high" | "max";

export interface NotificationChannel {
  id: string;
  name: string;
  description: string;
  /** Id of the group in which a phone's settings would list the channel. */
  group?: string;
  importance?: NotificationImportance;
  /** Path of a file under "sounds/", true for the device's default sound, false for none. */
  sound?: boolean | string;
  /** Durations in ms, alternating between pause and vibration, beginning with a pause. Empty: no vibration. */
  vibration?: number[];
  /** Colour of a phone's notification light, as 32-bit ARGB. Browsers ignore it, like `badge` and `bypassDnd`. */
  lightColor?: number;
  /** Whether the app's icon shows that there are notifications. */
  badge?: boolean;
  /** Whether notifications also appear while the device is set to "Do not disturb". */
  bypassDnd?: boolean;
}

export interface NotificationAction {
  id: string;
  title: string;
  /** If set, the action lets the user type a reply in the app. Devices don't show such an action. */
  inputLabel?: string;
  /** Whether a tap on the action brings the app to the front. */
  opensApp?: boolean;
}

/** Returns the notification's action that takes a typed reply, if there is one. */
export const findReplyAction = ({ actions = [] }: { actions?: NotificationAction[] }) =>
  actions.find(({ inputLabel }) => inputLabel !== undefined);

/** An event of the user's own that can move to another time while no client is open. */
export interface PostponableOwnEvent {
  name: "energy" | "nerve" | "life" | "hospital" | "jail" | "drugs" | "medical" | "booster" | "raceStart";
  /** Level of the bar at which the reminder comes. 0 or missing: when the bar is full. */
  barLevel?: number;
}

/** An event that can move to another time while no client is open. The host asks for its time before the reminder. */
export type CheckedReminderEvent =
  | PostponableOwnEvent
  /** Another player leaves hospital or jail. The reminder's `subject` is their id. */
  | { name: "release"; from: "Hospital" | "Jail" }
  | { name: "lootLevel"; bossId: string; level: number }
  | { name: "rangersAttack" };

/** An event for which the user has set a reminder. If the event's time changes, the reminder is rescheduled. */
export interface EventWithReminder {
  /** Kind of event, such as "travel". */
  purpose: string;
  /** Identifies the event among those of this kind: its number, or the id of the player concerned. */
  subject: number;
  /** Time of the event, in epoch milliseconds. */
  due: number;
  /** Id of the player who set the reminder. */
  player: number;
  /** Null: nobody can change the event's time, so the host shows the reminder without asking. */
  checkedEvent: CheckedReminderEvent | null;
}

export interface Notification {
  /** Kind of notification, such as "alert". Only purpose and id together identify a notification. */
  purpose: string;
  id: number;
  title: string;
  body: string;
  /** Text that tells the app what to open after a tap. */
  payload?: string;
  /** Created if it doesn't exist yet. */
  channel: NotificationChannel;
  /** Name of one of the app's icons, such as "notification_travel". */
  icon?: string;
  color?: number;
  /** Importance on a phone. Browsers ignore it. */
  priority?: NotificationImportance;
  /** Whether the notification stays until the app cancels it. */
  ongoing?: boolean;
  actions?: NotificationAction[];
  /** The event of which the notification reminds the user. Missing: the notification is no reminder. */
  reminder?: EventWithReminder;
  /** Id of the push that this notification shows. Each push is shown only once. */
  pushId?: string;
  /** The due alarm that this notification shows. An open client rings until the notification is removed. */
  rings?: Alarm;
  /** Delay in ms with which the device with the visible app shows the notification. All others show it at once. */
  delayInVisibleAppMs?: number;
  /** Countdown of a live update. The user can dismiss such a notification although it is `ongoing`. */
  live?: Pick<LiveUpdate, "from" | "to" | "flight">;
}

export interface ScheduledNotification extends Notification {
  /** When to show the notification, in epoch milliseconds. */
  at: number;
}

export interface ShownNotification extends Notification {
  /** When the notification appeared, in epoch milliseconds. */
  shownAt: number;
  /** Delay of the notification because the host was stopped or the computer slept. 0: the notification came in time. */
  lateMs: number;
}

/** What the user did with a notification: a tap on it or on one of its actions. */
export interface NotificationResponse {
  purpose: string;
  id: number;
  payload?: string;
  /** Id of the tapped action. Missing: the user tapped the notification itself. */
  actionId?: string;
  /** Whether the user wants to type a reply. The notification then stays in the tray. */
  wantsToReply?: boolean;
}

/**
 * Maximum time for the client to answer `getNotificationDisplayMode`. Without an answer, e.g. from a sleeping phone,
 * the host shows the notification itself.
 */
export const displayModeTimeoutMs = 5000;

/** The device's notifications. Events: "notification.shown", "notification.response", "notification.gone". */
export interface Notifications {
  show(notification: Notification): Promise<void>;
  /** Rejects with "refused" if the time has passed. Replaces a scheduled notification with the same purpose and id. */
  schedule(notification: ScheduledNotification): Promise<void>;
  getScheduledNotifications(): Promise<ScheduledNotification[]>;
  getShownNotifications(): Promise<ShownNotification[]>;
  /** Removes the notification, whether scheduled or shown. Without an id, removes all of this purpose. */
  cancel(purpose: string, id?: number): Promise<void>;
  /** Removes all shown notifications except ongoing ones and those shown after `until` (epoch milliseconds). */
  cancelShownExceptOngoing(until?: number): Promise<void>;
  /**
   * Emits "notification.response" for a notification that the user has tapped or answered, and removes it. If a tap
   * opens something, the notification stays until `removeOpened`.
   */
  emitResponse(response: NotificationResponse): Promise<void>;
  /** Removes a notification after the client has opened its page. Ongoing ones stay. */
  removeOpened(purpose: string, id: number): Promise<void>;
  /** Removes a notification that the user dismisses. Ongoing ones stay, except live updates. */
  dismissIfDismissible(purpose: string, id: number): Promise<void>;
  /** Returns the notification response that opened the app, only once. Null: the app was opened in another way. */
  takeLaunchResponse(): Promise<NotificationResponse | null>;
  getChannels(): Promise<NotificationChannel[]>;
  /** Creates missing channels. For existing ones, only name and description change. */
  createChannels(channels: NotificationChannel[]): Promise<void>;
  deleteChannel(id: string): Promise<void>;
  deleteAllChannels(): Promise<void>;
  /** Returns whether notifications may be scheduled to the exact time. Null: the user hasn't decided. */
  canScheduleExact(): Promise<boolean | null>;
  /** Asks the user to allow exact alarms. Returns the decision, or null if there is none. */
  requestExactAlarms(): Promise<boolean | null>;
}

export interface Alarm {
  /** Id for `cancelAlarm`. A new alarm replaces the one with the same id. */
  id: string;
  kind: "alarm" | "timer";
  /** When the alarm rings, in epoch milliseconds. */
  at: number;
  message: string;
  vibrate: boolean;
  silent: boolean;
  reminder?: EventWithReminder;
}

/** Returns the purpose of an alarm's notification. Each alarm has its own, by which the notification can be cancelled. */
export const getAlarmNotificationPurpose = (alarmId: string) => `alarm ${alarmId}`;

/** Alarms and timers of the device. A due alarm is shown as a notification with the field `rings`. */
export interface Alarms {
  /** Rejects with "refused" if the time has passed. */
  setAlarm(alarm: Alarm): Promise<void>;
  cancelAlarm(id: string): Promise<void>;
  getScheduledAlarms(): Promise<Alarm[]>;
}
