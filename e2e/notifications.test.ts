import { execFile } from "node:child_process";
import { mkdirSync, mkdtempSync, writeFileSync } from "node:fs";
import { readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { promisify } from "node:util";
import type { Page } from "playwright-core";
import { afterEach, beforeEach, expect, inject, test, vi } from "vitest";
import { startDesktop, type TestDesktop } from "../host/desktop/testing.ts";
import type { Channel } from "../src/platform/notifications.ts";
import { PageLink } from "../src/platform/page_link.ts";
import type { Platform } from "../src/platform/platform.ts";
import { type App, startApp } from "./app.ts";
import { game } from "./game.ts";
import { toursSeen } from "./player.ts";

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
  desktop = await startDesktop(desk);
  app = await startApp({ browser: inject("browser"), settings: { kuvo_showCases: toursSeen } });
  await app.page.getByRole("button", { name: "Use the local game's key" }).click();
  await app.page.getByText("MaraQuill").first().waitFor();
});
afterEach(async () => {
  process.env.PATH = path;
  await app.end();
  await desktop.end();
  await rm(desk, { recursive: true, force: true });
});

/** Addresses that the player's browser was given. */
const opened = async () =>
  (await readFile(join(desk, "opened"), "utf8").catch(() => "")).split("\n").filter((line) => line !== "");
const notices = () => desktop.notices.map(({ title }) => title);

/** Closes the page and does something with its port, as the page would have; then no page is open. */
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
  const options = { url, token, askForToken: async () => token, tab: "test", opened: true };
  const link = new PageLink({ ...options, hand: {} as never });
  // The host may not have noticed yet that the page is gone.
  link.state.listen((state) => state === "elsewhere" && link.takeOver());
  try {
    await work(await link.connect());
  } finally {
    link.close();
    vi.unstubAllGlobals();
  }
}

/** Closes the page and gives the host the moment that it needs to notice. */
async function closeApp(page: Page) {
  await page.close();
  await new Promise((done) => setTimeout(done, 2000));
}

/** The player taps the desktop's notice with that title; the page that opens. */
async function tap(title: string): Promise<Page> {
  const before = (await opened()).length;
  desktop.tap(title);
  await vi.waitFor(async () => expect(await opened()).toHaveLength(before + 1));
  const page = await app.context.newPage();
  // Other users of the machine can read this: it must not let them in.
  const address = (await opened()).at(-1)!;
  expect(address).toMatch(/^file:.*\.html$/);
  await page.goto(address);
  // What the tap leads to may be a dialog over it.
  await page.getByRole("button", { name: "Menu", includeHidden: true }).first().waitFor({ state: "attached" });
  return page;
}

test("with the page closed, what is due arrives, and a tap leads to its place once", async () => {
  await withPageClosed(app.page, async ({ notifications, alarms, settings }) => {
    await settings.put("kuvo_defaultBrowser", "external");
    const at = Date.now() + 1500;
    await notifications.schedule({ purpose: "test", id: 1, title: "Energy", body: "", payload: "energy", channel, at });
    await alarms.set({ id: "a", kind: "alarm", at, message: "Land", vibrate: true, silent: false });
  });
  const push = ["host/commands/push.ts", "Alerts stocks", "TCS rose", "--title", "Shares", "--data", app.folder];
  await promisify(execFile)(process.execPath, push, { cwd: resolve(import.meta.dirname, "..") });
  await vi.waitFor(() => expect(notices().sort()).toEqual(["Alarm", "Energy", "Shares"]));

  const stocks = await tap("Shares");
  // It rings until somebody stops it, though nobody had the app open at its moment.
  await stocks.getByRole("button", { name: "Stop", includeHidden: true }).dispatchEvent("click");
  const update = stocks.getByRole("dialog", { name: "STOCK MARKET UPDATE!" });
  await update.getByText("TCS rose", { exact: true }).click();
  await update.getByRole("button", { name: "Close" }).click();
  await closeApp(stocks);

  const games: string[] = [];
  app.context.on("page", (page) => page.on("domcontentloaded", () => games.push(new URL(page.url()).pathname)));
  const energy = await tap("Energy");
  const open = energy.getByRole("button", { name: "Open", exact: true });
  await vi.waitFor(
    async () => {
      // Only a browser that lets no page open another by itself asks first.
      if (await open.isVisible()) await open.click();
      expect(games).toContain("/gym.php");
    },
    { interval: 200 },
  );
  await closeApp(energy);

  const next = await app.context.newPage();
  await next.goto(await app.wayIn());
  await next.getByRole("button", { name: "Menu", includeHidden: true }).first().waitFor({ state: "attached" });
  await next.waitForTimeout(1500);
  // Neither the gym nor the stock alert comes again, and nothing waits any longer.
  expect(games.filter((path) => path !== "/")).toEqual(["/gym.php"]);
  expect(await next.getByRole("button", { name: "Open", exact: true }).count()).toBe(0);
  expect(await next.getByRole("dialog", { name: "Alarm" }).count()).toBe(0);
  expect(await next.getByRole("dialog", { name: "STOCK MARKET UPDATE!" }).count()).toBe(0);
  expect(await next.getByRole("button", { name: /^Notifications, / }).count()).toBe(0);
});

