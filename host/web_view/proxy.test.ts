/*
 * Runs a FilteringProxy between a small SOCKS5 client and a local HTTP server that stands in for
 * the game. The server must listen first, because the proxy is given its port. The tests check
 * that a mapped host name reaches this server, that such a connection has a keep-alive timer, and
 * that other local or private targets are refused.
 */
import { readFileSync } from "node:fs";
import { createServer } from "node:http";
import { type AddressInfo, connect, type Socket } from "node:net";
import { networkInterfaces } from "node:os";
import { text } from "node:stream/consumers";
import { afterAll, beforeAll, expect, test } from "vitest";
import { FilteringProxy } from "./proxy.ts";

const siteRequests: string[] = [];
const site = createServer((request, response) => {
  siteRequests.push(`${request.headers.host}${request.url}`);
  response.writeHead(201).end("site");
});
let proxy: FilteringProxy;
let proxyPort = 0;
let sitePort = 0;

beforeAll(async () => {
  await new Promise<void>((done) => site.listen(0, done));
  sitePort = (site.address() as AddressInfo).port;
  proxy = new FilteringProxy({ "www.game.test": `127.0.0.1:${sitePort}` });
  proxyPort = await proxy.listen();
});
afterAll(() => {
  proxy.close();
  site.close();
});

/** Connects to a server through the proxy, as Chromium does. Null: the proxy refused. */
const connectThroughProxy = (host: string, serverPort: number) =>
  new Promise<Socket | null>((done, fail) => {
    // Greets with SOCKS version 5 and offers one method, 0, which means no authentication. The
    // host is sent only after the proxy has answered.
    const socket = connect(proxyPort, "127.0.0.1", () => socket.write(Buffer.from([5, 1, 0])));
    socket.once("data", () => {
      socket.write(
        Buffer.concat([
          Buffer.from([5, 1, 0, 3, host.length]),
          Buffer.from(host),
          Buffer.from([serverPort >> 8, serverPort & 255]),
        ]),
      );
      // The second byte of the reply is the outcome, where 0 means connected.
      socket.once("data", ([, outcome]) => {
        if (outcome !== 0) socket.destroy();
        done(outcome === 0 ? socket : null);
      });
    });
    socket.on("error", fail);
  });

test("connects to the local game for its host names, whatever port is requested", async () => {
  const socket = (await connectThroughProxy("www.game.test", 443))!;
  // Asks the server to close the connection, as text() below resolves only once the socket has
  // ended.
  socket.write("GET /a?b HTTP/1.1\r\nhost: www.game.test\r\nconnection: close\r\n\r\n");
  expect(await text(socket)).toContain("HTTP/1.1 201 Created");
  expect(siteRequests).toEqual(["www.game.test/a?b"]);
});

test.runIf(process.platform === "linux")("lets the system check idle connections to servers", async () => {
  const socket = (await connectThroughProxy("www.game.test", 443))!;
  // Looks only at connected sockets, as one of another test may just have closed at the same port.
  const to = sitePort.toString(16).toUpperCase().padStart(4, "0");
  // The system lists addresses in hexadecimal with their bytes reversed, so 0100007F is 127.0.0.1.
  // The state 01 means connected, and the group captures the timer type.
  const socketPattern = new RegExp(`0100007F:\\w+ 0100007F:${to} 01 \\S+ (\\w+):`);
  const activeTimer = socketPattern.exec(readFileSync("/proc/net/tcp", "utf8"))?.[1];
  socket.destroy();
  // 02 stands for the timer that checks whether the other end still exists.
  expect(activeTimer).toBe("02");
});

/**
 * The server listens on all interfaces, so the machine's own addresses would reach it if the proxy
 * let them through.
 */
const ownAddresses = Object.values(networkInterfaces()).flatMap((all) => all?.map(({ address }) => address) ?? []);

test.each([
  "127.0.0.1",
  "localhost",
  "0.0.0.0",
  "[::1]",
  "[::]",
  "[::ffff:127.0.0.1]",
  "[::ffff:7f00:1]",
  "[::7f00:1]",
  "[64:ff9b::7f00:1]",
  "169.254.169.254",
  "192.168.1.1",
  "10.0.0.1",
  "clients2.google.com",
  ...ownAddresses
    .filter((address) => !address.includes("%"))
    .map((address) => (address.includes(":") ? `[${address}]` : address)),
])("blocks connections to %s", async (host) => {
  siteRequests.length = 0;
  expect(await connectThroughProxy(host, sitePort)).toBeNull();
  expect(siteRequests).toEqual([]);
});
