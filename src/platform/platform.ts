/**
 * The platform interface: everything that the app needs from the device. The client reaches the host's services through
 * one WebSocket. Background code and tests use the same services in-process. All arguments and results can be
 * serialised.
 */
import type { PushMessage } from "./background.ts";
import type { ClientDevice } from "./client_device.ts";
import type { CloudUser } from "./cloud.ts";
import type { PublicConfig } from "./device.ts";
import type { HostServices } from "./host_services.ts";
import type { LiveUpdate, LiveUpdateKind } from "./live_updates.ts";
import type { NotificationResponse, ShownNotification } from "./notifications.ts";
import type { SharedSounds } from "./shared_sounds.ts";
import type { StorageState } from "./stores.ts";
import type { WebViewEvent, WebViewRequestsToClient } from "./web_views.ts";

/** Events that the host emits. */
export interface PlatformEvents {
  /**
   * The app's clock was set. Positive offset: it is ahead of the host's computer. That computer's time is
   * in epoch milliseconds.
   */
  clock: { offset: number; now: number };
  /** Whether the host can connect to the game's API. */
  gameReachability: boolean;
  /** What this client sounds while another one is active. */
  sounds: SharedSounds;
  storage: StorageState;
  "notification.shown": ShownNotification;
  "notification.gone": { purpose: string; id: number };
  "notification.response": NotificationResponse;
  /**
   * A tap on a push that a device has shown by itself. The host doesn't emit this event yet: it shows all pushes as its
   * own notifications, whose taps are "notification.response".
   */
  "push.opened": PushMessage;
  "cloud.user": CloudUser | null;
  remoteConfig: Record<string, string>;
  webView: WebViewEvent;
  /** The game has carried out what the user has tapped or typed in one of its web pages. */
  userActionInGame: null;
  /** The live update that is shown now. Null: it has ended. */
  liveUpdate: { kind: LiveUpdateKind; update: LiveUpdate | null };
  /** The link or file with which the user has opened the app from outside. The host doesn't emit this event yet. */
  linkOrFileOpened: { link: string } | { file: string; bytes: Uint8Array };
}

/** Requests from the host that the client answers. */
export interface RequestsToClient extends WebViewRequestsToClient {
  /**
   * Offers a push to the client. Returns whether the client has handled it. After `until` (epoch milliseconds) the host
   * shows the push itself.
   */
  handlePush(push: PushMessage, until: number): Promise<boolean>;
  /**
   * Returns how the client shows new notifications now: in its page, or as notifications of the browser. Null: not at
   * all, as the client is hidden and its browser shows none.
   */
  getNotificationDisplayMode(): Promise<"page" | "notifications" | null>;
}

export interface Platform extends HostServices {
  readonly config: PublicConfig;
  readonly clientDevice: ClientDevice;
  on<T extends keyof PlatformEvents>(topic: T, listener: (event: PlatformEvents[T]) => void): () => void;
  /**
   * Sets the handler for a request from the host and replaces a former one. Returns a function that removes the
   * handler.
   */
  setRequestHandler<Q extends keyof RequestsToClient>(requestName: Q, handler: RequestsToClient[Q]): () => void;
  /**
   * Returns the arguments for `new WebSocket(url, protocols)` to open an additional socket to the host, also in a
   * worker. Only use them while the client is connected: otherwise another program may listen on the host's port.
   */
  getHostWebSocketArgs(path: string): { url: string; protocols: string[] };
}

let currentPlatform: Platform | undefined;

/** Returns the platform interface. Throws before `setPlatform` was called. */
export function platform(): Platform {
  if (!currentPlatform) throw new Error("The platform is not there yet");
  return currentPlatform;
}

export function setPlatform(value: Platform | undefined) {
  currentPlatform = value;
}
