import type { Page } from "playwright-core";

interface Marks {
  /** When the answer was there. */
  answeredAt: number;
  /** When the first cards were on the screen. */
  shownAt: number;
  /** From each event to the picture that answers it. */
  waits: number[];
}
declare const marks: Marks;

interface Options {
  /** A selector. */
  card: string;
  /** Other answers have fewer bytes. */
  leastBytes: number;
  /** What the player does. */
  event: "input" | "click";
}

/** Notes in the page when things happen there: the way to this program takes its own time. */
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

/** From the answer to the first cards. */
export async function untilCards(page: Page): Promise<number> {
  await page.waitForFunction(() => marks.shownAt > 0);
  return page.evaluate(() => marks.shownAt - marks.answeredAt);
}

/** All since the last time. */
export const takeWaits = (page: Page): Promise<number[]> => page.evaluate(() => marks.waits.splice(0));
