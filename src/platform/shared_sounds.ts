import type { PublicConfig } from "./device.ts";
import type { HttpRequest } from "./http.ts";
import { getAlarmNotificationPurpose, type Notification, type ShownNotification } from "./notifications.ts";
import type { KeyValueStore } from "./stores.ts";

/** What every open client sounds, whether it is active or waits. */
export interface SharedSounds {
  /** See `watcherStateKey`. */
  watcherState: readonly string[];
  /** The chain watcher's settings, see `isWatcherKey`. */
  watcherSettings: readonly [key: string, value: unknown][];
  /** Notifications of alarms that ring until the user stops them. */
  alarms: ShownNotification[];
}

/**
 * Key of the chain watcher's state in the host's key-value store: [STATE, TIME, PLAYER_ID]. Clients store it only when the
 * user changes it, at TIME (epoch milliseconds). STATE is "chain", "panic", "" for off, or "unwatched" if it went off
 * because no client was open, and the user doesn't know yet.
 */
export const watcherStateKey = "kuvo_watch";
/** Returns the chain watcher's stored state, or an empty list if the user has never switched it on. */
export async function readWatcherState(keyValue: KeyValueStore): Promise<readonly string[]> {
  const storedState = await keyValue.get(watcherStateKey);
  return Array.isArray(storedState) ? storedState : [];
}
/** Whether the chain watcher's state or one of its settings is stored under this key. */
export const isWatcherKey = (key: unknown) =>
  key === watcherStateKey || (typeof key === "string" && key.startsWith("kuvo_chainWatcher"));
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
