import { errorText, log } from "./log.ts";

/** Runs work whose result nobody waits for. An error is logged under the given name. */
export function unawaited(work: Promise<unknown> | (() => unknown), name: string): void {
  const runWork = async () => (typeof work === "function" ? work() : work);
  runWork().catch((error) => log(`${name}: ${errorText(error)}`));
}
