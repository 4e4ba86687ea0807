import { afterEach, expect, test, vi } from "vitest";
import { readTradeTexts } from "./trade_texts.ts";

afterEach(() => {
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
  document.body.innerHTML = "";
  Reflect.deleteProperty(window, "__zendrakuvo");
});

const openTradeStep = (address: string) =>
  vi.stubGlobal("location", { href: `https://game.test/trade.php#step=${address}` });
const drawTrade = (item: string, more = "") => {
  document.body.innerHTML = `${more}<div id="trade-container"><div class="right"><div class="title-black">3 items traded</div>
    <ul><li class="color2"><div class="name"> ${item}
    </div></li></ul></div></div>`;
};
const readRightItems = () => readTradeTexts()?.right.items;

test("ignores the previous trade's lines after a change of the address", () => {
  openTradeStep("view&ID=1");
  expect(readTradeTexts()).toBeUndefined();
  drawTrade("Teapot x2");
  expect(readRightItems()).toEqual(["Teapot x2"]);
  openTradeStep("view&ID=2");
  expect(readTradeTexts()).toBeUndefined();
  drawTrade("Teapot x3");
  expect(readRightItems()).toEqual(["Teapot x3"]);
  // Opens another trade with the same content, which is accepted after 3 seconds.
  openTradeStep("view&ID=3");
  expect(readTradeTexts()).toBeUndefined();
  vi.spyOn(performance, "now").mockReturnValue(performance.now() + 3001);
  expect(readRightItems()).toEqual(["Teapot x3"]);
});

test("returns null on the trade's other pages and after the trade was accepted", () => {
  drawTrade("Teapot x2");
  openTradeStep("addmoney&ID=1");
  expect(readTradeTexts()).toBeNull();
  openTradeStep("view&ID=1");
  drawTrade("Teapot x2", "<p>The trade was accepted by Ann</p>");
  expect(readTradeTexts()).toBeNull();
});
