import { reaction } from "mobx";
import { find } from "../../config/registry.ts";
import { unawaited } from "../../utils/unawaited.ts";

const key = "kuvo_watch";

/**
 * The chain watcher doesn't end with its page: phones let go of pages in the background, a slip of the finger loads them
 * anew, and the player may be asleep and count on it. Who closes the page ends it.
 */
export function keepWatch() {
  const chain = find("ChainStatusController");
  if (!chain) return;
  const watch = sessionStorage.getItem(key);
  if (watch) unawaited(chain.goOnWatching(watch === "panic"), "chain watcher");
  reaction(
    () => (chain.panicModeActive ? "panic" : chain.watcherActive ? "chain" : null),
    (now) => {
      if (now) sessionStorage.setItem(key, now);
      else sessionStorage.removeItem(key);
    },
  );
}
