/*
 * Times settings as a client sees them, with the host's connection handling and the client in one
 * process and a real WebSocket between them. The defaults are stored before any client connects,
 * so that there is something to read. One measurement connects anew for each run, the other sends
 * many writes through a single open connection.
 */
import type { AddressInfo } from "node:net";
import { WebSocketServer } from "ws";
import { ClientConnections } from "../host/client_connections.ts";
import { createTestPlatform } from "../host/testing.ts";
import type { ClientDevice } from "../src/platform/client_device.ts";
import { HostConnection } from "../src/platform/host_connection.ts";
import type { SettingValue } from "../src/platform/stores.ts";
import { defaultSettings } from "../src/services/prefs_table.ts";
import { redirectLogTo } from "../src/utils/log.ts";

export const benchmarkTitle = "Settings, through the client's connection to the host";

const measurementCount = 11;
const writeCount = 1000;

async function measureMedianActionDurationText(runAction: () => Promise<unknown>): Promise<string> {
  const times: number[] = [];
  for (let i = 0; i < measurementCount; i++) {
    const started = performance.now();
    await runAction();
    times.push(performance.now() - started);
  }
  // 11 >> 1 is 5, the sixth of the 11 sorted times.
  return `${(times.sort((a, b) => a - b)[measurementCount >> 1] ?? 0).toFixed(1)} ms`;
}

export async function runBenchmarkAndGetResults() {
  // Stays in force until the very end, so that writing log lines adds nothing to the times.
  const stopLog = redirectLogTo(() => undefined);
  const platform = await createTestPlatform();
  // Settings without a default get an empty text, so every key is stored and counted in the
  // result.
  const entries = Object.entries(defaultSettings).map(([key, value]) => [key, value ?? ""] as [string, SettingValue]);
  await platform.settings.putAll(entries);
  const clientConnections = new ClientConnections({
    config: platform.context.config,
    services: platform,
    onClientTimeZone: () => undefined,
  });
  // Port 0 lets the system choose a free port, which is known only once the server listens.
  const server = new WebSocketServer({ port: 0, host: "127.0.0.1" });
  server.on("connection", (socket) => clientConnections.acceptSocket(socket, { id: "bench", isOnHostComputer: true }));
  await new Promise((done) => server.on("listening", done));
  const url = `ws://127.0.0.1:${(server.address() as AddressInfo).port}/link`;
  let connection: HostConnection | undefined;
  // Returns the platform of a new connection. The variable outside keeps the connection, so that
  // the next call and the cleanup can close it.
  const reconnect = () => {
    // Otherwise the earlier connection would make its client active again.
    connection?.close();
    connection = new HostConnection({
      webSocketUrl: url,
      fetchAccessToken: async () => "bench",
      tabId: "bench",
      hasUserJustOpenedClient: true,
      clientDevice: {} as ClientDevice,
    });
    return connection.connectAndGetPlatform();
  };

  // Connecting is part of each run, so this is the time until a newly opened client has all its
  // settings.
  const readTime = await measureMedianActionDurationText(async () => (await reconnect()).settings.getAll());
  const { settings } = await reconnect();
  // Counts on across the runs, so that no write repeats a stored value: bench_0 gets 0, then 1000,
  // then 2000.
  let count = 0;
  // Starts all 1,000 writes at once and ends when the last one is confirmed.
  const writeTime = await measureMedianActionDurationText(() =>
    Promise.all(Array.from({ length: writeCount }, (_, i) => settings.put(`bench_${i}`, count++))),
  );
  connection?.close();
  server.close();
  clientConnections.close();
  await platform.end();
  stopLog();
  return [
    { what: `Connecting and reading all ${entries.length}`, value: readTime, aim: "under 20 ms" },
    { what: `${writeCount} writes not awaited, until all are on disk`, value: writeTime, aim: "under 200 ms" },
  ];
}
