/*
 * Runs the awards service of a test platform against a small local HTTP server that plays the
 * website. The server records what reaches its www host, and the tests compare these records and
 * the errors with what they expect. Server, platform and records are renewed for each test.
 */
import { createServer, type IncomingMessage } from "node:http";
import type { AddressInfo } from "node:net";
import { afterEach, beforeEach, expect, test } from "vitest";
import { createTestPlatform, type TestPlatform } from "../testing.ts";

let platform: TestPlatform;
let requests: Pick<IncomingMessage, "method" | "url" | "headers">[];
let signInStatus: number;
/** Has its pages at "www.ovik.test" and redirects there from "ovik.test". */
const server = createServer(({ method, url, headers }, response) => {
  // Returns before recording, so redirected requests don't count. The path is kept, as the service
  // finds the site's base URL by cutting the sign-in path off the final URL.
  if (headers.host === "ovik.test") return response.writeHead(301, { location: `http://www.ovik.test${url}` }).end();
  requests.push({ method, url, headers });
  const isSignIn = url === "/api/v1/auth/";
  return response.writeHead(isSignIn ? signInStatus : 200, isSignIn ? { "set-cookie": "csrf=1" } : {}).end("{}");
});

beforeEach(async () => {
  requests = [];
  signInStatus = 200;
  await new Promise<void>((done) => server.listen(0, "127.0.0.1", done));
  // The port is known only once the server listens, so the platform must be created afterwards.
  const address = `127.0.0.1:${(server.address() as AddressInfo).port}`;
  platform = await createTestPlatform({
    changeConfig: (config) => ({
      ...config,
      addressesByHostName: { "ovik.test": address, "www.ovik.test": address },
      client: { ...config.client, serviceUrls: { ovik: "http://ovik.test" } },
      awardsLogin: { user: "app", password: "secret" },
    }),
  });
});
afterEach(async () => {
  await platform.end();
  // Ends connections that are kept alive, which could otherwise hold up closing.
  server.closeAllConnections();
  server.close();
});

test("signs in and changes pins on the site's right host, although the configuration lacks its www", async () => {
  await platform.awardsWebsite.togglePin("key", "12");
  // The lengths must match too, so a second sign-in would fail the test.
  expect(requests).toMatchObject([
    { method: "GET", headers: { authorization: expect.stringMatching("Basic"), "api-key": "key" } },
    // The site refuses changes that come from another host.
    { method: "POST", url: "/awards/pin/", headers: { referer: "http://www.ovik.test", cookie: "csrf=1" } },
  ]);
});

test.each([
  [400, "refused"],
  [401, "notConfigured"],
  [403, "notConfigured"],
])("tells an unknown player from a wrong login: %d", async (status, kind) => {
  signInStatus = status;
  await expect(platform.awardsWebsite.fetchAwardsJson("key")).rejects.toMatchObject({ kind });
  // A failed sign-in throws before there is a reply to judge, so the service doesn't repeat it
  // with a new session.
  expect(requests).toHaveLength(1);
});
