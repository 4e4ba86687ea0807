/*
 * Tests how an open trade gets its totals, site prices and receipts, from the shown texts to the
 * HTTP requests and the stored trades. Each test picks a price provider, queues or computes the
 * site's responses, shows trade texts through an observable and then waits until the trade has the
 * expected state. Fake timers skip the delay before price requests, so a price appears only after
 * time has been moved on. Every trade is disposed of within its test, and some tests open a second
 * one to imitate a reload or another tab.
 */
import { observable, runInAction } from "mobx";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../host/testing.ts";
import { registerAndInitInstance, the } from "../../config/registry.ts";
import { Item } from "../../models/items/items_model.ts";
import { PlatformError } from "../../platform/platform_error.ts";
import { prefs } from "../../services/prefs.ts";
import { clock } from "../../utils/clock.ts";
import { ApiError } from "../api/api_error.ts";
import { SettingsProvider } from "../settings_provider.ts";
import { UserController } from "../user_controller.ts";
import { OpenTrade, type TradeTexts } from "./open_trade.ts";
import { getItemSumIfTotalDiffers } from "./site_prices.ts";

let platform: TestPlatform;
const sendHttpRequest = vi.fn();
const getItems = vi.fn();
const catalogue = new Map([["1", { ...Item.createEmptyRecord(), name: "Teapot", marketValue: 250 }]]);
beforeEach(async () => {
  platform = await createTestPlatform();
  platform.http.request = sendHttpRequest;
  Object.assign(platform.config.serviceUrls, { zendraexchange: "https://ze.test", zendraw3b: "https://w3b.test" });
  // The id 7 is part of the price list address that a later test expects, so the two must change
  // together.
  registerAndInitInstance("UserController", new UserController()).playerId = 7;
  await registerAndInitInstance("SettingsProvider", new SettingsProvider()).loadPreferences();
  registerAndInitInstance("ItemCatalogue", { getItems } as never);
  // Set anew for each test, because one test replaces the catalogue with a larger one and this
  // mock isn't reset.
  getItems.mockResolvedValue(catalogue);
  // Also drops queued responses that a test didn't use, which would otherwise answer the first
  // request of the next test.
  sendHttpRequest.mockReset();
  // Fakes the timers, because the app waits for 0.7 seconds before it requests prices.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
});
// One test stops the clock, so it has to run again before the next test. Returning the promise
// makes Vitest wait for the end of the platform.
afterEach(() => {
  clock.reset();
  vi.useRealTimers();
  return platform.end();
});

/**
 * Each attempt moves the fake time on by the 700 ms that the app waits, then runs the check. A
 * failed expectation leads to another attempt, so several delays in a row can pass before the
 * result is there.
 */
const expectAfterDelay = (checkResult: () => void) =>
  vi.waitFor(async () => {
    await vi.advanceTimersByTimeAsync(700);
    checkResult();
  });

/**
 * The items are on the right side and the left side is empty, so the tests read their worth from
 * the right total. With the catalogue above, "Teapot x2" is worth 2 x 250 = 500.
 */
const createTradeTexts = (...items: string[]): TradeTexts => {
  const none = { money: [], items: [], properties: [], shares: [] };
  return { left: none, right: { ...none, items }, sellerHeadingHtml: "<b>Ann</b>" };
};
/**
 * The observable is shallow: the trade notices when the texts are replaced as a whole, but not
 * when something inside them is changed. Tests therefore always pass a new object to `show`.
 */
function openTrade(initialTexts: TradeTexts | null) {
  const shownTrade = observable({ texts: initialTexts, id: 1 }, {}, { deep: false });
  const trade = new OpenTrade(
    () => shownTrade.texts,
    () => shownTrade.id,
  );
  return {
    trade,
    // Texts and id change in one action, so the trade never sees the new texts with the old id.
    // Without an id, the call means trade 1 again.
    show: (nextTexts: TradeTexts | null, id = 1) =>
      runInAction(() => Object.assign(shownTrade, { texts: nextTexts, id })),
  };
}
/**
 * A string becomes the body as it is, which the plain error texts need. Anything else is sent as
 * JSON.
 */
