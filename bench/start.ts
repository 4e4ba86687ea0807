/*
 * Measures what it costs to start the app and to leave it open: the time from a reload to the
 * header, the idle host's processor and memory use, and the size of the first scripts. The desktop
 * run and the phone run each start their own app and end it, one after the other, so they don't
 * compete for the processor. Host figures come from /proc and therefore need Linux, and script
 * sizes come from the built client in the dist folder. The median function also serves other
 * benchmarks.
 */
import { readdirSync, readFileSync } from "node:fs";
import { join, resolve } from "node:path";
import { brotliCompressSync } from "node:zlib";
import { type Browser, chromium, type Page } from "playwright-core";
import { type App, desktopSize, phoneSize, startApp } from "../e2e/app.ts";
import { findChromium } from "../e2e/browser.ts";
import { createSlowConnection } from "../e2e/slow_connection.ts";

export const benchmarkTitle = "Start";

const distFolder = resolve(import.meta.dirname, "../dist");
const reloadCount = 9;
const idleMeasurementMs = 10_000;
/** Time to wait before the measurement, until the first run has loaded and stored what later runs reuse. */
const firstRunWaitMs = 6000;

/**
 * Sorts a copy, so the caller's list keeps its order. For an even count it takes the upper middle
 * value: 40, 10, 30, 20 gives 30. An empty list gives 0.
 */
export const getMedian = (values: number[]) => [...values].sort((a, b) => a - b)[Math.floor(values.length / 2)] ?? 0;

/** Returns the median ms from a reload to the first frame with the app's header. */
async function measureReloadToHeaderDurationText(page: Page): Promise<string> {
  await page.waitForTimeout(firstRunWaitMs);
  // An init script runs in every later load before the page's own scripts, so each reload starts
  // with a new window and sets its own time.
  await page.addInitScript(() => {
    const waitForHeader = () => {
      // performance.now() counts from the start of the navigation, so this value is already the
      // duration since the reload.
      if (document.querySelector("header.k-bar")) Object.assign(window, { frameAt: performance.now() });
      else requestAnimationFrame(waitForHeader);
    };
    requestAnimationFrame(waitForHeader);
  });
  const times: number[] = [];
  for (let i = 0; i < reloadCount; i++) {
    await page.reload();
    // Waits until the page has set its time. The value was taken within the page, so the delay of
    // this polling doesn't add to it.
    times.push((await (await page.waitForFunction(() => (window as { frameAt?: number }).frameAt)).jsonValue()) ?? 0);
  }
  return `${getMedian(times).toFixed(0)} ms`;
}

const launchChromium = (args: string[] = []): Promise<Browser> =>
  chromium.launch({ executablePath: findChromium(), args });

async function measureReloadTimeAndIdleResources() {
  const browser = await launchChromium();
  const app = await startApp({ browserOrWebSocketUrl: browser, size: desktopSize });
  const time = await measureReloadToHeaderDurationText(app.page);
  // Uses the same app after its reloads, so the host has already served several page loads before
  // it is measured at rest.
  const idleCost = await measureIdleHostCpuAndMemory(app);
  await app.end();
  await browser.close();
  return { time, ...idleCost };
}

async function measurePhoneReloadDurationText() {
  // Starts the app in another browser first, because the measured browser needs the host's port as an argument.
  const hostBrowser = await launchChromium();
  const app = await startApp({ browserOrWebSocketUrl: hostBrowser, size: phoneSize });
  const slowConnection = await createSlowConnection(Number(new URL(app.url).port));
  // Sends requests for localhost to the slow connection's port. The address in the page stays the
  // same, so the app sees its usual origin.
  const browser = await launchChromium([`--host-resolver-rules=MAP localhost 127.0.0.1:${slowConnection.port}`]);
  const page = await browser.newPage({ viewport: phoneSize, isMobile: true, hasTouch: true });
  const devToolsSession = await page.context().newCDPSession(page);
  await app.page.close();
  // This browser shares no cookies with the first one, so it has to sign in itself.
  await page.goto(await app.createSignInUrl());
  await page.locator("header.k-bar").waitFor();
  // Slows the processor only after the sign-in. The rate then holds for all measured reloads.
  await devToolsSession.send("Emulation.setCPUThrottlingRate", { rate: 4 });
  const time = await measureReloadToHeaderDurationText(page);
  await browser.close();
  slowConnection.close();
  await app.end();
  await hostBrowser.close();
  return time;
}

/** Measures the host's processor and memory use while the app is open and nobody uses it. */
async function measureIdleHostCpuAndMemory({ page, getHostPid }: App) {
  await page.locator("header.k-bar").waitFor();
  // Lets the work of loading fade out, so that it isn't counted as idle use.
  await page.waitForTimeout(5000);
  const getCpuTicks = () => {
    const fields = readFileSync(`/proc/${getHostPid()}/stat`, "utf8").split(" ");
    // These two fields are the ticks spent in user mode and in the kernel. Their positions hold as
    // long as the process name, an earlier field, contains no space.
    return Number(fields[13]) + Number(fields[14]);
  };
  const ticksBefore = getCpuTicks();
  await page.waitForTimeout(idleMeasurementMs);
  // A tick is 10 ms at Linux's usual 100 per second. 20 ticks are 200 ms of 10,000, which is 0.02
  // and is shown as 2.0 %.
  const cpuShare = ((getCpuTicks() - ticksBefore) * 10) / idleMeasurementMs;
  const memory = /VmRSS:\s+(\d+)/.exec(readFileSync(`/proc/${getHostPid()}/status`, "utf8"))?.[1];
  return { processor: `${(cpuShare * 100).toFixed(1)} %`, memory: `${(Number(memory) / 1000).toFixed(0)} MB` };
}

/** Returns the compressed size of all scripts that the client loads at its start. */
function formatCompressedStartScriptsSize(): string {
  // Removes the links to scripts that are only loaded later.
  const html = readFileSync(join(distFolder, "index.html"), "utf8").replaceAll(/<link rel="ahead"[^>]*>/g, "");
  // Counts a script if its file name still occurs in the page after the links above are removed.
  const files = readdirSync(join(distFolder, "assets")).filter((file) => file.endsWith(".js") && html.includes(file));
  // Compresses each file by itself, as separate downloads would be.
  const bytes = files.map((file) => brotliCompressSync(readFileSync(join(distFolder, "assets", file))).length);
  return `${(bytes.reduce((sum, one) => sum + one, 0) / 1000).toFixed(0)} kB`;
}

export async function runBenchmarkAndGetResults() {
  const { time, processor, memory } = await measureReloadTimeAndIdleResources();
  return [
    { what: "Reload to the frame, at the desk", value: time, aim: "under 500 ms" },
    {
      what: "the same with 40 ms round trip, 20 Mbit/s and a 4 times slower processor",
      value: await measurePhoneReloadDurationText(),
      aim: "under 1,500 ms",
    },
    { what: "First scripts, compressed", value: formatCompressedStartScriptsSize(), aim: "under 250 kB" },
    { what: "Idle host with the frame open: processor", value: processor, aim: "under 1 % of a core" },
    { what: "the same: memory", value: memory, aim: "under 120 MB" },
  ];
}
