import type { HostServices } from "../src/platform/platform.ts";
import type { HostContext } from "./context.ts";
import { createAlarms } from "./services/alarms.ts";
import { createAwards } from "./services/awards.ts";
import { createChat } from "./services/chat.ts";
import { createCloud } from "./services/cloud.ts";
import { createDevice, createReachability } from "./services/device.ts";
import { createFiles } from "./services/files.ts";
import { createGameLogin } from "./services/game_login.ts";
import { createHttp } from "./services/http.ts";
import { createKeyValue } from "./services/key_value_file.ts";
import { createLiveUpdates } from "./services/live_updates.ts";
import { getNotificationTray } from "./services/notifications.ts";
import { createPush } from "./services/push.ts";
import { createRemoteConfig } from "./services/remote_config.ts";
import { createSettings } from "./services/settings_file.ts";
import { createStorage } from "./services/storage.ts";
import { createTasks } from "./services/tasks.ts";
import { createTelemetry } from "./services/telemetry.ts";
import { getWebPushes } from "./services/web_push.ts";
import { getHomeScreen } from "./services/widgets.ts";
import { createWebViews } from "./web_view/web_views.ts";

const serviceFactories: { [S in keyof HostServices]: (context: HostContext) => HostServices[S] } = {
  settings: createSettings,
  keyValue: (context) => createKeyValue(context, "key_value"),
  inbox: (context) => createKeyValue(context, "inbox"),
  storage: createStorage,
  http: createHttp,
  device: createDevice,
  reachability: createReachability,
  files: createFiles,
  notifications: getNotificationTray,
  alarms: createAlarms,
  tasks: createTasks,
  widgets: getHomeScreen,
  push: createPush,
  webPush: getWebPushes,
  awards: createAwards,
  cloud: createCloud,
  remoteConfig: createRemoteConfig,
  telemetry: createTelemetry,
  chat: createChat,
  gameLogin: createGameLogin,
  webViews: createWebViews,
  liveUpdates: createLiveUpdates,
};

/** Creates the host's services, each when it is first used. */
export function createServices(context: HostContext): HostServices {
  const services = {} as HostServices;
  for (const [name, createService] of Object.entries(serviceFactories)) {
    Object.defineProperty(services, name, {
      enumerable: true,
      configurable: true,
      get() {
        const service = createService(context);
        Object.defineProperty(services, name, { value: service, enumerable: true });
        return service;
      },
    });
  }
  return services;
}
