import type { ValueStream } from "../utils/value_stream.ts";
import type { NotificationResponse, ShownNotification } from "./notifications.ts";
import type { WebPush } from "./web_push.ts";

/**
 * Whether this device shows notifications. "on": even while no client is open. "while open": only while one is open.
 * "ask": the user hasn't decided yet. `why` explains the state to the user; `remedy` is the path of a page that helps.
 */
export type DeviceNotificationsAvailability =
  { is: "on" | "ask" } | { is: "while open" | "refused" | "impossible"; why: string; remedy?: string };

type NotificationKey = Pick<ShownNotification, "purpose" | "id">;

/** Notifications on the user's device. The client shows them, or its service worker while the client is closed. */
export interface DeviceNotifications {
  readonly availabilityStream: ValueStream<DeviceNotificationsAvailability>;
  /** Whether the device shows notifications that an open client sends. */
  readonly canShow: boolean;
  /** Whether the client's browser tab is hidden or minimised. */
  readonly isClientHidden: boolean;
  /** Provides the host's push service, to which this device then subscribes. */
  setHostPushService(pushService: WebPush): void;
  /** Resolves when `availabilityStream` reflects the user's last answer to the permission question. */
  waitUntilAvailabilityUpdated(): Promise<void>;
  /** Asks the user for permission. Call this only from a button that says what the notifications are for. */
  requestPermissionAndSubscribe(): Promise<void>;
  /**
   * Asks for permission if this device has never asked. Call this only during a tap, as browsers suppress the question
   * at other times.
   */
  requestPermissionOnce(): Promise<void>;
  /** Returns whether the user has just tapped a notification that the app hasn't handled yet. */
  hasPendingTap(): Promise<boolean>;
  /** Sets the only handler for tapped notifications, including the one that opened the client. */
  setTapHandler(handler: (response: NotificationResponse) => Promise<void>): void;
  /** Shows the notification on this device. `silent`: without sound and vibration, as the app makes them itself. */
  show(one: ShownNotification, silent: boolean): Promise<void>;
  close(one: NotificationKey): Promise<void>;
  closeAllExceptOngoing(): Promise<void>;
  closeAllNotMatching(shouldKeep: (one: NotificationKey) => boolean): Promise<void>;
}
