import type { AddressInfo } from "node:net";
import { WebSocketServer } from "ws";
import { ClientConnections } from "../host/client_connections.ts";
import { testPlatform } from "../host/testing.ts";
import type { ClientDevice } from "../src/platform/client_device.ts";
import { HostConnection } from "../src/platform/host_connection.ts";
import type { SettingValue } from "../src/platform/stores.ts";
import { defaultSettings } from "../src/services/prefs_table.ts";
import { onLog } from "../src/utils/log.ts";

export const name = "Settings, through the client's connection to the host";

const rounds = 11;
const writes = 1000;

async function measure(work: () => Promise<unknown>): Promise<string> {
  const times: number[] = [];
  for (let i = 0; i < rounds; i++) {
    const started = performance.now();
    await work();
    times.push(performance.now() - started);
  }
  return `${(times.sort((a, b) => a - b)[rounds >> 1] ?? 0).toFixed(1)} ms`;
}

export async function run() {
  const stopLog = onLog(() => undefined);
  const platform = await testPlatform();
  const entries = Object.entries(defaultSettings).map(([key, value]) => [key, value ?? ""] as [string, SettingValue]);
  await platform.settings.putAll(entries);
  const host = new ClientConnections({
    config: platform.context.config,
    services: platform,
    onTimeZone: () => undefined,
  });
  const server = new WebSocketServer({ port: 0, host: "127.0.0.1" });
  server.on("connection", (socket) => host.acceptSocket(socket, { id: "bench", isOnHostComputer: true }));
  await new Promise((done) => server.on("listening", done));
  const url = `ws://127.0.0.1:${(server.address() as AddressInfo).port}/link`;
  const pages: HostConnection[] = [];
  const open = () => {
    const page = new HostConnection({
      url,
      requestToken: async () => "bench",
      tabId: "bench",
      isOpenedByUser: true,
      clientDevice: {} as ClientDevice,
    });
    pages.push(page);
    return page.connect();
  };

  const reading = await measure(async () => (await open()).settings.all());
  const page = await open();
  let count = 0;
  const writing = await measure(() =>
    Promise.all(Array.from({ length: writes }, (_, i) => page.settings.put(`bench_${i}`, count++))),
  );
  for (const one of pages) one.close();
  server.close();
  host.close();
  await platform.end();
  stopLog();
  return [
    { what: `Connecting and reading all ${entries.length}`, value: reading, aim: "under 20 ms" },
    { what: `${writes} writes not awaited, until all are on disk`, value: writing, aim: "under 200 ms" },
  ];
}
