import { existsSync, mkdtempSync, readFileSync } from "node:fs";
import { rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { chromium, type Page } from "playwright-core";
import { type App, desk, phone, startApp } from "../e2e/app.ts";
import { findChromium } from "../e2e/browser.ts";
import { game } from "../e2e/game.ts";
import { slowLine } from "../e2e/slow_line.ts";
import { middle } from "./start.ts";

export const name = "Dashboard";

const reloads = 7;
const settleMs = 4000;
const rounds = 31;
/** Fewer than lie between two refreshes. */
const ticksAtOnce = 15;
const restMs = 400;
const refreshSeconds = 20;
/** What the first minutes take in is no growth: caches fill, code is compiled. */
const warmUpSeconds = 1800;
const daySeconds = 8 * 3600;

const launch = (args: string[] = []) => chromium.launch({ executablePath: findChromium(), args });

async function enterKey(page: Page) {
  await page.getByRole("button", { name: "Use the local game's key" }).click();
  await page.getByText("ZENDRA API USER LOADED").waitFor();
}

/** From the reload to the first picture with the player's bars on it. */
async function reloadToBars(page: Page): Promise<string> {
  await page.addInitScript(() => {
    const look = () => {
      if (document.querySelector(".p-slot:not([hidden]) .p-bar [role=meter]"))
        Object.assign(window, { barsAt: performance.now() });
      else requestAnimationFrame(look);
    };
    requestAnimationFrame(look);
  });
  // An installation's first starts still store what later ones find.
  await page.waitForTimeout(settleMs);
  const times: number[] = [];
  for (let i = 0; i < reloads; i++) {
    await page.reload();
    times.push((await (await page.waitForFunction(() => (window as { barsAt?: number }).barsAt)).jsonValue()) ?? 0);
    // The slower readings end: each reload starts from rest, as the player's does.
    await page.waitForTimeout(1000);
  }
  return `${middle(times).toFixed(0)} ms`;
}

async function onThePhone(): Promise<string> {
  // The address must be known before the browser starts, so the host starts with a browser that is not measured.
  const first = await launch();
  const app = await startApp({ browser: first, size: phone });
  await enterKey(app.page);
  const line = await slowLine(Number(new URL(app.url).port));
  const browser = await launch([`--host-resolver-rules=MAP localhost 127.0.0.1:${line.port}`]);
  const page = await browser.newPage({ viewport: phone, isMobile: true, hasTouch: true });
  const way = await app.wayIn();
  await app.page.close();
  await page.goto(way);
  await page.locator(".p-bar").first().waitFor();
  const session = await page.context().newCDPSession(page);
  await session.send("Emulation.setCPUThrottlingRate", { rate: 4 });
  const time = await reloadToBars(page);
  await browser.close();
  line.close();
  await app.end();
  await first.close();
  return time;
}

/** The page's heartbeat, a worker, beats when the measurement says so, and its clock can be set forward. */
async function takeHeartbeat(page: Page) {
  await page.addInitScript(() => {
    const { now } = Date;
    let ahead = 0;
    Date.now = () => now() + ahead;
    window.Worker = class extends Worker {
      constructor(...args: ConstructorParameters<typeof Worker>) {
        super(...args);
        const beat = () => this.dispatchEvent(new MessageEvent("message"));
        const tick = async (count: number) => {
          for (let i = 0; i < count; i++) {
            ahead += 1000;
            beat();
            await new Promise(requestAnimationFrame);
          }
          ahead = 0;
        };
        Object.assign(window, { beat, tick });
      }
    };
  });
}
declare const beat: () => void;
declare const tick: (count: number) => Promise<void>;

/** The dashboard as it is when the player has been there before. */
async function openDashboard({ page }: App) {
  await enterKey(page);
  await page.getByRole("link", { name: "Profile" }).click();
  await page.getByRole("dialog", { name: "Did you know?" }).getByRole("button", { name: "Close" }).click();
  await takeHeartbeat(page);
  await page.reload();
  await page.locator(".p-bar").first().waitFor();
}

const nextRefresh = ({ folder }: App) => game(folder, "clock", { step: refreshSeconds });

async function refresh(app: App) {
  await nextRefresh(app);
  await app.page.evaluate(() => beat());
}

/**
 * By the processor's time of the thread, many in a row, so that other programs disturb it little. What isn't the app's
 * scripts and layout is painting and the browser's own upkeep.
 */
async function mainThread(app: App) {
  const { page } = app;
  const session = await page.context().newCDPSession(page);
  await session.send("Performance.enable", { timeDomain: "threadTicks" });
  const busyMs = async () => {
    const { metrics } = await session.send("Performance.getMetrics");
    const sum = (...names: string[]) =>
      metrics.reduce((all, { name, value }) => all + (names.includes(name) ? value * 1000 : 0), 0);
    return { all: sum("TaskDuration"), own: sum("ScriptDuration", "LayoutDuration", "RecalcStyleDuration") };
  };
  const costs = async (count: number, work: () => Promise<unknown>, prepare?: () => Promise<unknown>) => {
    const all: number[] = [];
    const own: number[] = [];
    for (let i = 0; i < rounds; i++) {
      await prepare?.();
      const before = await busyMs();
      await work();
      const after = await busyMs();
      all.push((after.all - before.all) / count);
      own.push((after.own - before.own) / count);
    }
    return { all: `${middle(all).toFixed(1)} ms`, own: `${middle(own).toFixed(1)} ms` };
  };
  await page.waitForTimeout(settleMs);
  const ticked = await costs(ticksAtOnce, () => page.evaluate((count) => tick(count), ticksAtOnce));
  const refreshed = await costs(
    1,
    async () => {
      await page.evaluate(() => beat());
      await page.waitForTimeout(restMs);
    },
    // No player's clock jumps: what the page draws for that is no part of it.
    async () => {
      await nextRefresh(app);
      await page.waitForTimeout(restMs);
    },
  );
  await session.detach();
  return [
    { what: "Main thread: one tick", value: ticked.all, aim: "under 2 ms" },
    { what: "of that the app's scripts and layout", value: ticked.own, aim: "" },
    { what: "Main thread: a refresh", value: refreshed.all, aim: "under 16 ms" },
    { what: "of that the app's scripts and layout", value: refreshed.own, aim: "" },
  ];
}

interface Probe {
  memory: number;
  written: number;
}

/** How page and host grow while the page lies open all day, and what that writes to disk. */
async function longDay() {
  const folder = mkdtempSync(join(tmpdir(), "kuvo-day-"));
  const probed = join(folder, "probe.json");
  const { NODE_OPTIONS } = process.env;
  process.env.NODE_OPTIONS = `--import ${new URL("_host_probe.ts", import.meta.url)}`;
  process.env.KUVO_PROBE = probed;
  const browser = await launch();
  const app = await startApp({ browser, size: desk });
  process.env.NODE_OPTIONS = NODE_OPTIONS ?? "";
  await openDashboard(app);
  const session = await app.page.context().newCDPSession(app.page);
  await session.send("Performance.enable");

  const look = async () => {
    await rm(probed, { force: true });
    process.kill(app.pid() ?? 0, "SIGUSR2");
    while (!existsSync(probed)) await app.page.waitForTimeout(100);
    await app.page.waitForTimeout(100);
    const host = JSON.parse(readFileSync(probed, "utf8")) as Probe;
    await session.send("HeapProfiler.collectGarbage");
    const { metrics } = await session.send("Performance.getMetrics");
    const page = metrics.find(({ name }) => name === "JSHeapUsedSize")?.value ?? Number.NaN;
    return { host: host.memory, page, written: host.written };
  };
  const pass = async (seconds: number) => {
    for (let gone = 0; gone < seconds; gone += refreshSeconds) {
      await refresh(app);
      await app.page.waitForTimeout(30);
    }
    await app.page.waitForTimeout(1000);
  };
  await pass(warmUpSeconds);
  const before = await look();
  await pass(daySeconds);
  const after = await look();
  await app.end();
  await browser.close();
  await rm(folder, { recursive: true });
  const grown = (what: keyof typeof before) => `${((after[what] - before[what]) / 1e6).toFixed(1)} MB`;
  return { page: grown("page"), host: grown("host"), written: grown("written") };
}

export async function run() {
  const browser = await launch();
  const app = await startApp({ browser, size: desk });
  await openDashboard(app);
  const busy = await mainThread(app);
  const time = await reloadToBars(app.page);
  await app.end();
  await browser.close();
  const day = await longDay();
  return [
    { what: "Reload to live bars, at the desk", value: time, aim: "under 1,000 ms" },
    {
      what: "the same with 40 ms round trip, 20 Mbit/s and a 4 times slower processor",
      value: await onThePhone(),
      aim: "under 2,500 ms",
    },
    ...busy,
    { what: "Eight hours open: growth of the page", value: day.page, aim: "under 10 MB with the host's" },
    { what: "the same: growth of the host", value: day.host, aim: "" },
    { what: "the same: written to disk", value: day.written, aim: "" },
  ];
}
