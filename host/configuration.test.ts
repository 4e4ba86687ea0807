/*
 * Checks how a configuration file is found, read, validated and turned into the host's and the
 * client's settings. Each test writes its own file under the same name in one temporary folder,
 * replacing the previous one, so the tests must not run concurrently. The second argument of
 * createHostConfigFromFile is the local game, or null where a real one is configured.
 */
import { mkdtempSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { createHostConfigFromFile, findConfigFile, isRealGameConfigured } from "./configuration.ts";

const folder = mkdtempSync(join(tmpdir(), "kuvo-config-"));
afterAll(() => rmSync(folder, { recursive: true }));

/**
 * Takes raw text or bytes, as some tests need malformed JSON or another encoding.
 */
function writeConfigText(text: string | Buffer) {
  const path = join(folder, "kuvo.config.json");
  writeFileSync(path, text);
  return path;
}
const writeConfigFile = (content: object) => writeConfigText(JSON.stringify(content));

test("disables services without an address when a real game is configured", () => {
  const path = writeConfigFile({
    game: { api: "https://api.zendra.test/", site: "https://www.zendra.test" },
    services: { ovik: "http://ovik.test/en/", revive_uhc_chat: "https://chat.test/invite/" },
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
  // The exact comparison shows that no other service gets an address. Both results use https and
  // lose the final slash; ovik also loses its path "/en", while the chat keeps "/invite".
  expect(config.client.serviceUrls).toEqual({ ovik: "https://ovik.test", revive_uhc_chat: "https://chat.test/invite" });
  expect(config.client.developerIds).toEqual([5, 8]);
});

// Each row differs in letter case, scheme, port, path or query, and all must end as the same two
// https origins.
test.each([
  ["https://API.zendra.test/", "Https://www.Zendra.test:443/index.php?page=people"],
  ["http://api.zendra.test/v2/", "http://www.zendra.test"],
  ["https://api.zendra.test/user/?selections=basic&key=", "https://www.zendra.test/"],
])("reduces the game's addresses to the form in which the app uses them: %s, %s", (api, site) => {
  const config = createHostConfigFromFile(writeConfigFile({ game: { api, site } }), null);
  expect(config.client).toMatchObject({ gameApi: "https://api.zendra.test", gameSite: "https://www.zendra.test" });
});

test.each([
  ['{\n "game": {\n  "api": "https://a.test"\n  "site": "https://a.test"\n }\n}', "line 3"],
  ['{\n "contact": "a",\n}', "line 2"],
  ['{\n // My own\n "contact": "a"\n}', "line 2"],
  ['{\n "contact": mailto:a\n}', "line 2"],
  ['{"services":{"Ovik":"https://a.test"}}', "there is no setting named services.Ovik"],
  ['{"services":{"ovik":"a.test"}}', "services.ovik must be an address like"],
  ['{"services":{"ovik":"https://..."}}', "services.ovik must be an address like"],
  ['{"chat":{"appId":"a","token":"b","base":"http://a.test"}}', 'chat.base must begin with "https://", as'],
  ['{"game":{"api":"https://a.test"}}', "game.site is missing"],
])("names the mistake in %j: %s", (text, message) => {
  expect(() => isRealGameConfigured(writeConfigText(text))).toThrow(message);
});

// Loopback and private addresses, names without a dot and names under .local keep http, unlike
// ovik.test in the first test, which is changed to https.
test.each(["127.0.0.1:8090", "[::1]", "192.168.2.5/ovik", "nas", "nas.local"])(
  "lets requests to %s stay http",
  (host) => {
    const path = writeConfigFile({ services: { ovik: `http://${host}` } });
    expect(createHostConfigFromFile(path, { port: 4000, firstPlayerApiKey: "" }).client.serviceUrls.ovik).toBe(
      `http://${host}`,
    );
  },
);

test("reads files with a byte order mark, as Windows programs write them", () => {
  const text = '\uFEFF{"makers":[5]}';
  // Covers the mark in UTF-8, which is how a string is written, and in UTF-16.
  for (const content of [text, Buffer.from(text, "utf16le")])
    expect(createHostConfigFromFile(writeConfigText(content), { port: 4000, firstPlayerApiKey: "" })).toMatchObject({
      client: { developerIds: [5] },
    });
});

test("finds the file if a text editor has added .txt to its name", () => {
  const path = writeConfigFile({});
  // Renaming leaves no file with the plain name, so only the one ending in .txt can be found.
  renameSync(path, `${path}.txt`);
  expect(findConfigFile(folder)).toBe(`${path}.txt`);
});

test("uses the local game for services that aren't configured, and keeps secrets out of the client's configuration", () => {
  const localGame = {
    port: 4000,
    firstPlayerApiKey: "localKey",
    addressesByHostName: { "api.zendra.localhost": "127.0.0.1:4000" },
  };
  // Shows three cases for a service: ovik has an address, loot is switched off, and zendrastats
  // isn't mentioned and so falls back to the local game.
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
  // Each secret above contains "Secret", so a single search of the whole client configuration
  // covers them all.
  expect(JSON.stringify(config.client)).not.toMatch(/Secret/);
  // "off" disables the cloud, whereas having no file at all selects the local one.
  expect(createHostConfigFromFile(writeConfigFile({ cloud: "off" }), localGame).cloud).toBe(null);
  expect(createHostConfigFromFile(undefined, localGame)).toMatchObject({
    cloud: { local: true },
    client: { usesLocalCloud: true },
  });
});
