import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { text } from "node:stream/consumers";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { type WebSocket as HostSocket, WebSocketServer } from "ws";
import type { ClientDevice } from "../src/platform/client_device.ts";
import {
  decodeMessage,
  encodeMessage,
  type MessageToHost,
  maxMessageBytes,
} from "../src/platform/connection_protocol.ts";
import { type ConnectionState, HostConnection, type HostConnectionOptions } from "../src/platform/host_connection.ts";
import type { HostServices } from "../src/platform/platform.ts";
import { PlatformError } from "../src/platform/platform_error.ts";
import { clock } from "../src/utils/clock.ts";
import { unawaited } from "../src/utils/unawaited.ts";
import { ClientConnections } from "./client_connections.ts";
import { type TestPlatform, testPlatform } from "./testing.ts";

let platform: TestPlatform;
let host: ClientConnections;
let isUp = false;
let server: WebSocketServer;
let url: string;
let lines: HostSocket[];
let pages: HostConnection[];

function startHost(services: Partial<HostServices> = {}, beforePage?: () => Promise<unknown>) {
  host = new ClientConnections({
    config: platform.context.config,
    services: Object.assign(Object.create(null), { settings: platform.settings, files: platform.files }, services),
    onTimeZone: () => undefined,
    prepareClient: beforePage,
  });
  lines = [];
  isUp = true;
}

/** Keeps the port open, as another test could take it before the next host starts. */
function stopHost() {
  host.close();
  isUp = false;
  for (const line of server.clients) line.terminate();
}

function newPage(tab = "tab", options: Partial<HostConnectionOptions> = {}) {
  const page = new HostConnection({
    url,
    requestToken: async () => "token",
    tabId: tab,
    isOpenedByUser: true,
    clientDevice: {} as ClientDevice,
    ...options,
  });
  pages.push(page);
  return page;
}

const reaches = (page: HostConnection, state: ConnectionState) => expect.poll(() => page.state.value).toBe(state);

/** Simulates a broken connection: both ends look connected, but messages from the host don't arrive. */
const swallow = (line: HostSocket) => {
  line.send = () => undefined;
};

beforeEach(async () => {
  platform = await testPlatform();
  pages = [];
  server = new WebSocketServer({ port: 0, host: "127.0.0.1" });
  server.on("connection", (line) => {
    if (!isUp) return line.terminate();
    lines.push(line);
    host.acceptSocket(line, { id: "browser", isOnHostComputer: true });
  });
  await new Promise((done) => server.on("listening", done));
  url = `ws://127.0.0.1:${(server.address() as AddressInfo).port}/link`;
});
afterEach(async () => {
  for (const page of pages) page.close();
  stopHost();
  await new Promise((done) => server.close(done));
  await platform.end();
});

test("runs a call once and delivers its lost result after a reconnect", async () => {
  let paid = 0;
  const call = async () => ++paid;
  startHost({ cloud: { call } as never });
  const page = newPage();
  const { cloud } = await page.connect();
  expect(await cloud.call("pay", {})).toBe(1);
  swallow(lines[0]!);
  const answer = cloud.call("pay", {});
  await expect.poll(() => paid).toBe(2);
  lines[0]!.terminate();
  expect(await answer).toBe(2);
  expect(paid).toBe(2);
});

test("refuses a message that is too large and keeps the connection", async () => {
  startHost();
  const port = await newPage().connect();
  const large = new Uint8Array(maxMessageBytes);
  await expect(port.files.write("temporary", "large", large)).rejects.toThrow("too much at once");
  port.handleRequest("webView.handler", () => large);
  const call = { name: "", args: [], origin: "", url: "", isMainFrame: true };
  await expect(host.request("webView.handler", ["1", call], 5000, null)).rejects.toThrow("too much at once");
  expect(lines).toHaveLength(1);
});

