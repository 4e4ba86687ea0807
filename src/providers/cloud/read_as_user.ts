import { the } from "../../config/registry.ts";
import { isFailure } from "../../platform/platform_error.ts";
import { inTime } from "../../utils/in_time.ts";

/** Whoever is only waiting for their alerts can read by then. */
const longestWaitMs = 15_000;

/** For what the cloud tells only those whom it knows: right after the key was entered, that takes a while. */
export async function readAsUser<T>(read: () => Promise<T>): Promise<T> {
  try {
    return await read();
  } catch (error) {
    if (!isFailure(error, "refused")) throw error;
    await inTime(the("AuthRecovery").userReady(), longestWaitMs, error as Error).catch(() => undefined);
    return await read();
  }
}
