import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { text } from "node:stream/consumers";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { type WebSocket as HostSocket, WebSocketServer } from "ws";
import type { ClientDevice } from "../src/platform/client_device.ts";
import {
  decodeMessage,
  encodeMessage,
  heartbeatMs,
  type MessageToClient,
  type MessageToHost,
  maxMessageBytes,
} from "../src/platform/connection_protocol.ts";
import { type ConnectionState, HostConnection, type HostConnectionOptions } from "../src/platform/host_connection.ts";
import type { HostServices } from "../src/platform/host_services.ts";
import type { PlatformEvents } from "../src/platform/platform.ts";
import { PlatformError } from "../src/platform/platform_error.ts";
import type { UnsavedSetting } from "../src/platform/settings_cache.ts";
import { clock } from "../src/utils/clock.ts";
import { ClientConnections } from "./client_connections.ts";
import { createTestPlatform, type TestPlatform } from "./testing.ts";

let platform: TestPlatform;
let host: ClientConnections;
let isHostRunning = false;
let server: WebSocketServer;
let url: string;
let hostSockets: HostSocket[];
let clients: HostConnection[];
/** The changes of settings that the client has last kept in its browser. */
let keptSettings: readonly UnsavedSetting[];
const getKeptValues = () => keptSettings.map(({ key, value }) => [key, value]);

function startHost(services: Partial<HostServices> = {}, importBackupIfScheduled?: () => Promise<unknown>) {
  const { settings, files, keyValue, notifications } = platform;
  host = new ClientConnections({
    config: platform.context.config,
    services: Object.assign(Object.create(null), { settings, files, keyValue, notifications }, services),
    onClientTimeZone: () => undefined,
    importBackupIfScheduled,
  });
  hostSockets = [];
  isHostRunning = true;
}

/** Ends the host's connections. The port stays open, as another test could take it before the next host starts. */
function stopHost() {
  host.close();
  isHostRunning = false;
  for (const socket of server.clients) socket.terminate();
}

function createClient(tabId = "tab", options: Partial<HostConnectionOptions> = {}) {
  const client = new HostConnection({
    webSocketUrl: url,
    fetchAccessToken: async () => "token",
    tabId,
    hasUserJustOpenedClient: true,
    clientDevice: {} as ClientDevice,
    keepUnsavedSettings: (changes) => {
      keptSettings = changes;
    },
    ...options,
  });
  clients.push(client);
  return client;
}

const waitForState = (client: HostConnection, state: ConnectionState) =>
  expect.poll(() => client.stateStream.value).toBe(state);

/** Simulates a broken connection: both ends look connected, but messages from the host don't arrive. */
const dropHostMessages = (socket: HostSocket) => {
  socket.send = () => undefined;
};

beforeEach(async () => {
  platform = await createTestPlatform();
  clients = [];
  keptSettings = [];
  server = new WebSocketServer({ port: 0, host: "127.0.0.1", perMessageDeflate: true });
  server.on("connection", (socket, { url: path }) => {
    if (!isHostRunning) return socket.terminate();
    hostSockets.push(socket);
    host.acceptSocket(socket, { id: "browser", isOnHostComputer: path !== "/link?phone" });
  });
  await new Promise((done) => server.on("listening", done));
  url = `ws://127.0.0.1:${(server.address() as AddressInfo).port}/link`;
});
afterEach(async () => {
  for (const client of clients) client.close();
  stopHost();
  await new Promise((done) => server.close(done));
  await platform.end();
});

test("runs a call once and delivers its lost result after a reconnect", async () => {
  let paymentCount = 0;
  const payOnce = async () => ++paymentCount;
  startHost({ cloud: { callFunction: payOnce } as never });
  const client = createClient();
  const { cloud } = await client.connectAndGetPlatform();
  expect(await cloud.callFunction("pay", {})).toBe(1);
  dropHostMessages(hostSockets[0]!);
  const paymentResult = cloud.callFunction("pay", {});
  await expect.poll(() => paymentCount).toBe(2);
  hostSockets[0]!.terminate();
  expect(await paymentResult).toBe(2);
  expect(paymentCount).toBe(2);
});

