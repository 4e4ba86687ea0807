import type { Page } from "playwright-core";

interface PageTimings {
  /** When the response arrived. */
  respondedAt: number;
  /** When the first cards were drawn. */
  cardsShownAt: number;
  /** Delays in ms from each event to the frame that shows its effect. */
  delaysMs: number[];
}
declare const recordedTimings: PageTimings;

interface TimingOptions {
  /** CSS selector of a card. */
  cardSelector: string;
  /** Minimum size of the measured response. All other responses are smaller. */
  minResponseBytes: number;
  /** The user input to measure. */
  eventType: "input" | "click";
}

/** Records times inside the web page, as reporting each event to this process would add a delay. */
export const recordTimings = (page: Page, options: TimingOptions) =>
  page.addInitScript(({ cardSelector, minResponseBytes, eventType }: TimingOptions) => {
    const recordedTimings: PageTimings = { respondedAt: 0, cardsShownAt: 0, delaysMs: [] };
    Object.assign(window, { recordedTimings });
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
          if (data.byteLength > minResponseBytes && recordedTimings.cardsShownAt === 0)
            recordedTimings.respondedAt = performance.now();
        });
      }
    };
    const waitForCard = () => {
      if (!document.querySelector(cardSelector)) return requestAnimationFrame(waitForCard);
      afterNextFrame(() => {
        recordedTimings.cardsShownAt = performance.now();
      });
    };
    requestAnimationFrame(waitForCard);
    document.addEventListener(eventType, ({ timeStamp }) => {
      afterNextFrame(() => recordedTimings.delaysMs.push(performance.now() - timeStamp));
    });
  }, options);

/** Returns the ms from the response to the first cards. */
export async function getFirstCardsDelayMs(page: Page): Promise<number> {
  await page.waitForFunction(() => recordedTimings.cardsShownAt > 0);
  return page.evaluate(() => recordedTimings.cardsShownAt - recordedTimings.respondedAt);
}

/** Returns the delays since the last call. */
export const takeDelays = (page: Page): Promise<number[]> => page.evaluate(() => recordedTimings.delaysMs.splice(0));
