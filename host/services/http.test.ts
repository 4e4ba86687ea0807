/*
 * Tests the HTTP service with real requests to servers on the loopback interface. Each test gets a
 * new platform, and its servers add every complete request to one shared log before they answer.
 * Comparing the replies with that log reveals headers, cookies and repeated requests that a reply
 * alone wouldn't show. Host names such as "site.test" reach these servers through the address
 * table in the platform's configuration. The tests about sleep move a faked clock.
 */
import { once } from "node:events";
import { createServer, type IncomingMessage, type RequestListener, type Server } from "node:http";
import { createServer as createSecureServer } from "node:https";
import { type AddressInfo, createServer as createTcpServer } from "node:net";
import { getCACertificates, setDefaultCACertificates } from "node:tls";
import { brotliCompressSync, deflateRawSync, gzipSync } from "node:zlib";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { decodeReplyText } from "../../src/platform/http.ts";
import { UserScriptModel } from "../../src/providers/userscripts/user_script_model.ts";
import { requestService } from "../../src/services/outside_service.ts";
import { keepOutOfLogs } from "../../src/utils/log.ts";
import { HostCertificateProvider } from "../certificate.ts";
import { createTestPlatform, type TestPlatform } from "../testing.ts";

let platform: TestPlatform;
let servers: Server[];
/**
 * Filled in order of arrival by all servers of a test. A request is added before its answer
 * function runs, so the length is 1 while the first one is answered.
 */
let requests: { path: string; method: string; headers: IncomingMessage["headers"]; body: string }[];

async function startServer(answer: RequestListener, secure?: { cert: string; key: string }) {
  const handleRequest: RequestListener = async (request, response) => {
    let body = "";
    for await (const part of request) body += part;
    requests.push({ path: request.url ?? "", method: request.method ?? "", headers: request.headers, body });
    answer(request, response);
  };
  const server = secure ? createSecureServer(secure, handleRequest) : createServer(handleRequest);
  servers.push(server);
  await new Promise<void>((done) => server.listen(0, "127.0.0.1", done));
  return (server.address() as AddressInfo).port;
}

beforeEach(async () => {
  servers = [];
  requests = [];
  platform = await createTestPlatform();
});
afterEach(async () => {
  for (const server of servers) {
    server.closeAllConnections();
    server.close();
  }
  await platform.end();
});

test("sends headers unchanged, keeps cookies in their jar and returns the complete response", async () => {
  const port = await startServer((_, response) => {
    response.setHeader("set-cookie", ["csrf=a=b; Path=/; HttpOnly", "old=1; Max-Age=0"]);
    response.setHeader("content-encoding", "GZIP");
    // A status of 400 is still a reply, not an error. The charset matters, as the single byte 0xE9
    // is "é" in Latin-1 but invalid in UTF-8.
    response.writeHead(400, { "content-type": "text/plain; charset=iso-8859-1" });
    response.end(gzipSync(Buffer.from("caf\xe9", "latin1")));
  });
  // The fragment `#e` is never sent, and the escaped space must arrive neither decoded nor escaped
  // twice.
  const url = `http://127.0.0.1:${port}/a%20b?c=d#e`;
  const reply = await platform.http.request({
    url,
    cookieJarName: "awards",
    headers: { Referer: "https://elsewhere.test/x" },
  });
  expect(decodeReplyText(reply)).toBe("café");
  expect(reply).toMatchObject({ status: 400, reason: "Bad Request" });
  expect(reply.setCookieHeaders).toHaveLength(2);
  await platform.http.request({ url, cookieJarName: "awards", method: "POST", body: "x=1" });
  await platform.http.request({ url, cookieJarName: "awards", headers: { cookie: "own=1" } });
  await platform.http.request({ url });
  // In order: the jar is still empty, the jar sends its unexpired cookie, the request's own header
  // replaces the jar's, and without a jar name nothing is sent.
  expect(requests.map(({ headers }) => headers.cookie)).toEqual([undefined, "csrf=a=b", "own=1", undefined]);
  expect(requests[0]).toMatchObject({ path: "/a%20b?c=d", headers: { referer: "https://elsewhere.test/x" } });
  expect(requests[1]).toMatchObject({ method: "POST", body: "x=1", headers: { "content-length": "3" } });
  expect(requests[1]?.headers["content-type"]).toBe(undefined);
  await platform.http.request({ url, headers: { "User-Agent": "own" } });
  expect(requests.map(({ headers }) => headers["user-agent"])).toEqual([...Array(4).fill("ZendraKuvo"), "own"]);
  // This character takes two bytes in UTF-8. A length counted in characters would be 1 and cut the
  // body.
  await platform.http.request({ url, method: "DELETE", body: "ü" });
  expect(requests.at(-1)).toMatchObject({ method: "DELETE", body: "ü" });
});

