import { taskTicker } from "./clock.ts";

/**
 * Starts the client's ticker. A worker drives it, because browsers slow the timers of hidden pages down to one per
 * minute.
 */
export function startTaskTickerWorker(): Worker {
  const worker = new Worker(new URL("./ticker_worker.ts", import.meta.url), { type: "module" });
  worker.onmessage = () => taskTicker.runDueTasks();
  return worker;
}
