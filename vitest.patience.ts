import { configure } from "@testing-library/dom";
import { inject, vi } from "vitest";
import { clock, ticker } from "./src/utils/clock.ts";
import { setToastRenderer } from "./src/utils/toasts.ts";

declare module "vitest" {
  interface ProvidedContext {
    patience: number;
  }
}

/** Machines are busy with others: there, what a test waits for may take longer than the usual second. */
const timeout = inject("patience");
const { waitFor } = vi;
vi.waitFor = (look, options) => waitFor(look, typeof options === "number" ? options : { timeout, ...options });
configure({ asyncUtilTimeout: timeout });

// Test files share their worker's document, its time and who shows toasts.
globalThis.document?.body.replaceChildren();
clock.reset();
ticker.clear();
setToastRenderer(undefined);
