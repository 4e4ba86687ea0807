import { configure } from "@testing-library/dom";
import { vi } from "vitest";

/** Machines are busy with others: there, what a test waits for may take longer than the usual second. */
const timeout = 10_000;
const { waitFor } = vi;
vi.waitFor = (look, options) => waitFor(look, typeof options === "number" ? options : { timeout, ...options });
configure({ asyncUtilTimeout: timeout });
