import { subscribe, unsubscribe } from "node:diagnostics_channel";
import { once } from "node:events";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { request as requestHttp } from "node:http";
import { request as requestHttps } from "node:https";
import { connect, type Socket } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { Duplex } from "node:stream";
import { text } from "node:stream/consumers";
import { setTimeout as pause } from "node:timers/promises";
import { connect as connectTls } from "node:tls";
import { expect, onTestFinished, test, vi } from "vitest";
import { WebSocket } from "ws";
import { Access } from "./access.ts";
import { AppServer } from "./app_server.ts";
import { type CertificateAndKey, createCertificateAndMissingAuthority } from "./certificate.ts";
import { getNetworkIpv4Addresses } from "./network_addresses.ts";

/** Larger than what the system itself buffers for a connection. */
const largeFileBytes = 10_000_000;

async function startAppServer(hostNames: string[], certificateAndKey?: CertificateAndKey) {
  const folder = mkdtempSync(join(tmpdir(), "kuvo-server-"));
  writeFileSync(join(folder, "tick.wav"), "tick tock");
  writeFileSync(join(folder, "large.wav"), Buffer.alloc(largeFileBytes));
  const serverAddress = {
    listenAddress: certificateAndKey ? "0.0.0.0" : "127.0.0.1",
    hostNames,
    acceptsOtherDevices: certificateAndKey !== undefined,
    getCertificate: () => certificateAndKey,
    getAuthorityCertificate: () => undefined,
  };
  const access = new Access(folder);
  const server = new AppServer({
    clientFolder: folder,
    access,
    onClientSocket: () => undefined,
    isActiveClient: () => true,
    onWidgetSocket: () => undefined,
    serviceWorkerHandlers: {},
    getThemeAttribute: async () => null,
    connectableOrigins: [],
    addressAndCertificate: serverAddress,
  });
  const port = await server.listen(0);
  onTestFinished(async () => {
    await server.close();
    rmSync(folder, { recursive: true });
  });
  return { server, access, serverAddress, port };
}

async function createCertificate(): Promise<CertificateAndKey> {
  const { hostCertificate } = await createCertificateAndMissingAuthority({
    computerName: "",
    newAuthorityPermittedNames: ["localhost"],
    hostNamesAndAddresses: ["localhost"],
    authority: undefined,
  });
  return hostCertificate;
}

interface RequestOptions {
  /** The URL that the browser requests. */
  url: string;
  /** The address at which the server is contacted. */
  address?: string;
  /** The body of a POST request. */
  body?: string;
}

/** Sends a request as a page of the same origin would. */
function sendRequest({ url, address = "127.0.0.1", body }: RequestOptions) {
  const { protocol, host, origin, port, pathname } = new URL(url);
  return new Promise<{ status?: number; location?: string; body: string }>((done, fail) => {
    const clientRequest = (protocol === "https:" ? requestHttps : requestHttp)({
      host: address,
      port,
      path: pathname,
      method: body === undefined ? "GET" : "POST",
      headers: { host, origin },
      rejectUnauthorized: false,
    });
    clientRequest.on("response", async (response) =>
      done({ status: response.statusCode, location: response.headers.location, body: await text(response) }),
    );
    clientRequest.on("error", fail);
    clientRequest.end(body);
  });
}

test("answers 421 instead of 403 while the host doesn't know its new address", async () => {
  const { server, serverAddress, port } = await startAppServer(["localhost"], await createCertificate());
  const requestSignIn = async () =>
    (await sendRequest({ url: `https://192.168.1.5:${port}/session`, body: "guessed" })).status;
  const statuses = [await requestSignIn()];
  for (const hostNames of [["192.168.1.5", "localhost"], ["localhost"]]) {
    serverAddress.hostNames = hostNames;
    await server.applyCurrentAddresses();
    statuses.push(await requestSignIn());
  }
  // 421: the host doesn't know this address of its computer yet. 403: it does, but the browser isn't signed in.
  expect(statuses).toEqual([421, 403, 403]);
});

