/*
 * Tests both halves of the stock upload: reading a shop from the page's HTML, and sending it to
 * the collecting sites. The reader's tests build a small shop page in `document.body` and control
 * the document's age through a mocked `performance.now`. The upload test replaces the page's value
 * with an observable and the network with a function that records requests, so it can step a
 * stopped clock and check which sites are called.
 */
import { observable, runInAction } from "mobx";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { the } from "../../../../config/registry.ts";
import type { HttpRequest } from "../../../../platform/http.ts";
import { createTestApp, type TestApp } from "../../../../testing.ts";
import { clock } from "../../../../utils/clock.ts";
import { createTestPage } from "../../page/testing.ts";
import { type ForeignCountryStock, readNewForeignCountryStock, stockUploadModule } from "./stock_upload.ts";

let app: TestApp;
beforeEach(async () => {
  app = await createTestApp();
  openNewDocument();
});
// Restores the mocks, the clock and the page's content, which are global and would otherwise leak
// into the next test.
afterEach(() => {
  vi.restoreAllMocks();
  clock.reset();
  document.body.innerHTML = "";
  return app.end();
});

/** Forgets what the app has stored in the web page, and returns the mocked age of its document in milliseconds. */
function openNewDocument() {
  // Drops the flag by which the reader remembers that it has read this document. Without this,
  // later tests would get null.
  Object.assign(window, { __zendrakuvo: undefined });
  return vi.spyOn(performance, "now").mockReturnValue(0);
}

/**
 * The hidden "$9" comes after the real price, so a reader that took the last "$" without checking
 * `aria-hidden` would return 9. The name "Stockings" checks that only the whole word "stock" marks
 * the quantity.
 */
const createRow = (id: string, price: string, stock: string) =>
  `<li><div class="row___x"><img class="zendra-item" src="/images/items/${id}/large.png"><span>Stockings</span>
    <span>${price}</span><span aria-hidden="true">$9</span>${stock}</div></li>`;
const createShopPage = (
  rows: string,
) => `<div class="titleContainer___x"><h4> South Africa </h4></div><a class="travel-home"></a>
  <div class="stockTableWrapper___x"><ul>${rows}</ul></div>`;

// In "$1,250 Buy", the "B" must not count as billions, which holds because a letter follows it. A
// row without a stock text gives the quantity 0 and is still kept.
test.each([
  ["$1,250 Buy", "<div><span>Stock</span>1,204</div>", { id: 7, quantity: 1204, cost: 1250 }],
  ["$1.5k", "", { id: 7, quantity: 0, cost: 1500 }],
  ["$2.01m", "<div><span>stock:</span> 0</div>", { id: 7, quantity: 0, cost: 2_010_000 }],
  ["$1b", "<div><span>in stock</span> 3</div>", { id: 7, quantity: 3, cost: 1e9 }],
])("reads %s and %s from the shop", (price, stock, item) => {
  // Only the first row is valid: the second has no numeric ID in its image's path, and the third
  // has no price.
  document.body.innerHTML = createShopPage(
    createRow("7", price, stock) + createRow("x", "$5", "") + createRow("8", "free", ""),
  );
  expect(readNewForeignCountryStock()).toMatchObject({ countryCode: "sou", items: [item] });
});

test("returns null at home and `undefined` while the shop is still loading", () => {
  document.body.innerHTML = "<h4>Travel Agency</h4>";
  expect(readNewForeignCountryStock()).toBeNull();
  // A shop without rows must not count as read, or the items that appear later would be missed.
  document.body.innerHTML = createShopPage("");
  expect(readNewForeignCountryStock()).toBeUndefined();
});

test("returns the shop of a page only once, and not if the page has loaded long ago", () => {
  document.body.innerHTML = createShopPage(createRow("7", "$5", ""));
  expect(readNewForeignCountryStock()).toMatchObject({ countryCode: "sou" });
  expect(readNewForeignCountryStock()).toBeNull();
  // The flag is cleared here too, so null can only come from the age, which is ten minutes and
  // beyond the limit of one.
  openNewDocument().mockReturnValue(600_000);
  expect(readNewForeignCountryStock()).toBeNull();
});

test("uploads the stocks after each load to all sites, at most every three seconds", async () => {
  clock.stopAt(Date.UTC(2026, 4, 4));
  const sentRequests: HttpRequest[] = [];
  let body = "";
  app.http.request = async (request) => {
    sentRequests.push(request);
    body = String(request.body);
    // placeholder
    return { status: 500, reason: "", headers: {}, setCookieHeaders: [], body: new Uint8Array() };
  };
  const items = [{ id: 7, quantity: 3, cost: 5 }];
  // With `deep: false`, MobX tracks only the replacement of `value` and leaves the shop object
  // itself unconverted.
  const shopQuery = observable({ value: null as ForeignCountryStock | null, isKnown: true }, {}, { deep: false });
  const { page } = createTestPage({ watchPageValueAsObservable: () => shopQuery as never });
  const { dispose } = stockUploadModule(page);
  const loadShop = async (countryCode = "mex") => {
    // Sets null first, as a reloading page would, in a separate action. The reaction thus sees a
    // change on every call.
    for (const shop of [null, { countryCode, items }])
      runInAction(() => {
        shopQuery.value = shop;
      });
    await Promise.resolve();
    // Empties the list while reading it, so each call returns only its own requests.
    return sentRequests.splice(0).map(({ url }) => url);
  };
  const expectedUrls = [
    expect.stringMatching(/ovik\/api\/v1\/travel\/import\/$/),
    expect.stringMatching(/prometheus\/api\/travel$/),
  ];
  expect(await loadShop()).toEqual(expectedUrls);
  expect(JSON.parse(body)).toEqual({
    client: "Zendra Kuvo",
    version: app.config.version,
    author_name: app.config.foreignStockUploadAuthor.name,
    author_id: app.config.foreignStockUploadAuthor.id,
    country: "mex",
    items,
  });
  // No time has passed on the stopped clock. The earlier upload blocks this one although both
  // sites answered with status 500, as the interval counts from the attempt.
  expect(await loadShop()).toEqual([]);
  clock.step(3000);
  expect(await loadShop()).toEqual(expectedUrls);
  clock.step(3000);
  // Enough time has passed, so only the unknown country code can stop this upload.
  expect(await loadShop("atl")).toEqual([]);
  runInAction(() => {
    the("SettingsProvider").ovikUploadEnabledRemoteConfig = false;
  });
  // Works without another clock step, because the skipped country didn't start a new interval. The
  // remaining address shows that the sites' switches are read again for each upload.
  expect(await loadShop()).toEqual(expectedUrls.slice(1));
  dispose?.();
});
