import { chromium, type Page } from "playwright-core";
import { phone, startApp } from "../e2e/app.ts";
import { findChromium } from "../e2e/browser.ts";
import { game } from "../e2e/game.ts";
import { middle } from "./start.ts";

export const name = "Items: 1,500 on a phone";

const visits = 7;
/** Files that are needed later come meanwhile. */
const settleMs = 2000;
/** What a phone's keyboard leaves of the page: the app's layout gives way to it. */
const besideKeyboard = { ...phone, height: 580 };
const words = ["plush", "tram", "series 4", "12"];

interface Marks {
  /** When the game's answer was there. */
  answeredAt: number;
  /** When the first cards were on the screen. */
  shownAt: number;
  /** From each key to the picture with its results. */
  keys: number[];
}
declare const marks: Marks;

/** Notes in the page when things happen there: the way to this program takes its own time. */
const watch = (page: Page) =>
  page.addInitScript(() => {
    const marks: Marks = { answeredAt: 0, shownAt: 0, keys: [] };
    Object.assign(window, { marks });
    const afterPicture = (tell: () => void) =>
      requestAnimationFrame(() => {
        const { port1, port2 } = new MessageChannel();
        port1.onmessage = tell;
        port2.postMessage(0);
      });
    // The catalogue is by far the largest answer.
    const mostOthers = 200_000;
    window.WebSocket = class extends WebSocket {
      constructor(...args: ConstructorParameters<typeof WebSocket>) {
        super(...args);
        this.addEventListener("message", ({ data }) => {
          if (data.byteLength > mostOthers) marks.answeredAt = performance.now();
        });
      }
    };
    const look = () => {
      if (!document.querySelector("article.it-card")) return requestAnimationFrame(look);
      afterPicture(() => {
        marks.shownAt = performance.now();
      });
    };
    requestAnimationFrame(look);
    document.addEventListener("input", ({ timeStamp }) => {
      afterPicture(() => marks.keys.push(performance.now() - timeStamp));
    });
  });

/** From the game's answer to the picture with the first cards. */
async function firstCards(page: Page): Promise<string> {
  const times: number[] = [];
  for (let visit = 0; visit < visits; visit++) {
    await page.reload();
    await page.waitForTimeout(settleMs);
    await page.getByRole("button", { name: "Menu", exact: true }).click();
    await page.getByRole("link", { name: "Items" }).click();
    await page.waitForFunction(() => marks.shownAt > 0);
    times.push(await page.evaluate(() => marks.shownAt - marks.answeredAt));
  }
  return `${middle(times).toFixed(0)} ms`;
}

export async function run() {
  const browser = await chromium.launch({ executablePath: findChromium() });
  const app = await startApp({ browser, size: phone, settings: { kuvo_defaultSection: "about" } });
  const { page } = app;
  try {
    await page.getByRole("button", { name: "Use the local game's key" }).click();
    await page.getByText("ZENDRA API USER LOADED").waitFor();
    await game(app.folder, "player", { player: "MaraQuill", catalogue: 1500 });
    await watch(page);
    const first = await firstCards(page);
    const session = await page.context().newCDPSession(page);
    await session.send("Emulation.setCPUThrottlingRate", { rate: 4 });
    const slowly = await firstCards(page);
    await page.setViewportSize(besideKeyboard);
    const field = page.getByRole("textbox", { name: "Search name or id" });
    for (const word of words) {
      await field.pressSequentially(word, { delay: 250 });
      await field.fill("");
      await page.waitForTimeout(500);
    }
    const keys = await page.evaluate(() => marks.keys);
    return [
      { what: "From the game's answer to the first cards", value: first, aim: "150 ms" },
      { what: "the same with a 4 times slower processor", value: slowly, aim: "" },
      {
        what: "From a key in the search to its results, with that processor",
        value: `${middle(keys).toFixed(0)} ms`,
        aim: "50 ms",
      },
      { what: "the slowest of them", value: `${Math.max(...keys).toFixed(0)} ms`, aim: "" },
    ];
  } finally {
    await app.end();
    await browser.close();
  }
}
