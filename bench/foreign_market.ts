import { type Browser, chromium, type Page } from "playwright-core";
import { phoneSize, startApp } from "../e2e/app.ts";
import { findChromium } from "../e2e/browser.ts";
import { controlGame } from "../e2e/game_control.ts";
import { finishedTourIds } from "../e2e/player.ts";
import { readLastGamePort } from "../host/local_game.ts";
import { countriesAndHomeCity } from "../src/models/travel/country_name.ts";
import { measureResponseToCardsMs, recordTimingsFromNextLoad, takeInputDelays } from "./_timings.ts";
import { getMedian } from "./start.ts";

export const benchmarkTitle = "The foreign market: 200 stocks on a phone, its processor four times slower";

const visitCount = 7;
const settleMs = 2000;
const itemsPerCountry = 20;

/** Reports the stocks of ten countries, with 20 items each, to the market's service, as players do. */
async function fillMarket(folder: string) {
  const importUrl = `http://127.0.0.1:${await readLastGamePort(folder)}/services/ovik/api/v1/travel/import/`;
  const items = Array.from({ length: itemsPerCountry }, (_, n) => ({
    id: n * 8 + 1,
    quantity: n * 100,
    cost: 500 + n,
  }));
  for (const [, country] of countriesAndHomeCity.slice(0, 200 / itemsPerCountry)) {
    await fetch(importUrl, { method: "POST", body: JSON.stringify({ country, items }) });
  }
}

/** Clicks each button. Returns the delays in ms until the list has changed. */
async function measureClickDelays(page: Page, buttonNames: readonly string[], beforeTap = async () => {}) {
  const allDelays: number[] = [];
  for (const name of buttonNames) {
    await beforeTap();
    await page.waitForTimeout(500);
    await takeInputDelays(page);
    await page
      .getByRole("menuitemradio", { name })
      .or(page.getByRole("button", { name, exact: true }))
      .click();
    await page.waitForTimeout(500);
    allDelays.push(...(await takeInputDelays(page)));
  }
  return allDelays;
}

/**
 * Returns the frames per second on the screen while a finger scrolls through the list. The browser can scroll without a
 * new frame from the app.
 */
async function measureScrollFrameRate(browser: Browser, page: Page): Promise<number> {
  const session = await page.context().newCDPSession(page);
  await browser.startTracing(page, { categories: ["viz"] });
  await session.send("Input.synthesizeScrollGesture", { x: 200, y: 700, yDistance: -6000, speed: 1500 });
  const { traceEvents } = JSON.parse((await browser.stopTracing()).toString()) as {
    traceEvents: { name: string; ph: string; ts: number }[];
  };
  const frameTimes = traceEvents
    .filter(({ name, ph }) => name === "Display::DrawAndSwap" && ph !== "E")
    .map(({ ts }) => ts);
  return ((frameTimes.length - 1) * 1e6) / (Math.max(...frameTimes) - Math.min(...frameTimes));
}

export async function runBenchmarkAndGetResults() {
  const browser = await chromium.launch({ executablePath: findChromium() });
  const settings = { kuvo_dedicatedTravelCard: true, kuvo_showCases: finishedTourIds };
  const app = await startApp({ browserOrWebSocketUrl: browser, size: phoneSize, settings });
  const { page } = app;
  try {
    await page.getByRole("button", { name: "Use the local game's key" }).click();
    await page.getByRole("button", { name: "Profile", exact: true }).click();
    await fillMarket(app.dataFolder);
    await recordTimingsFromNextLoad(page, {
      cardSelector: "article.fs-card",
      minResponseBytes: 5000,
      eventType: "click",
    });
    const session = await page.context().newCDPSession(page);
    await session.send("Emulation.setCPUThrottlingRate", { rate: 4 });
    const firstCardTimes: number[] = [];
    for (let visit = 0; visit < visitCount; visit++) {
      // Sets the clock forward, as the game limits the number of requests per minute.
      await controlGame(app.dataFolder, "clock", { step: 60 });
      await page.reload();
      await page.waitForTimeout(settleMs);
      await page.getByRole("button", { name: "Open Foreign Stocks page" }).click();
      firstCardTimes.push(await measureResponseToCardsMs(page));
    }
    await page.waitForTimeout(settleMs);
    const framesPerSecond = await measureScrollFrameRate(browser, page);
    const sortDelays = await measureClickDelays(
      page,
      ["Sort by name", "Sort by price", "Sort by country", "Sort by value"],
      () => page.getByRole("button", { name: "Sort stocks" }).click(),
    );
    await page.getByRole("button", { name: "Filter" }).click();
    const filterDelays = await measureClickDelays(page, [
      "Flowers",
      "Drugs",
      "Others",
      "Drugs",
      "Mexico MEX",
      "Others",
    ]);
    const formatMedian = (values: number[]) => `${getMedian(values).toFixed(0)} ms`;
    return [
      { what: "From the last answer to the first cards", value: formatMedian(firstCardTimes), aim: "150 ms" },
      { what: "From another order to its list", value: formatMedian(sortDelays), aim: "50 ms" },
      { what: "From a filter to its list", value: formatMedian(filterDelays), aim: "50 ms" },
      { what: "Pictures a second while scrolling", value: framesPerSecond.toFixed(0), aim: "55" },
    ];
  } finally {
    await app.end();
    await browser.close();
  }
}