// The raw deflate data has no zlib header, which the service must notice. In the last case gzip
// was applied first, so Brotli has to be removed before it.
test.each([
  ["x-gzip", gzipSync],
  ["deflate", deflateRawSync],
  ["gzip, BR", (text: string) => brotliCompressSync(gzipSync(text))],
])(`decodes a response with the content encoding "%s"`, async (coding, compress) => {
  const port = await startServer((_, response) => response.setHeader("content-encoding", coding).end(compress("soup")));
  expect(decodeReplyText(await platform.http.request({ url: `http://127.0.0.1:${port}/` }))).toBe("soup");
});

test("follows five redirects, without sending keys to another server", async () => {
  const otherPort = await startServer((_, response) => response.end("there"));
  const port = await startServer((request, response) => {
    // The path holds the number of redirects left: /5 leads through /4, /3, /2 and /1 to the other
    // server, which makes five. Starting at /6 needs one too many.
    const remainingRedirects = Number(request.url?.slice(1));
    response
      .writeHead(302, {
        location: remainingRedirects > 1 ? `/${remainingRedirects - 1}` : "http://other.test/end",
      })
      .end();
  });
  const addressesByHostName = { "script.test": `127.0.0.1:${port}`, "other.test": `127.0.0.1:${otherPort}` };
  Object.assign(platform.context.config.addressesByHostName, addressesByHostName);
  const sendWithRedirects = (hops: number) =>
    platform.http.request({
      url: `http://script.test/${hops}`,
      isFromWebPage: true,
      method: "POST",
      body: "secret",
      headers: { Authorization: "ApiKey k", "Content-Type": "text/plain", "X-Kept": "no", accept: "*/*" },
    });
  expect(decodeReplyText(await sendWithRedirects(5))).toBe("there");
  expect(requests.at(-1)).toMatchObject({ method: "GET", body: "", headers: { accept: "*/*" } });
  // Passes only if no header name matches. `content-type` goes with the body when the first 302
  // turns the POST into a GET, the other two when the website changes.
  expect(Object.keys(requests.at(-1)!.headers)).not.toEqual(
    expect.arrayContaining([expect.stringMatching(/authorization|content-type|x-kept/)]),
  );
  await expect(sendWithRedirects(6)).rejects.toMatchObject({ kind: "network", message: "Too many redirects" });
});

// The 301 is repeated because only the host differs, the 308 because it keeps the method even with
// a changed path. The others fail on a new path, an unchanged host and a foreign website; then the
// redirect itself is the reply.
test.each([
  ["http://www.site.test/form?a=1", 301, true],
  ["http://www.site.test/form/", 308, true],
  ["http://www.site.test/closed", 302, false],
  ["http://site.test/form?a=1", 302, false],
  ["http://other.test/form?a=1", 307, false],
])(
  "repeats the app's POST request only at the same website's other host: %s after %d",
  async (location, status, isRepeated) => {
    const port = await startServer((_, response) =>
      requests.length > 1 ? response.end("received") : response.writeHead(status, { location }).end(),
    );
    const hostNames = ["site.test", "www.site.test", "other.test"];
    for (const name of hostNames) platform.context.config.addressesByHostName[name] = `127.0.0.1:${port}`;
    const headers = { authorization: "ApiKey k" };
    const request = { url: "http://site.test/form?a=1", method: "POST", body: "secret", headers } as const;
    const reply = await platform.http.request(request);
    expect([reply.status, requests.length]).toEqual(isRepeated ? [200, 2] : [status, 1]);
    expect(requests.at(-1)).toMatchObject({ method: "POST", body: "secret", headers });
  },
);

