/*
 * Checks which source fetchForeignStocksWithOutageToasts uses and what it tells the player. The
 * tests replace the app's HTTP request and its cloud read with fakes, and toasts lists the
 * messages that are currently open. Before each test the cloud has no copy, so a result can only
 * come from a website unless the test supplies cloud data.
 */
import { afterEach, beforeEach, expect, test } from "vitest";
import { createTestApp, type TestApp } from "../../testing.ts";
import { recordToasts } from "../../utils/testing.ts";
import { fetchForeignStocksWithOutageToasts } from "./stock_sources.ts";

let app: TestApp;
let toasts: string[];
beforeEach(async () => {
  app = await createTestApp();
  // Records the trimmed title, or the text of a toast without one. Closing a toast removes its
  // entry, so the list also shows what was closed.
  toasts = recordToasts(
    ({ title = "", text }) => title.trim() || text,
    (said) => toasts.splice(toasts.indexOf(said), 1),
  );
  app.cloud.readRealtimeValue = async () => null;
});
afterEach(() => app.end());

const stock = { id: 5, name: "Tea", quantity: 3, cost: 70 };
/**
 * The country's update time, 900, differs from the timestamp of the whole reply, 1000, so the
 * tests can tell which one ends up where.
 */
const createResponse = (country: string, more: object = {}) =>
  JSON.stringify({ stocks: { [country]: { update: 900, stocks: [{ ...stock, ...more }] } }, timestamp: 1000 });

/** Sets the response of each website. A number is an HTTP status. */
function setResponses(responseBySite: { ovik: string | number; prometheus: string | number }) {
  app.http.request = async ({ url }) => {
    const siteResponse = url.includes("/ovik/") ? responseBySite.ovik : responseBySite.prometheus;
    const [status, body] = typeof siteResponse === "number" ? [siteResponse, ""] : [200, siteResponse];
    return { status, reason: "", headers: {}, setCookieHeaders: [], body: new TextEncoder().encode(body) };
  };
}
const tea = { ...stock, countryCode: "jap", country: "JAPAN", lastUpdated: 900 };

// Columns: preferred website, OVIK's reply, Prometheus's reply, source used, messages. Any
// preference other than "ovik" starts with Prometheus. A reply with status 200 still counts as
// failed if it is no JSON, has an id of the wrong type, or yields no stock, as with the unknown
// country "atl".
test.each([
  ["ovik", createResponse("jap"), 500, "ovik", []],
  ["prometheus", 500, createResponse("JAP"), "prometheus", []],
  ["ovik", 500, createResponse("jap"), "prometheus", ["OVIK API temporarily unavailable, using PROMETHEUS API"]],
  [
    "something else",
    createResponse("jap"),
    "<html>",
    "ovik",
    ["PROMETHEUS API temporarily unavailable, using OVIK API"],
  ],
  ["ovik", createResponse("jap", { id: "5" }), createResponse("jap"), "prometheus", [expect.stringContaining("OVIK")]],
  ["ovik", '{"error":"no"}', createResponse("jap"), "prometheus", [expect.stringContaining("OVIK")]],
  ["ovik", createResponse("atl"), createResponse("jap"), "prometheus", [expect.stringContaining("OVIK")]],
])(
  "with %s preferred and the responses %s and %s, uses the stocks of %s",
  async (first, ovik, prometheus, source, expectedToasts) => {
    setResponses({ ovik, prometheus });
    expect(await fetchForeignStocksWithOutageToasts(first)).toEqual({
      source,
      timestamp: 1000,
      stockListOfAllCountries: [tea],
    });
    expect(toasts).toEqual(expectedToasts);
  },
);

test("leaves out unknown countries only", async () => {
  // Here "atl" is unknown and "mex" has no stock list. Neither makes the reply fail, because "jap"
  // still yields a stock.
  const stocks = { atl: { update: 1, stocks: [stock] }, jap: { update: 900, stocks: [stock] }, mex: {} };
  setResponses({ ovik: JSON.stringify({ stocks, timestamp: 1000 }), prometheus: 500 });
  expect((await fetchForeignStocksWithOutageToasts("ovik"))?.stockListOfAllCountries).toEqual([tea]);
});

test("uses the cloud's copy with its own times if no website responds, and tells the player if there is no copy", async () => {
  setResponses({ ovik: 500, prometheus: 500 });
  expect(await fetchForeignStocksWithOutageToasts("ovik")).toBeNull();
  const entry = { ...stock, country: "Japan", lastUpdated: 900 };
  // Only a and b are usable, and b's missing quantity becomes 0. The others fail on an unknown
  // country, a fractional cost, the placeholder name and a value that is no object. The newest
  // remaining time, 900, becomes the timestamp.
  app.cloud.readRealtimeValue = async () => ({
    a: entry,
    b: { ...entry, country: "UK", lastUpdated: 400, quantity: undefined },
    c: { ...entry, country: "Atlantis Bay" },
    d: { ...entry, cost: 1.5 },
    e: { ...entry, name: "Unknown Item" },
    f: "?",
  });
  const uk = { ...tea, countryCode: "uni", country: "UNITED_KINGDOM", lastUpdated: 400, quantity: 0 };
  expect(await fetchForeignStocksWithOutageToasts("ovik")).toEqual({
    source: "cloud",
    timestamp: 900,
    stockListOfAllCountries: [tea, uk],
  });
  expect(toasts).toEqual(["ALL SOURCES UNAVAILABLE", "SHOWING CACHED DATA"]);
  setResponses({ ovik: createResponse("jap"), prometheus: 500 });
  // A website that responds again closes the last outage message, even though it brings none of
  // its own.
  await fetchForeignStocksWithOutageToasts("ovik");
  expect(toasts).not.toContain("SHOWING CACHED DATA");
});

test("asks no further source and shows no message after the player has left", async () => {
  setResponses({ ovik: 500, prometheus: 500 });
  const cancellation = new AbortController();
  const { request } = app.http;
  let requestCount = 0;
  // Aborts during the first request. The signal is checked before the next website is tried, so
  // the count stays at 1 although that reply failed.
  app.http.request = (one) => {
    requestCount++;
    cancellation.abort();
    return request(one);
  };
  // Array elements are evaluated from left to right, so requestCount and toasts are read after the
  // fetch has ended.
  expect([await fetchForeignStocksWithOutageToasts("ovik", cancellation.signal), requestCount, toasts]).toEqual([
    null,
    1,
    [],
  ]);
});
