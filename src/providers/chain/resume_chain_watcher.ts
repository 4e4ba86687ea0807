import { reaction } from "mobx";
import { find } from "../../config/registry.ts";
import { platform } from "../../platform/platform.ts";
import { clock, taskTicker } from "../../utils/clock.ts";
import { showToast } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";

const watcherStateStorageKey = "kuvo_watch";
/** Interval at which a page with an active chain watcher stores a heartbeat. */
const heartbeatSeconds = 15;
/**
 * Maximum age of the last heartbeat with which another page resumes the chain watcher. The host needs up to a minute to
 * notice that a phone has fallen asleep.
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
  /** Stores the state of the chain watcher for this tab's next page and for other devices. */
  const storeWatcherState = () => {
    const now = String(clock.now());
    sessionStorage.setItem(watcherStateStorageKey, `${now} ${getWatcherState()}`);
    unawaited(platform().keyValue.set(watcherStateStorageKey, [getWatcherState(), now]), "chain watcher");
  };
  const previousState = await findRecentWatcherState(sessionStorage.getItem(watcherStateStorageKey) ?? "");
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
    chainController.deactivateWatcher();
    // Deletes this tab's own state. When the app comes back here, the state of the other device counts.
    sessionStorage.removeItem(watcherStateStorageKey);
  });
}

/**
 * Returns the previous page's chain watcher state if that page was open moments ago. Otherwise tells the user that the
 * chain watcher has ended. `tabState` is the time and state that this tab has stored.
 */
async function findRecentWatcherState(tabState: string): Promise<string | undefined> {
  const [at, watcherState] = tabState.split(" ");
  const hostState = await platform().keyValue.get(watcherStateStorageKey);
  // Uses the tab's state if the host's state is older, because the host missed the last change. A newer state from the
  // host comes from another device, where the chain watcher may have ended.
  if (!Array.isArray(hostState) || Number(hostState[1]) <= Number(at)) return watcherState;
  if (hostState[0] === "" || Math.abs(clock.now() - Number(hostState[1])) < maxHeartbeatAgeMs) return hostState[0];
  showToast({ text: "The chain watcher went off, as the app was closed or asleep", seconds: 10 });
  await platform().keyValue.remove(watcherStateStorageKey);
  return undefined;
}
