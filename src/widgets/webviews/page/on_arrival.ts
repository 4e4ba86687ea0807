import { reaction } from "mobx";
import { clock } from "../../../utils/clock.ts";
import { unawaited } from "../../../utils/unawaited.ts";
import type { PageModule, ToolPage } from "./page_module.ts";

interface Options {
  name: string;
  /** The page is one of those that it is for. */
  isThere(): boolean;
  everyMs: number;
  act(): Promise<void>;
}

/** Does something when the player comes to a page: it loads, or its tab comes to the front. */
export function onArrival(page: ToolPage, { name, isThere, everyMs, act }: Options): PageModule {
  let lastMs = Number.NEGATIVE_INFINITY;
  const isDue = () => page.isSeen && isThere();
  const look = () => {
    if (!isDue() || clock.since(lastMs) < everyMs) return;
    lastMs = clock.now();
    unawaited(act, name);
  };
  return { onLoadStop: look, dispose: reaction(isDue, look) };
}
