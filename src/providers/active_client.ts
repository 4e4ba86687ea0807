import { find } from "../config/registry.ts";
import { isElsewhereOrSignedOutState } from "../platform/host_connection.ts";

/** Whether the user works with this client. Otherwise it only sounds the chain watcher and alarms. */
export const isActiveClient = () => !isElsewhereOrSignedOutState(find("HostConnection")?.stateStream.value ?? "open");