const createResponse = (body: unknown, status = 200, reason = "") => ({
  status,
  reason,
  headers: {},
  setCookieHeaders: [],
  body: new TextEncoder().encode(typeof body === "string" ? body : JSON.stringify(body)),
});
/**
 * The lists belong together by position, and the response has no total. The trade has to work it
 * out: 3 pieces at 200 make 600.
 */
const createExchangeResponse = (quantity: number, price: number) =>
  createResponse({ items: ["Teapot"], quantities: [quantity], prices: [price], profit_per_item: [9] });

test("shows no total while market values are missing, until a retry succeeds", async () => {
  the("SettingsProvider").tradePriceProvider = "none";
  // The first two requests for the catalogue fail with different errors, and the third gets the
  // usual catalogue. The message of the second error can only appear if the new API key has caused
  // another request.
  getItems.mockResolvedValueOnce(new ApiError({ errorId: 100 })).mockResolvedValueOnce(new ApiError({ errorId: 9 }));
  const { trade, show } = openTrade(createTradeTexts("Teapot x2"));
  await expectAfterDelay(() => expect(trade.totalsCalculationError).not.toBe(""));
  // Enters a new API key, which also causes a retry.
  runInAction(() => Object.assign(the("UserController"), { apiKey: "Key" }));
  await expectAfterDelay(() => expect(trade.totalsCalculationError).toContain("API disabled"));
  expect(trade.tradeSides).toBeNull();
  // Shows a trade with only money, which needs no market values.
  const { left, right, sellerHeadingHtml } = createTradeTexts();
  show({ left: { ...left, money: ["$5"] }, right, sellerHeadingHtml });
  // Checked without a wait: once no item needs a market value, the old error no longer applies and
  // the money alone gives 5.
  expect([trade.totalsCalculationError, trade.tradeSides?.left.totalWithoutProperties]).toEqual(["", 5]);
  show(createTradeTexts("Teapot x2"));
  const retry = trade.refreshMarketValues();
  // Expects the error message to stay during the retry, so that the content below doesn't move twice.
  expect([trade.totalsCalculationError === "", trade.hasFailedToLoadMarketValues]).toEqual([false, true]);
  await retry;
  expect([trade.tradeSides?.right.totalWithoutProperties, trade.hasFailedToLoadMarketValues]).toEqual([500, false]);
  // With the provider "none", market values are enough for the totals, so no trading site may be
  // asked.
  expect(sendHttpRequest).not.toHaveBeenCalled();
  trade.dispose();
});

