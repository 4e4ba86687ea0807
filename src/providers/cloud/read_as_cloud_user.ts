import { the } from "../../config/registry.ts";
import { hasErrorKind } from "../../platform/platform_error.ts";
import { withTimeout } from "../../utils/with_timeout.ts";

/**
 * Maximum time to wait for the cloud user. `ensureCloudUserIfReachable` also waits until lost alerts are recovered,
 * which reading data doesn't need.
 */
const maxCloudUserWaitMs = 15_000;

/**
 * Reads data that only cloud users may read. If the cloud refuses, waits for the cloud user and tries again: right
 * after the API key was entered, that user doesn't exist yet.
 */
export async function runReadAsCloudUser<T>(readData: () => Promise<T>): Promise<T> {
  try {
    return await readData();
  } catch (error) {
    if (!hasErrorKind(error, "refused")) throw error;
    await withTimeout(the("AuthRecovery").ensureCloudUserIfReachable(), maxCloudUserWaitMs, error as Error).catch(
      () => undefined,
    );
    return await readData();
  }
}
