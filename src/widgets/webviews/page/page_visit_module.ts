import { reaction } from "mobx";
import { clock } from "../../../utils/clock.ts";
import { unawaited } from "../../../utils/unawaited.ts";
import type { PageModule, TabPage } from "./page_module.ts";

interface PageVisitModuleOptions {
  logName: string;
  /** Whether the page on screen is one for which the action is meant. */
  canRunActionOnOpenPage(): boolean;
  minIntervalMs: number;
  /**
   * Runs the action. Returns false if data for it couldn't be fetched. It is then tried again with growing pauses, and
   * at once when a page loads.
   */
  runActionAndReturnSuccess(): Promise<boolean>;
}

const minActionRetryDelayMs = 4000;
const maxActionRetryDelayMs = 60_000;

/**
 * Creates a module that runs an action when the user opens certain pages: after a load, or when the tab becomes
 * visible.
 */
export function createPageVisitModule(
  page: TabPage,
  { logName, canRunActionOnOpenPage, minIntervalMs, runActionAndReturnSuccess }: PageVisitModuleOptions,
): PageModule {
  let lastRunAt = Number.NEGATIVE_INFINITY;
  let retryDelayMs = minActionRetryDelayMs;
  let retryTimer: ReturnType<typeof setTimeout> | undefined;
  const isActionPageVisible = () => page.isVisible && canRunActionOnOpenPage();
  const runAndScheduleRetry = async () => {
    if (await runActionAndReturnSuccess()) {
      retryDelayMs = minActionRetryDelayMs;
      return;
    }
    lastRunAt = Number.NEGATIVE_INFINITY;
    retryTimer = setTimeout(runIfDue, retryDelayMs);
    retryDelayMs = Math.min(retryDelayMs * 2, maxActionRetryDelayMs);
  };
  const runIfDue = () => {
    if (!isActionPageVisible() || clock.getMsSince(lastRunAt) < minIntervalMs) return;
    clearTimeout(retryTimer);
    lastRunAt = clock.now();
    unawaited(runAndScheduleRetry, logName);
  };
  const stopReaction = reaction(isActionPageVisible, runIfDue);
  return {
    onLoadStop: runIfDue,
    dispose() {
      stopReaction();
      clearTimeout(retryTimer);
    },
  };
}