test("requests prices once for the same items, and ignores late responses and their receipts", async () => {
  the("SettingsProvider").tradePriceProvider = "zendraExchange";
  // This promise holds back the response for two Teapots until the response for three has been
  // used.
  const lateResponse = Promise.withResolvers<unknown>();
  sendHttpRequest.mockReturnValueOnce(lateResponse.promise).mockResolvedValueOnce(createExchangeResponse(3, 200));
  const { trade, show } = openTrade(createTradeTexts("Teapot x2"));
  await expectAfterDelay(() => expect(sendHttpRequest).toHaveBeenCalledTimes(1));
  expect(JSON.parse(sendHttpRequest.mock.lastCall![0].body)).toMatchObject({ quantities: [2], trade_id: "1" });
  // Only the markup of the heading differs here, as when the other player comes online. The count
  // of three requests further down shows that this asks for no new prices.
  show({ ...createTradeTexts("Teapot x2"), sellerHeadingHtml: "<b class='online'>Ann</b>" });
  show(createTradeTexts("Teapot x3"));
  await expectAfterDelay(() => expect(trade.currentSitePrices?.sitePrices.total).toBe(600));
  // The late response would give 2 x 200 = 400. The total has to stay at 600, which belongs to the
  // three Teapots now shown.
  lateResponse.resolve(createExchangeResponse(2, 200));
  await Promise.resolve();
  expect(trade.currentSitePrices?.sitePrices.total).toBe(600);

  sendHttpRequest.mockResolvedValueOnce(
    createResponse({ receipt_id: "a/b", trade_message: "Thanks &amp; bye", total: 600, profit: 9 }),
  );
  const receipt = await trade.getOrCreateReceipt();
  // The slash in the receipt's id is escaped in the address, so that it doesn't split the path,
  // and the HTML entity in the message is decoded.
  expect(receipt).toEqual({ id: "a/b", url: "https://ze.test/receipt/a%2Fb", message: "Thanks & bye" });
  expect(await trade.getOrCreateReceipt()).toBe(receipt);
  // Two requests for prices and one for the receipt. The second call for the receipt returned the
  // same object without a request.
  expect(sendHttpRequest).toHaveBeenCalledTimes(3);
  show(createTradeTexts("Teapot x4"));
  // Prices for three Teapots don't hold for four, so they go at once, before new ones are
  // requested. Without prices there is nothing to make a receipt from.
  expect(trade.currentSitePrices).toBeNull();
  await expect(trade.getOrCreateReceipt()).rejects.toThrow("no receipt information");
  trade.dispose();
});

// Each row has a title, the site's response and a part of the expected message. The trade holds
// two Teapots, so a response with 20 of them is refused as well as one that has the wrong types,
// uneven lists or a negative price.
test.each([
  ["a refusal", createResponse("", 500, "Internal Server Error"), "Internal Server Error"],
  [
    "texts for numbers",
    createResponse({ items: ["Teapot"], quantities: ["2"], prices: [1], profit_per_item: [1] }),
    "can't be read",
  ],
  [
    "lists of unequal length",
    createResponse({ items: ["Teapot"], quantities: [2, 3], prices: [1], profit_per_item: [1] }),
    "fit",
  ],
  ["a price below nothing", createExchangeResponse(2, -5), "can't be read"],
  ["more than there is", createExchangeResponse(20, 200), "more than the trade holds"],
])("reports an unusable response and ignores its prices: %s", async (_, answer, problem) => {
  the("SettingsProvider").tradePriceProvider = "zendraExchange";
  sendHttpRequest.mockResolvedValueOnce(answer);
  const { trade } = openTrade(createTradeTexts("Teapot x2"));
  await expectAfterDelay(() => expect(trade.sitePriceError).toContain(problem));
  // The trade falls back on the market value when the site's prices can't be used: 2 x 250 = 500.
  expect([trade.currentSitePrices, trade.tradeSides?.right.totalWithoutProperties]).toEqual([null, 500]);
  trade.dispose();
});

test("keeps the error message while it asks an unavailable site again", async () => {
  the("SettingsProvider").tradePriceProvider = "zendraExchange";
  // A failed connection and status 503 both count as unavailable. The 404 further down doesn't,
  // because the site did answer.
  sendHttpRequest
    .mockRejectedValueOnce(new PlatformError("network", "x"))
    .mockResolvedValueOnce(createResponse("", 503, "Busy"));
  const { trade, show } = openTrade(createTradeTexts("Teapot x2"));
  await expectAfterDelay(() =>
    expect([trade.sitePriceError, trade.isSiteUnavailable]).toEqual(["It can't be reached", true]),
  );
  const retry = trade.retrySiteRequest();
  // Checked before the retry is awaited, since the old message has to stay until the new result
  // replaces it.
  expect(trade.sitePriceError).toBe("It can't be reached");
  await retry;
  // The body is empty, so the message consists of status and reason. The later 404 has a body, and
  // its text is shown.
  expect([trade.sitePriceError, trade.isSiteUnavailable]).toEqual(["503 Busy", true]);
  // The first response answers the retry with 2 x 200 = 400. The second waits in the queue until
  // three Teapots are shown.
  sendHttpRequest
    .mockResolvedValueOnce(createExchangeResponse(2, 200))
    .mockResolvedValueOnce(createResponse("No such trader", 404, "Not Found"));
  await trade.retrySiteRequest();
  expect([trade.currentSitePrices?.sitePrices.total, trade.sitePriceError, trade.isSiteUnavailable]).toEqual([
    400,
    "",
    false,
  ]);
  show(createTradeTexts("Teapot x3"));
  await expectAfterDelay(() => expect(trade.sitePriceError).toContain("No such trader"));
  expect(trade.isSiteUnavailable).toBe(false);
  trade.dispose();
});