test("waits for a large response on a slow connection instead of reconnecting", async () => {
  await platform.settings.put("long", "x".repeat(8_000_000));
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "setInterval", "clearInterval", "Date"] });
  onTestFinished(() => void vi.useRealTimers());
  startHost();
  const page = newPage();
  const { settings, files } = await page.connect();
  await files.list("temporary", "none");
  const line = lines[0]!;
  const heard = new Set<MessageToHost[0]>();
  line.on("message", (data) => heard.add((decodeMessage(data as Uint8Array) as MessageToHost)[0]));
  const send = line.send.bind(line);
  // All messages after the large one wait behind it.
  const late: Uint8Array[] = [];
  line.send = ((bytes: Uint8Array) => {
    if (late.length > 0 || bytes.length > 8_000_000) late.push(bytes);
    else send(bytes);
  }) as typeof line.send;
  const value = settings.get("long");
  await vi.waitFor(() => expect([late.length, heard.has("alive")]).toEqual([1, true]));
  vi.advanceTimersByTime(35_000);
  expect([page.state.value, line.readyState]).toEqual(["open", 1]);
  for (const bytes of late.splice(0)) send(bytes);
  expect(await value).toHaveLength(8_000_000);
  expect(lines).toHaveLength(1);
});

test("reports a stalled connection within seconds of user input, until a message arrives", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "setInterval", "clearInterval", "Date"] });
  onTestFinished(() => void vi.useRealTimers());
  startHost();
  const page = newPage();
  await page.connect();
  vi.advanceTimersByTime(1000);
  const line = lines[0]!;
  const send = line.send.bind(line);
  const late: Uint8Array[] = [];
  line.send = ((bytes: Uint8Array) => void late.push(bytes)) as typeof line.send;
  page.onUserInput();
  await vi.waitFor(() => expect(late).not.toHaveLength(0));
  expect(page.isStalled.value).toBe(false);
  vi.advanceTimersByTime(3000);
  expect([page.isStalled.value, page.state.value]).toEqual([true, "open"]);
  for (const bytes of late) send(bytes);
  await vi.waitFor(() => expect(page.isStalled.value).toBe(false));
});

test("delivers lost events and requests once and in order after a reconnect", async () => {
  startHost();
  const page = newPage();
  const port = await page.connect();
  const heard: unknown[] = [];
  port.on("reachability", (online) => heard.push(online));
  port.handleRequest("webView.navigate", (_view, { url }) => {
    heard.push(url);
    return false;
  });
  host.emit("reachability", true);
  await expect.poll(() => heard.length).toBe(1);
  swallow(lines[0]!);
  host.emit("reachability", false);
  // A value that is nested too deep to be sent is refused once and doesn't block later messages.
  const deep = JSON.parse("[".repeat(20_000) + "]".repeat(20_000));
  await expect(host.request("webView.handler", [deep], 5000, null)).rejects.toThrow();
  const answer = host.request("webView.navigate", ["1", { url: "a", isMainFrame: true, method: "GET" }], 5000, true);
  lines[0]!.terminate();
  expect(await answer).toBe(false);
  expect(heard).toEqual([true, false, "a"]);
  // Without a handler or a client, the fallback is returned.
  expect(await host.request("webView.login", ["1", { host: "h", realm: "r" }], 5000, null)).toBe(null);
  page.close();
  await expect.poll(() => host.isConnected).toBe(false);
  expect(
    await host.request("webView.navigate", ["1", { url: "b", isMainFrame: true, method: "GET" }], 5000, true),
  ).toBe(true);
});

test("ignores clock events that were delayed by a reconnect", async () => {
  startHost();
  const port = await newPage().connect();
  const heard: unknown[] = [];
  port.on("reachability", (online) => heard.push(online));
  swallow(lines[0]!);
  host.emit("clock", { offset: 0, now: Date.now() - 3_600_000 });
  host.emit("reachability", true);
  lines[0]!.terminate();
  await expect.poll(() => heard).toEqual([true]);
  expect(clock.offset).toBe(0);
  host.emit("clock", { offset: 5000, now: Date.now() });
  await expect.poll(() => clock.offset).toBe(5000);
  clock.reset();
});

