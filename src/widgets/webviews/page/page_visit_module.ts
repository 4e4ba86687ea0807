import { reaction } from "mobx";
import { the } from "../../../config/registry.ts";
import type { BarsStatusCooldownsModel } from "../../../models/chaining/bars_status_cooldowns_model.ts";
import { clock } from "../../../utils/clock.ts";
import { unawaited } from "../../../utils/unawaited.ts";
import type { PageModule, TabPage } from "./page_module.ts";

interface PageVisitModuleOptions {
  logName: string;
  /** Whether the page on screen is one for which the action is meant. */
  canRunActionOnOpenPage(): boolean;
  minIntervalMs: number;
  /** Runs the action with the user's current status. Not called if the user left the page during the request. */
  runAction(status: BarsStatusCooldownsModel): void;
}

const minRetryDelayMs = 4000;
const maxRetryDelayMs = 60_000;

/**
 * Creates a module that fetches the user's status when they open certain pages, and then runs an action: after a load,
 * or when the tab becomes visible. A failed request is repeated with growing pauses, and at once when a page loads.
 */
export function createPageVisitModule(
  page: TabPage,
  { logName, canRunActionOnOpenPage, minIntervalMs, runAction }: PageVisitModuleOptions,
): PageModule {
  let lastRunAt = Number.NEGATIVE_INFINITY;
  let retryDelayMs = minRetryDelayMs;
  let retryTimer: ReturnType<typeof setTimeout> | undefined;
  const isActionPageVisible = () => page.isVisible && canRunActionOnOpenPage();
  const fetchStatusAndRunAction = async () => {
    const status = await the("OwnStatusController").fetchStatus();
    if (status) {
      retryDelayMs = minRetryDelayMs;
      if (isActionPageVisible()) runAction(status);
      // Lets the action run at once when the user returns to the page.
      else lastRunAt = Number.NEGATIVE_INFINITY;
      return;
    }
    lastRunAt = Number.NEGATIVE_INFINITY;
    retryTimer = setTimeout(runIfDue, retryDelayMs);
    retryDelayMs = Math.min(retryDelayMs * 2, maxRetryDelayMs);
  };
  const runIfDue = () => {
    if (!isActionPageVisible() || clock.getMsSince(lastRunAt) < minIntervalMs) return;
    clearTimeout(retryTimer);
    lastRunAt = clock.now();
    unawaited(fetchStatusAndRunAction, logName);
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
