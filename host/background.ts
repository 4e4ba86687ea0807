import type { Hand } from "../src/platform/hand.ts";
import { type HostServices, type Platform, setPlatform } from "../src/platform/platform.ts";
import { PlatformError } from "../src/platform/platform_error.ts";
import { ApiCallsV1 } from "../src/providers/api/api_calls_v1.ts";
import { messagingBackgroundHandler } from "../src/services/background_push.ts";
import type { HostContext } from "./context.ts";
import { Desktop } from "./desktop/notice.ts";
import { widgetBackgroundTaskDispatcher } from "./home_screen/background_refresh.ts";
import { storedPlayer } from "./home_screen/refresh.ts";
import { backgroundWork } from "./services/background_work.ts";

const refuse = () => {
  throw new PlatformError("unsupported", "No page is open");
};

/** What the app's own code finds as its device when it runs in the host. */
function backgroundPlatform({ config, on }: HostContext, services: HostServices): Platform {
  const hand = new Proxy({} as Hand, { get: () => refuse });
  const own = { config: config.page, hand, on, answer: refuse };
  return Object.create(services, Object.getOwnPropertyDescriptors(own));
}

async function askGame() {
  const { userApiKey } = await storedPlayer();
  if (userApiKey !== "") await ApiCallsV1.getAppWidgetInfo(userApiKey);
}

/**
 * Starts what runs with or without a page: the schedule, the pushes and the tasks. `openApp` brings the app up in the
 * player's browser. Call it once the clock is set.
 */
export function startBackground(context: HostContext, services: HostServices, openApp: () => void) {
  setPlatform(backgroundPlatform(context, services));
  const ended = new AbortController();
  context.atEnd(() => ended.abort());
  Object.assign(backgroundWork(context), {
    push: messagingBackgroundHandler,
    task: widgetBackgroundTaskDispatcher,
    // The small game goes by the machine's clock.
    askGame: context.config.page.localGame ? undefined : askGame,
    desktop: new Desktop(ended.signal),
    openApp,
  });
  // A service begins its work when it is first used; these must not wait for a page.
  for (const name of ["notifications", "alarms", "tasks", "push", "webPush", "liveUpdates", "cloud"] as const)
    void services[name];
}
