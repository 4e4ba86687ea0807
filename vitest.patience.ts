import { inject, vi } from "vitest";
import { registerFeatures } from "./src/config/features.ts";
import { clearRegistry } from "./src/config/registry.ts";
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

// Clears what an earlier test file may have left behind. Without isolation, test files share their worker's global state.
vi.unstubAllGlobals();
globalThis.document?.body.replaceChildren();
registerFeatures([]);
clearRegistry();
clock.reset();
taskTicker.removeAllCallbacks();
setToastRenderer(undefined);
