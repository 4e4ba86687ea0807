/*
 * Runs the shop scripts on small pieces of HTML and checks the amount that their first button
 * enters. Each test passes a script and a page to `getEnteredAmount`, which taps the button,
 * catches the input event and then aborts the signal to see the buttons go. The abort controller
 * is shared by the helper and the hooks, and is new for each test because an aborted one can't be
 * used again.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createPageScriptHelpers, type PageScriptHelpers } from "../../page/page_script_helpers.ts";
import { addMaxButtonsInForeignShops } from "../travel/foreign_shop.ts";
import { addFillOwnedAmountButtons } from "./bazaar_fill.tsx";
import { addMaxButtonsInBazaar } from "./bazaar_max.ts";
import { addMaxButtonsInCityShops } from "./city_shops.ts";

let abortController: AbortController;
beforeEach(() => {
  abortController = new AbortController();
});
afterEach(() => {
  // Also ends the script of a test that failed before its own abort. Aborting a second time has no
  // effect.
  abortController.abort();
  document.body.replaceChildren();
});

const createMoneyElement = (amount: number) => `<span id="user-money" data-money="${amount}"></span>`;
/**
 * Goes by the text, so the game's own "BUY" button in the foreign shop's HTML isn't counted.
 */
const findToolButtons = () =>
  [...document.querySelectorAll("button")].filter(({ textContent }) => /MAX|FILL/.test(textContent));

/**
 * Returns the amount that the first button enters, and checks that all buttons are removed when the tool is switched
 * off.
 */
async function getEnteredAmount(script: (helpers: PageScriptHelpers) => void, page: string) {
  // The page has to be in place before the script starts, because the button is looked up right
  // after that, without waiting.
  document.body.innerHTML = page;
  script(createPageScriptHelpers(abortController.signal));
  const onInput = vi.fn();
  document.addEventListener("input", onInput, { signal: abortController.signal });
  findToolButtons()[0]!.click();
  await vi.waitFor(() => expect(onInput).toHaveBeenCalledTimes(1));
  // The first argument of the listener's first call is the event, and its target is the field that
  // was filled.
  const { value } = onInput.mock.calls[0]![0].target;
  abortController.abort();
  expect(findToolButtons()).toEqual([]);
  return value;
}

test.each([
  ["the amount that the money is enough for", 10_000, "$250", "(1,000 in stock)", "40"],
  ["the amount that the shop sells at a time", 1_000_000, "$250", "(1,000 in stock)", "100"],
  ["the remaining stock", 1e9, "$5", "(7 in stock)", "7"],
  ["no more than can be paid at a price in thousands", 10_000, "$1.2k", "", "8"],
  ["nothing if the item is out of stock", 1e9, "$5", "Out of stock", "0"],
  ["nothing without money", 0, "$5", "", "0"],
])("city shop: MAX enters %s", async (_, cash, price, stock, expected) => {
  // At "$1.2k", $10,000 is enough for 8 items, as 10,000 / 1,200 is 8.33 and is rounded down.
  const cardHtml = `<li class="item-desc"><span class="desc"><i class="price">${price}</i><i class="stock">${stock}</i></span>
    <span class="buy-act-wrap"><input name="buyAmount[]"></span></li>`;
  expect(await getEnteredAmount(addMaxButtonsInCityShops, createMoneyElement(cash) + cardHtml)).toBe(expected);
});

test("city shop: uses the exact money even if the page shows a rounded amount first", async () => {
  // The exact $1,250 pays for 25 items at $50, while the rounded $1.3k would give 26.
  const cardHtml = `<div class="user-information"><p class="money">$1.3k</p></div>${createMoneyElement(1_250)}
    <li class="item-desc"><span class="desc"><i class="price">$50</i></span>
    <span class="buy-act-wrap"><input name="buyAmount[]"></span></li>`;
  expect(await getEnteredAmount(addMaxButtonsInCityShops, cardHtml)).toBe("25");
});

test("city shop: sells all owned items, but no more than the field allows", async () => {
  const rowHtml = `<ul class="item"><li class="amount"><input id="sell-1" data-money="7" max="5"></li></ul>`;
  expect(await getEnteredAmount(addMaxButtonsInCityShops, createMoneyElement(0) + rowHtml)).toBe("5");
});

test.each([
  [20_000, "(50 in stock)", "$1,000", "20"],
  [1e9, "20,000", "$1", "10000"],
  [1e9, "12", "$1", "12"],
])("bazaar with %s in hand, %s at %s: MAX enters %s", async (cash, amount, price, expected) => {
  // The amount field is there from the start, so the script fills it without first clicking the
  // game's button. The stock of 20,000 is cut to the 10,000 that one purchase allows.
  const offerHtml = `<div class="item___x"><i class="amount___x">${amount}</i><i class="price___x">${price}</i>
    <input class="buyAmountInput_x"><p><button class="buy___x"></button></p></div>`;
  expect(await getEnteredAmount(addMaxButtonsInBazaar, createMoneyElement(cash) + offerHtml)).toBe(expected);
});

test.each([
  ["x1,204", "1204"],
  ["", "1"],
])("the user's own bazaar: FILL enters all of '%s'", async (count, expected) => {
  // An empty count gives no amount, so the script enters 1 instead.
  const rowHtml = `<div class="clearfix no-mods"><i class="t-show">${count}</i><p class="amount"><input class="clear-all"></p></div>`;
  expect(await getEnteredAmount(addFillOwnedAmountButtons, rowHtml)).toBe(expected);
});

test.each([
  ["the page's own limit", 'data-money="12"', 1e9, "12"],
  ["the money", 'data-money="12"', 3_000, "3"],
  ["the room that is left", "", 1e9, "10"],
])("foreign shop: MAX enters no more than %s allows", async (_, limit, cash, expected) => {
  // Adds the method only if the test's DOM lacks it, and treats each element as visible.
  Element.prototype.checkVisibility ??= () => true;
  // With 5 of 15 purchased, there is room for 10 more. At $1,000 each, $3,000 pays for 3.
  const rowHtml = `<a class="travel-home"></a><p class="messageContent___x">You have purchased 5 / 15</p>
    <ul><li><span>$1,000</span><span class="inlineStock___x">x80</span>
    <form class="buyPanel___x"><p class="question___x">How many?</p><input class="input-money" ${limit}><button type="submit" class="zendra-btn">BUY</button></form></li></ul>`;
  expect(await getEnteredAmount(addMaxButtonsInForeignShops, createMoneyElement(cash) + rowHtml)).toBe(expected);
});