/**
 * Has 12 characters, so its Base64 form takes 16 without padding and stays intact when more text
 * follows, as in the last case.
 */
const keyWithSlash = "Ab1/23456789";
const pathWithKey = `/api/${encodeURIComponent(keyWithSlash)}/faction-crimes-of-today`;
// The same website may receive the key again. Another one is reached only if the new URL contains
// the key in no form, whether plain, percent-encoded or in Base64.
test.each([
  ["/spies?key=abc", "http://www.site.test/spies?key=abc", true],
  ["/spies?key=abc", "http://other.test/closed", true],
  ["/spies?key=abc", "http://other.test/spies?key=abc", false],
  ["/spies?key=abc", "http://other.test/login?next=%2Fspies%3Fkey%3Dabc", false],
  [pathWithKey, `http://www.site.test${pathWithKey}`, true],
  [pathWithKey, "http://other.test/faction-crimes-of-today", true],
  [pathWithKey, `http://other.test${pathWithKey}`, false],
  [pathWithKey, `http://other.test/login?next=${btoa(`${keyWithSlash}/crimes`)}`, false],
])("sends the key in a service's URL to no other website: redirect of %s to %s", async (path, location, isFollowed) => {
  const port = await startServer((_, response) =>
    requests.length > 1 ? response.end() : response.writeHead(302, { location }).end(),
  );
  for (const name of ["site.test", "www.site.test", "other.test"])
    platform.context.config.addressesByHostName[name] = `127.0.0.1:${port}`;
  platform.config.serviceUrls.zendrastats = "http://site.test";
  keepOutOfLogs(keyWithSlash);
  const { status } = await requestService("zendrastats", path);
  expect([status, requests.length]).toEqual(isFollowed ? [200, 2] : [302, 1]);
});

test("distinguishes timeouts, broken connections and bad certificates, with no URL in the messages", async () => {
  // Never finishes an answer: /key gets no headers, /body gets them with a first chunk, so the
  // timeout must also cover reading the body.
  const slowPort = await startServer((request, response) => {
    if (request.url === "/body") response.write("begun");
  });
  // The certificate is made for this address, but its root isn't among the trusted ones in this
  // test.
  const secure = await startServer(
    (_, response) => response.end(),
    await new HostCertificateProvider(platform.folder).getOrCreateCertificate(["127.0.0.1"]),
  );
  const closingPort = await startServer((request) => request.socket.destroy());
  // Accepts connections, but never answers the encryption's first message.
  const silentServer = createTcpServer().listen(0, "127.0.0.1");
  onTestFinished(() => void silentServer.close());
  await once(silentServer, "listening");
  const silentPort = (silentServer.address() as AddressInfo).port;
  // The silent server has only a short connect limit. An open TCP connection must not end that
  // limit for https, only a finished TLS handshake. The file address is refused because of its
  // protocol.
  for (const [request, kind] of [
    [{ url: `http://127.0.0.1:${slowPort}/key`, timeoutMs: 50 }, "timeout"],
    [{ url: `http://127.0.0.1:${slowPort}/body`, timeoutMs: 50 }, "timeout"],
    [{ url: `https://127.0.0.1:${silentPort}/key`, connectTimeoutMs: 50 }, "timeout"],
    [{ url: `https://127.0.0.1:${secure}/key` }, "certificate"],
    [{ url: `http://127.0.0.1:${closingPort}/key` }, "network"],
    [{ url: "http://127.0.0.1:1/key" }, "network"],
    [{ url: "file:///etc/passwd" }, "refused"],
  ] as const) {
    const error = await platform.http.request(request).catch((e) => e);
    expect(error, request.url).toMatchObject({ name: "PlatformError", kind });
    expect(error.message, request.url).not.toMatch(/127|key|passwd/);
  }
});

