import { readdirSync, readFileSync } from "node:fs";
import { chromium } from "playwright-core";
import { createTestPlatform, type TestPlatform } from "../host/testing.ts";
import { findChromium } from "../host/web_view/executable.ts";
import { TestScreen, TestSite } from "../host/web_view/testing.ts";
import { createWebViewService } from "../host/web_view/web_views.ts";
import type { WebViews } from "../src/platform/web_views.ts";

export const benchmarkTitle = "Web views, the host's half";

const showViewRequest = { is: "show", view: 1, width: 412, height: 780, ratio: 2 } as const;
const viewSettings = {
  textZoom: 100,
  initialScale: 0,
  background: 0xffffffff,
  prefersDark: false,
  cache: true,
  agentSuffix: "",
  allowDownloads: true,
};
const gameOrigin = "http://www.game.test";
const wait = (ms: number) => new Promise((done) => setTimeout(done, ms));
const getMedian = (values: number[]) => [...values].sort((a, b) => a - b)[Math.floor(values.length / 2)] ?? 0;
const formatMs = (value: number) => `${value.toFixed(0)} ms`;

let testPlatform: TestPlatform;
let webViewService: WebViews;
let lastViewNumber = 0;

const waitForLoad = (id: string) =>
  new Promise<void>((done) => {
    const stop = testPlatform.on("webView", (event) => {
      if (event.viewId !== id || event.is !== "loadStop") return;
      stop();
      done();
    });
  });

async function openView(path: string) {
  const id = `view${++lastViewNumber}`;
  const loaded = waitForLoad(id);
  await webViewService.create(id, { url: gameOrigin + path, scripts: [], settings: viewSettings });
  await loaded;
  return id;
}

async function measureScrollFrameRateText(): Promise<string> {
  const id = await openView("/long");
  const screen = new TestScreen(testPlatform);
  screen.send({ ...showViewRequest, id });
  await wait(1000);
  screen.pictures = [];
  const start = performance.now();
  let y = 700;
  screen.send({ is: "touch", view: 1, type: "start", points: [{ id: 0, x: 200, y }] });
  while (performance.now() - start < 3000) {
    y = y > 100 ? y - 8 : 700;
    screen.send({ is: "touch", view: 1, type: "move", points: [{ id: 0, x: 200, y }] });
    await wait(15);
  }
  const rate = screen.pictures.length / ((performance.now() - start) / 1000);
  screen.send({ is: "touch", view: 1, type: "end", points: [] });
  screen.close();
  await webViewService.dispose(id);
  return `${rate.toFixed(0)} a second`;
}

/**
 * Returns the median ms from a tap to the first picture after the web page has changed. `delayMs`: delay of the
 * connection in each direction.
 */
async function measureAndFormatTapDelay(delayMs: number): Promise<string> {
  const id = await openView("/tap");
  const screen = new TestScreen(testPlatform, delayMs);
  screen.send({ ...showViewRequest, id });
  await wait(1500);
  const times: number[] = [];
  for (let i = 0; i < 25; i++) {
    const start = performance.now();
    const changed = new Promise<void>((done) => {
      screen.onPicture = done;
    });
    screen.tap(1, 200, 300);
    await changed;
    times.push(performance.now() - start);
    await wait(400);
  }
  screen.close();
  await webViewService.dispose(id);
  return formatMs(getMedian(times));
}

async function measureTabOpeningText(): Promise<string> {
  const times: number[] = [];
  for (let i = 0; i < 9; i++) {
    const start = performance.now();
    const id = await openView("/light");
    times.push(performance.now() - start);
    await webViewService.dispose(id);
  }
  return formatMs(getMedian(times));
}

/**
 * Returns the engine's memory in MB. Shared memory counts proportionally. Program files don't count: the system can
 * drop them, and other running Chromiums would distort the figure.
 */
function getEngineMemoryMb(): number {
  let kilobytes = 0;
  for (const id of readdirSync("/proc").filter((entry) => /^\d+$/.test(entry))) {
    try {
      if (!readFileSync(`/proc/${id}/cmdline`, "utf8").includes(testPlatform.folder)) continue;
      const parts = readFileSync(`/proc/${id}/smaps_rollup`, "utf8").matchAll(/^Pss_(?:Anon|Shmem):\s+(\d+)/gm);
      for (const [, size] of parts) kilobytes += Number(size);
    } catch {
      // Skips processes that have ended meanwhile.
    }
  }
  return kilobytes / 1024;
}

