import type { Feature } from "../../config/features.ts";
import type { ChainingPayload } from "../../models/browser/chaining_payload.ts";

declare module "../../config/pages.ts" {
  interface Pages {
    /** Attacks these players one by one, without a tool that would slow it down. */
    WebViewPanic: ChainingPayload;
  }
}

/** What the chain watcher opens when the chain is about to break. */
export const panic: Feature = { pages: { WebViewPanic: () => import("./web_view_panic.tsx") } };