test("delivers the result of a call during which the client's device has slept", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "Date"] });
  onTestFinished(() => void vi.useRealTimers());
  const payment = Promise.withResolvers<string>();
  const pay = vi.fn(() => payment.promise);
  startHost({ cloud: { callFunction: pay } as never });
  const { cloud } = await createClient().connectAndGetPlatform();
  const onResult = vi.fn();
  cloud.callFunction("pay", {}).then(onResult, onResult);
  await vi.waitFor(() => expect(pay).toHaveBeenCalled());
  vi.setSystemTime(Date.now() + 3_600_000);
  vi.advanceTimersByTime(70_000);
  payment.resolve("paid");
  await vi.waitFor(() => expect(onResult).toHaveBeenCalledWith("paid"));
  expect(pay).toHaveBeenCalledTimes(1);
});

test("refuses a message that is too large and keeps the connection", async () => {
  startHost();
  const platformInterface = await createClient().connectAndGetPlatform();
  const tooLargeBytes = new Uint8Array(maxMessageBytes);
  await expect(platformInterface.files.write("temporary", "large", tooLargeBytes)).rejects.toThrow("too much at once");
  platformInterface.setRequestHandler("webView.handler", () => tooLargeBytes);
  const handlerCall = { name: "", args: [], origin: "", url: "", isMainFrame: true };
  await expect(host.requestFromClient("webView.handler", ["1", handlerCall], 5000, null)).rejects.toThrow(
    "too much at once",
  );
  expect(hostSockets).toHaveLength(1);
});

test("waits for a large response on a slow connection instead of reconnecting", async () => {
  await platform.settings.put("long", "x".repeat(8_000_000));
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "setInterval", "clearInterval", "Date"] });
  onTestFinished(() => void vi.useRealTimers());
  startHost();
  const client = createClient();
  const { settings, files } = await client.connectAndGetPlatform();
  await files.listFilesRecursively("temporary", "none");
  const hostSocket = hostSockets[0]!;
  const receivedTypes = new Set<MessageToHost[0]>();
  hostSocket.on("message", (data) => receivedTypes.add((decodeMessage(data as Uint8Array) as MessageToHost)[0]));
  const sendNow = hostSocket.send.bind(hostSocket);
  // Simulates a slow connection: all messages after the large one wait behind it.
  const delayedMessages: Uint8Array[] = [];
  hostSocket.send = ((bytes: Uint8Array) => {
    if (delayedMessages.length > 0 || bytes.length > 8_000_000) delayedMessages.push(bytes);
    else sendNow(bytes);
  }) as typeof hostSocket.send;
  const value = settings.get("long");
  await vi.waitFor(() => expect([delayedMessages.length, receivedTypes.has("alive")]).toEqual([1, true]));
  vi.advanceTimersByTime(35_000);
  expect([client.stateStream.value, hostSocket.readyState]).toEqual(["open", 1]);
  for (const bytes of delayedMessages.splice(0)) sendNow(bytes);
  expect(await value).toHaveLength(8_000_000);
  expect(hostSockets).toHaveLength(1);
});

test("reports a stalled connection within seconds of user input, until a message arrives", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "setInterval", "clearInterval", "Date"] });
  onTestFinished(() => void vi.useRealTimers());
  startHost();
  const client = createClient();
  await client.connectAndGetPlatform();
  vi.advanceTimersByTime(1000);
  const hostSocket = hostSockets[0]!;
  const sendNow = hostSocket.send.bind(hostSocket);
  const delayedMessages: Uint8Array[] = [];
  hostSocket.send = ((bytes: Uint8Array) => void delayedMessages.push(bytes)) as typeof hostSocket.send;
  client.handleUserInput();
  await vi.waitFor(() => expect(delayedMessages).not.toHaveLength(0));
  expect(client.isHostSlowStream.value).toBe(false);
  vi.advanceTimersByTime(3000);
  expect([client.isHostSlowStream.value, client.stateStream.value]).toEqual([true, "open"]);
  for (const bytes of delayedMessages) sendNow(bytes);
  await vi.waitFor(() => expect(client.isHostSlowStream.value).toBe(false));
});