/** Returns the engine's memory with 1, 5 and 15 open tabs. */
async function measureEngineMemoryText(): Promise<string> {
  if (process.platform !== "linux") return "only on Linux";
  const sizes: string[] = [];
  const viewIds: string[] = [];
  for (const tabCount of [1, 5, 15]) {
    while (viewIds.length < tabCount) viewIds.push(await openView("/light"));
    await wait(2000);
    sizes.push(getEngineMemoryMb().toFixed(0));
  }
  for (const id of viewIds) await webViewService.dispose(id);
  return `${sizes.join(", ")} MB`;
}

/**
 * Loads a page with 200 images in a web view of the app and in plain Chromium. Returns both median durations and their
 * ratio.
 */
async function compareLoadingWithChromium(siteAddress: string): Promise<string> {
  const appTimes: number[] = [];
  const chromiumTimes: number[] = [];
  const browser = await chromium.launch({
    executablePath: findChromium("") ?? undefined,
    args: [`--host-resolver-rules=MAP www.game.test ${siteAddress}`],
  });
  const page = await browser.newPage();
  const id = await openView("/light");
  // Shows the view, because Chromium delays images in a tab that isn't visible.
  const screen = new TestScreen(testPlatform);
  screen.send({ ...showViewRequest, id });
  await wait(1000);
  for (let i = 0; i < 7; i++) {
    let start = performance.now();
    const loaded = waitForLoad(id);
    await webViewService.loadUrl(id, `${gameOrigin}/images?${i}`);
    await loaded;
    appTimes.push(performance.now() - start);
    start = performance.now();
    await page.goto(`${gameOrigin}/images?${i}`);
    chromiumTimes.push(performance.now() - start);
  }
  screen.close();
  await browser.close();
  const [appMedian, chromiumMedian] = [getMedian(appTimes), getMedian(chromiumTimes)];
  return `${formatMs(appMedian)} / ${formatMs(chromiumMedian)} = ${(appMedian / chromiumMedian).toFixed(2)}`;
}

export async function runBenchmarkAndGetResults() {
  const site = new TestSite();
  const paragraph = `<p>${"Some words that a page of the game may hold. ".repeat(12)}</p>`;
  const gifImage = Buffer.from("R0lGODlhAQABAIAAAP///wAAACH5BAAAAAAALAAAAAABAAEAAAICRAEAOw==", "base64");
  site.pages.set("/long", Array.from({ length: 150 }, (_, i) => `<h3>Part ${i}</h3>${paragraph}`).join(""));
  site.pages.set(
    "/light",
    `<title>Light</title><script>window.data = Array.from({ length: 60000 }, (_, i) => ({ i }))</script>${paragraph}`,
  );
  site.pages.set(
    "/tap",
    `<body style="height:700px" onclick="document.body.style.background = (window.n ^= 1) ? 'tan' : 'white'">${paragraph}`,
  );
  for (let i = 0; i < 7; i++) {
    const all = Array.from({ length: 200 }, (_, n) => `<img src="/i${i}-${n}">`);
    site.pages.set(`/images?${i}`, all.join(""));
    for (let n = 0; n < 200; n++)
      site.pages.set(`/i${i}-${n}`, { headers: { "content-type": "image/gif" }, body: gifImage });
  }
  const siteAddress = await site.startAndGetAddress();
  testPlatform = await createTestPlatform({
    changeConfig: (config) => ({
      ...config,
      addressesByHostName: { "www.game.test": siteAddress },
      client: { ...config.client, gameSite: gameOrigin },
    }),
  });
  webViewService = createWebViewService(testPlatform.context);
  await webViewService.prewarm();
  const results = [
    { what: "Pictures while scrolling, at ratio 2", value: await measureScrollFrameRateText(), aim: "55 or more" },
    { what: "Tap to changed picture, median", value: await measureAndFormatTapDelay(0), aim: "60 ms" },
    { what: "The same with 40 ms round trip", value: await measureAndFormatTapDelay(20), aim: "150 ms" },
    { what: "A new tab, until its page is loaded", value: await measureTabOpeningText(), aim: "250 ms" },
    {
      what: "Own memory with 1, 5 and 15 tabs",
      value: await measureEngineMemoryText(),
      aim: "279, 390, 625 MB with program files",
    },
    {
      what: "A page of 200 images against plain Chromium",
      value: await compareLoadingWithChromium(siteAddress),
      aim: "within 1.3 times",
    },
  ];
  await testPlatform.end();
  site.close();
  return results;
}
