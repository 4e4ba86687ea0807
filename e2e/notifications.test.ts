import { mkdirSync, mkdtempSync, writeFileSync } from "node:fs";
import { readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { afterEach, beforeEach, expect, inject, test, vi } from "vitest";
import { startTestDesktop, type TestDesktop } from "../host/desktop/testing.ts";
import { HostConnection } from "../src/platform/host_connection.ts";
import type { NotificationChannel } from "../src/platform/notifications.ts";
import type { Platform } from "../src/platform/platform.ts";
import { type App, pushAlert, startApp } from "./app.ts";
import { controlGame } from "./game_control.ts";
import { finishedTourIds } from "./player.ts";

/** Stands in for the command that opens an address in the user's browser. Only appends the address to a file. */
const fakeOpenCommandScript = `#!/bin/sh
echo "$1" >> "$(dirname "$0")/../opened"
`;

const testChannel: NotificationChannel = { id: "test", name: "test", description: "" };
const originalPathVariable = process.env.PATH;
let desktopFolder: string;
let desktop: TestDesktop;
let app: App;

beforeEach(async () => {
  desktopFolder = mkdtempSync(join(tmpdir(), "kuvo-desk-"));
  mkdirSync(join(desktopFolder, "bin"));
  for (const name of ["xdg-open", "open"])
    writeFileSync(join(desktopFolder, "bin", name), fakeOpenCommandScript, { mode: 0o755 });
  process.env.PATH = `${join(desktopFolder, "bin")}:${originalPathVariable}`;
  desktop = await startTestDesktop(desktopFolder);
  app = await startApp({
    browserOrWebSocketUrl: inject("sharedBrowserAddress"),
    settings: { kuvo_showCases: finishedTourIds },
  });
  await app.page.getByRole("button", { name: "Use the local game's key" }).click();
  await app.page.getByText("MaraQuill").first().waitFor();
});
afterEach(async () => {
  process.env.PATH = originalPathVariable;
  await app.end();
  await desktop.end();
  await rm(desktopFolder, { recursive: true, force: true });
});

/** Returns the addresses that were opened in the user's browser. */
const getOpenedAddresses = async () =>
  (await readFile(join(desktopFolder, "opened"), "utf8").catch(() => "")).split("\n").filter((line) => line !== "");
const getNotificationTitles = () => desktop.notifications.map(({ title }) => title);

/**
 * Closes the page, and calls host services in its place, through a connection like the page's own. Afterwards, no
 * client is connected.
 */
async function runWithPageClosed(page: Page, runWithPlatform: (platform: Platform) => Promise<void>) {
  const token = await page.evaluate(() => localStorage.getItem("kuvo_token") ?? "");
  await page.close();
  const headers = { origin: new URL(app.url).origin };
  const Socket = WebSocket;
  vi.stubGlobal(
    "WebSocket",
    class extends Socket {
      constructor(url: string, protocols: string[]) {
        super(url, { headers, protocols } as never);
      }
    },
  );
  const url = app.url.replace(/^http(.*)$/, "ws$1link");
  const options = {
    webSocketUrl: url,
    fetchAccessToken: async () => token,
    tabId: "test",
    hasUserJustOpenedClient: true,
  };
  const connection = new HostConnection({ ...options, clientDevice: {} as never });
  try {
    await runWithPlatform(await connection.connectAndGetPlatform());
  } finally {
    connection.close();
    vi.unstubAllGlobals();
  }
}

/** Closes the page and gives the host 2 s to notice. */
async function closePageAndWait(page: Page) {
  await page.close();
  await new Promise((done) => setTimeout(done, 2000));
}

/** Taps the desktop notification with this title, and returns the page that opens. */
async function tapNotification(title: string): Promise<Page> {
  const openedCount = (await getOpenedAddresses()).length;
  desktop.tapNotification(title);
  await vi.waitFor(async () => expect(await getOpenedAddresses()).toHaveLength(openedCount + 1));
  const page = await app.context.newPage();
  // Other users of the machine can read this address, so it must contain no one-time code.
  const address = (await getOpenedAddresses()).at(-1)!;
  expect(address).toMatch(/^file:.*\.html$/);
  await page.goto(address);
  // Includes a hidden button, as a tap may open a dialog over the menu.
  await page.getByRole("button", { name: "Menu", includeHidden: true }).first().waitFor({ state: "attached" });
  return page;
}

test("delivers due notifications while the page is closed, and opens the right place for a tap once", async () => {
  await runWithPageClosed(app.page, async ({ notifications, alarms, settings }) => {
    await settings.put("kuvo_defaultBrowser", "external");
    const at = Date.now() + 1500;
    await notifications.schedule({
      purpose: "test",
      id: 1,
      title: "Energy",
      body: "",
      payload: "energy",
      channel: testChannel,
      at,
    });
    await alarms.setAlarm({ id: "a", kind: "alarm", at, message: "Land", vibrate: true, silent: false });
  });
  await pushAlert(app.sharedFolder, "Alerts stocks", "Shares", "TCS rose");
  await vi.waitFor(() => expect(getNotificationTitles().sort()).toEqual(["Alarm", "Energy", "Shares"]));

  const stockAlertPage = await tapNotification("Shares");
  // Stops the alarm, which still rings, although no page was open when it began.
  await stockAlertPage.getByRole("button", { name: "Stop", includeHidden: true }).dispatchEvent("click");
  const stockAlertDialog = stockAlertPage.getByRole("dialog", { name: "STOCK MARKET UPDATE!" });
  await stockAlertDialog.getByText("TCS rose", { exact: true }).click();
  await stockAlertDialog.getByRole("button", { name: "Close" }).click();
  await closePageAndWait(stockAlertPage);

  const openedGamePaths: string[] = [];
  // Records the first request instead of the loaded page, because the game's website redirects to its login page.
  app.context.on("request", (request) => {
    const { protocol, pathname } = new URL(request.url());
    if (request.isNavigationRequest() && !request.redirectedFrom() && protocol !== "file:")
      openedGamePaths.push(pathname);
  });
  const energyPage = await tapNotification("Energy");
  const openButton = energyPage.getByRole("button", { name: "Open", exact: true });
  await vi.waitFor(
    async () => {
      // If the browser has blocked the popup, the app shows this button instead.
      if (await openButton.isVisible()) await openButton.click();
      expect(openedGamePaths).toContain("/gym.php");
    },
    { interval: 200 },
  );
  await closePageAndWait(energyPage);

  const nextPage = await app.context.newPage();
  await nextPage.goto(await app.createSignInUrl());
  await nextPage.getByRole("button", { name: "Menu", includeHidden: true }).first().waitFor({ state: "attached" });
  await nextPage.waitForTimeout(1500);
  // Expects that the next page doesn't open the gym or the stock alert a second time, and shows nothing else either.
  expect(openedGamePaths.filter((path) => path !== "/")).toEqual(["/gym.php"]);
  expect(await nextPage.getByRole("button", { name: "Open", exact: true }).count()).toBe(0);
  expect(await nextPage.getByRole("dialog", { name: "Alarm" }).count()).toBe(0);
  expect(await nextPage.getByRole("dialog", { name: "STOCK MARKET UPDATE!" }).count()).toBe(0);
  expect(await nextPage.getByRole("button", { name: /^Notifications, / }).count()).toBe(0);
});

test("delivers notifications that were due while the host was down once, marked as late", async () => {
  await runWithPageClosed(app.page, async ({ notifications }) => {
    const at = Date.now() + 1000;
    await notifications.schedule({ purpose: "test", id: 1, title: "Travel", body: "", channel: testChannel, at });
  });
  await app.killHost();
  await new Promise((done) => setTimeout(done, 12_000));
  expect(getNotificationTitles()).toEqual([]);
  await app.startHostAgain();
  await vi.waitFor(() => expect(getNotificationTitles()).toEqual(["Travel"]));
  await app.killHost("SIGTERM");

  await app.startHostAgain();
  const page = await app.context.newPage();
  await page.goto(await app.createSignInUrl());
  await page.getByRole("button", { name: "Notifications, 1 new" }).first().dispatchEvent("click");
  await page.getByRole("listitem").filter({ hasText: "Travel" }).getByText("Late").waitFor();
  expect(getNotificationTitles()).toEqual(["Travel"]);
});

test("follows a flight from take-off, reports the landing while the page is closed, and opens the game on a tap", async () => {
  const { page, dataFolder } = app;
  await page.getByRole("button", { name: "Menu" }).locator("visible=true").first().click();
  await page.getByRole("link", { name: "Travel", exact: true }).click();
  await page.getByText("NO TRAVEL DETECTED").waitFor();
  await controlGame(dataFolder, "player", { player: "MaraQuill", travel: "Mexico" });
  await page.getByText("Arriving in Mexico at:").waitFor();
  await page.getByRole("button", { name: "Set notification" }).click();
  await page.getByRole("button", { name: "Cancel notification" }).waitFor();
  await closePageAndWait(page);
  await controlGame(dataFolder, "clock", { step: 18 * 60 });
  await vi.waitFor(() => expect(getNotificationTitles()).toEqual(["ZENDRA TRAVEL"]));

  const travelPage = await tapNotification("ZENDRA TRAVEL");
  await travelPage.locator(".k-web:visible .k-title").getByText("Login", { exact: true }).waitFor();
});

test("lets the user reply to a chat message that came while the page was closed, and keeps the reply in a reload", async () => {
  const { page, dataFolder } = app;
  await page.getByRole("button", { name: "Menu", exact: true }).first().click();
  await page.getByRole("link", { name: "Alerts" }).click();
  await page.getByRole("switch", { name: "Zendra chat messages" }).click();
  await page.getByRole("switch", { name: "Exclude faction messages" }).waitFor();
  await closePageAndWait(page);
  const says = { text: "Who is in?" };
  await controlGame(dataFolder, "player", { player: "InesCalloway", says });
  await vi.waitFor(() => expect(getNotificationTitles()).toContain("InesCalloway (faction)"));
  const replyPage = await tapNotification("InesCalloway (faction)");
  await replyPage.getByLabel("Type your reply").fill("I am");
  await replyPage.reload();
  await replyPage.getByRole("button", { name: "Go on writing" }).click();
  await expect.poll(() => replyPage.getByLabel("Type your reply").inputValue()).toBe("I am");
  await replyPage.getByRole("button", { name: "Send", exact: true }).click();
  // Waits for the other player's answer, which proves that the message has arrived.
  await replyPage.getByText("Got it.").first().waitFor();
});