// The second list prices only an item that isn't in the trade. That is no error: the Teapots are
// reported as unpriced, and the site's total is marked as not covering everything.
test.each([
  ["no prices", {}, "no prices"],
  ["another item", { receipt: { items: [{ itemId: 9, quantity: 1, priceUsed: 5 }], total_value: 5 } }, null],
])("checks a price list: %s", async (_, list, problem) => {
  the("SettingsProvider").tradePriceProvider = "zendraW3b";
  // This provider needs two requests, one for market prices and one for the price list, so the
  // mock chooses the response by the address. The empty object stands for no market prices.
  sendHttpRequest.mockImplementation(async ({ url }: { url: string }) =>
    createResponse(url.endsWith("/marketplace") ? {} : list),
  );
  const { trade } = openTrade(createTradeTexts("Teapot x2"));
  // Waits for either outcome: as long as there are neither prices nor an error, the expression is
  // an empty string and the check is repeated.
  await expectAfterDelay(() => expect(trade.currentSitePrices ?? trade.sitePriceError).not.toBe(""));
  if (problem) expect(trade.sitePriceError).toContain(problem);
  else
    expect(trade.currentSitePrices).toMatchObject({
      isAnythingOutsideSiteTotal: true,
      unpricedItems: [{ name: "Teapot", quantity: 2 }],
    });
  trade.dispose();
});

// The items add up to 2 x 500 = 1000. A total of 1100 is shown together with that sum. 1001.7 is
// rounded to 1002, and so small a difference doesn't bring up the sum. Without a total, the sum
// itself is shown.
test.each([
  ["with a bonus", 1100, 1100, 1000],
  ["rounded otherwise than the prices", 1001.7, 1002, null],
  ["missing", undefined, 1000, null],
])("shows the trading site's total: %s", async (_, total_value, shownTotal, itemSum) => {
  the("SettingsProvider").tradePriceProvider = "zendraW3b";
  const list = { receipt: { items: [{ itemId: 1, quantity: 2, priceUsed: 500 }], total_value } };
  sendHttpRequest.mockImplementation(async ({ url }: { url: string }) =>
    createResponse(url.endsWith("/marketplace") ? {} : list),
  );
  const { trade } = openTrade(createTradeTexts("Teapot x2"));
  await expectAfterDelay(() => expect(trade.currentSitePrices?.sitePrices.total).toBe(shownTotal));
  expect(getItemSumIfTotalDiffers(trade.currentSitePrices!.sitePrices)).toBe(itemSum);
  trade.dispose();
});