test("reloads a client that missed events, and keeps the user's changes", async () => {
  startHost();
  const page = newPage();
  const { settings } = await page.connect();
  await settings.all();
  swallow(lines[0]!);
  for (let i = 0; i < 2000; i++) host.emit("reachability", i % 2 === 0);
  lines[0]!.terminate();
  settings.put("theme", "dark").catch(() => undefined);
  await reaches(page, "restarted");
  expect(await platform.settings.get("theme")).toBe("dark");
});

test("drops old console lines before other events, without reloading the client", async () => {
  startHost();
  const page = newPage();
  const port = await page.connect();
  const heard: unknown[] = [];
  port.on("reachability", (online) => heard.push(online));
  port.on("webView", (event) => heard.push(event));
  swallow(lines[0]!);
  host.emit("reachability", true);
  const said = { view: "1", is: "console", level: "log", text: "tick" };
  for (let i = 0; i < 2000; i++) host.emit("webView", said);
  lines[0]!.terminate();
  await expect.poll(() => heard.length).toBe(1000);
  expect([heard[0], heard.at(-1), page.state.value]).toEqual([true, said, "open"]);
});

test("applies late changes of a client's former load before the reloaded client reads", async () => {
  startHost();
  const page = newPage();
  const { settings } = await page.connect();
  await settings.put("targets", 109);
  lines[0]!.pause();
  void settings.put("targets", 110).catch(() => undefined);
  page.close();
  const again = await newPage().connect();
  const seen = again.settings.get("targets");
  lines[0]!.resume();
  expect(await seen).toBe(110);
});

test("lets a second client take over, after which the first one has to reload", async () => {
  startHost();
  const first = newPage("desk");
  const { settings } = await first.connect();
  const second = newPage("phone");
  const opened = second.connect();
  await reaches(second, "elsewhere");
  expect(first.state.value).toBe("open");

  second.takeOver();
  await opened;
  await reaches(first, "elsewhere");
  await expect(settings.put("theme", "dark")).rejects.toMatchObject({ kind: "gone" });
  expect(await platform.settings.get("theme")).toBe(undefined);

  // A takeover that is requested while the host is offline waits for the host.
  stopHost();
  first.takeOver();
  await reaches(first, "taking");
  startHost();
  await reaches(first, "overtaken");
  // After the reload, the client in the same browser tab takes over without asking.
  await newPage("desk").connect();
});

test("opens the app where the user is, but asks before replacing a client in use", async () => {
  vi.useFakeTimers({ toFake: ["Date"] });
  onTestFinished(() => void vi.useRealTimers());
  const minute = 60_000;
  const later = (ms: number) => vi.setSystemTime(Date.now() + ms);
  startHost();
  const desk = newPage("desk");
  const { settings } = await desk.connect();
  /** Resolves when all earlier messages from the client have arrived. */
  const isTold = () => settings.put("a", 1);
  const phone = newPage("phone");
  const opened = phone.connect();
  await reaches(phone, "elsewhere");
  later(minute - 1000);
  desk.onUserInput();
  await isTold();
  later(minute - 1000);
  phone.onShown();
  await expect.poll(() => lines[2]?.readyState).toBe(3);
  expect([desk.state.value, phone.state.value]).toEqual(["open", "elsewhere"]);
  later(1000);
  phone.onShown();
  const onPhone = await opened;
  await reaches(desk, "elsewhere");

  // No client becomes active by itself, even while the active one is disconnected.
  later(minute);
  lines.at(-1)!.terminate();
  await expect.poll(() => host.isConnected).toBe(false);
  const again = newPage("desk", { isOpenedByUser: false });
  const reloaded = again.connect();
  await reaches(again, "elsewhere");
  await expect.poll(() => host.isConnected).toBe(true);

  phone.onUserInput();
  phone.onHidden();
  await onPhone.settings.put("a", 2);
  again.onShown();
  await reloaded;
  await reaches(phone, "elsewhere");

  // A closed client is replaced without asking.
  lines.at(-1)!.emit("close", 1001);
  await newPage("phone", { isOpenedByUser: false }).connect();
});