test("delivers lost events and requests once and in order after a reconnect", async () => {
  startHost();
  const client = createClient();
  const platformInterface = await client.connectAndGetPlatform();
  const receivedEvents: unknown[] = [];
  platformInterface.on("gameReachability", (online) => receivedEvents.push(online));
  platformInterface.setRequestHandler("webView.navigate", (_view, { url }) => {
    receivedEvents.push(url);
    return false;
  });
  host.emitToActiveClient("gameReachability", true);
  await expect.poll(() => receivedEvents.length).toBe(1);
  dropHostMessages(hostSockets[0]!);
  host.emitToActiveClient("gameReachability", false);
  // Expects that a value which is nested too deep to be sent is refused once and doesn't block later messages.
  const deeplyNestedValue = JSON.parse("[".repeat(20_000) + "]".repeat(20_000));
  await expect(host.requestFromClient("webView.handler", [deeplyNestedValue], 5000, null)).rejects.toThrow();
  const answer = host.requestFromClient(
    "webView.navigate",
    ["1", { url: "a", isMainFrame: true, method: "GET" }],
    5000,
    true,
  );
  hostSockets[0]!.terminate();
  expect(await answer).toBe(false);
  expect(receivedEvents).toEqual([true, false, "a"]);
  // Expects the fallback as the response if the client has no handler, and if no client is connected.
  expect(await host.requestFromClient("webView.login", ["1", { host: "h", realm: "r" }], 5000, null)).toBe(null);
  client.close();
  await expect.poll(() => host.isActiveClientConnected).toBe(false);
  expect(
    await host.requestFromClient("webView.navigate", ["1", { url: "b", isMainFrame: true, method: "GET" }], 5000, true),
  ).toBe(true);
});

test("ignores clock events that were delayed by a reconnect", async () => {
  startHost();
  const platformInterface = await createClient().connectAndGetPlatform();
  const receivedEvents: unknown[] = [];
  platformInterface.on("gameReachability", (online) => receivedEvents.push(online));
  dropHostMessages(hostSockets[0]!);
  host.emitToActiveClient("clock", { offset: 0, now: Date.now() - 3_600_000 });
  host.emitToActiveClient("gameReachability", true);
  hostSockets[0]!.terminate();
  await expect.poll(() => receivedEvents).toEqual([true]);
  expect(clock.offsetMs).toBe(0);
  host.emitToActiveClient("clock", { offset: 5000, now: Date.now() });
  await expect.poll(() => clock.offsetMs).toBe(5000);
  clock.reset();
});

test("compares the clocks again after the user has set this device's clock", async () => {
  startHost();
  let clientClockLeadMs = 0;
  server.on("connection", (socket) => {
    const sendToClient = socket.send.bind(socket) as (data: Uint8Array) => void;
    socket.send = (data: unknown) => {
      const message = decodeMessage(data as Uint8Array) as MessageToClient;
      if (message[0] === "event") (message[3] as PlatformEvents["clock"]).now -= clientClockLeadMs;
      sendToClient(encodeMessage(message));
    };
  });
  const client = createClient();
  await client.connectAndGetPlatform();
  const getHostTime = Date.now;
  clientClockLeadMs = 3_600_000;
  vi.spyOn(Date, "now").mockImplementation(() => getHostTime() + clientClockLeadMs);
  onTestFinished(() => {
    vi.restoreAllMocks();
    clock.reset();
  });
  client.handleUserInput();
  await expect.poll(() => Math.round(clock.offsetMs / 1000)).toBe(-3600);
});

test("reloads a client that missed events, and keeps the user's changes", async () => {
  startHost();
  const client = createClient();
  const { settings } = await client.connectAndGetPlatform();
  await settings.getAll();
  dropHostMessages(hostSockets[0]!);
  for (let i = 0; i < 2000; i++) host.emitToActiveClient("gameReachability", i % 2 === 0);
  hostSockets[0]!.terminate();
  settings.put("theme", "dark").catch(() => undefined);
  await waitForState(client, "restarted");
  await expect.poll(getKeptValues).toEqual([["theme", "dark"]]);
});

test("drops old console lines before other events, without reloading the client", async () => {
  startHost();
  const client = createClient();
  const platformInterface = await client.connectAndGetPlatform();
  const receivedEvents: unknown[] = [];
  platformInterface.on("gameReachability", (online) => receivedEvents.push(online));
  platformInterface.on("webView", (event) => receivedEvents.push(event));
  dropHostMessages(hostSockets[0]!);
  host.emitToActiveClient("gameReachability", true);
  const consoleEvent = { viewId: "1", is: "console", level: "log", text: "tick" };
  for (let i = 0; i < 2000; i++) host.emitToActiveClient("webView", consoleEvent);
  hostSockets[0]!.terminate();
  await expect.poll(() => receivedEvents.length).toBe(1000);
  expect([receivedEvents[0], receivedEvents.at(-1), client.stateStream.value]).toEqual([true, consoleEvent, "open"]);
});

test("applies late changes of a client's former load before the reloaded client reads", async () => {
  startHost();
  const client = createClient();
  const { settings } = await client.connectAndGetPlatform();
  await settings.put("targets", 109);
  hostSockets[0]!.pause();
  void settings.put("targets", 110).catch(() => undefined);
  client.close();
  const reloadedClient = await createClient().connectAndGetPlatform();
  const targetCount = reloadedClient.settings.get("targets");
  hostSockets[0]!.resume();
  expect(await targetCount).toBe(110);
});