test("creates a receipt with the price list, and can change its prices", async () => {
  the("SettingsProvider").tradePriceProvider = "zendraW3b";
  // The quantity and the price are useless here, and the amounts are texts. The trade's own
  // quantity of 3 and the line's total give the price: 1000 / 3, rounded to 333.
  const line = { itemId: 1, name: "Teapot", quantity: 0, priceUsed: "0", totalValue: "$1,000" };
  const list = { receipt: { items: [line], total_value: "1,000" }, receiptURL: "https://w3b.test/r/5" };
  sendHttpRequest.mockImplementation(async ({ url }: { url: string }) => {
    // Failing market prices must not keep the price list from being shown.
    if (url.endsWith("/api/marketplace")) throw new PlatformError("network", "x");
    if (url.endsWith("/api/pricelist/7")) return createResponse({ ...list, warnings: { notFound: ["Riddle"] } });
    const changed = { ...line, priceUsed: 300, quantity: 3, totalValue: 900 };
    // The response to a change has the list inside `data` and an empty receipt address. The
    // expectation below shows that the earlier address is kept.
    return createResponse({ data: { receipt: { items: [changed], total_value: 900 }, receiptURL: "" } });
  });
  const { trade, show } = openTrade(createTradeTexts("Teapot x3"));
  await expectAfterDelay(() => expect(trade.currentSitePrices?.sitePrices.total).toBe(1000));
  expect(trade.currentSitePrices).toMatchObject({
    isAnythingOutsideSiteTotal: true,
    matchedItems: [{ pricedItem: { quantity: 3, price: 333 } }],
  });
  const changing = trade.changeReceiptPrices(new Map([[1, 300]]));
  // Expects the flag right after the tap, so that a second tap is ignored.
  expect(trade.isChangingReceipt).toBe(true);
  // The request has gone out by the time the call returns, without the usual delay. Its last part,
  // 5, comes from the end of the receipt's address.
  expect(sendHttpRequest.mock.lastCall![0]).toMatchObject({
    url: "https://w3b.test/api/updateReceipt/5",
    body: '{"items":[{"itemId":1,"price":300}]}',
  });
  await changing;
  expect(trade.currentSitePrices?.sitePrices).toMatchObject({ total: 900, receipt: { url: "https://w3b.test/r/5" } });

  // Expects another trade not to get the user's prices.
  show(createTradeTexts("Teapot x3"), 2);
  await expectAfterDelay(() => expect(trade.currentSitePrices?.sitePrices.total).toBe(1000));
  trade.dispose();
});

test("fetches market prices once per trade, again after a failure, and when they are old", async () => {
  the("SettingsProvider").tradePriceProvider = "zendraW3b";
  // Stops the clock, so that the market prices grow old only when the test moves it on.
  clock.stopAt(0);
  const fetchMarketPrices = vi.fn().mockRejectedValueOnce(new PlatformError("network", "x"));
  fetchMarketPrices.mockResolvedValue(createResponse({ items: [{ item_id: 1, market_price: 400 }] }));
  sendHttpRequest.mockImplementation(async ({ url, body }: { url: string; body?: string }) => {
    if (url.endsWith("/marketplace")) return fetchMarketPrices();
    const { quantity } = JSON.parse(body!).items[0];
    // At a price of 1 the site's total equals the number of Teapots, which tells for which of the
    // shown trades the prices have arrived.
    return createResponse({ receipt: { items: [{ itemId: 1, quantity, priceUsed: 1 }], total_value: quantity } });
  });
  const { trade, show } = openTrade(createTradeTexts("Teapot x1"));
  const expectTradeWorth = async (count: number, worth: number) => {
    show(createTradeTexts(`Teapot x${count}`));
    await expectAfterDelay(() => expect(trade.currentSitePrices?.sitePrices.total).toBe(count));
    expect(trade.tradeSides?.right.totalWithoutProperties).toBe(worth);
  };
  // The first fetch of market prices fails, so the catalogue's 250 counts. The next change of the
  // trade fetches them again: 2 x 400 = 800. The third uses the same prices: 3 x 400 = 1200.
  await expectTradeWorth(1, 250);
  await expectTradeWorth(2, 800);
  await expectTradeWorth(3, 1200);
  expect(fetchMarketPrices).toHaveBeenCalledTimes(2);
  // After ten minutes the market prices are too old, so the next change of the trade fetches them
  // a third time.
  clock.step(600_000);
  await expectTradeWorth(4, 1600);
  expect(fetchMarketPrices).toHaveBeenCalledTimes(3);
  trade.dispose();
});

