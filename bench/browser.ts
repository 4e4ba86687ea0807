import { createServer, type Socket } from "node:net";
import { chromium, type Page } from "playwright-core";
import { findChromium } from "../e2e/browser.ts";
import { Player } from "../e2e/player.ts";

export const name = "Playing in the browser";

const wait = (ms: number) => new Promise((done) => setTimeout(done, ms));
const middle = (times: number[]) => times.toSorted((a, b) => a - b)[Math.floor(times.length / 2)]!;

/** Moments at which the app's page had a new picture of a game's page on the screen. */
function watchPictures(page: Page): number[] {
  const drawn: number[] = [];
  page.on("websocket", (line) => {
    line.on("framesent", ({ payload }) => {
      if (String(payload).startsWith('{"is":"drawn"')) drawn.push(performance.now());
    });
  });
  return drawn;
}

/** From a touch to the next picture, with the page at rest before. */
async function untilNext(drawn: number[], act: () => Promise<unknown>): Promise<number> {
  await wait(700);
  drawn.length = 0;
  const start = performance.now();
  await act();
  while (drawn.length === 0 && performance.now() - start < 5000) await wait(1);
  return (drawn[0] ?? Number.POSITIVE_INFINITY) - start;
}

/** The same address behind a line on which everything takes this long there and back. */
async function slowLine(port: number, roundTripMs: number) {
  const relay = (from: Socket, to: Socket) => {
    from.on("data", (data) => setTimeout(() => to.write(data), roundTripMs / 2));
    from.on("close", () => to.destroy());
    from.on("error", () => to.destroy());
  };
  const server = createServer((page) => {
    const host = page.setNoDelay().connect === undefined ? page : new (page.constructor as typeof Socket)();
    host.setNoDelay().connect(port, "127.0.0.1");
    relay(page, host);
    relay(host, page);
  });
  await new Promise<void>((done) => server.listen(0, "127.0.0.1", done));
  return server;
}

async function tap(player: Player, drawn: number[]) {
  await player.goTo("Messages");
  const letter = await player.twin.place("summary", "messages.php");
  const times: number[] = [];
  for (let n = 0; n < 15; n++) times.push(await untilNext(drawn, () => player.fingers.tap(letter)));
  return `${middle(times).toFixed(0)} ms`;
}

export async function run() {
  const browser = await chromium.launch({ executablePath: findChromium() });
  const player = await Player.start({ browser, settings: { kuvo_excessTabsAlerted: true } });
  try {
    const { page, fingers } = player;
    const drawn = watchPictures(page);
    await page.reload();
    await player.button("Browser").click();
    await player.sees("Home");

    const taps = await tap(player, drawn);

    await player.goTo("City");
    await player.tapIn('main a:text-is("Newspaper")', "city.php");
    await player.sees("Newspaper");
    await wait(700);
    drawn.length = 0;
    const start = performance.now();
    for (let n = 0; n < 4; n++) {
      await fingers.swipe({ x: 206, y: 700 }, { x: 206, y: 200 }, 30);
      await fingers.swipe({ x: 206, y: 200 }, { x: 206, y: 700 }, 30);
    }
    const rate = (drawn.length * 1000) / (performance.now() - start);

    const tabs: number[] = [];
    for (let n = 0; n < 7; n++) tabs.push(await untilNext(drawn, () => player.button("New tab").click()));

    return [
      { what: "Pictures while scrolling", value: `${rate.toFixed(0)} a second`, aim: "55 a second" },
      { what: "A tap to the changed picture", value: taps, aim: "60 ms" },
      { what: "A new tab", value: `${middle(tabs).toFixed(0)} ms`, aim: "250 ms" },
    ];
  } finally {
    await player.end();
    await browser.close();
  }
}
