import { reaction } from "mobx";
import { find, the } from "../../config/registry.ts";
import { platform } from "../../platform/platform.ts";
import { watcherStateKey } from "../../platform/shared_sounds.ts";
import { clock, taskTicker } from "../../utils/clock.ts";
import { showToast } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { isActiveClient } from "../active_client.ts";

/** Interval at which the active client stores that its chain watcher is still on. */
const heartbeatSeconds = 15;
/**
 * Maximum age of the last heartbeat at which a newly loaded client still resumes the chain watcher. The host needs up to
 * a minute to notice that a phone has fallen asleep.
 */
const maxHeartbeatAgeMs = 120_000;

/**
 * Restores the chain watcher after a reload, or when the user continues on another device, and keeps it alike in all
 * open clients from then on. Phones unload pages in the background, and the user may be asleep and rely on the alarms.
 *
 * The state is "panic", "chain" or "" for off. This tab stores "TIME STATE". The host stores [STATE, TIME, PLAYER_ID,
 * ...SETTINGS], which the waiting clients get from it.
 */
export async function restoreAndPersistWatcher() {
  const chainController = find("ChainStatusController");
  if (!chainController) return;
  const { watcherSettings } = chainController;
  const getWatcherState = () =>
    chainController.panicModeActive ? "panic" : chainController.watcherActive ? "chain" : "";
  const getPlayerIdAndSettings = () => [
    String(the("UserController").playerId),
    ...watcherSettings.getTextsForWaitingClients(),
  ];
  const storeWatcherState = () => {
    if (!isActiveClient()) return;
    const now = String(clock.now());
    sessionStorage.setItem(watcherStateKey, `${now} ${getWatcherState()}`);
    const hostValue = [getWatcherState(), now, ...getPlayerIdAndSettings()];
    unawaited(platform().keyValue.set(watcherStateKey, hostValue), "chain watcher");
  };
  platform().on("sounds", ({ watcherState }) => {
    const [state = "", , playerId, ...settings] = Array.isArray(watcherState) ? watcherState : [];
    if (state === "" || playerId !== String(the("UserController").playerId)) {
      chainController.deactivateWatcher();
      return;
    }
    watcherSettings.applyTextsFromActiveClient(settings);
    if (!chainController.watcherActive) unawaited(chainController.resumeWatcher(state === "panic"), "chain watcher");
    else if (state === "panic") chainController.activatePanicMode();
    else chainController.deactivatePanicMode();
  });
  const previousState = await findStateToResume();
  if (previousState) {
    await chainController.resumeWatcher(previousState === "panic");
    storeWatcherState();
  }
  reaction(() => getWatcherState() && [getWatcherState(), ...getPlayerIdAndSettings()].join(), storeWatcherState);
  const connectionState = find("HostConnection")?.stateStream;
  taskTicker.runEverySeconds(heartbeatSeconds, () => {
    if (getWatcherState() !== "" && connectionState?.value === "open") storeWatcherState();
  });
  connectionState?.listenWithCurrentValue(() => {
    if (isActiveClient()) return;
    // Deletes this tab's own state, so that the host's state counts when the user comes back to this client.
    sessionStorage.removeItem(watcherStateKey);
    // Lets the screen of a device that the user has put away go dark.
    unawaited(platform().clientDevice.keepScreenOn(false), "screen");
  });
}

/**
 * Returns the state in which the chain watcher was before the reload or on the other device. If no client has been open
 * for too long, the chain watcher stays off, and the user is told so.
 */
async function findStateToResume(): Promise<string | undefined> {
  const [tabStateTime, tabState] = (sessionStorage.getItem(watcherStateKey) ?? "").split(" ");
  const hostValue = await platform().keyValue.get(watcherStateKey);
  const [hostState, hostStateTime] = Array.isArray(hostValue) ? hostValue : [];
  // Prefers the newer state. The host's is older if it missed the last change here, and newer if it comes from another
  // device, where the user may have switched the chain watcher off.
  if (hostState === undefined || Number(hostStateTime) <= Number(tabStateTime)) return tabState;
  if (hostState === "" || Math.abs(clock.now() - Number(hostStateTime)) < maxHeartbeatAgeMs) return hostState;
  showToast({ text: "The chain watcher went off, as the app was closed or asleep", seconds: 10 });
  await platform().keyValue.remove(watcherStateKey);
  return undefined;
}