test("reloads a client whose browser was signed out and then signed in again", async () => {
  startHost();
  const page = newPage();
  await page.connect();
  host.signOut();
  lines[0]!.terminate();
  await reaches(page, "overtaken");
});

test("asks before replacing a client of an older build, which doesn't report its use", async () => {
  startHost();
  const old = new WebSocket(url);
  onTestFinished(() => old.close());
  const opened = new Promise((done) => old.addEventListener("message", done, { once: true }));
  old.onopen = () => {
    old.send(
      encodeMessage([
        "hello",
        { page: "old", tab: "old", takeOver: false, waiting: [], seen: 0 },
      ] as unknown as MessageToHost),
    );
    old.send(encodeMessage(["alive", 0] as unknown as MessageToHost));
  };
  await opened;
  const page = newPage();
  void page.connect();
  await reaches(page, "elsewhere");
});

test("reports a signed-out browser and a blocked connection, and repeats failed token requests", async () => {
  startHost();
  const answers = [Promise.reject(new Error("lost")), Promise.resolve("token")];
  const askForToken = vi.fn(() => answers.shift()!);
  await newPage("new", { requestToken: askForToken }).connect();
  expect(askForToken).toHaveBeenCalledTimes(2);

  const stranger = newPage("stranger", { requestToken: async () => null });
  void stranger.connect();
  await reaches(stranger, "refused");

  const barred = newPage("barred", { url: "ws://127.0.0.1:9" });
  void barred.connect();
  await reaches(barred, "barred");
});

test("sends unconfirmed settings to the restarted host before the client reloads", async () => {
  const never = new Promise<never>(() => undefined);
  startHost({
    settings: { all: async () => [], put: () => never } as never,
    push: { token: () => never } as never,
  });
  const page = newPage();
  const port = await page.connect();
  port.settings.put("a", 1).catch(() => undefined);
  port.settings.put("b", ["x"]).catch(() => undefined);
  const token = port.push.token();
  await expect.poll(() => lines.length).toBe(1);
  stopHost();
  startHost();
  await expect(token).rejects.toMatchObject({ kind: "gone" });
  expect(page.state.value).toBe("restarted");
  expect(await platform.settings.all()).toEqual([
    ["a", 1],
    ["b", ["x"]],
  ]);
});

test("repeats changes after a restart of the host, but no calls that could cost something twice", async () => {
  const done: string[] = [];
  const services = {
    alarms: { cancel: async (id: string) => void done.push(id) },
    cloud: { call: async () => done.push("paid") },
    gameLogin: { forget: async () => void done.push("login") },
    webViews: { endSession: async () => void done.push("session") },
  } as never;
  startHost(services);
  const page = newPage();
  const { alarms, cloud, gameLogin, settings, webViews } = await page.connect();
  stopHost();
  await reaches(page, "lost");
  const wanted = [alarms.cancel("bank"), gameLogin.forget(), webViews.endSession()];
  const paid = cloud.call("pay", {});
  unawaited(settings.put("first", 1), "first");
  const { put } = platform.settings;
  // The user makes another change while the earlier ones are being sent again.
  vi.spyOn(platform.settings, "put").mockImplementationOnce((key, value) => {
    unawaited(settings.put("second", 2), "second");
    return put(key, value);
  });
  startHost(services);
  await expect(paid).rejects.toMatchObject({ kind: "gone" });
  await Promise.all(wanted);
  expect(done).toEqual(["bank", "login", "session"]);
  await expect.poll(() => platform.settings.get("second")).toBe(2);
});