test("waits for a slow response after it has connected in time", async () => {
  // Answers after 400 ms, twice the connect limit, so the test fails unless connecting ends that
  // limit. A reused connection emits no new "connect" event, so the service must recognise it
  // separately.
  const port = await startServer((_, response) => void setTimeout(() => response.end("there"), 400));
  // The second request reuses the connection of the first.
  for (const url of ["/first", "/second"].map((path) => `http://127.0.0.1:${port}${path}`))
    expect(decodeReplyText(await platform.http.request({ url, connectTimeoutMs: 200 }))).toBe("there");
});

test("closes the connection of the cancelled request only", async () => {
  const closedRequests: string[] = [];
  const port = await startServer((request, response) => {
    response.on("close", () => closedRequests.push(`${request.url} ${response.writableFinished}`));
    if (request.url === "/other") setTimeout(() => response.end("there"), 100);
  });
  const sendNamedRequest = (name: string) =>
    platform.http.request({ url: `http://127.0.0.1:${port}/${name}`, id: name });
  const [spies, other] = [sendNamedRequest("spies"), sendNamedRequest("other")];
  // Without this wait, the cancellation could come before the request reached the server, and no
  // closed response would be logged.
  await expect.poll(() => requests.length).toBe(2);
  await platform.http.cancel("spies");
  await expect(spies).rejects.toMatchObject({ kind: "cancelled" });
  expect(decodeReplyText(await other)).toBe("there");
  // The server notices the closing a little later and in no fixed order, hence the polling and
  // sorting.
  await expect.poll(() => closedRequests.toSorted()).toEqual(["/other true", "/spies false"]);
});

test("refuses local addresses for untrusted requests, except configured ones", async () => {
  const port = await startServer((_, response) => response.end("inside"));
  const redirectPort = await startServer((_, response) =>
    response.writeHead(302, { location: `http://127.0.0.1:${port}/` }).end(),
  );
  // Needs a new platform, as the service collects the origins of the configured servers only once,
  // when it is created.
  await platform.end();
  platform = await createTestPlatform({
    changeConfig: (config) => ({
      ...config,
      addressesByHostName: { "game.localhost": `127.0.0.1:${port}`, "gate.localhost": `127.0.0.1:${redirectPort}` },
      client: { ...config.client, serviceUrls: { ovik: `http://127.0.0.1:${redirectPort}/ovik` } },
    }),
  });
  const sendUntrusted = (host: string) => platform.http.request({ url: `http://${host}/`, isFromWebPage: true });
  const refusedHosts = [
    ...["127.0.0.1", "localhost", "127.1", "0x7f000001", "[::1]", "[::ffff:127.0.0.1]", "[::ffff:a00:1]", "0"].map(
      (host) => `${host}:${port}`,
    ),
    "10.0.0.1",
    "192.168.1.1",
    "169.254.169.254",
    "[fd00::1]",
    "[64:ff9b::7f00:1]",
    "gate.localhost",
    `127.0.0.1:${redirectPort}`,
  ];
  for (const host of refusedHosts) await expect(sendUntrusted(host), host).rejects.toMatchObject({ kind: "refused" });
  expect(decodeReplyText(await sendUntrusted("game.localhost"))).toBe("inside");
  // Two of these went to the redirecting server and one to game.localhost. A fourth would mean
  // that a refused address was reached.
  expect(requests.filter(({ path }) => path === "/")).toHaveLength(3);
});

