import { existsSync, mkdtempSync, readFileSync } from "node:fs";
import { rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { chromium, type Page } from "playwright-core";
import { type App, desktopSize, phoneSize, startApp } from "../e2e/app.ts";
import { findChromium } from "../e2e/browser.ts";
import { controlGame } from "../e2e/game_control.ts";
import { createSlowConnection } from "../e2e/slow_connection.ts";
import { getMedian } from "./start.ts";

export const benchmarkTitle = "Dashboard";

const reloadCount = 7;
const settleMs = 4000;
const measurementCount = 31;
/** Number of ticks in one measurement, fewer than between two refreshes. */
const ticksPerMeasurement = 15;
const redrawWaitMs = 400;
const secondsBetweenDataRefreshes = 20;
/** Simulated time before the first measurement. At first, memory grows as caches fill and code is compiled. */
const simulatedWarmUpSeconds = 1800;
const simulatedDaySeconds = 8 * 3600;

const launchChromium = (args: string[] = []) => chromium.launch({ executablePath: findChromium(), args });

async function clickLocalGameKeyButton(page: Page) {
  await page.getByRole("button", { name: "Use the local game's key" }).click();
  await page.getByText("ZENDRA API USER LOADED").waitFor();
}

/** Returns the median ms from a reload to the first frame with the player's bars. */
async function measureReloadToBarsDurationText(page: Page): Promise<string> {
  await page.addInitScript(() => {
    const waitForBars = () => {
      if (document.querySelector(".p-slot:not([hidden]) .p-bar [role=meter]"))
        Object.assign(window, { barsAt: performance.now() });
      else requestAnimationFrame(waitForBars);
    };
    requestAnimationFrame(waitForBars);
  });
  // Waits until the first start has stored its data, which later starts read.
  await page.waitForTimeout(settleMs);
  const times: number[] = [];
  for (let i = 0; i < reloadCount; i++) {
    await page.reload();
    times.push((await (await page.waitForFunction(() => (window as { barsAt?: number }).barsAt)).jsonValue()) ?? 0);
    // Waits for slower requests to end, so that each reload begins at rest.
    await page.waitForTimeout(1000);
  }
  return `${getMedian(times).toFixed(0)} ms`;
}

async function measurePhoneReloadDurationText(): Promise<string> {
  // Starts the app in another browser first, because the measured browser needs the host's port as an argument.
  const hostBrowser = await launchChromium();
  const app = await startApp({ browserOrWebSocketUrl: hostBrowser, size: phoneSize });
  await clickLocalGameKeyButton(app.page);
  const slowConnection = await createSlowConnection(Number(new URL(app.url).port));
  const browser = await launchChromium([`--host-resolver-rules=MAP localhost 127.0.0.1:${slowConnection.port}`]);
  const page = await browser.newPage({ viewport: phoneSize, isMobile: true, hasTouch: true });
  const signInUrl = await app.createSignInUrl();
  await app.page.close();
  await page.goto(signInUrl);
  await page.locator(".p-bar").first().waitFor();
  const session = await page.context().newCDPSession(page);
  await session.send("Emulation.setCPUThrottlingRate", { rate: 4 });
  const time = await measureReloadToBarsDurationText(page);
  await browser.close();
  slowConnection.close();
  await app.end();
  await hostBrowser.close();
  return time;
}

/**
 * Replaces the worker that makes the client's ticker tick every second. The measurement triggers each tick and can set
 * the page's clock forward.
 */
async function replaceTickerWorker(page: Page) {
  await page.addInitScript(() => {
    const { now } = Date;
    let clockOffsetMs = 0;
    Date.now = () => now() + clockOffsetMs;
    window.Worker = class extends Worker {
      constructor(...args: ConstructorParameters<typeof Worker>) {
        super(...args);
        const triggerTick = () => this.dispatchEvent(new MessageEvent("message"));
        const simulateTicks = async (count: number) => {
          for (let i = 0; i < count; i++) {
            clockOffsetMs += 1000;
            triggerTick();
            await new Promise(requestAnimationFrame);
          }
          clockOffsetMs = 0;
        };
        Object.assign(window, { triggerTick, simulateTicks });
      }
    };
  });
}
declare const triggerTick: () => void;
declare const simulateTicks: (count: number) => Promise<void>;

/** Enters the API key, closes the dashboard's tour and opens the dashboard again with a ticker that we control. */
async function setUpDashboard({ page }: App) {
  await clickLocalGameKeyButton(page);
  await page.getByRole("link", { name: "Profile" }).click();
  await page.getByRole("dialog", { name: "Did you know?" }).getByRole("button", { name: "Close" }).click();
  await replaceTickerWorker(page);
  await page.reload();
  await page.locator(".p-bar").first().waitFor();
}

const moveGameClockToRefresh = ({ dataFolder }: App) =>
  controlGame(dataFolder, "clock", { step: secondsBetweenDataRefreshes });

async function triggerDashboardRefresh(app: App) {
  await moveGameClockToRefresh(app);
  await app.page.evaluate(() => triggerTick());
}

/**
 * Measures the main thread's processor time. Many measurements reduce the influence of other programs. Time that isn't
 * spent on the app's scripts and layout goes to painting and to the browser itself.
 */
async function measureMainThreadResultRows(app: App) {
  const { page } = app;
  const session = await page.context().newCDPSession(page);
  await session.send("Performance.enable", { timeDomain: "threadTicks" });
  const getBusyMs = async () => {
    const { metrics } = await session.send("Performance.getMetrics");
    const sumMetrics = (...names: string[]) =>
      metrics.reduce((all, { name, value }) => all + (names.includes(name) ? value * 1000 : 0), 0);
    return {
      total: sumMetrics("TaskDuration"),
      app: sumMetrics("ScriptDuration", "LayoutDuration", "RecalcStyleDuration"),
    };
  };
  const measureCosts = async (count: number, runAction: () => Promise<unknown>, prepare?: () => Promise<unknown>) => {
    const totalTimes: number[] = [];
    const appTimes: number[] = [];
    for (let i = 0; i < measurementCount; i++) {
      await prepare?.();
      const before = await getBusyMs();
      await runAction();
      const after = await getBusyMs();
      totalTimes.push((after.total - before.total) / count);
      appTimes.push((after.app - before.app) / count);
    }
    return { total: `${getMedian(totalTimes).toFixed(1)} ms`, app: `${getMedian(appTimes).toFixed(1)} ms` };
  };
  await page.waitForTimeout(settleMs);
  const tickCosts = await measureCosts(ticksPerMeasurement, () =>
    page.evaluate((count) => simulateTicks(count), ticksPerMeasurement),
  );
  const refreshCosts = await measureCosts(
    1,
    async () => {
      await page.evaluate(() => triggerTick());
      await page.waitForTimeout(redrawWaitMs);
    },
    // Not measured: sets the clock forward and lets the client draw the new time, which a real refresh doesn't include.
    async () => {
      await moveGameClockToRefresh(app);
      await page.waitForTimeout(redrawWaitMs);
    },
  );
  await session.detach();
  return [
    { what: "Main thread: one tick", value: tickCosts.total, aim: "under 2 ms" },
    { what: "of that the app's scripts and layout", value: tickCosts.app, aim: "" },
    { what: "Main thread: a refresh", value: refreshCosts.total, aim: "under 16 ms" },
    { what: "of that the app's scripts and layout", value: refreshCosts.app, aim: "" },
  ];
}

interface HostMemoryAndWrittenBytes {
  memoryBytes: number;
  writtenBytes: number;
}

/**
 * Simulates eight hours with the dashboard open. Returns by how much the memory of client and host grew, and how much
 * the host wrote to disk.
 */
async function measureDayMemoryGrowthAndWrites() {
  const folder = mkdtempSync(join(tmpdir(), "kuvo-day-"));
  const probeFile = join(folder, "probe.json");
  const { NODE_OPTIONS } = process.env;
  process.env.NODE_OPTIONS = `--import ${new URL("_host_probe.ts", import.meta.url)}`;
  process.env.KUVO_PROBE = probeFile;
  const browser = await launchChromium();
  const app = await startApp({ browserOrWebSocketUrl: browser, size: desktopSize });
  process.env.NODE_OPTIONS = NODE_OPTIONS ?? "";
  await setUpDashboard(app);
  const session = await app.page.context().newCDPSession(app.page);
  await session.send("Performance.enable");

  const measureUsage = async () => {
    await rm(probeFile, { force: true });
    process.kill(app.getHostPid() ?? 0, "SIGUSR2");
    while (!existsSync(probeFile)) await app.page.waitForTimeout(100);
    await app.page.waitForTimeout(100);
    const host = JSON.parse(readFileSync(probeFile, "utf8")) as HostMemoryAndWrittenBytes;
    await session.send("HeapProfiler.collectGarbage");
    const { metrics } = await session.send("Performance.getMetrics");
    const page = metrics.find(({ name }) => name === "JSHeapUsedSize")?.value ?? Number.NaN;
    return { host: host.memoryBytes, page, written: host.writtenBytes };
  };
  const simulateTime = async (seconds: number) => {
    for (let passedSeconds = 0; passedSeconds < seconds; passedSeconds += secondsBetweenDataRefreshes) {
      await triggerDashboardRefresh(app);
      await app.page.waitForTimeout(30);
    }
    await app.page.waitForTimeout(1000);
  };
  await simulateTime(simulatedWarmUpSeconds);
  const usageBefore = await measureUsage();
  await simulateTime(simulatedDaySeconds);
  const usageAfter = await measureUsage();
  await app.end();
  await browser.close();
  await rm(folder, { recursive: true });
  const formatGrowth = (key: keyof typeof usageBefore) =>
    `${((usageAfter[key] - usageBefore[key]) / 1e6).toFixed(1)} MB`;
  return { page: formatGrowth("page"), host: formatGrowth("host"), written: formatGrowth("written") };
}

export async function runBenchmarkAndGetResults() {
  const browser = await launchChromium();
  const app = await startApp({ browserOrWebSocketUrl: browser, size: desktopSize });
  await setUpDashboard(app);
  const mainThreadRows = await measureMainThreadResultRows(app);
  const time = await measureReloadToBarsDurationText(app.page);
  await app.end();
  await browser.close();
  const growth = await measureDayMemoryGrowthAndWrites();
  return [
    { what: "Reload to live bars, at the desk", value: time, aim: "under 1,000 ms" },
    {
      what: "the same with 40 ms round trip, 20 Mbit/s and a 4 times slower processor",
      value: await measurePhoneReloadDurationText(),
      aim: "under 2,500 ms",
    },
    ...mainThreadRows,
    { what: "Eight hours open: growth of the client", value: growth.page, aim: "under 10 MB with the host's" },
    { what: "the same: growth of the host", value: growth.host, aim: "" },
    { what: "the same: written to disk", value: growth.written, aim: "" },
  ];
}
