import type { PublicConfig } from "./device.ts";
import type { HttpRequest } from "./http.ts";
import { getAlarmNotificationPurpose, type Notification, type ShownNotification } from "./notifications.ts";
import type { KeyValueStoreValue } from "./stores.ts";

/** What every open client sounds, whether it is active or waits. */
export interface SharedSounds {
  /** The chain watcher's stored state. */
  watcherState: KeyValueStoreValue | undefined;
  /** Notifications of alarms that ring until the user stops them. */
  alarms: ShownNotification[];
}

/** Key of the chain watcher's state in the host's key-value store. */
export const watcherStateKey = "kuvo_watch";
/** Purpose of the chain watcher's notification. */
export const chainNotificationPurpose = "chain";

/**
 * Returns whether a client may make this call while another one is active: request the chain from the game, show the
 * chain watcher's notification, or stop an alarm.
 */
export function isCallAllowedWhileWaiting(
  { gameApi }: Pick<PublicConfig, "gameApi">,
  service: string,
  method: string,
  args: unknown[],
): boolean {
  const [argument] = Array.isArray(args) && args.length === 1 ? args : [];
  switch (`${service}.${method}`) {
    case "http.request": {
      const { url, method: httpMethod = "GET" } = (argument ?? {}) as Partial<HttpRequest>;
      return httpMethod === "GET" && String(url).startsWith(`${gameApi}/faction/?selections=chain&`);
    }
    case "notifications.show":
      return (argument as Notification | undefined)?.purpose === chainNotificationPurpose;
    case "notifications.cancel":
      return String(argument).startsWith(getAlarmNotificationPurpose(""));
    default:
      return false;
  }
}