test("keeps https after a redirect to http on the same website, and refuses userscripts from another one", async () => {
  const hostCertificate = new HostCertificateProvider(platform.folder);
  const serverCertificate = await hostCertificate.getOrCreateCertificate(["localhost"]);
  const trustedCertificates = getCACertificates();
  // The trusted roots apply to the whole process, so later tests need the old list back.
  onTestFinished(() => setDefaultCACertificates(trustedCertificates));
  setDefaultCACertificates([...trustedCertificates, hostCertificate.rootCertificate!]);
  const scriptSource = "// ==UserScript==\n// @name Soup\n// @version 2\n// ==/UserScript==";
  // Can use `secure` before its declaration, because the callback runs only when a request
  // arrives, after both servers have started.
  const scriptPort = await startServer((_, response) =>
    response.writeHead(302, { location: `https://localhost:${secure}/` }).end(),
  );
  const secure = await startServer((request, response) => {
    // Both redirects lead to http. /moved keeps host and port, so the service turns it back into
    // https. /open changes the port, which counts as another website, and stays http.
    const to = { "/moved": `http://localhost:${secure}/`, "/open": `http://localhost:${scriptPort}/` }[request.url!];
    if (to) response.writeHead(302, { location: to });
    response.end(scriptSource);
  }, serverCertificate);
  await platform.end();
  const page = (serviceUrls: Record<string, string>) => ({ ...platform.config, serviceUrls });
  const services = { ovik: `https://localhost:${secure}`, loot: `http://localhost:${scriptPort}` };
  platform = await createTestPlatform({ changeConfig: (config) => ({ ...config, client: page(services) }) });

  const { script } = await UserScriptModel.fromURL(`https://localhost:${secure}/moved`);
  expect(script?.name).toBe("Soup");
  const { message } = await UserScriptModel.fromURL(`https://localhost:${secure}/open`);
  expect(message).toBe("Error: The address leads on to one without https");
  script!.update({ ...script!, url: `https://localhost:${secure}/open` });
  expect(await script!.checkUpdateStatus()).toBe("error");
  // The refusal comes before the redirect is followed, so the http server receives nothing.
  expect(requests.filter(({ headers }) => headers.host === `localhost:${scriptPort}`)).toEqual([]);
});

test("opens new connections after the computer has slept", async () => {
  // The client's port identifies a connection: equal ports mean that it was reused.
  const clientPorts: unknown[] = [];
  const port = await startServer((request, response) => {
    clientPorts.push(request.socket.remotePort);
    response.end("soup");
  });
  const sendRequest = () => platform.http.request({ url: `http://127.0.0.1:${port}/` });
  // On some systems both `Date` and `performance` advance during sleep.
  vi.useFakeTimers({ toFake: ["Date", "performance"] });
  onTestFinished(() => void vi.useRealTimers());
  await sendRequest();
  await sendRequest();
  // An hour exceeds the two minutes after which the service assumes sleep and replaces its
  // connection pools.
  vi.advanceTimersByTime(3_600_000);
  await sendRequest();
  await sendRequest();
  expect(clientPorts[1]).toBe(clientPorts[0]);
  expect(clientPorts[2]).not.toBe(clientPorts[0]);
  expect(clientPorts[3]).toBe(clientPorts[2]);
});

test("waits for the network after the computer has woken, but sends no form twice", async () => {
  const port = await startServer((request, response) => {
    // Here the request has arrived before the connection breaks, unlike with a closed port, so
    // repeating a POST could submit it twice.
    if (request.url === "/broken") response.destroy();
    else response.end("soup");
  });
  const [server] = servers;
  const sendRequest = (method: "GET" | "POST", path = "") =>
    platform.http.request({ url: `http://127.0.0.1:${port}/${path}`, method });
  vi.useFakeTimers({ toFake: ["Date"] });
  // With only `Date` faked, the service's one-second pause between attempts really passes, while
  // its limit of 12 seconds never runs out.
  onTestFinished(() => void vi.useRealTimers());
  await new Promise((done) => server!.close(done));
  // No sleep has been noticed yet, so the failure is reported without another attempt.
  await expect(sendRequest("GET")).rejects.toMatchObject({ kind: "network" });

  vi.advanceTimersByTime(3_600_000);
  // The jump of an hour counts as waking. A refused connection has delivered nothing, so even the
  // POST may be repeated.
  const replies = Promise.all([sendRequest("GET"), sendRequest("POST")]);
  // Gives both requests time to fail once.
  await new Promise((done) => setTimeout(done, 200));
  server!.listen(port, "127.0.0.1");
  expect((await replies).map(decodeReplyText)).toEqual(["soup", "soup"]);
  // The faked clock is still within the waiting time, so only the method and the kind of error
  // prevent a repetition.
  await expect(sendRequest("POST", "broken")).rejects.toMatchObject({ kind: "network" });
  expect(requests.filter(({ path }) => path === "/broken")).toHaveLength(1);
});
