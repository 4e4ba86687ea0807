import { reaction } from "mobx";
import { find } from "../../config/registry.ts";
import { platform } from "../../platform/platform.ts";
import { clock, ticker } from "../../utils/clock.ts";
import { unawaited } from "../../utils/unawaited.ts";

const key = "kuvo_watch";
/** From one sign of life of a page under watch to the next. */
const beatSeconds = 15;
/** After that its watch has ended with it. */
const longestSilenceMs = 3 * beatSeconds * 1000;

/**
 * The chain watcher doesn't end with its page: phones let go of pages in the background, a slip of the finger loads them
 * anew, and the player may be asleep and count on it. It goes along to another device with the player.
 */
export async function keepWatch() {
  const chain = find("ChainStatusController");
  if (!chain) return;
  const watch = () => (chain.panicModeActive ? "panic" : chain.watcherActive ? "chain" : "");
  const tell = () => {
    sessionStorage.setItem(key, watch() || String(clock.now()));
    unawaited(platform().keyValue.set(key, [watch(), String(clock.now())]), "chain watcher");
  };
  const before = await lastWatch(sessionStorage.getItem(key) ?? "");
  if (before) {
    await chain.goOnWatching(before === "panic");
    tell();
  }
  reaction(watch, tell);
  const link = find("PageLink")?.state;
  ticker.every(beatSeconds, () => watch() !== "" && link?.value === "open" && tell());
  // Whoever closes the app means an end. A page that loads anew, or that the phone let go of, remembers by itself.
  globalThis.addEventListener?.("pagehide", () => {
    if (watch() && link?.value === "open") unawaited(platform().keyValue.set(key, []), "chain watcher");
  });
  link?.listen(() => link.value === "elsewhere" && chain.deactivateWatcher());
}

/** What a page that was there a moment ago had under watch. `own`: what this tab did last, or when it ended its watch. */
async function lastWatch(own: string): Promise<string | undefined> {
  if (own === "panic" || own === "chain") return own;
  const told = await platform().keyValue.get(key);
  // The host may not have heard of that end.
  if (!Array.isArray(told) || Number(told[1]) <= Number(own)) return undefined;
  return Math.abs(clock.now() - Number(told[1])) < longestSilenceMs ? told[0] : undefined;
}
