import type { LiveUpdate } from "./live_updates.ts";

export type Importance = "min" | "low" | "default" | "high" | "max";

export interface Channel {
  id: string;
  name: string;
  description: string;
  group?: string;
  importance?: Importance;
  /** File under "sounds/", or true for the device's own, or false for none. */
  sound?: boolean | string;
  /** Milliseconds: wait, vibrate, wait, ... Empty: none. */
  vibration?: number[];
  lightColor?: number;
  badge?: boolean;
  bypassDnd?: boolean;
}

export interface NotificationAction {
  id: string;
  title: string;
  /** The player may type; the text comes back as `input`. */
  inputLabel?: string;
  opensApp?: boolean;
}

/** What the player may answer it with in words. */
export const answerTo = ({ actions = [] }: { actions?: NotificationAction[] }) =>
  actions.find(({ inputLabel }) => inputLabel !== undefined);

/** Whose event a planned notification or alarm belongs to, so that it can follow it. */
export interface Reminder {
  purpose: string;
  /** The event's number, or the id of the player that it is about. */
  subject: number;
  /** When the event itself comes: milliseconds since the epoch. */
  due: number;
  /** The id of the player who set it. */
  player: number;
}

export interface Notification {
  /** One number may be used by several purposes: a war alert numbered by a player never replaces a chat message. */
  purpose: string;
  id: number;
  title: string;
  body: string;
  payload?: string;
  /** Created when missing. */
  channel: Channel;
  /** Name of a picture of ours: "notification_travel". */
  icon?: string;
  color?: number;
  priority?: Importance;
  /** Stays until it is cancelled. */
  ongoing?: boolean;
  actions?: NotificationAction[];
  reminder?: Reminder;
  /** The push that it tells of: the player hears of each once, whoever shows it. */
  push?: string;
  /** The alarm that is due: a page rings as long as this stands, also one that was away at that moment. */
  rings?: Alarm;
  /** It moves by itself. The player may dismiss it, though it is `ongoing`. */
  live?: Pick<LiveUpdate, "from" | "to" | "flight">;
}

export interface ScheduledNotification extends Notification {
  /** Milliseconds since the epoch. */
  at: number;
}

export interface ShownNotification extends Notification {
  shownAt: number;
  /** How long before it was due, when the host wasn't running or the machine slept; 0: it came in time. */
  lateMs: number;
}

export interface NotificationResponse {
  purpose: string;
  id: number;
  payload?: string;
  actionId?: string;
  input?: string;
  /** It still waits in the tray, where the player wants to answer it. */
  toAnswer?: boolean;
}

/** So many stay in the shade, beside those that are `ongoing`: a chat can bring thousands in a day. */
export const mostShown = 100;

/** A page that hasn't answered by then sleeps with its phone: alerts go on without it. */
export const asleepMs = 5000;

/** The phone's notification shade. Events: "notification.shown", "notification.response", "notification.gone". */
export interface Notifications {
  show(notification: Notification): Promise<void>;
  /** Refuses a moment already past ("refused"). The same purpose and id replace what was scheduled. */
  schedule(notification: ScheduledNotification): Promise<void>;
  pending(): Promise<ScheduledNotification[]>;
  shown(): Promise<ShownNotification[]>;
  /** Removes it, whether scheduled or shown. Without an id: all of that purpose. */
  cancel(purpose: string, id?: number): Promise<void>;
  /** `until`: those that came later stay. */
  cancelShown(until?: number): Promise<void>;
  /** The player tapped, replied to or dismissed one in the page or in the browser's own shade. */
  respond(response: NotificationResponse): Promise<void>;
  dismiss(purpose: string, id: number): Promise<void>;
  /** The response that opened the app, once; null when it was opened otherwise. */
  launchResponse(): Promise<NotificationResponse | null>;
  channels(): Promise<Channel[]>;
  /** Those that are there keep all but name and description. */
  createChannels(channels: Channel[]): Promise<void>;
  deleteChannel(id: string): Promise<void>;
  deleteChannels(): Promise<void>;
  canScheduleExact(): Promise<boolean | null>;
  /** Asks the player to allow it; the answer, or null. */
  requestExactAlarms(): Promise<boolean | null>;
}

export interface Alarm {
  /** Cancelled by it. A new alarm with the same id replaces the old one. */
  id: string;
  kind: "alarm" | "timer";
  at: number;
  message: string;
  vibrate: boolean;
  silent: boolean;
  reminder?: Reminder;
}

/** The phone's clock app. A due alarm is a notification that `rings`. */
export interface Alarms {
  /** Refuses a moment already past ("refused"). */
  set(alarm: Alarm): Promise<void>;
  cancel(id: string): Promise<void>;
  pending(): Promise<Alarm[]>;
}
