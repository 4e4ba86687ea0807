/*
 * Tests when `readTrade` accepts the lines on a trade's page. Undefined stands for a trade that
 * can't be read yet, null for no open trade.
 */
import { afterEach, expect, test, vi } from "vitest";
import { readTrade } from "./trade_texts.ts";

// Removes what was kept on `window` too, so that one test's trade can't affect the next.
afterEach(() => {
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
  document.body.innerHTML = "";
  Reflect.deleteProperty(window, "__zendrakuvo");
});

const at = (address: string) => vi.stubGlobal("location", { href: `https://game.test/trade.php#step=${address}` });
/**
 * Replaces the whole body, so the lines are new elements even if their text is the same.
 */
const draw = (item: string, more = "") => {
  document.body.innerHTML = `${more}<div id="trade-container"><div class="right"><div class="title-black">3 items traded</div>
    <ul><li class="color2"><div class="name"> ${item}
    </div></li></ul></div></div>`;
};
const items = () => readTrade()?.right.items;

test("ignores the previous trade's lines after a change of the address", () => {
  at("view&ID=1");
  expect(readTrade()).toBeUndefined();
  draw("Teapot x2");
  expect(items()).toEqual(["Teapot x2"]);
  at("view&ID=2");
  expect(readTrade()).toBeUndefined();
  draw("Teapot x3");
  expect(items()).toEqual(["Teapot x3"]);
  // Two trades may have the same content.
  at("view&ID=3");
  expect(readTrade()).toBeUndefined();
  // Moves the clock on by 3001 ms without drawing again: after that time, unchanged lines are
  // accepted as the new trade's.
  vi.spyOn(performance, "now").mockReturnValue(performance.now() + 3001);
  expect(items()).toEqual(["Teapot x3"]);
});

test("returns null on the trade's other pages and after the trade was accepted", () => {
  // The lines are there from the start, so the null below comes from the address alone.
  draw("Teapot x2");
  at("addmoney&ID=1");
  expect(readTrade()).toBeNull();
  at("view&ID=1");
  draw("Teapot x2", "<p>The trade was accepted by Ann</p>");
  expect(readTrade()).toBeNull();
});
