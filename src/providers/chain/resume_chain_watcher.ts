import { reaction } from "mobx";
import { find } from "../../config/registry.ts";
import { platform } from "../../platform/platform.ts";
import { clock, ticker } from "../../utils/clock.ts";
import { unawaited } from "../../utils/unawaited.ts";

const watchStorageKey = "kuvo_watch";
/** Interval at which a page with an active chain watcher stores a heartbeat. */
const heartbeatSeconds = 15;
/** Maximum age of the last heartbeat. If it is older, the page is gone and its chain watcher has ended. */
const maxHeartbeatAgeMs = 3 * heartbeatSeconds * 1000;

/**
 * Restores the chain watcher after a reload, or when the player continues on another device. Phones unload pages in the
 * background, and the player may be asleep and rely on the alarms.
 */
export async function resumeChainWatcher() {
  const chain = find("ChainStatusController");
  if (!chain) return;
  const getActiveWatch = () => (chain.panicModeActive ? "panic" : chain.watcherActive ? "chain" : "");
  /** Stores the state of the chain watcher for this tab. `nextPageWatch` is the state for the next page, which may differ. */
  const storeWatch = (nextPageWatch = getActiveWatch()) => {
    const now = String(clock.now());
    sessionStorage.setItem(watchStorageKey, `${now} ${getActiveWatch()}`);
    unawaited(platform().keyValue.set(watchStorageKey, [nextPageWatch, now]), "chain watcher");
  };
  const previousWatch = await getPreviousWatch(sessionStorage.getItem(watchStorageKey) ?? "");
  if (previousWatch) {
    await chain.resumeWatcher(previousWatch === "panic");
    storeWatch();
  }
  reaction(getActiveWatch, () => storeWatch());
  const connectionState = find("HostConnection")?.state;
  let lastBeatAt = clock.now();
  ticker.every(heartbeatSeconds, () => {
    // While this page slept, another device may have ended the chain watcher. That newer state must not be overwritten.
    const hasSlept = clock.since(lastBeatAt) > maxHeartbeatAgeMs;
    lastBeatAt = clock.now();
    if (!hasSlept && getActiveWatch() !== "" && connectionState?.value === "open") storeWatch();
  });
  // Closing the app switches the chain watcher off for the next page. A page that was reloaded or unloaded by the phone
  // still has its own state in the tab.
  globalThis.addEventListener?.("pagehide", () => {
    if (getActiveWatch() && connectionState?.value === "open") storeWatch("");
  });
  connectionState?.listen((state) => {
    if (state !== "elsewhere" || getActiveWatch() === "") return;
    chain.deactivateWatcher();
    // Deletes this tab's own state. If the player comes back soon, the state of the other device counts.
    sessionStorage.removeItem(watchStorageKey);
  });
}

/**
 * Returns the previous page's chain watcher state if that page was open moments ago. `tabState` is the time and state that
 * this tab has stored.
 */
async function getPreviousWatch(tabState: string): Promise<string | undefined> {
  const [at, watch] = tabState.split(" ");
  const hostState = await platform().keyValue.get(watchStorageKey);
  // The tab's state is newer if the host missed the last change. A newer state from the host comes from another device,
  // where the chain watcher may have ended.
  if (!Array.isArray(hostState) || Number(hostState[1]) <= Number(at)) return watch;
  return Math.abs(clock.now() - Number(hostState[1])) < maxHeartbeatAgeMs ? hostState[0] : undefined;
}
