import { chromium, type Page } from "playwright-core";
import { phoneSize } from "../e2e/app.ts";
import { findChromium } from "../e2e/browser.ts";
import { Fingers, type Point } from "../e2e/fingers.ts";
import { Player } from "../e2e/player.ts";
import { createSlowConnection } from "../e2e/slow_connection.ts";
import { getMedian } from "./start.ts";

export const benchmarkTitle = "Playing in the browser";

const wait = (ms: number) => new Promise((done) => setTimeout(done, ms));

/**
 * Returns a list of the times at which the client draws a picture of a web page. The list keeps growing. Connections
 * that are already open don't count, so reload the page afterwards.
 */
function trackPictureDrawTimes(page: Page): number[] {
  const drawTimes: number[] = [];
  page.on("websocket", (webSocket) => {
    webSocket.on("framesent", ({ payload }) => {
      if (String(payload).startsWith('{"is":"drawn"')) drawTimes.push(performance.now());
    });
  });
  return drawTimes;
}

/**
 * Scrolls with sixty moves a second, as a touch screen reports them. Waiting for each response would halve the rate.
 */
async function scrollByTouch(fingers: Fingers, from: Point, to: Point) {
  const steps = 30;
  const start = performance.now();
  const sentTouches = [fingers.sendTouchEvent("touchStart", from)];
  for (let step = 1; step <= steps; step++) {
    await wait(Math.max(start + (step * 1000) / 60 - performance.now(), 0));
    const fraction = step / steps;
    sentTouches.push(
      fingers.sendTouchEvent("touchMove", {
        x: from.x + (to.x - from.x) * fraction,
        y: from.y + (to.y - from.y) * fraction,
      }),
    );
  }
  await Promise.all([...sentTouches, fingers.sendTouchEvent("touchEnd")]);
}

/** Waits until the web page is at rest, runs an action, and returns the ms until the client draws the next picture. */
async function measureActionToPictureMs(drawTimes: number[], runAction: () => Promise<unknown>): Promise<number> {
  await wait(700);
  drawTimes.length = 0;
  const start = performance.now();
  await runAction();
  while (drawTimes.length === 0 && performance.now() - start < 5000) await wait(1);
  return (drawTimes[0] ?? Number.POSITIVE_INFINITY) - start;
}

/** Opens and closes a message on the game's web page by taps. Returns the median delay until the next picture. */
async function measureAndFormatTapDelay(player: Player, fingers: Fingers, drawTimes: number[]) {
  const messagePoint = await player.referenceBrowser.getWebElementPointInApp("summary", "messages.php");
  const times: number[] = [];
  // Releases the finger without waiting for a response.
  const tapMessage = () =>
    Promise.all([fingers.sendTouchEvent("touchStart", messagePoint), fingers.sendTouchEvent("touchEnd")]);
  for (let n = 0; n < 15; n++) times.push(await measureActionToPictureMs(drawTimes, tapMessage));
  return `${getMedian(times).toFixed(0)} ms`;
}

/**
 * Measures taps on a phone with a slow connection. Closes the player's page first, as only one client can be active.
 */
async function measureSlowConnectionTapDelayText(player: Player) {
  const slowConnection = await createSlowConnection(Number(new URL(player.app.url).port));
  const browser = await chromium.launch({
    executablePath: findChromium(),
    args: [`--host-resolver-rules=MAP localhost 127.0.0.1:${slowConnection.port}`],
  });
  try {
    const page = await browser.newPage({ viewport: phoneSize, isMobile: true, hasTouch: true, deviceScaleFactor: 2 });
    const drawTimes = trackPictureDrawTimes(page);
    await player.page.close();
    await page.goto(await player.app.createSignInUrl());
    await page.getByRole("button", { name: "Browser", exact: true }).click();
    await page.locator(".k-title").getByText("Messages").waitFor();
    return await measureAndFormatTapDelay(player, await Fingers.create(page), drawTimes);
  } finally {
    await browser.close();
    slowConnection.close();
  }
}

export async function runBenchmarkAndGetResults() {
  const browser = await chromium.launch({ executablePath: findChromium() });
  const player = await Player.start({ browserOrWebSocketUrl: browser, settings: { kuvo_excessTabsAlerted: true } });
  try {
    const { page, fingers } = player;
    const drawTimes = trackPictureDrawTimes(page);
    await page.reload();
    await player.getButton("Browser").click();
    await player.waitForTitle("Home");

    await player.followGameMenuLink("City");
    await player.tapWebPageElement('main a:text-is("Newspaper")', "city.php");
    await player.waitForTitle("Newspaper");
    await wait(700);
    drawTimes.length = 0;
    const start = performance.now();
    for (let n = 0; n < 4; n++) {
      await scrollByTouch(fingers, { x: 206, y: 700 }, { x: 206, y: 200 });
      await scrollByTouch(fingers, { x: 206, y: 200 }, { x: 206, y: 700 });
    }
    const picturesPerSecond = (drawTimes.length * 1000) / (performance.now() - start);

    const newTabTimes: number[] = [];
    for (let n = 0; n < 7; n++)
      newTabTimes.push(await measureActionToPictureMs(drawTimes, () => player.getButton("New tab").click()));

    await page.getByRole("button", { name: /Main tab/ }).click();
    await player.waitForTitle("Newspaper");
    await player.referenceBrowser.page.goto(`${player.referenceBrowser.siteUrl}/newspaper.php`);
    await player.followGameMenuLink("Messages");
    const tapDelay = await measureAndFormatTapDelay(player, fingers, drawTimes);
    const slowTapDelay = await measureSlowConnectionTapDelayText(player);

    return [
      { what: "Pictures while scrolling", value: `${picturesPerSecond.toFixed(0)} a second`, aim: "55 a second" },
      { what: "A tap to the changed picture", value: tapDelay, aim: "60 ms" },
      { what: "The same on a connection with 40 ms round trip", value: slowTapDelay, aim: "150 ms" },
      { what: "A new tab", value: `${getMedian(newTabTimes).toFixed(0)} ms`, aim: "250 ms" },
    ];
  } finally {
    await player.end();
    await browser.close();
  }
}
