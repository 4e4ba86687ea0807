import { errorText, log } from "./log.ts";

/** For work that nobody waits for: its failure is logged under the given name and ends nothing else. */
export function unawaited(work: Promise<unknown> | (() => unknown), name: string): void {
  const run = async () => (typeof work === "function" ? work() : work);
  run().catch((error) => log(`${name}: ${errorText(error)}`));
}