test("answers http on this computer and https everywhere at the same port", async () => {
  const { access, port } = await startAppServer(
    ["192.168.1.5", "fd00::5", "localhost", "127.0.0.1"],
    await createCertificate(),
  );
  const token = (await access.exchangeOneTimeCode(access.createOneTimeCode()))!;
  for (const url of ["http://localhost", "http://127.0.0.1", "https://localhost", "https://192.168.1.5"]) {
    expect(await sendRequest({ url: `${url}:${port}/tick.wav` }), url).toMatchObject({
      status: 200,
      body: "tick tock",
    });
    const socketUrl = `${url.replace("http", "ws")}:${port}/widgets`;
    const headers = { origin: `${url}:${port}`, host: `${new URL(url).hostname}:${port}` };
    const socket = new WebSocket(socketUrl.replace("192.168.1.5", "127.0.0.1"), [token], {
      headers,
      rejectUnauthorized: false,
    });
    await new Promise((done, fail) => socket.on("open", done).on("error", fail));
    socket.terminate();
  }
  for (const host of ["192.168.1.5", "[fd00::5]"]) {
    const location = `https://${host}:${port}/tick.wav`;
    expect(await sendRequest({ url: location.replace("https", "http") })).toMatchObject({ status: 307, location });
  }
  expect(await sendRequest({ url: `http://evil.test:${port}/tick.wav` })).toMatchObject({ status: 421 });
  // Whoever comes from another device can't claim to be on this computer.
  for (const address of (await getNetworkIpv4Addresses()).slice(0, 1)) {
    const location = `https://localhost:${port}/tick.wav`;
    expect(await sendRequest({ url: `http://localhost:${port}/tick.wav`, address })).toMatchObject({
      status: 307,
      location,
    });
  }
});

test("recognises http and https although the first byte arrives alone, and closes silent connections at its end", async () => {
  const { server, port } = await startAppServer(["localhost"], await createCertificate());
  const openSocket = () => connect({ port, host: "127.0.0.1", noDelay: true });
  /** Passes data on to the server, but the first byte of the connection some time before the others. */
  const openSlowSocket = () => {
    const socket = openSocket();
    let hasSentFirstByte = false;
    return Duplex.from({
      readable: socket,
      writable: async (parts: AsyncIterable<Buffer>) => {
        for await (const part of parts) {
          if (!hasSentFirstByte) {
            socket.write(part.subarray(0, 1));
            await pause(100);
          }
          socket.write(hasSentFirstByte ? part : part.subarray(1));
          hasSentFirstByte = true;
        }
      },
    });
  };
  const slowSocket = openSlowSocket();
  const secureSocket = connectTls({ socket: openSlowSocket(), rejectUnauthorized: false });
  for (const socket of [slowSocket, secureSocket]) {
    const requestLines = ["GET /tick.wav HTTP/1.1", `Host: localhost:${port}`, "Connection: close", "", ""];
    socket.write(Buffer.from(requestLines.join("\r\n")));
    expect(await text(socket)).toMatch(/^HTTP\/1.1 200 .*tick tock$/s);
  }
  const silentSocket = openSocket();
  await new Promise((done) => silentSocket.once("connect", done));
  const closed = new Promise((done) => silentSocket.once("close", done));
  silentSocket.resume();
  await server.close();
  await closed;
});

// Macs have no second loopback address that could play another device.
test.skipIf(process.platform === "darwin")(
  "lets everybody in while one device opens too many connections",
  async () => {
    const { port } = await startAppServer(["localhost"]);
    const openSocket = async (localAddress: string) => {
      const socket = connect({ port, host: "127.0.0.1", localAddress });
      onTestFinished(() => void socket.destroy());
      socket.on("error", () => undefined);
      await once(socket, "connect");
      return socket;
    };
    const earlierSocket = await openSocket("127.0.0.1");
    await Promise.all(Array.from({ length: 1100 }, () => openSocket("127.0.0.2")));
    expect(await sendRequest({ url: `http://localhost:${port}/tick.wav` })).toMatchObject({ status: 200 });
    earlierSocket.write(`GET /tick.wav HTTP/1.1\r\nHost: localhost:${port}\r\nConnection: close\r\n\r\n`);
    expect(await text(earlierSocket)).toContain("tick tock");
  },
);

