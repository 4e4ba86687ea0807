import type { ClientDevice } from "../src/platform/client_device.ts";
import type { HostServices } from "../src/platform/host_services.ts";
import { type Platform, setPlatform } from "../src/platform/platform.ts";
import { PlatformError } from "../src/platform/platform_error.ts";
import { ApiCallsV1 } from "../src/providers/api/api_calls_v1.ts";
import { messagingBackgroundHandler } from "../src/services/background_push.ts";
import type { HostContext } from "./context.ts";
import { Desktop } from "./desktop/desktop.ts";
import { updateDueReminder } from "./due_reminders.ts";
import { widgetBackgroundTaskDispatcher } from "./home_screen/background_refresh.ts";
import { readStoredPlayer } from "./home_screen/refresh_widgets.ts";
import { getBackgroundWorkContext } from "./services/background_work.ts";
import { createBackgroundServices } from "./services.ts";

const throwNoClientError = () => {
  throw new PlatformError("unsupported", "No page is open");
};

/** Returns the platform interface for client code that runs in the host. Calls that need an open client throw. */
function createBackgroundPlatform({ config, addHostEventListener }: HostContext, services: HostServices): Platform {
  const clientDevice = new Proxy({} as ClientDevice, { get: () => throwNoClientError });
  const clientMembers = {
    config: config.client,
    clientDevice,
    on: addHostEventListener,
    setRequestHandler: throwNoClientError,
  };
  return Object.create(services, Object.getOwnPropertyDescriptors(clientMembers));
}

/** Requests any data from the game, because the time in each response corrects the host's clock. */
async function syncClockWithGame() {
  const { userApiKey } = await readStoredPlayer();
  if (userApiKey !== "") await ApiCallsV1.getAppWidgetInfo(userApiKey);
}

/**
 * Starts the work that doesn't need a client: the schedule, pushes and background tasks.
 * Call this function after the clock is set.
 */
export function startBackgroundWork(context: HostContext, services: HostServices, openAppInBrowser: () => void) {
  setPlatform(createBackgroundPlatform(context, services));
  const shutdownController = new AbortController();
  context.onShutdown(() => shutdownController.abort());
  Object.assign(getBackgroundWorkContext(context), {
    handlePushWithoutClient: messagingBackgroundHandler,
    runDueTaskInHost: widgetBackgroundTaskDispatcher,
    // The local game uses this computer's clock, which therefore needs no correction.
    syncClockWithGame: context.config.client.usesLocalGame ? undefined : syncClockWithGame,
    updateDueReminder,
    desktop: new Desktop(shutdownController.signal),
    openAppInBrowser,
  });
  createBackgroundServices(services);
}
