/*
 * Connects the name of each host service with the function that creates it, and builds one object
 * through which the services are reached. Its properties start as getters that call the factory on
 * first access and then turn into plain values, so a service is created once per object. Services
 * that must work without a client are created early simply by reading their properties.
 */
import type { HostServices } from "../src/platform/host_services.ts";
import type { HostContext } from "./context.ts";
import { createAlarmService } from "./services/alarms.ts";
import { createAwardsService } from "./services/awards.ts";
import { createChatService } from "./services/chat.ts";
import { createCloudService } from "./services/cloud.ts";
import { createGameApiReachabilityService, createHostComputerService } from "./services/device.ts";
import { createFileService } from "./services/files.ts";
import { createGameLoginService } from "./services/game_login.ts";
import { createHttpService } from "./services/http.ts";
import { createKeyValueStore } from "./services/key_value_file.ts";
import { createLiveUpdateService } from "./services/live_updates.ts";
import { getNotificationService } from "./services/notifications.ts";
import { createCloudPushService } from "./services/push.ts";
import { createRemoteConfigService } from "./services/remote_config.ts";
import { createSettingsStore } from "./services/settings_file.ts";
import { createStorageProblemReporter } from "./services/storage.ts";
import { createTaskService } from "./services/tasks.ts";
import { createTelemetryService } from "./services/telemetry.ts";
import { getWebPushSender } from "./services/web_push.ts";
import { getHomeWidgetStore } from "./services/widgets.ts";
import { createWebViewService } from "./web_view/web_views.ts";

/**
 * Ties each name to a factory for exactly that service, so a missing factory or one of the wrong
 * type fails the type check.
 */
type ServiceFactories = { [S in keyof HostServices]: (context: HostContext) => HostServices[S] };

/** Services that also work while no client is open. The host creates them when it starts. */
const backgroundServiceFactories = {
  notifications: getNotificationService,
  alarms: createAlarmService,
  tasks: createTaskService,
  push: createCloudPushService,
  webPush: getWebPushSender,
  liveUpdates: createLiveUpdateService,
  cloud: createCloudService,
} satisfies Partial<ServiceFactories>;

/** All other services. Each is created when it is first used. */
const onDemandServiceFactories: Omit<ServiceFactories, keyof typeof backgroundServiceFactories> = {
  settings: createSettingsStore,
  // This factory also takes a name, so it is wrapped here and below to fit the form with only a
  // context.
  keyValue: (context) => createKeyValueStore(context, "key_value"),
  pushInbox: (context) => createKeyValueStore(context, "inbox"),
  storageProblemReporter: createStorageProblemReporter,
  http: createHttpService,
  hostComputer: createHostComputerService,
  gameReachability: createGameApiReachabilityService,
  files: createFileService,
  widgets: getHomeWidgetStore,
  awardsWebsite: createAwardsService,
  remoteConfig: createRemoteConfigService,
  telemetry: createTelemetryService,
  chat: createChatService,
  gameLogin: createGameLoginService,
  webViews: createWebViewService,
};

/** Creates the host's services, each when it is first used. */
export function createLazyServices(context: HostContext): HostServices {
  // The cast is true only after the loop has defined all properties.
  const services = {} as HostServices;
  for (const [name, createService] of Object.entries({ ...backgroundServiceFactories, ...onDemandServiceFactories })) {
    // Without configurable, replacing the getter below would throw. Listing the names creates
    // nothing, but reading all values, as a spread does, would create every service.
    Object.defineProperty(services, name, {
      enumerable: true,
      configurable: true,
      // If the factory throws, the getter stays, so the next access tries again.
      get() {
        const service = createService(context);
        // The property becomes read-only, as writable defaults to false, but stays configurable,
        // as redefining keeps what isn't given.
        Object.defineProperty(services, name, { value: service, enumerable: true });
        return service;
      },
    });
  }
  return services;
}

/** Creates the services that work without a client, unless they were used already. */
export function createBackgroundServices(services: HostServices) {
  // Reading a property runs its getter; one that was used before is a plain value, so nothing is
  // created twice. Creation follows the order of the table, and a factory that throws keeps the
  // later ones from running.
  for (const name of Object.keys(backgroundServiceFactories) as (keyof typeof backgroundServiceFactories)[])
    void services[name];
}
