/*
 * Checks which address of the game's website the host adopts and which websites it reports as
 * unreachable. One local server plays all reachable websites: the configuration maps their host
 * names to its port, and the Host header decides whether it redirects or answers. Each test must
 * set redirectTarget before the first request, as the server puts it into every reply.
 */
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { afterEach, beforeEach, expect, test } from "vitest";
import { clock } from "../src/utils/clock.ts";
import { findUnreachableWebsites, followGameSiteRedirect } from "./game_site.ts";
import { createTestPlatform, type TestPlatform } from "./testing.ts";

let platform: TestPlatform;
let redirectTarget: string;
const server = createServer(({ headers }, response) =>
  response.writeHead(headers.host === "zendra.test" ? 302 : 200, { location: redirectTarget }).end(),
);

beforeEach(async () => {
  await new Promise<void>((done) => server.listen(0, "127.0.0.1", done));
  const address = `127.0.0.1:${(server.address() as AddressInfo).port}`;
  const addressesByHostName = { "zendra.test": address, "www.zendra.test": address, "foreign.test": address };
  platform = await createTestPlatform({ changeConfig: (config) => ({ ...config, addressesByHostName }) });
});
afterEach(async () => {
  await platform.end();
  server.close();
});

async function getSiteAfterStart() {
  const { context } = platform;
  context.config.game.site = context.config.client.gameSite = "http://zendra.test";
  await followGameSiteRedirect(context);
  expect(context.config.client.gameSite).toBe(context.config.game.site);
  return context.config.game.site;
}

test("follows the game's website to its pages, also at a later start without a network", async () => {
  redirectTarget = "http://www.zendra.test/login.php";
  expect(await getSiteAfterStart()).toBe("http://www.zendra.test");
  // Closing the server completes only when its connections have ended, including those kept open
  // for reuse.
  server.closeAllConnections();
  await new Promise((done) => server.close(done));
  expect(await getSiteAfterStart()).toBe("http://www.zendra.test");
});

test("never takes another website for the game's", async () => {
  // This host name leads to the local server too, so the site is refused for being another
  // website, not for being unreachable.
  redirectTarget = "http://foreign.test/";
  expect(await getSiteAfterStart()).toBe("http://zendra.test");
});

test("finds misspelt addresses of the game and the services, also while this computer's clock is wrong", async () => {
  const { context } = platform;
  const { config } = context;
  clock.setOffset(3_600_000);
  // Names under ".invalid" never resolve. The result has only the origin, so "/api" is missing
  // there.
  const serviceUrls = { ovik: "http://zendra.test", prometheus: "http://prometeus.invalid/api" };
  redirectTarget = "http://www.zendra.test/";
  config.game.api = "http://www.zendra.test";
  const gameUrls = { gameSite: "http://site.invalid", gameApi: config.game.api, usesLocalGame: false };
  Object.assign(config.client, { serviceUrls, ...gameUrls });
  expect(await findUnreachableWebsites(context)).toEqual(["http://site.invalid", "http://prometeus.invalid"]);
});
