import { reaction } from "mobx";
import { clock } from "../../../utils/clock.ts";
import { unawaited } from "../../../utils/unawaited.ts";
import type { PageModule, ToolPage } from "./page_module.ts";

interface Options {
  name: string;
  /** The page is one of those that it is for. */
  isThere(): boolean;
  everyMs: number;
  /** False: nobody told what it needs. It is tried again soon, and at once when a page loads. */
  act(): Promise<boolean>;
}

const firstRetryMs = 4000;
const lastRetryMs = 60_000;

/** Does something when the player comes to a page: it loads, or its tab comes to the front. */
export function onArrival(page: ToolPage, { name, isThere, everyMs, act }: Options): PageModule {
  let lastMs = Number.NEGATIVE_INFINITY;
  let retryMs = firstRetryMs;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const isDue = () => page.isSeen && isThere();
  const run = async () => {
    if (await act()) {
      retryMs = firstRetryMs;
      return;
    }
    lastMs = Number.NEGATIVE_INFINITY;
    timer = setTimeout(look, retryMs);
    retryMs = Math.min(retryMs * 2, lastRetryMs);
  };
  const look = () => {
    if (!isDue() || clock.since(lastMs) < everyMs) return;
    clearTimeout(timer);
    lastMs = clock.now();
    unawaited(run, name);
  };
  const stop = reaction(isDue, look);
  return {
    onLoadStop: look,
    dispose() {
      stop();
      clearTimeout(timer);
    },
  };
}
