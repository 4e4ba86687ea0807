import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { request } from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { WebSocket } from "ws";
import { Access } from "./access.ts";
import { AppServer } from "./app_server.ts";
import type { ServerAddressAndCertificate } from "./server_address.ts";

async function startAppServer(name: string) {
  const folder = mkdtempSync(join(tmpdir(), "kuvo-server-"));
  writeFileSync(join(folder, "tick.wav"), "tick tock");
  const serverAddress = { listenAddress: "127.0.0.1", hostNames: [name] };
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
    addressAndCertificate: serverAddress as ServerAddressAndCertificate,
  });
  const port = await server.listen(0);
  onTestFinished(async () => {
    await server.close();
    rmSync(folder, { recursive: true });
  });
  return { server, access, serverAddress, port };
}

test("answers 421 instead of 403 while the host doesn't know its new address", async () => {
  const { server, serverAddress, port } = await startAppServer("localhost");
  const host = `192.168.1.5:${port}`;
  const requestSignIn = () =>
    new Promise((done, fail) => {
      const headers = { host, origin: `http://${host}` };
      const signInRequest = request({ host: "127.0.0.1", port, path: "/session", method: "POST", headers });
      signInRequest.on("response", (reply) => done(reply.resume().statusCode));
      signInRequest.on("error", fail);
      signInRequest.end();
    });
  const statuses = [await requestSignIn()];
  for (const hostNames of [["192.168.1.5", "localhost"], ["localhost"]]) {
    serverAddress.hostNames = hostNames;
    server.applyNamesAndCertificate();
    statuses.push(await requestSignIn());
  }
  // 421: the host doesn't know this address of its computer yet. 403: it does, but the browser isn't signed in.
  expect(statuses).toEqual([421, 403, 403]);
});

test("closes a client's former socket when the client opens a new one on the same path", async () => {
  const { server, access, port } = await startAppServer("127.0.0.1");
  server.addSocketHandler("/pictures", () => undefined);
  const token = (await access.confirmTokenOrExchangeCode(access.createOneTimeCode(), ""))!;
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

test("serves the byte range of a sound that a phone requests", async () => {
  const { port } = await startAppServer("127.0.0.1");
  const requestSound = async (range: string) => {
    const reply = await fetch(`http://127.0.0.1:${port}/tick.wav`, { headers: { range } });
    return [reply.status, reply.headers.get("content-range"), await reply.text()];
  };
  expect(await requestSound("bytes=0-1")).toEqual([206, "bytes 0-1/9", "ti"]);
  expect(await requestSound("bytes=5-")).toEqual([206, "bytes 5-8/9", "tock"]);
  expect(await requestSound("bytes=9-")).toEqual([200, null, "tick tock"]);
});