test("moves the app to the client that the user opens or returns to, and reloads one that had lost it", async () => {
  startHost();
  const desk = createClient("desk");
  const { settings } = await desk.connectAndGetPlatform();
  const phone = createClient("phone");
  await phone.connectAndGetPlatform();
  await waitForState(desk, "elsewhere");
  const onSettled = vi.fn();
  settings.put("theme", "dark").then(onSettled, onSettled);

  // Requests a takeover while the host is down, which happens when the host is back.
  stopHost();
  phone.handleClientHidden();
  desk.handleClientShown();
  await waitForState(desk, "takingOver");
  startHost();
  await waitForState(desk, "outdated");
  await createClient("desk", { hasUserJustOpenedClient: false }).connectAndGetPlatform();
  expect(onSettled).not.toHaveBeenCalled();
  expect(await platform.settings.get("theme")).toBe(undefined);
});

test.each([
  { end: "hides it", isPhoneActive: false },
  { end: "uses the desk", isPhoneActive: false },
  { end: "uses the desk for a while and then the phone", isPhoneActive: true },
])(
  "leaves the app where it was last used if the user looks at a phone without a connection, then $end",
  async (steps) => {
    vi.useFakeTimers({ toFake: ["Date"] });
    onTestFinished(() => void vi.useRealTimers());
    startHost();
    let isOnline = true;
    const fetchAccessToken = () => (isOnline ? Promise.resolve("token") : Promise.reject(new Error("offline")));
    const phone = createClient("phone", { fetchAccessToken });
    await phone.connectAndGetPlatform();
    phone.handleClientHidden();
    const desk = createClient("desk");
    const { keyValue } = await desk.connectAndGetPlatform();
    await waitForState(phone, "elsewhere");
    isOnline = false;
    hostSockets[0]!.terminate();
    phone.handleClientShown();
    await waitForState(phone, "takingOver");
    if (steps.end === "hides it") phone.handleClientHidden();
    else {
      vi.setSystemTime(Date.now() + 3000);
      desk.handleUserInput();
    }
    await keyValue.get("");
    if (steps.isPhoneActive) {
      vi.setSystemTime(Date.now() + 3000);
      phone.handleUserInput();
    }
    isOnline = true;
    await once(server, "connection").then(([socket]) => once(socket, "message"));
    await waitForState(phone, steps.isPhoneActive ? "outdated" : "elsewhere");
    if (steps.isPhoneActive) return waitForState(desk, "elsewhere");
    await keyValue.get("");
    expect(desk.stateStream.value).toBe("open");
  },
);

test("moves the app to a client that the user returns to before it learns that another one was used", async () => {
  startHost();
  const phone = createClient("phone");
  await phone.connectAndGetPlatform();
  phone.handleClientHidden();
  // Delays the host's messages, as the browser has frozen the hidden page.
  const [phoneSocket] = hostSockets;
  const delayedMessages: unknown[] = [];
  const send = phoneSocket!.send.bind(phoneSocket) as (message: unknown) => void;
  phoneSocket!.send = (message: unknown) => void delayedMessages.push(message);
  const desk = createClient("desk");
  await desk.connectAndGetPlatform();
  phone.handleClientShown();
  for (const message of delayedMessages) send(message);
  await waitForState(phone, "outdated");
  expect(desk.stateStream.value).toBe("elsewhere");
});

test("leaves the app to a device that the user opens two seconds after a glance at another one", async () => {
  vi.useFakeTimers({ toFake: ["Date"] });
  onTestFinished(() => void vi.useRealTimers());
  startHost();
  const phone = createClient("phone");
  await phone.connectAndGetPlatform();
  phone.handleClientShown();
  vi.setSystemTime(Date.now() + 2000);
  await createClient("desk").connectAndGetPlatform();
  await waitForState(phone, "elsewhere");
});

test("moves the app to a duplicated tab, which has the same tab id", async () => {
  startHost();
  const original = createClient("tab");
  await original.connectAndGetPlatform();
  original.handleClientHidden();
  const duplicate = createClient("tab");
  await duplicate.connectAndGetPlatform();
  await waitForState(original, "elsewhere");
  expect(duplicate.stateStream.value).toBe("open");
});