/** Lets a trading site respond that has one price for all items. Counts its receipts. */
function respondAsPriceSite() {
  the("SettingsProvider").tradePriceProvider = "zendraW3b";
  const site = { listedPrice: 100, receiptCount: 0 };
  sendHttpRequest.mockImplementation(async ({ url, body }: { url: string; body?: string }) => {
    if (url.endsWith("/marketplace")) return createResponse({});
    // A request for a price list has no price and gets the listed one. A change of prices has no
    // quantity and gets 2, the number of Teapots in the tests that use this site.
    const [{ quantity = 2, price = site.listedPrice }] = JSON.parse(body!).items;
    const items = [{ itemId: 1, quantity, priceUsed: price }];
    const isChange = url.includes("/updateReceipt/");
    // Only a new price list makes a new receipt. A change keeps the number, so tests can tell from
    // the id whether a list was requested again.
    if (!isChange) site.receiptCount++;
    const list = {
      receipt: { items, total_value: quantity * price },
      receiptURL: `https://w3b.test/r/${site.receiptCount}`,
    };
    return createResponse(isChange ? { data: list } : list);
  });
  return site;
}

test("keeps the receipt and the user's prices after a reload", async () => {
  const site = respondAsPriceSite();
  const firstTrade = openTrade(createTradeTexts("Teapot x2")).trade;
  await expectAfterDelay(() => expect(firstTrade.currentSitePrices?.sitePrices.total).toBe(200));
  // The new price makes 2 x 300 = 600. After that, the first trade is disposed of and a second one
  // is opened with the same id and items, which imitates the reload.
  await firstTrade.changeReceiptPrices(new Map([[1, 300]]));
  firstTrade.dispose();

  const { trade, show } = openTrade(createTradeTexts("Teapot x2"));
  await expectAfterDelay(() =>
    expect(trade.currentSitePrices?.sitePrices).toMatchObject({ total: 600, receipt: { id: "1" } }),
  );
  // The reopened trade got its receipt from the stored trades, without asking the site for
  // another.
  expect(site.receiptCount).toBe(1);
  // Another item needs a new receipt, number 2, but the user's price of 300 is applied to it
  // again.
  show(createTradeTexts("Teapot x2", "Riddle"));
  await expectAfterDelay(() =>
    expect(trade.currentSitePrices?.sitePrices).toMatchObject({ total: 600, receipt: { id: "2" } }),
  );
  // Expects another trade not to use the saved prices.
  show(createTradeTexts("Teapot x2"), 2);
  await expectAfterDelay(() =>
    expect(trade.currentSitePrices?.sitePrices).toMatchObject({ total: 200, receipt: { id: "3" } }),
  );
  // Simulates a trader who has changed their price list and reloads the trade's web page.
  site.listedPrice = 150;
  // A reload of the page drops the user's price too: the total is 2 x 150 = 300 instead of 600.
  trade.refetchPricesAfterPageReload();
  await expectAfterDelay(() =>
    expect(trade.currentSitePrices?.sitePrices).toMatchObject({ total: 300, receipt: { id: "4" } }),
  );
  trade.dispose();
});

