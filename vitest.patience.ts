import { configure } from "@testing-library/dom";
import { inject, vi } from "vitest";
import { clock, taskTicker } from "./src/utils/clock.ts";
import { setToastRenderer } from "./src/utils/toasts.ts";

declare module "vitest" {
  interface ProvidedContext {
    patience: number;
  }
}

/** Replaces the default timeout of one second, which is too short on a busy machine. */
const timeout = inject("patience");
const { waitFor } = vi;
vi.waitFor = (look, options) => waitFor(look, typeof options === "number" ? options : { timeout, ...options });
configure({ asyncUtilTimeout: timeout });

// Test files share their worker's document, clock and toast renderer.
globalThis.document?.body.replaceChildren();
clock.reset();
taskTicker.removeAllCallbacks();
setToastRenderer(undefined);
