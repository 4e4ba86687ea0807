import { find, the } from "../../config/registry.ts";
import { platform } from "../../platform/platform.ts";
import { readWatcherState, watcherStateKey } from "../../platform/shared_sounds.ts";
import { createSessionStorageValue } from "../../utils/session_storage_value.ts";
import { showToast } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { isActiveClient } from "../active_client.ts";

/** Subject of the toasts that say whether the chain watcher is on. */
export const watcherToastSubject = "chain watcher";
/** What the user has chosen right before this client had to reload, as another device was used meanwhile. */
export const unsentWatcherStateStorage = createSessionStorageValue<string[]>("kuvo_unsentWatch");

/**
 * Keeps the chain watcher as the user has last set it on any device: after each load of this client, and at each change
 * while it waits. Phones unload pages in the background, and the user may be asleep and rely on the alarms.
 */
export async function followWatcherState() {
  const chainController = find("ChainStatusController");
  if (!chainController) return;
  const { watcherSettings, followState, activateWatcher, saveState } = chainController;
  platform().on("sounds", ({ watcherState: [state, , playerId] }) => {
    // The user has gone on to another device, so its state counts.
    unsentWatcherStateStorage.set(null);
    unawaited(watcherSettings.load(), "chain watcher settings");
    // This client can't request the chain of another player who has signed in since.
    followState(playerId === String(the("UserController").playerId) ? state : "");
  });
  // Lets the screen of a device that the user has put away go dark.
  find("HostConnection")?.stateStream.listenWithCurrentValue(() => {
    if (!isActiveClient()) unawaited(platform().clientDevice.keepScreenOn(false), "screen");
  });
  const { keyValue } = platform();
  const [, storedAt = 0] = await readWatcherState(keyValue);
  const unsentState = unsentWatcherStateStorage.take();
  if (unsentState && Number(unsentState[1]) > Number(storedAt)) await keyValue.set(watcherStateKey, unsentState);
  const [state] = await readWatcherState(keyValue);
  await watcherSettings.whenLoaded;
  followState(state);
  if (state !== "unwatched") return;
  showToast({
    text: "The chain watcher went off, as the app was closed, asleep or without a connection",
    seconds: 20,
    subject: watcherToastSubject,
    action: { text: "Switch on", run: activateWatcher },
    // Until then, each newly loaded client tells the user.
    onClosed: saveState,
  });
}