test("keeps the connection to a client of an older build", async () => {
  startHost();
  const replies: unknown[] = [];
  const connectOldClient = async () => {
    const socket = new WebSocket(url);
    socket.binaryType = "arraybuffer";
    socket.onmessage = ({ data }) => replies.push(decodeMessage(new Uint8Array(data as ArrayBuffer)));
    await new Promise((done) => socket.addEventListener("open", done));
    const hello = { page: "old", tab: "tab", takeOver: true, timeZone: "UTC", waiting: [], seen: 0 };
    for (const message of [["hello", hello], ["alive", 0, null], ["ping"]])
      socket.send(encodeMessage(message as never));
    await expect.poll(() => replies.splice(0)).toEqual([["welcome", expect.anything()], ["beat"]]);
    socket.close();
  };
  await connectOldClient();
  await connectOldClient();
});

test("keeps the app where the user is after a restart of the host, whichever client reconnects first", async () => {
  startHost();
  const desk = createClient("desk");
  await desk.connectAndGetPlatform();
  const phone = createClient("phone");
  await phone.connectAndGetPlatform();
  await waitForState(desk, "elsewhere");
  phone.close();
  stopHost();
  startHost();
  await expect.poll(() => hostSockets.length).toBe(1);
  const reloadedPhone = createClient("phone", { hasUserJustOpenedClient: false });
  await reloadedPhone.connectAndGetPlatform();
  expect([desk.stateStream.value, reloadedPhone.stateStream.value]).toEqual(["elsewhere", "open"]);
});

/** Lets the host send heartbeats, with fake timers, and waits for the answers of all connected clients. */
async function passHeartbeat() {
  const openSockets = hostSockets.filter(({ readyState }) => readyState === 1);
  const answers = openSockets.map((socket) => Promise.race([once(socket, "message"), once(socket, "close")]));
  vi.advanceTimersByTime(heartbeatMs);
  await Promise.all(answers);
}

test.each(["closed", "disconnected", "hidden"])("leaves the app to a phone that is %s", async (phoneEnd) => {
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval", "Date"] });
  onTestFinished(() => void vi.useRealTimers());
  startHost();
  const desk = createClient("desk");
  await desk.connectAndGetPlatform();
  await platform.keyValue.set("kuvo_watch", ["chain", String(Date.now() - 100_000), "7"]);
  const phone = createClient("phone");
  await phone.connectAndGetPlatform();
  await waitForState(desk, "elsewhere");
  if (phoneEnd === "hidden") phone.handleClientHidden();
  else phone.close();
  if (phoneEnd === "closed") hostSockets.at(-1)!.emit("close", 1001);
  for (let i = 0; i < 9; i++) await passHeartbeat();
  expect(desk.stateStream.value).toBe("elsewhere");
  expect(host.isActiveClientConnected).toBe(phoneEnd === "hidden");
  // Expects that the chain watcher stays on while the desk or the hidden phone sounds it, and no longer.
  const openTabletAndGetWatcherState = async () => {
    const tablet = createClient(`tablet ${Date.now()}`);
    const { keyValue } = await tablet.connectAndGetPlatform();
    const [state] = (await keyValue.get("kuvo_watch")) as string[];
    for (const client of clients) client.close();
    await expect.poll(() => hostSockets.every(({ readyState }) => readyState === 3)).toBe(true);
    return state;
  };
  expect(await openTabletAndGetWatcherState()).toBe("chain");
  vi.advanceTimersByTime(60_000);
  expect(await openTabletAndGetWatcherState()).toBe("chain");
  vi.advanceTimersByTime(240_000);
  expect(await openTabletAndGetWatcherState()).toBe("unwatched");
});

test("leaves the chain watcher on if the user has just switched it on with a device whose clock is ahead", async () => {
  startHost();
  const { keyValue } = await createClient().connectAndGetPlatform();
  await keyValue.set("kuvo_watch", ["chain", String(Date.now() + 2000), "7"]);
  const reloadedClient = await createClient().connectAndGetPlatform();
  expect(await reloadedClient.keyValue.get("kuvo_watch")).toContain("chain");
});

test("leaves the chain watcher on in a client that has to reload after a long time without connection", async () => {
  startHost();
  const client = createClient();
  const { keyValue } = await client.connectAndGetPlatform();
  await keyValue.set("kuvo_watch", ["chain", "0", "7"]);
  stopHost();
  startHost();
  await waitForState(client, "restarted");
  client.close();
  const reloadedClient = await createClient("tab", { hasUserJustOpenedClient: false }).connectAndGetPlatform();
  expect(await reloadedClient.keyValue.get("kuvo_watch")).toContain("chain");
});

