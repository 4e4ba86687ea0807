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
  /** This tab may remember another watch than it leaves to others. */
  const tell = (left = watch()) => {
    const now = String(clock.now());
    sessionStorage.setItem(key, `${now} ${watch()}`);
    unawaited(platform().keyValue.set(key, [left, now]), "chain watcher");
  };
  const before = await lastWatch(sessionStorage.getItem(key) ?? "");
  if (before) {
    await chain.goOnWatching(before === "panic");
    tell();
  }
  reaction(watch, () => tell());
  const link = find("PageLink")?.state;
  let beatAt = clock.now();
  ticker.every(beatSeconds, () => {
    // The line may have died while this page slept, and the watch have ended on another device: that is newer.
    const hasSlept = clock.since(beatAt) > longestSilenceMs;
    beatAt = clock.now();
    if (!hasSlept && watch() !== "" && link?.value === "open") tell();
  });
  // Whoever closes the app means an end. A page that loads anew, or that the phone let go of, remembers by itself.
  globalThis.addEventListener?.("pagehide", () => {
    if (watch() && link?.value === "open") tell("");
  });
  link?.listen((state) => {
    if (state !== "elsewhere" || watch() === "") return;
    chain.deactivateWatcher();
    // The player didn't end it: should they come right back, it comes along.
    sessionStorage.removeItem(key);
  });
}

/** What a page that was there a moment ago had under watch. `own`: when this tab last told of its watch, and what. */
async function lastWatch(own: string): Promise<string | undefined> {
  const [at, watch] = own.split(" ");
  const told = await platform().keyValue.get(key);
  // The host may not have heard of it. What it heard later comes from another device, where the watch may have ended.
  if (!Array.isArray(told) || Number(told[1]) <= Number(at)) return watch;
  return Math.abs(clock.now() - Number(told[1])) < longestSilenceMs ? told[0] : undefined;
}
