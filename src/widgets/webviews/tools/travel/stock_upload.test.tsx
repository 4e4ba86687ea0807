import { observable, runInAction } from "mobx";
import { afterEach, beforeEach, expect, test } from "vitest";
import { the } from "../../../../config/registry.ts";
import type { HttpRequest } from "../../../../platform/http.ts";
import { createTestApp, type TestApp } from "../../../../testing.ts";
import { clock } from "../../../../utils/clock.ts";
import { createTestPage } from "../../page/testing.ts";
import { type ForeignCountryStock, readForeignCountryStock, stockUploadModule } from "./stock_upload.ts";

let app: TestApp;
beforeEach(async () => {
  app = await createTestApp();
});
afterEach(() => {
  clock.reset();
  document.body.innerHTML = "";
  return app.end();
});

const createRow = (id: string, price: string, stock: string) =>
  `<li><div class="row___x"><img class="zendra-item" src="/images/items/${id}/large.png"><span>Stockings</span>
    <span>${price}</span><span aria-hidden="true">$9</span>${stock}</div></li>`;
const createShopPage = (
  rows: string,
) => `<div class="titleContainer___x"><h4> South Africa </h4></div><a class="travel-home"></a>
  <div class="stockTableWrapper___x"><ul>${rows}</ul></div>`;

test.each([
  ["$1,250 Buy", "<div><span>Stock</span>1,204</div>", { id: 7, quantity: 1204, cost: 1250 }],
  ["$1.5k", "", { id: 7, quantity: 0, cost: 1500 }],
  ["$2.01m", "<div><span>stock:</span> 0</div>", { id: 7, quantity: 0, cost: 2_010_000 }],
  ["$1b", "<div><span>in stock</span> 3</div>", { id: 7, quantity: 3, cost: 1e9 }],
])("reads %s and %s from the shop", (price, stock, item) => {
  document.body.innerHTML = createShopPage(
    createRow("7", price, stock) + createRow("x", "$5", "") + createRow("8", "free", ""),
  );
  expect(readForeignCountryStock()).toMatchObject({ countryCode: "sou", items: [item] });
});

test("returns null at home and `undefined` while the shop is still loading", () => {
  document.body.innerHTML = "<h4>Travel Agency</h4>";
  expect(readForeignCountryStock()).toBeNull();
  document.body.innerHTML = createShopPage("");
  expect(readForeignCountryStock()).toBeUndefined();
});

test("uploads the stocks after each load to all sites, at most every three seconds", async () => {
  clock.stopAt(Date.UTC(2026, 4, 4));
  const sentRequests: HttpRequest[] = [];
  let body = "";
  app.http.request = async (request) => {
    sentRequests.push(request);
    body = String(request.body);
    return { status: 500, reason: "", headers: {}, setCookieHeaders: [], body: new Uint8Array() };
  };
  const items = [{ id: 7, quantity: 3, cost: 5 }];
  const shopQuery = observable({ value: null as ForeignCountryStock | null, isKnown: true }, {}, { deep: false });
  const { page } = createTestPage({ watchPageValueAsObservable: () => shopQuery as never });
  const { dispose } = stockUploadModule(page);
  const loadShop = async (pageLoadedAtMs: number, countryCode = "mex") => {
    runInAction(() => {
      shopQuery.value = { pageLoadedAtMs, countryCode, items };
    });
    await Promise.resolve();
    return sentRequests.splice(0).map(({ url }) => url);
  };
  const expectedUrls = [
    expect.stringMatching(/ovik\/api\/v1\/travel\/import\/$/),
    expect.stringMatching(/prometheus\/api\/travel$/),
  ];
  expect(await loadShop(1)).toEqual(expectedUrls);
  expect(JSON.parse(body)).toEqual({
    client: "Zendra Kuvo",
    version: app.config.version,
    author_name: app.config.foreignStockUploadAuthor.name,
    author_id: app.config.foreignStockUploadAuthor.id,
    country: "mex",
    items,
  });
  expect(await loadShop(2)).toEqual([]);
  clock.step(3000);
  expect(await loadShop(2)).toEqual([]);
  expect(await loadShop(3)).toEqual(expectedUrls);
  clock.step(3000);
  expect(await loadShop(4, "atl")).toEqual([]);
  runInAction(() => {
    the("SettingsProvider").ovikUploadEnabledRemoteConfig = false;
  });
  expect(await loadShop(5)).toEqual(expectedUrls.slice(1));
  dispose?.();
});
