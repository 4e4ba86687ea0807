import { reaction } from "mobx";
import { find } from "../../config/registry.ts";
import { platform } from "../../platform/platform.ts";
import { clock, taskTicker } from "../../utils/clock.ts";
import { unawaited } from "../../utils/unawaited.ts";

const watcherStateStorageKey = "kuvo_watch";
/** Interval at which a page with an active chain watcher stores a heartbeat. */
const heartbeatSeconds = 15;
/** Maximum age of the last heartbeat. If it is older, the page is gone and its chain watcher has ended. */
const maxHeartbeatAgeMs = 3 * heartbeatSeconds * 1000;

/**
 * Restores the chain watcher after a reload, or when the user continues on another device, and stores its state from
 * then on. Phones unload pages in the background, and the user may be asleep and rely on the alarms.
 */
export async function restoreAndPersistWatcher() {
  const chainController = find("ChainStatusController");
  if (!chainController) return;
  const getWatcherState = () =>
    chainController.panicModeActive ? "panic" : chainController.watcherActive ? "chain" : "";
  /**
   * Stores the state of the chain watcher for this tab. `nextPageState` is the state for the next page, which may
   * differ.
   */
  const storeWatcherState = (nextPageState = getWatcherState()) => {
    const now = String(clock.now());
    sessionStorage.setItem(watcherStateStorageKey, `${now} ${getWatcherState()}`);
    unawaited(platform().keyValue.set(watcherStateStorageKey, [nextPageState, now]), "chain watcher");
  };
  const previousState = await findRecentWatcherState(sessionStorage.getItem(watcherStateStorageKey) ?? "");
  if (previousState) {
    await chainController.resumeWatcher(previousState === "panic");
    storeWatcherState();
  }
  reaction(getWatcherState, () => storeWatcherState());
  const connectionState = find("HostConnection")?.stateStream;
  let lastHeartbeatAt = clock.now();
  taskTicker.runEverySeconds(heartbeatSeconds, () => {
    // Detects that this page has slept. Another device may have ended the chain watcher meanwhile, and that newer state
    // must not be overwritten.
    const hasPageSlept = clock.getMsSince(lastHeartbeatAt) > maxHeartbeatAgeMs;
    lastHeartbeatAt = clock.now();
    if (!hasPageSlept && getWatcherState() !== "" && connectionState?.value === "open") storeWatcherState();
  });
  // Switches the chain watcher off for the next page when the app is closed. A page that was reloaded or unloaded by
  // the phone still has its own state in the tab.
  globalThis.addEventListener?.("pagehide", () => {
    if (getWatcherState() && connectionState?.value === "open") storeWatcherState("");
  });
  connectionState?.listenWithCurrentValue((state) => {
    if (state !== "elsewhere" || getWatcherState() === "") return;
    chainController.deactivateWatcher();
    // Deletes this tab's own state. If the user comes back soon, the state of the other device counts.
    sessionStorage.removeItem(watcherStateStorageKey);
  });
}

/**
 * Returns the previous page's chain watcher state if that page was open moments ago. `tabState` is the time and state
 * that this tab has stored.
 */
async function findRecentWatcherState(tabState: string): Promise<string | undefined> {
  const [at, watcherState] = tabState.split(" ");
  const hostState = await platform().keyValue.get(watcherStateStorageKey);
  // Uses the tab's state if the host's state is older, because the host missed the last change. A newer state from the
  // host comes from another device, where the chain watcher may have ended.
  if (!Array.isArray(hostState) || Number(hostState[1]) <= Number(at)) return watcherState;
  return Math.abs(clock.now() - Number(hostState[1])) < maxHeartbeatAgeMs ? hostState[0] : undefined;
}
