import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { startCloud, type TestCloud } from "../../sandbox/cloud/testing.ts";
import { clock } from "../../src/utils/clock.ts";
import { createTestPlatform, type TestPlatform } from "../testing.ts";

let cloud: TestCloud;
let device: TestPlatform;

beforeEach(async () => {
  cloud = await startCloud();
  device = await createTestPlatform({ localGameServer: cloud.portAndKeyForApp });
});
afterEach(async () => {
  await device.end();
  await cloud.close();
});

const countFetches = () => cloud.requestedPaths.filter((path) => path.includes("firebase:fetch")).length;

test("loads values only if the last load is old enough, and keeps them after a restart", async () => {
  expect(await device.remoteConfig.getValuesNoOlderThanSeconds(86_400)).toEqual({});
  await cloud.state.writeEditableFile("remote_config", { ffscouter_enabled: false, revive_nuke: "2 Xanax" });
  const values = { ffscouter_enabled: "false", revive_nuke: "2 Xanax" };
  expect(await device.remoteConfig.getValuesNoOlderThanSeconds(0)).toEqual(values);
  const fetchesBefore = countFetches();
  await device.remoteConfig.getValuesNoOlderThanSeconds(86_400);
  expect(countFetches()).toBe(fetchesBefore);

  const restartedHost = await createTestPlatform({ localGameServer: cloud.portAndKeyForApp, folder: device.folder });
  expect(await restartedHost.remoteConfig.getValues()).toEqual(values);
  clock.step(86_400_000);
  // The cloud refuses the host's known installation id, both when values are loaded and when the connection for changes
  // opens. The host then registers with a new id.
  let refusedInstallations = 0;
  cloud.requestInterceptor = ({ url }, response) =>
    !!url?.includes("firebaseinstallations") &&
    refusedInstallations++ < 2 &&
    !!response.writeHead(409).end('{"error":{}}');
  await restartedHost.remoteConfig.getValuesNoOlderThanSeconds(86_400);
  expect(countFetches()).toBe(fetchesBefore + 1);
  cloud.requestInterceptor = (request) => !!request.destroy();
  await expect(restartedHost.remoteConfig.getValuesNoOlderThanSeconds(0)).rejects.toMatchObject({ kind: "network" });
  expect(await restartedHost.remoteConfig.getValues()).toEqual(values);
  await restartedHost.end();
});

test("receives changes by itself, also after the connection broke", async () => {
  const receivedConfigs: Record<string, string>[] = [];
  device.on("remoteConfig", (values) => receivedConfigs.push(values));
  await device.remoteConfig.getValuesNoOlderThanSeconds(0);
  await cloud.state.writeEditableFile("remote_config", { a: "1" });
  await vi.waitFor(() => expect(receivedConfigs).toEqual([{ a: "1" }]), 3000);

  // The server restarts, and the values change before the host has reconnected.
  cloud.dropConnections();
  await cloud.state.writeEditableFile("remote_config", { a: "2" });
  await vi.waitFor(() => expect(receivedConfigs.at(-1)).toEqual({ a: "2" }), 5000);
});
