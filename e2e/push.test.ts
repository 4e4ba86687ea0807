import { randomBytes } from "node:crypto";
import { mkdtempSync, writeFileSync } from "node:fs";
import { readFile, rm } from "node:fs/promises";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, inject, onTestFinished, test, vi } from "vitest";
import { type WebSocket, WebSocketServer } from "ws";
import { startTestDesktop } from "../host/desktop/testing.ts";
import { startPushServer } from "../host/testing_push.ts";
import { phoneSize, startApp } from "./app.ts";
import { Firefox, firefoxCommandIfInstalled } from "./firefox.ts";
import { controlGame } from "./game_control.ts";
import { finishedTourIds } from "./player.ts";

/**
 * Starts a push service: hosts send messages to its HTTPS server, and it passes them on to Firefox by WebSocket.
 * `preferences` makes Firefox use it.
 */
async function startPushService(folder: string) {
  const socketByChannel = new Map<string, WebSocket>();
  const pushServer = await startPushServer(folder, ({ path, encryptedBody }) => {
    const channelID = path.slice(1);
    const data = encryptedBody.toString("base64url");
    const headers = { encoding: "aes128gcm" };
    const notification = {
      messageType: "notification",
      channelID,
      version: randomBytes(8).toString("hex"),
      data,
      headers,
    };
    socketByChannel.get(channelID)?.send(JSON.stringify(notification));
    return [201];
  });
  const server = new WebSocketServer({ port: 0, host: "127.0.0.1" });
  server.on("connection", (socket) => {
    socket.on("message", (data) => {
      const { messageType, channelID } = JSON.parse(String(data));
      const commonFields = { messageType, status: 200, channelID };
      const hello = { uaid: randomBytes(16).toString("hex"), use_webpush: true, broadcasts: {} };
      if (messageType === "register") socketByChannel.set(channelID, socket);
      const extraFields = { hello, register: { pushEndpoint: `${pushServer.url}/${channelID}` } }[String(messageType)];
      socket.send(JSON.stringify({ ...commonFields, ...extraFields }));
    });
  });
  await new Promise((done) => server.once("listening", done));
  return {
    certificate: pushServer.rootCertificate,
    preferences: {
      "dom.push.serverURL": `ws://127.0.0.1:${(server.address() as AddressInfo).port}/`,
      "dom.push.testing.allowInsecureServerURL": true,
      // Browsers that are controlled by a program disable push by default.
      "dom.push.connection.enabled": true,
      "dom.push.retryBaseInterval": 100,
      "permissions.default.desktop-notification": 1,
    },
    /** Closes all connections. Firefox reconnects at once and has to request new push addresses. */
    closeAllConnections() {
      for (const line of server.clients) line.terminate();
      socketByChannel.clear();
    },
    async end() {
      for (const line of server.clients) line.terminate();
      server.close();
      await pushServer.end();
    },
  };
}

const hasText = (text: string) => document.body.textContent.includes(text);
/**
 * Clicks the button with this label. Returns whether it exists. Among so many buttons, Firefox would need half a minute
 * to find one by its role.
 */
const pressButton = (label: string) => {
  const button = document.querySelector<HTMLElement>(`[aria-label="${label}"]`);
  button?.click();
  return button !== null;
};
const hasTitle = (title: string) => document.querySelector(".k-web .k-title")?.textContent.includes(title);

test.skipIf(!firefoxCommandIfInstalled)(
  "delivers an alert to a phone whose page is closed, also at a new address, and opens its place on a tap",
  async () => {
    const folder = mkdtempSync(join(tmpdir(), "kuvo-push-"));
    onTestFinished(() => rm(folder, { recursive: true, force: true, maxRetries: 20 }));
    const pushService = await startPushService(folder);
    onTestFinished(pushService.end);
    writeFileSync(join(folder, "trusted.pem"), pushService.certificate);
    vi.stubEnv("NODE_EXTRA_CA_CERTS", join(folder, "trusted.pem"));
    // Disables desktop notifications, so that the alert can only be a push.
    vi.stubEnv("DBUS_SESSION_BUS_ADDRESS", `unix:path=${join(folder, "none")}`);
    const app = await startApp({
      browserOrWebSocketUrl: inject("sharedBrowserAddress"),
      settings: { kuvo_showCases: finishedTourIds },
    });
    onTestFinished(app.end);
    vi.unstubAllEnvs();
    const address = await app.createSignInUrl();
    await app.page.close();
    const testDesktop = await startTestDesktop(folder);
    onTestFinished(testDesktop.end);
    const player = await Firefox.start(firefoxCommandIfInstalled!, phoneSize, pushService.preferences);
    onTestFinished(() => player.end());

    await player.openUrl(address);
    await player.tapPointOrElement({ role: "button", name: "Use the local game's key" });
    await player.waitForTruthyResult(hasText, "ZENDRA API USER LOADED");
    await controlGame(app.dataFolder, "player", { player: "MaraQuill", energy: 140 });
    // Sets the clock forward by the time after which the dashboard refreshes itself.
    await controlGame(app.dataFolder, "clock", { step: 20 });
    await player.tapPointOrElement({ role: "button", name: "Menu" });
    await player.tapPointOrElement({ role: "link", name: "Profile" });
    await player.waitForTruthyResult(pressButton, "Tap to activate notification energy");
    await player.waitForTruthyResult(hasText, "Arrives on this device");
    await player.replaceWithEmptyPage();

    const readSubscriptions = () => readFile(join(app.sharedFolder, "host", "push_subscriptions.json"), "utf8");
    const subscriptionsBefore = await readSubscriptions();
    pushService.closeAllConnections();
    await expect.poll(readSubscriptions).not.toBe(subscriptionsBefore);
    await controlGame(app.dataFolder, "clock", { step: 1200 });
    await expect.poll(() => testDesktop.notifications).toEqual([{ title: "ZENDRA ENERGY", body: expect.any(String) }]);
    // Opens the app on another device. The tap on the notification must then take the app over without asking.
    const desktopPage = await app.context.newPage();
    await desktopPage.goto(await app.createSignInUrl());
    await desktopPage.getByRole("button", { name: "Menu", exact: true }).click();
    testDesktop.tapNotification("ZENDRA ENERGY");
    await player.waitForNewPageAndSwitch();
    // Expects the login page, which the game shows before the gym.
    await player.waitForTruthyResult(hasTitle, "Login");
    await desktopPage.getByRole("heading", { name: "Last used elsewhere" }).waitFor();

    await app.createSignInUrl("--sign-out");
    expect(await readSubscriptions()).toBe("{}");
  },
);
