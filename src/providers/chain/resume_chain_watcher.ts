import { reaction } from "mobx";
import { find } from "../../config/registry.ts";
import { platform } from "../../platform/platform.ts";
import { clock, taskTicker } from "../../utils/clock.ts";
import { showToast } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";

/** Key of the state ("panic", "chain" or "" for off) and its time: "TIME STATE" in this tab, [STATE, TIME] in the host. */
const watcherStateStorageKey = "kuvo_watch";
/** Interval at which a page with an active chain watcher stores a heartbeat. */
const heartbeatSeconds = 15;
/**
 * Maximum age of the last heartbeat at which another device still resumes the chain watcher. The host needs up to a
 * minute to notice that a phone has fallen asleep.
 */
const maxHeartbeatAgeMs = 120_000;

/**
 * Restores the chain watcher after a reload, or when the user continues on another device, and stores its state from
 * then on. Phones unload pages in the background, and the user may be asleep and rely on the alarms.
 */
export async function restoreAndPersistWatcher() {
  const chainController = find("ChainStatusController");
  if (!chainController) return;
  const getWatcherState = () =>
    chainController.panicModeActive ? "panic" : chainController.watcherActive ? "chain" : "";
  /** Stores the chain watcher's state for this tab after a reload, and for other devices. */
  const storeWatcherState = () => {
    const now = String(clock.now());
    sessionStorage.setItem(watcherStateStorageKey, `${now} ${getWatcherState()}`);
    unawaited(platform().keyValue.set(watcherStateStorageKey, [getWatcherState(), now]), "chain watcher");
  };
  const previousState = await findStateToResume();
  if (previousState) {
    await chainController.resumeWatcher(previousState === "panic");
    storeWatcherState();
  }
  reaction(getWatcherState, storeWatcherState);
  const connectionState = find("HostConnection")?.stateStream;
  taskTicker.runEverySeconds(heartbeatSeconds, () => {
    if (getWatcherState() !== "" && connectionState?.value === "open") storeWatcherState();
  });
  connectionState?.listenWithCurrentValue((state) => {
    if (state !== "elsewhere" && state !== "outdated") return;
    // Leaves the host's state unchanged for the other device, as calls from this client no longer reach the host.
    chainController.deactivateWatcher();
    // Deletes this tab's own state, so that the other device's state counts when the app comes back here.
    sessionStorage.removeItem(watcherStateStorageKey);
  });
}

/**
 * Returns the state in which the chain watcher was before the reload or on the other device. If that device has been
 * silent for too long, the chain watcher stays off, and the user is told so.
 */
async function findStateToResume(): Promise<string | undefined> {
  const [tabStateTime, tabState] = (sessionStorage.getItem(watcherStateStorageKey) ?? "").split(" ");
  const hostValue = await platform().keyValue.get(watcherStateStorageKey);
  const [hostState, hostStateTime] = Array.isArray(hostValue) ? hostValue : [];
  // Prefers the newer state. The host's is older if it missed the last change here, and newer if it comes from another
  // device, where the user may have switched the chain watcher off.
  if (hostState === undefined || Number(hostStateTime) <= Number(tabStateTime)) return tabState;
  if (hostState === "" || Math.abs(clock.now() - Number(hostStateTime)) < maxHeartbeatAgeMs) return hostState;
  showToast({ text: "The chain watcher went off, as the app was closed or asleep", seconds: 10 });
  await platform().keyValue.remove(watcherStateStorageKey);
  return undefined;
}