test("stores what the user is writing across two restarts of the host", async () => {
  // Would change settings that the client has already read.
  const beforePage = vi.fn(async () => undefined);
  startHost({}, beforePage);
  const page = newPage();
  const { settings, webViews, on } = await page.connect();
  const heard: unknown[] = [];
  on("reachability", (online) => heard.push(online));
  for (let i = 0; i < 5; i++) host.emit("reachability", true);
  await expect.poll(() => heard.length).toBe(5);
  for (const note of ["first", "second"]) {
    stopHost();
    await reaches(page, "lost");
    startHost({}, beforePage);
    await reaches(page, "restarted");
    await settings.put("note", note);
    expect(await platform.settings.get("note")).toBe(note);
  }
  expect(beforePage).toHaveBeenCalledOnce();
  host.emit("reachability", false);
  await expect.poll(() => heard.at(-1)).toBe(false);
  // The client's web views ended with the first host.
  await expect(webViews.version()).rejects.toMatchObject({ kind: "gone" });
});

test("calls declared methods only, and preserves the kinds of errors and the types of values", async () => {
  class Service {
    _secret = async () => "secret";
    async fail() {
      throw new PlatformError("certificate", "not trusted", "EXPIRED");
    }
    echo = async (...values: unknown[]) => values;
  }
  startHost({ cloud: new Service() as never });
  const { cloud, webViews } = (await newPage().connect()) as unknown as Record<
    string,
    Record<string, (...a: unknown[]) => Promise<unknown>>
  >;
  await expect(cloud!.fail!()).rejects.toMatchObject({ kind: "certificate", code: "EXPIRED" });
  for (const name of ["_secret", "constructor", "toString", "hasOwnProperty", "__defineGetter__", "missing"]) {
    await expect(cloud![name]!(), name).rejects.toMatchObject({ kind: "unsupported" });
  }
  await expect(webViews!.version!()).rejects.toMatchObject({ kind: "unsupported" });
  const values = [10n ** 17n, new Date(5), undefined, { a: [null, 1.5] }, "é", true];
  expect(await cloud!.echo!(...values)).toEqual(values);
  expect(await cloud!.echo!(new Uint8Array([1, 2]))).toEqual([expect.objectContaining({ 0: 1, 1: 2, length: 2 })]);
  clock.reset();
});

test("removes secrets from error replies of outside services", async () => {
  const outsider = createServer(async (request, response) => {
    const told = JSON.stringify(request.headers) + (await text(request));
    const user = { localId: "1", refreshToken: "RefreshToken1", idToken: "IdToken1", expiresIn: "3600" };
    const signsUp = /accounts:signUp|api\/v1\/auth/.test(request.url!);
    // The cloud and the chat report errors by status, other services in the body.
    response.writeHead(/^(cloud|chat)/.test(request.headers.host!) && !signsUp ? 400 : 200, {
      "set-cookie": "sid=Cookie1",
    });
    response.end(JSON.stringify(signsUp ? user : { success: false, message: told, error: { message: told } }));
  }).listen(0, "127.0.0.1");
  onTestFinished(() => void outsider.close());
  await new Promise((done) => outsider.once("listening", done));
  const { port } = outsider.address() as AddressInfo;
  const names = { "chat.zendra.localhost": `127.0.0.1:${port}` };
  const others = await testPlatform({ game: { port, names, key: "KuvoLocalPlayer1", chatToken: "MasterToken1" } });
  onTestFinished(() => others.end());
  const { cloud, chat, gameLogin, awards } = others;
  startHost({ cloud, chat, gameLogin, awards });
  const page = await newPage().connect();
  await page.cloud.signInAnonymously();
  const heard = await Promise.all(
    [
      page.cloud.call("any", null),
      page.chat.connect(7),
      page.gameLogin.logIn(7, "me@example.test", "Password1"),
      page.awards.list("KuvoLocalPlayer1"),
    ].map((call) => call.then(JSON.stringify, String)),
  );
  const secrets = ["IdToken1", "MasterToken1", btoa("Password1"), "Cookie1"];
  for (const [place, said] of heard.entries()) {
    expect(said).toContain("***");
    expect(said).not.toContain(secrets[place]);
  }
});