test("what came due while the host was down is delivered once, marked late", async () => {
  await withPageClosed(app.page, async ({ notifications }) => {
    const at = Date.now() + 1000;
    await notifications.schedule({ purpose: "test", id: 1, title: "Travel", body: "", channel, at });
  });
  await app.kill();
  await new Promise((done) => setTimeout(done, 12_000));
  expect(notices()).toEqual([]);
  await app.start();
  await vi.waitFor(() => expect(notices()).toEqual(["Travel"]));
  await app.kill("SIGTERM");

  await app.start();
  const page = await app.context.newPage();
  await page.goto(await app.wayIn());
  await page.getByRole("button", { name: "Notifications, 1 new" }).first().dispatchEvent("click");
  await page.getByRole("listitem").filter({ hasText: "Travel" }).getByText("Late").waitFor();
  expect(notices()).toEqual(["Travel"]);
});

test("a flight is followed from take-off on; its landing is told with the page closed, and a tap opens the game", async () => {
  const { page, folder } = app;
  await page.getByRole("button", { name: "Menu" }).locator("visible=true").first().click();
  await page.getByRole("link", { name: "Travel", exact: true }).click();
  await page.getByText("NO TRAVEL DETECTED").waitFor();
  await game(folder, "player", { player: "MaraQuill", travel: "Mexico" });
  await page.getByText("Arriving in Mexico at:").waitFor();
  await page.getByRole("button", { name: "Set notification" }).click();
  await page.getByRole("button", { name: "Cancel notification" }).waitFor();
  await closeApp(page);
  await game(folder, "clock", { step: 18 * 60 });
  await vi.waitFor(() => expect(notices()).toEqual(["ZENDRA TRAVEL"]));

  const back = await tap("ZENDRA TRAVEL");
  await back.locator(".k-web:visible .k-title").getByText("Login", { exact: true }).waitFor();
});

test("a chat message that comes with the page closed is answered after a tap on it", async () => {
  const { page, folder } = app;
  await page.getByRole("button", { name: "Menu", exact: true }).first().click();
  await page.getByRole("link", { name: "Alerts" }).click();
  await page.getByRole("switch", { name: "Zendra chat messages" }).click();
  await page.getByRole("switch", { name: "Exclude faction messages" }).waitFor();
  await closeApp(page);
  const says = { text: "Who is in?" };
  await game(folder, "player", { player: "InesCalloway", says });
  await vi.waitFor(() => expect(notices()).toContain("InesCalloway (faction)"));
  const answering = await tap("InesCalloway (faction)");
  await answering.getByPlaceholder("Type your reply").fill("I am");
  await answering.getByRole("button", { name: "Send", exact: true }).click();
  // She thanks for it: it has reached her.
  await answering.getByText("Got it.").first().waitFor();
});