test("keeps the user's price when the other player adds something, also before the trade has an id", async () => {
  respondAsPriceSite();
  const { trade, show } = openTrade(createTradeTexts("Teapot x2"));
  const expectTotalOf = async (total: number, id: number, sellerHeadingHtml: string, ...items: string[]) => {
    show({ ...createTradeTexts(...items), sellerHeadingHtml }, id);
    await expectAfterDelay(() => expect(trade.currentSitePrices?.sitePrices.total).toBe(total));
  };
  // The id 0 means that the trade has no number yet, so the other player's name has to tell such
  // trades apart.
  await expectTotalOf(200, 0, "<b>Ann</b>", "Teapot x2");
  await trade.changeReceiptPrices(new Map([[1, 300]]));
  // Ann is recognised despite the changed markup, so her trade keeps 600, while Bob's starts with
  // the listed 200. When Ann's trade then gets the id 5, the price moves over to it.
  await expectTotalOf(600, 0, "<b class='online'>Ann</b>", "Teapot x2", "Riddle");
  await expectTotalOf(200, 0, "<b>Bob</b>", "Teapot x2");
  await expectTotalOf(600, 5, "<b>Ann</b>", "Teapot x2", "Riddle");
  // Opens the next trade with the same player, and returns.
  await expectTotalOf(200, 6, "<b>Ann</b>", "Teapot x2", "Riddle");
  await expectTotalOf(600, 5, "<b>Ann</b>", "Teapot x2", "Riddle");

  // Adds something while the new price is being sent.
  const changing = trade.changeReceiptPrices(new Map([[1, 400]]));
  show(createTradeTexts("Teapot x2", "Riddle", "Spoon"), 5);
  // False, because the changed price was meant for a list that is no longer shown. The price
  // itself isn't lost: the new list gets it, 2 x 400 = 800.
  expect(await changing).toBe(false);
  await expectTotalOf(800, 5, "<b>Ann</b>", "Teapot x2", "Riddle", "Spoon");

  // Begins another trade with the same player, which has no id either.
  await expectTotalOf(200, 0, "<b>Ann</b>", "Teapot x2");
  await trade.changeReceiptPrices(new Map([[1, 300]]));
  // An empty trade without an id marks the end of the earlier one, so the same player and items
  // afterwards start with the listed price again.
  show(createTradeTexts(), 0);
  await expectTotalOf(200, 0, "<b>Ann</b>", "Teapot x2");
  trade.dispose();
});

test("shows and keeps the prices that the user has set in another tab with the same trade", async () => {
  the("SettingsProvider").tradePriceProvider = "zendraW3b";
  // Adds the Riddle to the catalogue with the id 2, so that both items can be priced and changed
  // separately.
  getItems.mockResolvedValue(
    new Map([...catalogue, ["2", { ...Item.createEmptyRecord(), name: "Riddle", marketValue: 10 }]]),
  );
  // Stands for the one receipt at the site that both tabs share. A change sets single prices in it
  // and leaves the others.
  const receiptPrices = new Map<number, number>();
  sendHttpRequest.mockImplementation(async ({ url, body }: { url: string; body?: string }) => {
    if (url.endsWith("/marketplace")) return createResponse({});
    const isChange = url.includes("/updateReceipt/");
    // Starts a new receipt with the trader's usual prices for each new list of items.
    if (!isChange) receiptPrices.clear();
    // The item's id is accepted in either spelling, and an item without a price gets the usual
    // 100.
    for (const { itemID, itemId = itemID, price = 100 } of JSON.parse(body!).items) receiptPrices.set(itemId, price);
    const items = [...receiptPrices].map(([itemId, priceUsed]) => ({ itemId, quantity: 1, priceUsed }));
    const receipt = { items, total_value: items.reduce((sum, { priceUsed }) => sum + priceUsed, 0) };
    const list = { receipt, receiptURL: "https://w3b.test/r/1" };
    return createResponse(isChange ? { data: list } : list);
  });
  const tabs = [openTrade(createTradeTexts("Teapot", "Riddle")), openTrade(createTradeTexts("Teapot", "Riddle"))];
  const expectTotals = (...totals: number[]) =>
    expectAfterDelay(() => expect(tabs.map(({ trade }) => trade.currentSitePrices?.sitePrices.total)).toEqual(totals));
  await expectTotals(200, 200);
  await tabs[0]!.trade.changeReceiptPrices(new Map([[1, 300]]));
  // Only the first tab changed a price, yet both have to show 300 + 100 = 400.
  await expectTotals(400, 400);
  await tabs[1]!.trade.changeReceiptPrices(new Map([[2, 50]]));
  // The same items in another order are still the same trade, so both tabs stay at 300 + 50 = 350.
  tabs[0]!.show(createTradeTexts("Riddle", "Teapot"));
  await expectTotals(350, 350);
  // The second tab's change is added to the first tab's price instead of replacing it.
  expect(await prefs.getTrades()).toContain('"own":[[1,300],[2,50]]');
  for (const { trade } of tabs) trade.dispose();
});

