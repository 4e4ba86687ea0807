import { mkdtempSync, rmSync } from "node:fs";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { LocalGameServer } from "../../host/configuration.ts";
import { waitUntilFilesWritten } from "../../host/files/atomic_files.ts";
import { getPlayerFolder } from "../../host/player_folder.ts";
import { type CloudOptions, CloudState } from "./cloud_state.ts";
import { handleCloudRequest } from "./local_cloud.ts";

export interface TestCloud {
  /** The option `localGameServer` of `createTestPlatform` and `createTestApp`, to connect the app to this cloud. */
  portAndKeyForApp: LocalGameServer;
  state: CloudState;
  /** The data folder, to be used by a host that connects to this cloud. */
  folder: string;
  /** Handles requests instead of the local cloud while set. Returns false to let the local cloud respond. */
  requestInterceptor: ((request: IncomingMessage, response: ServerResponse) => boolean) | undefined;
  /** The paths of all requests. */
  requestedPaths: string[];
  /** Closes all connections, as when the server restarts. */
  dropConnections(): void;
  close(): Promise<void>;
}

/** API keys of three test players, two of them in the same faction. */
const keyOwners = new Map(
  [10, 10, 20].map((faction, n) => [`KuvoLocalPlayer${n + 1}`, { id: n + 1, name: `Player${n + 1}`, faction }]),
);

/** Starts only the local cloud, on its own port and with its own folder. */
export async function startCloud(options: Partial<CloudOptions> = {}): Promise<TestCloud> {
  const folder = mkdtempSync(join(tmpdir(), "kuvo-cloud-"));
  const state = new CloudState({
    folder: join(getPlayerFolder(folder, true), "sandbox"),
    findKeyOwner: (key) => keyOwners.get(key),
    ...options,
  });
  const server = createServer((request, response) => {
    cloud.requestedPaths.push(request.url ?? "");
    if (!cloud.requestInterceptor?.(request, response)) void handleCloudRequest(request, response, state);
  });
  await new Promise<void>((done) => server.listen(0, "127.0.0.1", done));
  const cloud: TestCloud = {
    portAndKeyForApp: { port: (server.address() as AddressInfo).port, firstPlayerApiKey: "KuvoLocalPlayer1" },
    state,
    folder,
    requestInterceptor: undefined,
    requestedPaths: [],
    dropConnections: () => server.closeAllConnections(),
    async close() {
      const serverClosed = new Promise((done) => server.close(done));
      server.closeAllConnections();
      await serverClosed;
      await waitUntilFilesWritten();
      rmSync(folder, { recursive: true, force: true });
    },
  };
  return cloud;
}
