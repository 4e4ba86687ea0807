/*
 * Times the list of items in the real app on a phone-sized page, from the game's response to the
 * first cards and from a key in the search to its results. One browser and one page serve all
 * measurements, and state piles up on that page: first the recorder, then the slower processor,
 * then the smaller screen. The steps therefore can't be reordered without changing what the later
 * numbers mean.
 */
import { chromium, type Page } from "playwright-core";
import { phoneSize, startApp } from "../e2e/app.ts";
import { findChromium } from "../e2e/browser.ts";
import { controlGame } from "../e2e/game_control.ts";
import { measureResponseToCardsMs, recordTimingsFromNextLoad, takeInputDelays } from "./_timings.ts";
import { getMedian } from "./start.ts";

export const benchmarkTitle = "Items: 1,500 on a phone";

const visitCount = 7;
/** Time for loading files that are needed later. */
const settleMs = 2000;
/** Size of the app while a phone's keyboard is open. */
const screenSizeWithKeyboard = { ...phoneSize, height: 580 };
const searchWords = ["plush", "tram", "series 4", "12"];

/** Returns the median ms from the game's response to the first drawn cards. */
async function measureResponseToCardsMedianText(page: Page): Promise<string> {
  const times: number[] = [];
  // Seven visits, an odd number, make the median a time that was really measured, the fourth
  // smallest.
  for (let visit = 0; visit < visitCount; visit++) {
    await page.reload();
    // Lets the loading after the reload finish first, so that it doesn't compete with the list for
    // the processor.
    await page.waitForTimeout(settleMs);
    await page.getByRole("button", { name: "Menu", exact: true }).click();
    await page.getByRole("link", { name: "Items" }).click();
    times.push(await measureResponseToCardsMs(page));
  }
  return `${getMedian(times).toFixed(0)} ms`;
}

export async function runBenchmarkAndGetResults() {
  const browser = await chromium.launch({ executablePath: findChromium() });
  const app = await startApp({
    browserOrWebSocketUrl: browser,
    size: phoneSize,
    settings: { kuvo_defaultSection: "about" },
  });
  const { page } = app;
  try {
    await page.getByRole("button", { name: "Use the local game's key" }).click();
    await page.getByText("ZENDRA API USER LOADED").waitFor();
    // Has to come before the visits, because the large catalogue is what the recorder's minimum
    // response size picks out.
    await controlGame(app.dataFolder, "player", { player: "MaraQuill", catalogue: 1500 });
    // Measures from the response with the catalogue, which is larger than all others.
    await recordTimingsFromNextLoad(page, {
      cardSelector: "article.it-card",
      minResponseBytes: 200_000,
      eventType: "input",
    });
    const firstCardsMedian = await measureResponseToCardsMedianText(page);
    const session = await page.context().newCDPSession(page);
    // The slower rate outlasts reloads, so it applies to the second median and to the search as
    // well.
    await session.send("Emulation.setCPUThrottlingRate", { rate: 4 });
    const slowFirstCardsMedian = await measureResponseToCardsMedianText(page);
    // Shrinks the page only now, so that both medians of the cards are taken at the same full
    // size.
    await page.setViewportSize(screenSizeWithKeyboard);
    const searchField = page.getByRole("textbox", { name: "Search name or id" });
    for (const word of searchWords) {
      await searchField.pressSequentially(word, { delay: 250 });
      await searchField.fill("");
      await page.waitForTimeout(500);
    }
    const keyDelays = await takeInputDelays(page);
    return [
      { what: "From the game's answer to the first cards", value: firstCardsMedian, aim: "150 ms" },
      { what: "the same with a 4 times slower processor", value: slowFirstCardsMedian, aim: "" },
      {
        what: "From a key in the search to its results, with that processor",
        value: `${getMedian(keyDelays).toFixed(0)} ms`,
        aim: "50 ms",
      },
      { what: "the slowest of them", value: `${Math.max(...keyDelays).toFixed(0)} ms`, aim: "" },
    ];
  } finally {
    await app.end();
    await browser.close();
  }
}
