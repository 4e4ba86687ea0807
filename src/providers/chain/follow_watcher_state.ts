import { find, the } from "../../config/registry.ts";
import { platform } from "../../platform/platform.ts";
import { hasErrorKind } from "../../platform/platform_error.ts";
import { readWatcherState, watcherStateKey } from "../../platform/shared_sounds.ts";
import { prefs } from "../../services/prefs.ts";
import { clock } from "../../utils/clock.ts";
import { createSessionStorageValue } from "../../utils/session_storage_value.ts";
import { showToast } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { isActiveClient } from "../active_client.ts";

/** Subject of the toasts that say whether the chain watcher is on. */
export const watcherToastSubject = "chain watcher";
/** The user's last choice, if the host refused it because another client had become active. Kept until the reload. */
const unsentStateStorage = createSessionStorageValue<string[]>("kuvo_unsentWatch");

/** Stores what the user has just chosen: "chain", "panic" or "" for off. */
export async function storeWatcherState(state: string) {
  const storedState = [state, String(clock.now()), String(the("UserController").playerId)];
  try {
    await platform().keyValue.set(watcherStateKey, storedState);
  } catch (error) {
    if (!hasErrorKind(error, "gone")) throw error;
    // Another device was used since this one lost its connection.
    unsentStateStorage.set(storedState);
  }
}

/**
 * Stores what the user has chosen before the reload. Drops it if they have chosen anything on another device since, or
 * if another player has signed in there. The app's clocks on two devices differ by 2 seconds at most.
 */
async function storeUnsentState() {
  const unsentState = unsentStateStorage.take();
  if (!unsentState) return;
  const [, chosenAt, playerId] = unsentState;
  const [, storedAt = 0] = await readWatcherState(platform().keyValue);
  if (Number(chosenAt) > Number(storedAt) && Number(playerId) === (await prefs.getLastPlayerId()))
    await platform().keyValue.set(watcherStateKey, unsentState);
}

/**
 * Keeps the chain watcher as the user has last set it on any device: after each load of this client, and at each change
 * while it waits. Phones unload pages in the background, and the user may be asleep and rely on the alarms.
 */
export async function followWatcherState() {
  const chainController = find("ChainStatusController");
  if (!chainController) return;
  const { watcherSettings, followState, activateWatcher, saveState } = chainController;
  platform().on("sounds", ({ watcherState: [state, , playerId] }) => {
    // The user has gone on to another device, and accepts the state that they see there.
    unsentStateStorage.set(null);
    unawaited(watcherSettings.load(), "chain watcher settings");
    // This client can't request the chain of another player who has signed in since.
    followState(playerId === String(the("UserController").playerId) ? state : "");
  });
  // Lets the screen of a device that the user has put away go dark.
  find("HostConnection")?.stateStream.listenWithCurrentValue(() => {
    if (!isActiveClient()) unawaited(platform().clientDevice.keepScreenOn(false), "screen");
  });
  await storeUnsentState();
  const [state] = await readWatcherState(platform().keyValue);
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