test.each(["its connection was lost", "the host has restarted"])(
  "drops a client's old calls if another one was used since %s",
  async (reason) => {
    startHost();
    let isOnline = true;
    const fetchAccessToken = () => (isOnline ? Promise.resolve("token") : Promise.reject(new Error("offline")));
    const phone = createClient("phone", { fetchAccessToken });
    const phonePlatform = await phone.connectAndGetPlatform();
    isOnline = false;
    for (const socket of hostSockets) socket.terminate();
    await waitForState(phone, "lost");
    phonePlatform.keyValue.set("kuvo_watch", ["", "0", "7"]).catch(() => undefined);
    if (reason === "the host has restarted") {
      stopHost();
      startHost();
    }
    const { keyValue } = await createClient("desk").connectAndGetPlatform();
    await keyValue.set("kuvo_watch", ["chain", "0", "7"]);
    isOnline = true;
    phone.handleClientShown();
    await waitForState(phone, "outdated");
    expect(await platform.keyValue.get("kuvo_watch")).toContain("chain");
  },
);

test("lets a waiting client sound and stop alarms, also after a restart of the host", async () => {
  platform.on("notification.gone", (event) => host.emitToActiveClient("notification.gone", event));
  startHost();
  const desk = createClient("desk");
  const deskPlatform = await desk.connectAndGetPlatform();
  const receivedSounds: unknown[] = [];
  deskPlatform.on("sounds", ({ watcherState, alarms }) =>
    receivedSounds.push([watcherState, alarms.map(({ purpose }) => purpose)]),
  );
  await deskPlatform.settings.getAll();
  const phonePlatform = await createClient("phone").connectAndGetPlatform();
  await expect.poll(() => receivedSounds.splice(0)).toEqual([[[], []]]);
  await phonePlatform.keyValue.set("kuvo_watch", ["panic", "0"]);
  await expect.poll(() => receivedSounds.splice(0)).toEqual([[["panic", "0"], []]]);
  await phonePlatform.settings.put("kuvo_chainWatcherSound", false);
  await expect.poll(() => receivedSounds.splice(0)).toEqual([[["panic", "0"], []]]);
  expect(await deskPlatform.settings.get("kuvo_chainWatcherSound")).toBe(false);
  const channel = { id: "alarm", name: "", description: "" };
  const rings = { id: "landing", kind: "alarm", at: 0, message: "", vibrate: true, silent: false } as const;
  await platform.notifications.show({ purpose: "alarm landing", id: 0, title: "", body: "", channel, rings });
  stopHost();
  startHost();
  await expect.poll(() => receivedSounds.splice(0)).toEqual([[["panic", "0"], ["alarm landing"]]]);
  await deskPlatform.notifications.cancel("alarm landing");
  await expect.poll(() => receivedSounds.splice(0)).toEqual([[["panic", "0"], []]]);
});

test("runs only calls of a waiting client that its alarms need", async () => {
  const runCalls: unknown[] = [];
  const record = async (...args: unknown[]) => void runCalls.push(...args);
  const { gameApi } = platform.config;
  const notifications = { getShownNotifications: async () => [], show: record, cancel: record, schedule: record };
  startHost({ http: { request: record }, notifications } as never);
  const phone = createClient("phone");
  await phone.connectAndGetPlatform();
  const socket = new WebSocket(url);
  await new Promise((done) => socket.addEventListener("open", done));
  const hello = { page: "desk", tab: "desk", isWaiting: true, timeZone: "UTC", waiting: [], seen: 0 };
  socket.send(encodeMessage(["hello", hello as never]));
  const chainRequest = { url: `${gameApi}/faction/?selections=chain&key=k` };
  const chainNotification = { purpose: "chain", id: 555 };
  const sendCalls = async () => {
    const calls: [string, string, ...unknown[]][] = [
      ["http", "request", { url: `${gameApi}/user/?selections=bars&key=k` }],
      ["http", "request", { url: `https://elsewhere.test/?${gameApi}/faction/?selections=chain&key=k` }],
      ["http", "request", { ...chainRequest, method: "POST" }],
      ["http", "request", null],
      ["notifications", "schedule", chainNotification],
      ["notifications", "show", { purpose: "alert", id: 1 }],
      ["notifications", "cancel", "alert"],
      ["settings", "put", "theme", "dark"],
      ["http", "request", chainRequest],
      ["notifications", "show", chainNotification],
      ["notifications", "cancel", "alarm landing"],
    ];
    for (const [index, [service, method, ...args]] of calls.entries())
      socket.send(encodeMessage(["call", Date.now() * 100 + index, service, method, args]));
    await expect.poll(() => runCalls.at(-1)).toBe("alarm landing");
    return runCalls.splice(0);
  };
  // Expects that the active client shows the chain watcher's notification, as long as it is connected.
  expect(await sendCalls()).toEqual([chainRequest, "alarm landing"]);
  phone.close();
  await expect.poll(() => host.isActiveClientConnected).toBe(false);
  expect(await sendCalls()).toEqual([chainRequest, chainNotification, "alarm landing"]);
  expect(await platform.settings.getAll()).toEqual([]);
  socket.close();
});

