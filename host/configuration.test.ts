import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { createHostConfigFromFile, isRealGameConfigured } from "./configuration.ts";

const folder = mkdtempSync(join(tmpdir(), "kuvo-config-"));
afterAll(() => rmSync(folder, { recursive: true }));

function writeConfigFile(content: object) {
  const path = join(folder, "kuvo.config.json");
  writeFileSync(path, JSON.stringify(content));
  return path;
}

test("disables services without an address when a real game is configured", () => {
  const path = writeConfigFile({
    game: { api: "https://api.zendra.test/", site: "https://www.zendra.test" },
    services: { ovik: "https://ovik.test/api/" },
    makers: [5, 8],
  });
  expect(isRealGameConfigured(path)).toBe(true);
  const config = createHostConfigFromFile(path, null);
  expect(config).toMatchObject({ cloud: null, chat: null, awardsLogin: null, addressesByHostName: {} });
  expect(config.client).toMatchObject({
    usesLocalGame: false,
    localGameApiKey: "",
    gameApi: "https://api.zendra.test",
  });
  expect(config.client.serviceUrls).toEqual({ ovik: "https://ovik.test/api" });
  expect(config.client.developerIds).toEqual([5, 8]);
});

test("reduces the game's addresses to the form in which the app compares them", () => {
  const gameUrls = { api: "https://API.zendra.test/", site: "Https://www.Zendra.test:443/index.php?page=people" };
  const config = createHostConfigFromFile(writeConfigFile({ game: gameUrls }), null);
  expect(config.client).toMatchObject({ gameApi: "https://api.zendra.test", gameSite: "https://www.zendra.test" });
});

test("uses the local game for services that aren't configured, and keeps secrets out of the client's configuration", () => {
  const localGame = {
    port: 4000,
    firstPlayerApiKey: "localKey",
    addressesByHostName: { "api.zendra.localhost": "127.0.0.1:4000" },
  };
  const path = writeConfigFile({
    services: { ovik: "https://ovik.test", loot: "off" },
    cloud: { projectId: "p", apiKey: "cloudSecret" },
    chat: { appId: "a", token: "chatSecret" },
    awards: { user: "u", password: "awardSecret" },
  });
  expect(isRealGameConfigured(path)).toBe(false);
  const config = createHostConfigFromFile(path, localGame);
  expect(config.cloud).toMatchObject({ local: false, projectId: "p", apiKey: "cloudSecret" });
  expect(config.client.usesLocalCloud).toBe(false);
  expect(config.client.serviceUrls).toMatchObject({ ovik: "https://ovik.test" });
  expect(config.client.serviceUrls.zendrastats).toContain("localhost:4000");
  expect(config.client.serviceUrls.loot).toBe(undefined);
  expect(JSON.stringify(config.client)).not.toMatch(/Secret/);
  expect(createHostConfigFromFile(writeConfigFile({ cloud: "off" }), localGame).cloud).toBe(null);
  expect(createHostConfigFromFile(undefined, localGame)).toMatchObject({
    cloud: { local: true },
    client: { usesLocalCloud: true },
  });
});
