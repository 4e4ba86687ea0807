import type { PushMessage } from "../../src/platform/background.ts";
import type { Alarm, ScheduledNotification, ShownNotification } from "../../src/platform/notifications.ts";
import { chatNotificationPurpose } from "../../src/services/chat_notifications.ts";
import { alertNotificationPurpose } from "../../src/services/push_notifications.ts";
import { createPerHostSingletonGetter, type HostContext, type SignedInBrowser } from "../context.ts";
import type { Desktop } from "../desktop/desktop.ts";

type HostReminder = ScheduledNotification | Alarm;

/** Functions and state that services share to work without an open client. */
export interface BackgroundWorkContext {
  /** Handles a push that no client has handled. */
  handlePushWithoutClient(message: PushMessage): Promise<void>;
  /** Runs a named task that is due. Resolves with false if the task failed. */
  runDueTaskInHost(taskName: string, input: Record<string, string>): Promise<boolean>;
  /** Sends any request to the game. The response contains the time, which corrects the host's clock. */
  syncClockWithGame(): Promise<unknown>;
  /**
   * Brings a reminder up to date right before it is due. It gets a later time if its event was postponed, e.g. because
   * the user has spent energy since. Null: the reminder is obsolete. Never rejects.
   */
  updateDueReminder<T extends HostReminder>(dueReminder: T): Promise<T | null>;
  /** Shows notifications on this computer's desktop, if possible. */
  desktop: Desktop;
  /** The browser that shows the current push by itself, as its own push service delivered it. */
  browserThatReceivedPush: SignedInBrowser | undefined;
  /** Opens the app after a tap on a desktop notification. */
  openAppInBrowser(): void;
}

/** Returns the host's background work. The object is empty until `startBackgroundWork` has filled it. */
export const getBackgroundWorkContext = createPerHostSingletonGetter((): Partial<BackgroundWorkContext> => ({}));

/** Calls `updateDueReminder`. Returns undefined if the reminder's event can't change, or without background work. */
export const updateIfChangeable = <T extends HostReminder>(context: HostContext, dueReminder: T) =>
  dueReminder.reminder?.checkedEvent ? getBackgroundWorkContext(context).updateDueReminder?.(dueReminder) : undefined;

/** Returns whether the notification was caused by a push, even if an open client has handled that push. */
export const isNotificationFromPush = ({ purpose }: ShownNotification) =>
  ["push", alertNotificationPurpose, chatNotificationPurpose].includes(purpose);