test("reloads a client that returns after another one, also if the host's first response to it was lost", async () => {
  startHost();
  let isOnline = true;
  const fetchAccessToken = () => (isOnline ? Promise.resolve("token") : Promise.reject(new Error("offline")));
  const desk = createClient("desk", { fetchAccessToken });
  await desk.connectAndGetPlatform();
  isOnline = false;
  hostSockets[0]!.terminate();
  await waitForState(desk, "lost");
  await createClient("phone").connectAndGetPlatform();
  const lostResponse = new Promise<void>((resolve) =>
    server.once("connection", (socket) => {
      socket.send = () => resolve();
    }),
  );
  isOnline = true;
  desk.handleClientShown();
  await lostResponse;
  hostSockets[2]!.terminate();
  await waitForState(desk, "outdated");
});

test("reloads a client whose browser was signed out and then signed in again", async () => {
  startHost();
  const client = createClient();
  await client.connectAndGetPlatform();
  host.forgetAllSessions();
  hostSockets[0]!.terminate();
  await waitForState(client, "outdated");
});

test("reports a signed-out browser and a blocked connection, and repeats failed token requests", async () => {
  startHost();
  const tokenResponses = [Promise.reject(new Error("lost")), Promise.resolve("token")];
  const askForToken = vi.fn(() => tokenResponses.shift()!);
  await createClient("new", { fetchAccessToken: askForToken }).connectAndGetPlatform();
  expect(askForToken).toHaveBeenCalledTimes(2);

  const signedOutClient = createClient("stranger", { fetchAccessToken: async () => null });
  void signedOutClient.connectAndGetPlatform();
  await waitForState(signedOutClient, "signedOut");

  const blockedClient = createClient("blocked", { webSocketUrl: "ws://127.0.0.1:9" });
  void blockedClient.connectAndGetPlatform();
  await waitForState(blockedClient, "socketBlocked");
});

test("keeps unconfirmed and new settings in the browser until the client has reloaded after a restart", async () => {
  const neverResolved = new Promise<never>(() => undefined);
  startHost({
    settings: { getAll: async () => [], put: () => neverResolved } as never,
    push: { getUserPushToken: () => neverResolved } as never,
  });
  const client = createClient();
  const platformInterface = await client.connectAndGetPlatform();
  const firstChange = platformInterface.settings.put("a", 1);
  const token = platformInterface.push.getUserPushToken();
  await expect.poll(() => hostSockets.length).toBe(1);
  stopHost();
  startHost();
  await expect(token).rejects.toMatchObject({ kind: "gone" });
  expect(client.stateStream.value).toBe("restarted");
  await firstChange;
  await platformInterface.settings.put("b", ["x"]);
  await expect.poll(getKeptValues).toEqual([
    ["a", 1],
    ["b", ["x"]],
  ]);
  expect(await platform.settings.getAll()).toEqual([]);
});

test("repeats changes after a restart of the host, but no calls that could cost something twice", async () => {
  const completedCalls: string[] = [];
  const services = {
    alarms: { cancelAlarm: async (id: string) => void completedCalls.push(id) },
    cloud: { callFunction: async () => completedCalls.push("paid") },
    gameLogin: { deleteStoredLogin: async () => void completedCalls.push("login") },
    webViews: { endAndForgetGameSession: async () => void completedCalls.push("session") },
  } as never;
  startHost(services);
  const client = createClient();
  const { alarms, cloud, gameLogin, webViews } = await client.connectAndGetPlatform();
  stopHost();
  await waitForState(client, "lost");
  const repeatedCalls = [alarms.cancelAlarm("bank"), gameLogin.deleteStoredLogin(), webViews.endAndForgetGameSession()];
  const payment = cloud.callFunction("pay", {});
  startHost(services);
  await expect(payment).rejects.toMatchObject({ kind: "gone" });
  await Promise.all(repeatedCalls);
  expect(completedCalls).toEqual(["bank", "login", "session"]);
});

