import { execFile } from "node:child_process";
import { mkdirSync, mkdtempSync, writeFileSync } from "node:fs";
import { readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { promisify } from "node:util";
import type { Page } from "playwright-core";
import { afterEach, beforeEach, expect, inject, test, vi } from "vitest";
import { startTestDesktop, type TestDesktop } from "../host/desktop/testing.ts";
import { HostConnection } from "../src/platform/host_connection.ts";
import type { Channel } from "../src/platform/notifications.ts";
import type { Platform } from "../src/platform/platform.ts";
import { type App, startApp } from "./app.ts";
import { controlGame } from "./game_control.ts";
import { finishedTours } from "./player.ts";

const open = `#!/bin/sh
echo "$1" >> "$(dirname "$0")/../opened"
`;

const channel: Channel = { id: "test", name: "test", description: "" };
const path = process.env.PATH;
let desk: string;
let desktop: TestDesktop;
let app: App;

beforeEach(async () => {
  desk = mkdtempSync(join(tmpdir(), "kuvo-desk-"));
  mkdirSync(join(desk, "bin"));
  for (const name of ["xdg-open", "open"]) writeFileSync(join(desk, "bin", name), open, { mode: 0o755 });
  process.env.PATH = `${join(desk, "bin")}:${path}`;
  desktop = await startTestDesktop(desk);
  app = await startApp({ browser: inject("browser"), settings: { kuvo_showCases: finishedTours } });
  await app.page.getByRole("button", { name: "Use the local game's key" }).click();
  await app.page.getByText("MaraQuill").first().waitFor();
});
afterEach(async () => {
  process.env.PATH = path;
  await app.end();
  await desktop.end();
  await rm(desk, { recursive: true, force: true });
});

/** Returns the addresses that were opened in the user's browser. */
const getOpenedAddresses = async () =>
  (await readFile(join(desk, "opened"), "utf8").catch(() => "")).split("\n").filter((line) => line !== "");
const getNotificationTitles = () => desktop.notifications.map(({ title }) => title);

/**
 * Closes the page and runs work through its platform interface, as the page itself would. Afterwards, no page is open.
 */
async function withPageClosed(page: Page, work: (platform: Platform) => Promise<void>) {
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
  const options = { url, requestToken: async () => token, tabId: "test", isOpenedByUser: true };
  const link = new HostConnection({ ...options, clientDevice: {} as never });
  // Takes over, as the host may not have noticed yet that the page is closed.
  link.state.listen((state) => state === "elsewhere" && link.takeOver());
  try {
    await work(await link.connect());
  } finally {
    link.close();
    vi.unstubAllGlobals();
  }
}

/** Closes the page and waits until the host has noticed. */
async function closeApp(page: Page) {
  await page.close();
  await new Promise((done) => setTimeout(done, 2000));
}

/** Taps the desktop notification with this title, and returns the page that opens. */
async function tapNotification(title: string): Promise<Page> {
  const before = (await getOpenedAddresses()).length;
  desktop.tapNotification(title);
  await vi.waitFor(async () => expect(await getOpenedAddresses()).toHaveLength(before + 1));
  const page = await app.context.newPage();
  // Other users of the machine can read this address, so it must contain no access code.
  const address = (await getOpenedAddresses()).at(-1)!;
  expect(address).toMatch(/^file:.*\.html$/);
  await page.goto(address);
  // Includes a hidden button, as a tap may open a dialog over the menu.
  await page.getByRole("button", { name: "Menu", includeHidden: true }).first().waitFor({ state: "attached" });
  return page;
}

test("delivers due notifications while the page is closed, and opens the right place for a tap once", async () => {
  await withPageClosed(app.page, async ({ notifications, alarms, settings }) => {
    await settings.put("kuvo_defaultBrowser", "external");
    const at = Date.now() + 1500;
    await notifications.schedule({ purpose: "test", id: 1, title: "Energy", body: "", payload: "energy", channel, at });
    await alarms.set({ id: "a", kind: "alarm", at, message: "Land", vibrate: true, silent: false });
  });
  const push = ["host/commands/push.ts", "Alerts stocks", "TCS rose", "--title", "Shares", "--data", app.folder];
  await promisify(execFile)(process.execPath, push, { cwd: resolve(import.meta.dirname, "..") });
  await vi.waitFor(() => expect(getNotificationTitles().sort()).toEqual(["Alarm", "Energy", "Shares"]));

  const stocks = await tapNotification("Shares");
  // The alarm rings until the user stops it, although no page was open when it began.
  await stocks.getByRole("button", { name: "Stop", includeHidden: true }).dispatchEvent("click");
  const update = stocks.getByRole("dialog", { name: "STOCK MARKET UPDATE!" });
  await update.getByText("TCS rose", { exact: true }).click();
  await update.getByRole("button", { name: "Close" }).click();
  await closeApp(stocks);

  const games: string[] = [];
  app.context.on("page", (page) => page.on("domcontentloaded", () => games.push(new URL(page.url()).pathname)));
  const energy = await tapNotification("Energy");
  const open = energy.getByRole("button", { name: "Open", exact: true });
  await vi.waitFor(
    async () => {
      // Confirms, as a browser that blocks popups asks first.
      if (await open.isVisible()) await open.click();
      expect(games).toContain("/gym.php");
    },
    { interval: 200 },
  );
  await closeApp(energy);

  const next = await app.context.newPage();
  await next.goto(await app.createAccessUrl());
  await next.getByRole("button", { name: "Menu", includeHidden: true }).first().waitFor({ state: "attached" });
  await next.waitForTimeout(1500);
  // The gym and the stock alert don't open a second time, and nothing else is waiting.
  expect(games.filter((path) => path !== "/")).toEqual(["/gym.php"]);
  expect(await next.getByRole("button", { name: "Open", exact: true }).count()).toBe(0);
  expect(await next.getByRole("dialog", { name: "Alarm" }).count()).toBe(0);
  expect(await next.getByRole("dialog", { name: "STOCK MARKET UPDATE!" }).count()).toBe(0);
  expect(await next.getByRole("button", { name: /^Notifications, / }).count()).toBe(0);
});

test("delivers notifications that were due while the host was down once, marked as late", async () => {
  await withPageClosed(app.page, async ({ notifications }) => {
    const at = Date.now() + 1000;
    await notifications.schedule({ purpose: "test", id: 1, title: "Travel", body: "", channel, at });
  });
  await app.killHost();
  await new Promise((done) => setTimeout(done, 12_000));
  expect(getNotificationTitles()).toEqual([]);
  await app.restartHost();
  await vi.waitFor(() => expect(getNotificationTitles()).toEqual(["Travel"]));
  await app.killHost("SIGTERM");

  await app.restartHost();
  const page = await app.context.newPage();
  await page.goto(await app.createAccessUrl());
  await page.getByRole("button", { name: "Notifications, 1 new" }).first().dispatchEvent("click");
  await page.getByRole("listitem").filter({ hasText: "Travel" }).getByText("Late").waitFor();
  expect(getNotificationTitles()).toEqual(["Travel"]);
});

test("follows a flight from take-off, reports the landing while the page is closed, and opens the game on a tap", async () => {
  const { page, folder } = app;
  await page.getByRole("button", { name: "Menu" }).locator("visible=true").first().click();
  await page.getByRole("link", { name: "Travel", exact: true }).click();
  await page.getByText("NO TRAVEL DETECTED").waitFor();
  await controlGame(folder, "player", { player: "MaraQuill", travel: "Mexico" });
  await page.getByText("Arriving in Mexico at:").waitFor();
  await page.getByRole("button", { name: "Set notification" }).click();
  await page.getByRole("button", { name: "Cancel notification" }).waitFor();
  await closeApp(page);
  await controlGame(folder, "clock", { step: 18 * 60 });
  await vi.waitFor(() => expect(getNotificationTitles()).toEqual(["ZENDRA TRAVEL"]));

  const back = await tapNotification("ZENDRA TRAVEL");
  await back.locator(".k-web:visible .k-title").getByText("Login", { exact: true }).waitFor();
});

test("opens the reply field for a chat message that came while the page was closed", async () => {
  const { page, folder } = app;
  await page.getByRole("button", { name: "Menu", exact: true }).first().click();
  await page.getByRole("link", { name: "Alerts" }).click();
  await page.getByRole("switch", { name: "Zendra chat messages" }).click();
  await page.getByRole("switch", { name: "Exclude faction messages" }).waitFor();
  await closeApp(page);
  const says = { text: "Who is in?" };
  await controlGame(folder, "player", { player: "InesCalloway", says });
  await vi.waitFor(() => expect(getNotificationTitles()).toContain("InesCalloway (faction)"));
  const answering = await tapNotification("InesCalloway (faction)");
  await answering.getByPlaceholder("Type your reply").fill("I am");
  await answering.getByRole("button", { name: "Send", exact: true }).click();
  // She answers, so the message has reached her.
  await answering.getByText("Got it.").first().waitFor();
});
