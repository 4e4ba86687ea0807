import type { HostServices } from "../src/platform/host_services.ts";
import { type SharedSounds, watcherStateKey } from "../src/platform/shared_sounds.ts";
import { clock } from "../src/utils/clock.ts";

/** Reads from the stored data what every open client sounds, so that this outlives a restart of the host. */
export async function readSharedSounds({
  keyValue,
  notifications,
}: Pick<HostServices, "keyValue" | "notifications">): Promise<SharedSounds> {
  const shownNotifications = await notifications.getShownNotifications();
  return {
    watcherState: await keyValue.get(watcherStateKey),
    alarms: shownNotifications.filter(({ rings }) => rings),
  };
}

/**
 * Stores that the chain watcher is still on, for clients that sound it while they wait. The active client does so
 * itself. A client that starts later thus knows for how long nobody has watched the chain.
 */
export async function refreshWatcherHeartbeat({ keyValue }: Pick<HostServices, "keyValue">) {
  const storedState = await keyValue.get(watcherStateKey);
  if (!Array.isArray(storedState) || !storedState[0]) return;
  await keyValue.set(watcherStateKey, storedState.with(1, String(clock.now())));
}
