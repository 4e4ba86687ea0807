import type { Page } from "playwright-core";

interface PageTimings {
  /** When the measured response arrived, in ms since the page began to load. */
  responseArrivedAt: number;
  /** When the first cards were drawn, in ms since the page began to load. 0: not yet. */
  cardsShownAt: number;
  /** Delay in ms from each user input to the frame that shows its effect. */
  inputDelaysMs: number[];
}
declare const pageTimings: PageTimings;

interface TimedPageEvents {
  /** CSS selector of the cards whose first appearance is measured. */
  cardSelector: string;
  /** Smaller responses than this aren't the measured one. */
  minResponseBytes: number;
  /** The user input to measure. */
  eventType: "input" | "click";
}

/**
 * Makes the page record its timings, from its next load on. The page keeps them itself, as reporting each event to this
 * process would add a delay.
 */
export const recordTimingsFromNextLoad = (page: Page, options: TimedPageEvents) =>
  page.addInitScript(({ cardSelector, minResponseBytes, eventType }: TimedPageEvents) => {
    const pageTimings: PageTimings = { responseArrivedAt: 0, cardsShownAt: 0, inputDelaysMs: [] };
    Object.assign(window, { pageTimings });
    const afterNextFrame = (onFrame: () => void) =>
      requestAnimationFrame(() => {
        const { port1, port2 } = new MessageChannel();
        port1.onmessage = onFrame;
        port2.postMessage(0);
      });
    window.WebSocket = class extends WebSocket {
      constructor(...args: ConstructorParameters<typeof WebSocket>) {
        super(...args);
        this.addEventListener("message", ({ data }) => {
          if (data.byteLength > minResponseBytes && pageTimings.cardsShownAt === 0)
            pageTimings.responseArrivedAt = performance.now();
        });
      }
    };
    const waitForCard = () => {
      if (!document.querySelector(cardSelector)) return requestAnimationFrame(waitForCard);
      afterNextFrame(() => {
        pageTimings.cardsShownAt = performance.now();
      });
    };
    requestAnimationFrame(waitForCard);
    document.addEventListener(eventType, ({ timeStamp }) => {
      afterNextFrame(() => pageTimings.inputDelaysMs.push(performance.now() - timeStamp));
    });
  }, options);

/** Waits until the first cards are drawn. Returns the ms since the measured response. */
export async function measureResponseToCardsMs(page: Page): Promise<number> {
  await page.waitForFunction(() => pageTimings.cardsShownAt > 0);
  return page.evaluate(() => pageTimings.cardsShownAt - pageTimings.responseArrivedAt);
}

/** Returns the delays of all user inputs since the last call. */
export const takeInputDelays = (page: Page): Promise<number[]> =>
  page.evaluate(() => pageTimings.inputDelaysMs.splice(0));
