import type { AwardsWebsite } from "./awards.ts";
import type { BackgroundTasks, CloudPush } from "./background.ts";
import type { Chat, Cloud, RemoteConfig, Telemetry } from "./cloud.ts";
import type { GameApiReachabilityService, HostComputerService } from "./device.ts";
import type { AppFolderFiles } from "./files.ts";
import type { GameLogin } from "./game_login.ts";
import type { HomeWidgets } from "./home_widgets.ts";
import type { Http, HttpRequest } from "./http.ts";
import type { LiveUpdates } from "./live_updates.ts";
import type { Alarms, Notifications } from "./notifications.ts";
import type { KeyValueStore, SettingsStore, StorageProblemReporter } from "./stores.ts";
import type { WebPush } from "./web_push.ts";
import type { WebViews } from "./web_views.ts";

/** The services that run in the host, by the names under which `platform()` has them. */
export interface HostServices {
  settings: SettingsStore;
  keyValue: KeyValueStore;
  /** Store for data that arrives by push while the app is closed. The app processes the data when it starts. */
  pushInbox: KeyValueStore;
  storageProblemReporter: StorageProblemReporter;
  http: Http;
  hostComputer: HostComputerService;
  gameReachability: GameApiReachabilityService;
  files: AppFolderFiles;
  notifications: Notifications;
  alarms: Alarms;
  tasks: BackgroundTasks;
  widgets: HomeWidgets;
  push: CloudPush;
  webPush: WebPush;
  awardsWebsite: AwardsWebsite;
  cloud: Cloud;
  remoteConfig: RemoteConfig;
  telemetry: Telemetry;
  chat: Chat;
  gameLogin: GameLogin;
  webViews: WebViews;
  liveUpdates: LiveUpdates;
}

/** What the connection between the client and the host has to know about a service. */
interface HostServiceRules<Method = string> {
  /**
   * Whether the host removes secrets from results that are error replies. Must be true if the service adds secrets to its
   * requests and returns an outside service's replies, as an error reply may repeat the request. The host always removes
   * secrets from errors that a service throws.
   */
  redactsErrorReplies: boolean;
  /**
   * Time in ms after which the client gives up a call. Default: 30 s. Infinite: the client waits for the host, which has
   * its own timeout.
   */
  callTimeoutMs?: number | ((method: Method, args: unknown[]) => number);
  /**
   * Methods that can safely run twice. If the host ends before it answers such a call, the client sends the call to the
   * restarted host. Unanswered calls of all other methods fail.
   */
  repeatableMethods?: readonly Method[];
  /**
   * Whether calls of a client that has survived a restart of the host fail until it reloads: the restart has ended what it
   * has created in the service, or its data may be outdated.
   */
  needsReloadAfterHostRestart?: boolean;
}

const rulesByService: { [S in keyof HostServices]: HostServiceRules<keyof HostServices[S]> } = {
  // No method is repeatable, as `SettingsCache` keeps unsaved changes until the client has reloaded.
  settings: {
    redactsErrorReplies: false,
    callTimeoutMs: Number.POSITIVE_INFINITY,
    needsReloadAfterHostRestart: true,
  },
  keyValue: {
    redactsErrorReplies: false,
    callTimeoutMs: Number.POSITIVE_INFINITY,
    repeatableMethods: ["get", "set", "remove"],
  },
  pushInbox: { redactsErrorReplies: false },
  storageProblemReporter: { redactsErrorReplies: false },
  http: {
    // The client itself writes the requests and knows their secrets.
    redactsErrorReplies: false,
    callTimeoutMs: (_, [request]) => ((request as HttpRequest | undefined)?.timeoutMs ?? 120_000) + 5000,
  },
  hostComputer: { redactsErrorReplies: false },
  gameReachability: { redactsErrorReplies: false },
  files: { redactsErrorReplies: false },
  notifications: {
    redactsErrorReplies: false,
    repeatableMethods: [
      "getScheduledNotifications",
      "schedule",
      "cancel",
      "dismissIfDismissible",
      "cancelShownExceptOngoing",
    ],
  },
  alarms: { redactsErrorReplies: false, repeatableMethods: ["getScheduledAlarms", "setAlarm", "cancelAlarm"] },
  tasks: { redactsErrorReplies: false },
  widgets: { redactsErrorReplies: false, repeatableMethods: ["saveValues", "markWidgetAsRemoved"] },
  push: { redactsErrorReplies: false },
  webPush: { redactsErrorReplies: false },
  awardsWebsite: { redactsErrorReplies: true, callTimeoutMs: Number.POSITIVE_INFINITY },
  cloud: {
    redactsErrorReplies: true,
    callTimeoutMs: 65_000,
    repeatableMethods: ["getCurrentUser", "readDocument", "writeDocument"],
  },
  remoteConfig: { redactsErrorReplies: false },
  telemetry: { redactsErrorReplies: false },
  chat: { redactsErrorReplies: false },
  gameLogin: { redactsErrorReplies: true, repeatableMethods: ["deleteStoredLogin"] },
  webViews: {
    redactsErrorReplies: false,
    callTimeoutMs: (method) => (method === "callAsyncFunction" ? Number.POSITIVE_INFINITY : 60_000),
    repeatableMethods: ["endAndForgetGameSession"],
    needsReloadAfterHostRestart: true,
  },
  liveUpdates: { redactsErrorReplies: false },
};

export const getHostServiceRules = (service: keyof HostServices) => rulesByService[service] as HostServiceRules;
