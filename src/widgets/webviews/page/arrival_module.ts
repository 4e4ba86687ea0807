import { reaction } from "mobx";
import { clock } from "../../../utils/clock.ts";
import { unawaited } from "../../../utils/unawaited.ts";
import type { PageModule, ToolPage } from "./page_module.ts";

interface Options {
  name: string;
  /** Whether the page on screen is one for which the action is meant. */
  isOnPage(): boolean;
  minIntervalMs: number;
  /**
   * Runs the action. Returns false if data for it couldn't be fetched. It is then tried again with growing pauses, and
   * at once when a page loads.
   */
  run(): Promise<boolean>;
}

const firstRetryMs = 4000;
const lastRetryMs = 60_000;

/**
 * Creates a module that runs an action when the user opens certain pages: after a load, or when the tab becomes
 * visible.
 */
export function createArrivalModule(
  page: ToolPage,
  { name, isOnPage, minIntervalMs, run: runAction }: Options,
): PageModule {
  let lastMs = Number.NEGATIVE_INFINITY;
  let retryMs = firstRetryMs;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const isDue = () => page.isSeen && isOnPage();
  const run = async () => {
    if (await runAction()) {
      retryMs = firstRetryMs;
      return;
    }
    lastMs = Number.NEGATIVE_INFINITY;
    timer = setTimeout(runIfDue, retryMs);
    retryMs = Math.min(retryMs * 2, lastRetryMs);
  };
  const runIfDue = () => {
    if (!isDue() || clock.since(lastMs) < minIntervalMs) return;
    clearTimeout(timer);
    lastMs = clock.now();
    unawaited(run, name);
  };
  const stop = reaction(isDue, runIfDue);
  return {
    onLoadStop: runIfDue,
    dispose() {
      stop();
      clearTimeout(timer);
    },
  };
}
