import type { Feature } from "../../config/features.ts";
import type { ChainingPayload } from "../../models/browser/chaining_payload.ts";

declare module "../../config/pages.ts" {
  interface Pages {
    /** Attacks the given players one after another in a browser reduced to what an attack needs. */
    WebViewPanic: ChainingPayload;
  }
}

/** Panic mode: the chain watcher opens this browser when the chain is about to break. */
export const panicFeature = { pages: { WebViewPanic: () => import("./web_view_panic.tsx") } } satisfies Feature;
