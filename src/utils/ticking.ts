import { ticker } from "./clock.ts";

/** Browsers slow the timers of hidden pages down to one a minute, but not those of a worker. */
export function startTicking() {
  const beat = new Worker(new URL("./beat_worker.ts", import.meta.url), { type: "module" });
  beat.onmessage = () => ticker.beat();
}