test("uses one receipt for all tabs with the same trade", async () => {
  the("SettingsProvider").tradePriceProvider = "zendraExchange";
  sendHttpRequest.mockImplementation(async () => createExchangeResponse(1, 200));
  const trades = [openTrade(createTradeTexts("Teapot")).trade, openTrade(createTradeTexts("Teapot")).trade];
  await expectAfterDelay(() => expect(trades.every(({ currentSitePrices }) => currentSitePrices)).toBe(true));
  // Queued only after both tabs have their prices, because a request for prices would otherwise
  // use up this response. A second request for a receipt would get a price response instead.
  sendHttpRequest.mockResolvedValueOnce(createResponse({ receipt_id: "1", trade_message: "", total: 200, profit: 9 }));
  const receipt = await trades[0]!.getOrCreateReceipt();
  expect(await trades[1]!.getOrCreateReceipt()).toBe(receipt);
  for (const trade of trades) trade.dispose();
});

test("keeps prices that were changed right before the app closed, but not rejected ones", async () => {
  the("SettingsProvider").tradePriceProvider = "zendraW3b";
  // A mock of its own for changes records the prices sent and lets each step decide how the site
  // responds.
  const updateReceipt = vi.fn();
  const createPriceList = (price: number) => ({
    receipt: { items: [{ itemId: 1, quantity: 2, priceUsed: price }], total_value: 2 * price },
    receiptURL: "https://w3b.test/r/1",
  });
  sendHttpRequest.mockImplementation(async ({ url, body }: { url: string; body?: string }) => {
    if (url.endsWith("/marketplace")) return createResponse({});
    return url.includes("/updateReceipt/")
      ? updateReceipt(JSON.parse(body!).items[0].price)
      : createResponse(createPriceList(100));
  });
  const openTradeWithTotal = async (total: number) => {
    const { trade } = openTrade(createTradeTexts("Teapot x2"));
    await expectAfterDelay(() => expect(trade.currentSitePrices?.sitePrices.total).toBe(total));
    return trade;
  };
  const firstTrade = await openTradeWithTotal(200);
  updateReceipt.mockResolvedValueOnce(createResponse("", 500, "Internal Server Error"));
  // The site refuses 900, so it must not be stored: the reopened trade shows 200 and not 1800.
  await expect(firstTrade.changeReceiptPrices(new Map([[1, 900]]))).rejects.toThrow("500");
  firstTrade.dispose();
  const secondTrade = await openTradeWithTotal(200);
  // A promise that never settles imitates an app that closes before the site has responded. The
  // call below therefore can't be awaited.
  updateReceipt.mockReturnValueOnce(new Promise(() => undefined));
  void secondTrade.changeReceiptPrices(new Map([[1, 300]]));
  secondTrade.dispose();
  // Reopens the trade only after the new prices are stored, as restarting the app takes longer than that.
  await vi.waitFor(async () => expect(await prefs.getTrades()).toContain("300"));
  updateReceipt.mockImplementation((price) => createResponse({ data: createPriceList(price) }));
  // The stored price is sent again on reopening, now with success: 2 x 300 = 600. The next
  // reopening finds the accepted prices and sends nothing, which is why 300 is listed only twice
  // below.
  (await openTradeWithTotal(600)).dispose();
  (await openTradeWithTotal(600)).dispose();
  expect(updateReceipt.mock.calls).toEqual([[900], [300], [300]]);
});
