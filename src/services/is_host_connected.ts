import { find } from "../config/registry.ts";
import { isConnectedState } from "../platform/host_connection.ts";

/** Returns whether the host answers this client's calls. False if another device has the app. */
export function isHostConnected(): boolean {
  const connection = find("HostConnection");
  return !connection || isConnectedState(connection.stateStream.value);
}

/**
 * Rethrows the error of a call, unless it comes from a lost connection: then waits until the host is connected again, so
 * that the caller can repeat the call. If another device has used the app meanwhile, this client has to reload, and the
 * promise never settles.
 */
export async function throwOrWaitForReconnect(error: unknown) {
  if (isHostConnected()) throw error;
  await new Promise<void>((resolve) =>
    find("HostConnection")?.stateStream.listenWithCurrentValue((state) => isConnectedState(state) && resolve()),
  );
}