test("needs little memory for clients that send requests but don't read the responses", async () => {
  const { port } = await startAppServer(["localhost"], await createCertificate());
  const createRequestText = (path: string) => `GET ${path} HTTP/1.1\r\nHost: localhost:${port}\r\n\r\n`;
  const serverSockets: Socket[] = [];
  const addServerSocket = (message: unknown) => serverSockets.push((message as { socket: Socket }).socket);
  subscribe("http.server.request.start", addServerSocket);
  onTestFinished(() => void unsubscribe("http.server.request.start", addServerSocket));
  const socket = connectTls({ port, host: "127.0.0.1", rejectUnauthorized: false });
  onTestFinished(() => void socket.destroy());
  socket.write(createRequestText("/large.wav"));
  await once(socket, "readable");
  expect(serverSockets[0]!.writableLength).toBeLessThan(largeFileBytes / 10);

  const floodingSocket = connect({ port, host: "127.0.0.1" });
  floodingSocket.write(createRequestText("/tick.wav").repeat(100));
  expect((await text(floodingSocket)).split("tick tock").length).toBeLessThan(100);
});

test("closes a client's former socket when the client opens a new one on the same path", async () => {
  const { server, access, port } = await startAppServer(["127.0.0.1"]);
  server.addSocketHandler("/pictures", () => undefined);
  const token = (await access.exchangeOneTimeCode(access.createOneTimeCode()))!;
  const openSocket = async () => {
    const headers = { origin: `http://127.0.0.1:${port}` };
    const socket = new WebSocket(`ws://127.0.0.1:${port}/pictures`, [token, "page"], { headers });
    socket.on("error", () => undefined);
    await vi.waitFor(() => expect(socket.readyState).toBe(WebSocket.OPEN));
    return socket;
  };
  const [formerSocket, nextSocket] = [await openSocket(), await openSocket()];
  await vi.waitFor(() => expect(formerSocket.readyState).toBe(WebSocket.CLOSED));
  expect(nextSocket.readyState).toBe(WebSocket.OPEN);
});

test("compresses messages to the client", async () => {
  const { server, access, port } = await startAppServer(["127.0.0.1"]);
  const message = "Velvet Otter is okay. ".repeat(5000);
  server.addSocketHandler("/pictures", (socket) => socket.send(message));
  const token = (await access.exchangeOneTimeCode(access.createOneTimeCode()))!;
  const headers = { origin: `http://127.0.0.1:${port}` };
  const socket = new WebSocket(`ws://127.0.0.1:${port}/pictures`, [token, "page"], { headers });
  const [[{ socket: connection }], [received]] = await Promise.all([once(socket, "upgrade"), once(socket, "message")]);
  expect(String(received)).toBe(message);
  expect(connection.bytesRead).toBeLessThan(message.length / 10);
});

test("serves the byte range of a sound that a phone requests", async () => {
  const { port } = await startAppServer(["127.0.0.1"]);
  const requestSound = async (range: string) => {
    const reply = await fetch(`http://127.0.0.1:${port}/tick.wav`, { headers: { range } });
    return [reply.status, reply.headers.get("content-range"), await reply.text()];
  };
  expect(await requestSound("bytes=0-1")).toEqual([206, "bytes 0-1/9", "ti"]);
  expect(await requestSound("bytes=5-")).toEqual([206, "bytes 5-8/9", "tock"]);
  expect(await requestSound("bytes=9-")).toEqual([200, null, "tick tock"]);
});
