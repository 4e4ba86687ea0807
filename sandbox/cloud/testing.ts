import { mkdtempSync, rmSync } from "node:fs";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { LocalGame } from "../../host/configuration.ts";
import { type CloudOptions, CloudState } from "./cloud_state.ts";
import { handleCloud } from "./stand_in.ts";

export interface TestCloud {
  /** For `testPlatform`. */
  game: LocalGame;
  state: CloudState;
  /** As the data folder of a host that has this cloud. */
  folder: string;
  /** Answers in place of the stand-in while set; false: it answers after all. */
  before: ((request: IncomingMessage, response: ServerResponse) => boolean) | undefined;
  /** Every path that was asked for. */
  asked: string[];
  /** As when the server restarts. */
  dropConnections(): void;
  close(): Promise<void>;
}

/** Two of one faction, and one of another. */
const owners = new Map(
  [10, 10, 20].map((faction, n) => [`KuvoLocalPlayer${n + 1}`, { id: n + 1, name: `Player${n + 1}`, faction }]),
);

/** The local cloud alone, on a port and a folder of its own. */
export async function startCloud(options: Partial<CloudOptions> = {}): Promise<TestCloud> {
  const folder = mkdtempSync(join(tmpdir(), "kuvo-cloud-"));
  const state = new CloudState({
    folder: join(folder, "sandbox"),
    playerOf: (key) => owners.get(key),
    ...options,
  });
  const server = createServer((request, response) => {
    cloud.asked.push(request.url ?? "");
    if (!cloud.before?.(request, response)) void handleCloud(request, response, state);
  });
  await new Promise<void>((done) => server.listen(0, "127.0.0.1", done));
  const cloud: TestCloud = {
    game: { port: (server.address() as AddressInfo).port, key: "KuvoLocalPlayer1" },
    state,
    folder,
    before: undefined,
    asked: [],
    dropConnections: () => server.closeAllConnections(),
    close() {
      server.closeAllConnections();
      return new Promise((done) =>
        server.close(() => {
          rmSync(folder, { recursive: true, force: true });
          done();
        }),
      );
    },
  };
  return cloud;
}
