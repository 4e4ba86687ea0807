import type { HostServices } from "../src/platform/host_services.ts";
import { isWatcherKey, readWatcherState, type SharedSounds, watcherStateKey } from "../src/platform/shared_sounds.ts";
import { clock } from "../src/utils/clock.ts";

/** Key under which the host stores when a client last sounded the chain watcher, in epoch milliseconds. */
const watchedAtKey = "kuvo_watchedAt";
/**
 * Time without an open client after which the host switches the chain watcher off. The host needs up to a minute to
 * notice that a phone has fallen asleep.
 */
const maxUnwatchedMs = 120_000;

/** Reads from the stored data what every open client sounds, so that this outlives a restart of the host. */
export async function readSharedSounds({
  keyValue,
  settings,
  notifications,
}: Pick<HostServices, "keyValue" | "settings" | "notifications">): Promise<SharedSounds> {
  const shownNotifications = await notifications.getShownNotifications();
  return {
    watcherState: await readWatcherState(keyValue),
    watcherSettings: (await settings.getAll()).filter(([key]) => isWatcherKey(key)),
    alarms: shownNotifications.filter(({ rings }) => rings),
  };
}

/** Stores that a client sounds the chain watcher now, if it is on. */
export async function storeWatchedTime({ keyValue }: Pick<HostServices, "keyValue">) {
  const [state] = await readWatcherState(keyValue);
  if (state) await keyValue.set(watchedAtKey, String(clock.now()));
}

/** Switches the chain watcher off if no client has sounded it for too long. The next client tells the user. */
export async function switchOffUnwatchedWatcher({ keyValue }: Pick<HostServices, "keyValue">) {
  const [state, changedAt] = await readWatcherState(keyValue);
  const watchedAt = Math.max(Number(changedAt), Number((await keyValue.get(watchedAtKey)) ?? 0));
  // The time may lie ahead, as the clock of the user's device can differ by some seconds.
  const isUnwatched = Math.abs(clock.now() - watchedAt) > maxUnwatchedMs;
  if (state && isUnwatched) await keyValue.set(watcherStateKey, ["unwatched"]);
}