test("lets the user finish writing across two restarts of the host", async () => {
  // Must run only once. After a restart of the host, it would change settings that the client has already read.
  const importBackupIfScheduled = vi.fn(async () => undefined);
  startHost({}, importBackupIfScheduled);
  const client = createClient();
  const { settings, webViews, on } = await client.connectAndGetPlatform();
  const receivedEvents: unknown[] = [];
  on("gameReachability", (online) => receivedEvents.push(online));
  for (let i = 0; i < 5; i++) host.emitToActiveClient("gameReachability", true);
  await expect.poll(() => receivedEvents.length).toBe(5);
  for (const note of ["first", "second"]) {
    stopHost();
    await waitForState(client, "lost");
    startHost({}, importBackupIfScheduled);
    await waitForState(client, "restarted");
    await settings.put("note", note);
    await expect.poll(getKeptValues).toEqual([["note", note]]);
  }
  expect(importBackupIfScheduled).toHaveBeenCalledOnce();
  host.emitToActiveClient("gameReachability", false);
  await expect.poll(() => receivedEvents.at(-1)).toBe(false);
  // Expects an error, because the client's web views ended with the first host.
  await expect(webViews.prewarm()).rejects.toMatchObject({ kind: "gone" });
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
  const { cloud, webViews } = (await createClient().connectAndGetPlatform()) as unknown as Record<
    string,
    Record<string, (...a: unknown[]) => Promise<unknown>>
  >;
  await expect(cloud!.fail!()).rejects.toMatchObject({ kind: "certificate", code: "EXPIRED" });
  for (const name of ["_secret", "constructor", "toString", "hasOwnProperty", "__defineGetter__", "missing"]) {
    await expect(cloud![name]!(), name).rejects.toMatchObject({ kind: "unsupported" });
  }
  await expect(webViews!.prewarm!()).rejects.toMatchObject({ kind: "unsupported" });
  const values = [10n ** 17n, new Date(5), undefined, { a: [null, 1.5] }, "é", true];
  expect(await cloud!.echo!(...values)).toEqual(values);
  expect(await cloud!.echo!(new Uint8Array([1, 2]))).toEqual([expect.objectContaining({ 0: 1, 1: 2, length: 2 })]);
  clock.reset();
});

test("removes secrets from error replies of outside services", async () => {
  const outsideService = createServer(async (request, response) => {
    const requestText = JSON.stringify(request.headers) + (await text(request));
    const user = { localId: "1", refreshToken: "RefreshToken1", idToken: "IdToken1", expiresIn: "3600" };
    const signsUp = /accounts:signUp|api\/v1\/auth/.test(request.url!);
    // The cloud and the chat report errors by the HTTP status, other services only in the response's text.
    response.writeHead(/^(cloud|chat)/.test(request.headers.host!) && !signsUp ? 400 : 200, {
      "set-cookie": "sid=Cookie1",
    });
    response.end(
      JSON.stringify(signsUp ? user : { success: false, message: requestText, error: { message: requestText } }),
    );
  }).listen(0, "127.0.0.1");
  onTestFinished(() => void outsideService.close());
  await new Promise((done) => outsideService.once("listening", done));
  const { port } = outsideService.address() as AddressInfo;
  const names = { "chat.zendra.localhost": `127.0.0.1:${port}` };
  const servicePlatform = await createTestPlatform({
    localGameServer: {
      port,
      addressesByHostName: names,
      firstPlayerApiKey: "KuvoLocalPlayer1",
      chatToken: "MasterToken1",
    },
  });
  onTestFinished(() => servicePlatform.end());
  const { cloud, chat, gameLogin, awardsWebsite } = servicePlatform;
  startHost({ cloud, chat, gameLogin, awardsWebsite });
  const client = await createClient().connectAndGetPlatform();
  await client.cloud.signInAnonymously();
  const errorReplies = await Promise.all(
    [
      client.cloud.callFunction("any", null),
      client.chat.connect(7),
      client.gameLogin.logInWithPassword(7, "me@example.test", "Password1"),
      client.awardsWebsite.fetchAwardsJson("KuvoLocalPlayer1"),
    ].map((call) => call.then(JSON.stringify, String)),
  );
  const secrets = ["IdToken1", "MasterToken1", btoa("Password1"), "Cookie1"];
  for (const [replyIndex, reply] of errorReplies.entries()) {
    expect(reply).toContain("***");
    expect(reply).not.toContain(secrets[replyIndex]);
  }
});
