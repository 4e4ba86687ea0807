/**
 * The port: everything that the app wants from the device under it. The page reaches the host's services through one
 * socket, background code and tests have the same services in-process. All arguments and results can be sent.
 */
import type { Awards } from "./awards.ts";
import type { BackgroundTasks, Push, PushMessage } from "./background.ts";
import type { Chat, Cloud, CloudUser, RemoteConfig, Telemetry } from "./cloud.ts";
import type { Device, PublicConfig, Reachability } from "./device.ts";
import type { Files } from "./files.ts";
import type { GameLogin } from "./game_login.ts";
import type { Hand } from "./hand.ts";
import type { HomeWidgets } from "./home_widgets.ts";
import type { Http } from "./http.ts";
import type { LiveUpdate, LiveUpdateKind, LiveUpdates } from "./live_updates.ts";
import type { Alarms, NotificationResponse, Notifications, ShownNotification } from "./notifications.ts";
import type { KeyValueStore, SettingsStore, StorageState, StorageWatch } from "./stores.ts";
import type { WebPush } from "./web_push.ts";
import type { WebViewEvent, WebViewQuestions, WebViews } from "./web_views.ts";

/** The services that live in the host. */
export interface HostServices {
  settings: SettingsStore;
  keyValue: KeyValueStore;
  /** The older key/value form: a set of values of its own, for what arrives by push. */
  inbox: KeyValueStore;
  storage: StorageWatch;
  http: Http;
  device: Device;
  reachability: Reachability;
  files: Files;
  notifications: Notifications;
  alarms: Alarms;
  tasks: BackgroundTasks;
  widgets: HomeWidgets;
  push: Push;
  webPush: WebPush;
  awards: Awards;
  cloud: Cloud;
  remoteConfig: RemoteConfig;
  telemetry: Telemetry;
  chat: Chat;
  gameLogin: GameLogin;
  webViews: WebViews;
  liveUpdates: LiveUpdates;
}

/** What the host tells. */
export interface PlatformEvents {
  /** The clock was set: by so many ms it now runs ahead of the host's machine, where it is `now`. */
  clock: { offset: number; now: number };
  reachability: boolean;
  storage: StorageState;
  "notification.shown": ShownNotification;
  "notification.gone": { purpose: string; id: number };
  "notification.response": NotificationResponse;
  "push.opened": PushMessage;
  "cloud.user": CloudUser | null;
  remoteConfig: Record<string, string>;
  webView: WebViewEvent;
  /** What stands there now, whoever has changed it. */
  liveUpdate: { kind: LiveUpdateKind; update: LiveUpdate | null };
  /** Something outside opened the app: a deep link, a widget's link, a quick action, a shared file. */
  opened: { link: string } | { file: string; bytes: Uint8Array };
}

/** What the host asks the page and waits for. */
export interface PageQuestions extends WebViewQuestions {
  /** Whether the page has turned this push into a notification. After `until` the host shows it by itself. */
  push(push: PushMessage, until: number): Promise<boolean>;
  /** Where the player sees now what comes up. Null: nowhere; the page is hidden, and its browser shows nothing for it. */
  alertsShownIn(): Promise<"page" | "notifications" | null>;
}

export interface Platform extends HostServices {
  readonly config: PublicConfig;
  readonly hand: Hand;
  on<T extends keyof PlatformEvents>(topic: T, listener: (event: PlatformEvents[T]) => void): () => void;
  /** Sets who answers; the last one does. Returns how to stop answering. */
  answer<Q extends keyof PageQuestions>(question: Q, handler: PageQuestions[Q]): () => void;
  /**
   * What `new WebSocket(url, protocols)` needs for a line of its own to the host; a worker may open it. Only while the
   * page's own line is open: otherwise another program may listen there.
   */
  line(path: string): { url: string; protocols: string[] };
}

let current: Platform | undefined;

export function platform(): Platform {
  if (!current) throw new Error("The platform is not there yet");
  return current;
}

export function setPlatform(value: Platform | undefined) {
  current = value;
}
