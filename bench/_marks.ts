import type { Page } from "playwright-core";

interface Marks {
  /** When the response arrived. */
  answeredAt: number;
  /** When the first cards were drawn. */
  shownAt: number;
  /** Delays in ms from each event to the frame that shows its effect. */
  waits: number[];
}
declare const marks: Marks;

interface Options {
  /** CSS selector of a card. */
  card: string;
  /** Minimum size of the measured response. All other responses are smaller. */
  leastBytes: number;
  /** The user input to measure. */
  event: "input" | "click";
}

/** Records times inside the web page, as reporting each event to this process would add a delay. */
export const watch = (page: Page, options: Options) =>
  page.addInitScript(({ card, leastBytes, event }: Options) => {
    const marks: Marks = { answeredAt: 0, shownAt: 0, waits: [] };
    Object.assign(window, { marks });
    const afterPicture = (tell: () => void) =>
      requestAnimationFrame(() => {
        const { port1, port2 } = new MessageChannel();
        port1.onmessage = tell;
        port2.postMessage(0);
      });
    window.WebSocket = class extends WebSocket {
      constructor(...args: ConstructorParameters<typeof WebSocket>) {
        super(...args);
        this.addEventListener("message", ({ data }) => {
          if (data.byteLength > leastBytes && marks.shownAt === 0) marks.answeredAt = performance.now();
        });
      }
    };
    const look = () => {
      if (!document.querySelector(card)) return requestAnimationFrame(look);
      afterPicture(() => {
        marks.shownAt = performance.now();
      });
    };
    requestAnimationFrame(look);
    document.addEventListener(event, ({ timeStamp }) => {
      afterPicture(() => marks.waits.push(performance.now() - timeStamp));
    });
  }, options);

/** Returns the ms from the response to the first cards. */
export async function untilCards(page: Page): Promise<number> {
  await page.waitForFunction(() => marks.shownAt > 0);
  return page.evaluate(() => marks.shownAt - marks.answeredAt);
}

/** Returns the delays since the last call. */
export const takeWaits = (page: Page): Promise<number[]> => page.evaluate(() => marks.waits.splice(0));
