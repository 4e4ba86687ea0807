/*
 * Tests the state behind the foreign stock page, and the functions that work out journeys, travel
 * advice and wasted bars. Before each test the clock is stopped at startMs and the app gets fixed
 * answers for stocks and items, so prices, ages and flight times can be compared exactly. openPage
 * registers a player status, creates the state and waits for its first load. Tests of failures
 * exchange the mocked answers and move the clock by hand, while the journey functions mostly
 * receive their times as arguments.
 */
import { autorun } from "mobx";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { the } from "../../config/registry.ts";
import { BarsStatusCooldownsModel } from "../../models/chaining/bars_status_cooldowns_model.ts";
import { Item } from "../../models/items/items_model.ts";
import type { PricedStock } from "../../models/travel/foreign_stock_in.ts";
import { PlatformError } from "../../platform/platform_error.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import type { ItemsById } from "../../providers/items/item_catalogue.ts";
import type { StockHistory } from "../../services/travel/restocks.ts";
import { createTestApp, registerMock, type TestApp } from "../../testing.ts";
import { clock, taskTicker } from "../../utils/clock.ts";
import { readJsonObject } from "../../utils/exact_json.ts";
import { recordToasts } from "../../utils/testing.ts";
import { ForeignStockPageState } from "./foreign_stock_page_state.ts";
import {
  getArrivalTextUnlessAtHome,
  getEarliestJourney,
  getFlightTimingAdvice,
  getWasteChecksIfDepartingNow,
} from "./journey.ts";

const startMs = Date.UTC(2026, 4, 4, 12);
const minuteMs = 60_000;
const createItem = (values: Partial<Item>): Item => ({ ...Item.createEmptyRecord(), ...values });
const teaStock = { id: 5, name: "Tea", quantity: 3, cost: 7000 };
/**
 * The slash makes this name invalid as a document id, which the test of the stock history relies
 * on. The quantity of 0 puts the stock last when sorting by quantity.
 */
const bearStock = { id: 8, name: "Bear / brown", quantity: 0, cost: 500 };

let app: TestApp;
/**
 * The catalogue hands back an ApiError as a value instead of throwing it. The mock reads this
 * variable at each call, so a test can make one request fail and the next succeed.
 */
let catalogueResponse: ItemsById | ApiError;
let catalogueRequestCount: number;
beforeEach(async () => {
  // Stopped before the app is created, so that whatever reads the time during startup already gets
  // startMs.
  clock.stopAt(startMs);
  app = await createTestApp();
  catalogueResponse = new Map([
    ["5", createItem({ marketValue: 10_000, type: "DRUG", circulation: 500 })],
    ["8", createItem({ marketValue: 900, type: "PLUSHIE" })],
  ]);
  catalogueRequestCount = 0;
  registerMock("ItemCatalogue", {
    async getItems() {
      catalogueRequestCount++;
      return catalogueResponse;
    },
  });
  // The report is one minute old, in seconds as the stock websites send it.
  const updatedAtSeconds = startMs / 1000 - 60;
  const stocks = {
    mex: { update: updatedAtSeconds, stocks: [teaStock, bearStock] },
    jap: { update: updatedAtSeconds, stocks: [teaStock] },
  };
  const responseBody = new TextEncoder().encode(JSON.stringify({ stocks, timestamp: updatedAtSeconds }));
  app.http.request = async () => ({
    status: 200,
    reason: "",
    headers: {},
    setCookieHeaders: [],
    body: responseBody,
  });
  // Without this wait, the stored settings could arrive later and replace the ticket chosen on the
  // next line. The expected flight times depend on that ticket.
  await the("SettingsProvider").whenLoaded;
  the("SettingsProvider").changeTravelTicket("standard");
});
afterEach(() => {
  clock.reset();
  return app.end();
});

/**
 * Extra fields come last and so replace the defaults, such as the empty cooldowns. The detour
 * through JSON text gives fromJson the kind of object that readJsonObject makes.
 */
const createUserStatus = (extraFields: object) =>
  BarsStatusCooldownsModel.fromJson(
    readJsonObject(
      JSON.stringify({ server_time: startMs / 1000, cooldowns: {}, travel: { timestamp: 0 }, ...extraFields }),
    ),
  );
/**
 * Registers the status before creating the state, so the state finds the mock whenever it looks
 * for the controller. With a failing catalogue, the returned promise stays pending until the test
 * moves the clock, because load waits before it repeats the request.
 */
async function openPage({ destination = "", userStatus = createUserStatus({}) } = {}) {
  registerMock("OwnStatusController", { statusModel: userStatus, fetchStatus: async () => userStatus });
  const page = new ForeignStockPageState(destination);
  await page.load();
  return page;
}
const getVisibleKeys = (page: ForeignStockPageState) => page.visibleStocks.map(({ key }) => key).join(" ");

test("updates prices, order and filters as soon as a setting changes", async () => {
  const settings = the("SettingsProvider");
  const stockChoices = the("ForeignStockChoices");
  const page = await openPage();
  settings.changeForeignStockSellingFee(10);
  // Tea sells for 10,000 less the 10% fee and costs 7000, which leaves 2000. Mexico is 26 minutes
  // away, so the round trip takes 52 minutes: 2000 × 60 / 52 ≈ 2308 per hour. The bear earns 310
  // in the same time, about 358 per hour, and so precedes the tea from Japan, whose 2000 takes 450
  // minutes, about 267 per hour.
  expect([getVisibleKeys(page), page.visibleStocks[0]]).toMatchObject([
    "mex-5 mex-8 jap-5",
    { value: 2000, profitPerHour: 2308 },
  ]);
  // The same profit of 2000 at 7500 per hour means a round trip of 16 minutes.
  settings.changeTravelTicket("business");
  expect(page.visibleStocks[0]!.profitPerHour).toBe(7500);
  // The two teas tie in name and quantity. In both of these orders the Mexican one is expected
  // first.
  const expectedOrders = {
    country: "jap-5 mex-5 mex-8",
    name: "mex-8 mex-5 jap-5",
    quantity: "mex-5 jap-5 mex-8",
  } as const;
  for (const [sort, order] of Object.entries(expectedOrders)) {
    stockChoices.setSortOrder(sort as keyof typeof expectedOrders);
    expect(getVisibleKeys(page)).toBe(order);
  }
  stockChoices.setKindShown("Plushies", false);
  expect(getVisibleKeys(page)).toBe("mex-5 jap-5");
});

test("doubles the capacity when Tourism Day begins while the page is open", async () => {
  the("SettingsProvider").stockCapacity = 19;
  // Months count from 0 in Date.UTC, so 8 is September. This moment doesn't count as Tourism Day
  // yet, but one second later does.
  clock.stopAt(Date.UTC(2026, 8, 26, 10, 30));
  const page = await openPage();
  // Observes the capacity as a rendered page would. MobX caches a computed value only while
  // something observes it, so without this the test couldn't notice an outdated capacity.
  const stopObserving = autorun(() => page.capacity);
  expect(page.capacity).toBe(19);
  clock.step(1000);
  expect(page.capacity).toBe(38);
  stopObserving();
});

const flyingToJapanStatus = { status: { state: "Traveling", description: "Traveling to Japan" } };
// A destination given at opening wins over the player's status: opened for Mexico, the page shows
// Mexican stocks during a flight to Japan. With an empty destination, the flight or the hospital's
// country decides.
test.each([
  ["", flyingToJapanStatus, "jap-5", "(you are traveling there)"],
  ["", { status: { state: "Hospital", description: "In a Mexican hospital" } }, "mex-5 mex-8", "(you are hospi"],
  ["Mexico", flyingToJapanStatus, "mex-5 mex-8", "from your travel tap"],
  // Shows all countries during a flight home.
  ["Zendra", flyingToJapanStatus, "mex-5 mex-8 jap-5", undefined],
])("opened for %o by a player with %j, shows %s", async (destination, statusFields, visibleKeys, reason = "") => {
  const page = await openPage({ destination, userStatus: createUserStatus(statusFields) });
  expect(getVisibleKeys(page)).toBe(visibleKeys);
  expect(page.singleCountryFilter?.whyOnlyThisCountry ?? "").toContain(reason);
  page.disableSingleCountryFilter();
  expect(getVisibleKeys(page)).toBe("mex-5 mex-8 jap-5");
});

test("shows a hidden country's stocks while the player flies there", async () => {
  // The limit to one country replaces the chosen countries instead of narrowing them further.
  // Otherwise the list would be empty here.
  the("ForeignStockChoices").setCountryShown("JAPAN", false);
  const page = await openPage({ userStatus: createUserStatus(flyingToJapanStatus) });
  expect(getVisibleKeys(page)).toBe("jap-5");
  page.disableSingleCountryFilter();
  expect(getVisibleKeys(page)).toBe("mex-5 mex-8");
});

test("repeats a failed request to the game once, but not after the page is closed", async () => {
  catalogueResponse = new ApiError();
  const userStatus = createUserStatus({});
  registerMock("OwnStatusController", { statusModel: userStatus, fetchStatus: async () => userStatus });
  // Doesn't use openPage, which would wait for a load that can't end before the clock moves.
  const [page, closedPage] = [new ForeignStockPageState(), new ForeignStockPageState()];
  const loadPromises = [page.load(), closedPage.load()];
  await vi.waitFor(() => expect(catalogueRequestCount).toBe(2));
  // Disposing must end the wait for the repeat, because this load is awaited before the clock is
  // stepped.
  closedPage.dispose();
  await loadPromises[1];
  // Nine seconds make the repeat due, and running the due tasks lets the open page go on. The
  // expected 3 requests are the first one of each page and the open page's repeat. The closed page
  // reports no failure.
  clock.step(9000);
  taskTicker.runDueTasks();
  await loadPromises[0];
  expect([catalogueRequestCount, page.hasFailed, closedPage.hasFailed]).toEqual([3, true, false]);
});

test(`removes the "retrying" message once the game has answered`, async () => {
  const toastTexts: string[] = recordToasts(
    ({ text }) => text,
    (text) => toastTexts.splice(toastTexts.indexOf(text), 1),
  );
  const loadedCatalogue = catalogueResponse;
  catalogueResponse = new ApiError();
  // Not awaited yet: the load is waiting for its repeat, and the message has to be seen before the
  // catalogue starts to answer.
  const pagePromise = openPage();
  await vi.waitFor(() => expect(toastTexts).toEqual([expect.stringContaining("retrying")]));
  catalogueResponse = loadedCatalogue;
  clock.step(9000);
  taskTicker.runDueTasks();
  // Array elements are evaluated in order, so the messages are counted after the load has ended.
  expect([(await pagePromise).hasFailed, toastTexts.length]).toEqual([false, 0]);
});

test("loads the stock history of an open card, except for names that aren't valid document ids", async () => {
  const readDocument = vi.fn(async () => ({ restockElapsed: [60], lastEmpty: 5 }));
  app.cloud.readDocument = readDocument as never;
  const page = await openPage();
  // Opens both cards, but only one read may follow. It asks for "mex-Tea", made of the country
  // code and the item's name, while the bear gets "none" without a request.
  for (const key of ["mex-5", "mex-8"]) page.toggleCard(key);
  await vi.waitFor(() => expect(page.getHistoryIfLoaded("mex-5")).toMatchObject({ averageSoldOutSeconds: 60 }));
  expect([page.getHistoryIfLoaded("mex-8"), readDocument.mock.calls]).toEqual(["none", [["stocks-main", "mex-Tea"]]]);

  // Keeps the loaded history while the cloud is unavailable.
  readDocument.mockRejectedValue(new Error("away"));
  await page.load();
  // The load doesn't wait for the histories, so this gives the rejected read a turn of the event
  // loop to be handled. The call count of 2 then shows that the open card's history was requested
  // again.
  await new Promise(setImmediate);
  expect([page.getHistoryIfLoaded("mex-5"), readDocument.mock.calls.length]).toMatchObject([
    { averageSoldOutSeconds: 60 },
    2,
  ]);
});

test("loads the stock history once the cloud knows a new user", async () => {
  // Only a read after the recovery can succeed, because the mock below exchanges this function.
  // The test therefore passes only if the state reacts to the refusal by ensuring the cloud user
  // and then reads again.
  app.cloud.readDocument = () => Promise.reject(new PlatformError("refused", "PERMISSION_DENIED"));
  registerMock("AuthRecovery", {
    async ensureCloudUserIfReachable() {
      app.cloud.readDocument = async () => ({ restockElapsed: [60], lastEmpty: 5 });
    },
  });
  const page = await openPage();
  page.toggleCard("mex-5");
  await vi.waitFor(() => expect(page.getHistoryIfLoaded("mex-5")).toMatchObject({ averageSoldOutSeconds: 60 }));
});

const stockInJapan = { country: "JAPAN", countryFullName: "Japan" } as PricedStock;
const getTimeAfterStart = (minutes: number) => startMs + minutes * minuteMs;
/**
 * The timestamp is the landing time in seconds. Negative minutes describe a flight that has
 * already landed, so the player is at the destination.
 */
const createFlight = (destination: string, minutes: number) => ({
  destination,
  timestamp: getTimeAfterStart(minutes) / 1000,
  departed: 0,
});
// Japan is 225 minutes from home and Mexico 26, and a trip between two countries leads through
// home. Landing in Mexico in 10 minutes gives 10 + 26 + 225 = 261 for Japan and 261 + 225 = 486
// for the return. A player who is already in Mexico saves the first 10 minutes, and one on the way
// to Japan just lands.
test.each([
  ["Zendra", -5, 225, 450, ""],
  ["Zendra", 10, 235, 460, "You are flying back to Zendra"],
  ["Mexico", 10, 261, 486, "You are flying to Mexico"],
  ["Mexico", -5, 251, 476, "You are visiting Mexico"],
  ["Japan", 10, 10, 235, "You are flying to Japan"],
])(
  "from %s, landing in %i minutes, the player can be in Japan in %i and home in %i",
  (flightDestination, landsInMinutes, arrivalMinutes, returnMinutes, explanation) => {
    const journey = getEarliestJourney("JAPAN", createFlight(flightDestination, landsInMinutes), startMs);
    expect([journey.arrivalAt, journey.backHomeAt]).toEqual([
      getTimeAfterStart(arrivalMinutes),
      getTimeAfterStart(returnMinutes),
    ]);
    expect(getArrivalTextUnlessAtHome(journey, stockInJapan, flightDestination).split("\n")[0]).toBe(explanation);
  },
);

// The earliest landing is 225 minutes away. A restock expected after 5 hours comes later than
// that, so waiting pays, while one after 1 hour doesn't delay the trip. Twenty items that sell
// within 5 hours outlast the flight. If the report is 2 hours old, 3 hours or 180 minutes remain,
// which is too short. If it is 6 hours old, they may have been gone for an hour.
test.each<[number, Partial<StockHistory>, string, string, reportAgeHours?: number]>([
  // Recommends waiting for a restock that comes after the earliest possible landing.
  [0, { averageSoldOutSeconds: 5 * 3600, lastSoldOutAt: startMs / 1000 }, "Travel at ", ""],
  [0, { averageSoldOutSeconds: 3600, lastSoldOutAt: startMs / 1000 }, "Travel NOW", ""],
  [0, {}, "", ""],
  [20, {}, "Travel NOW", ""],
  [20, { samples: createSalesSamples(20, 3600) }, "Caution, depletes at ", ""],
  [20, { samples: createSalesSamples(20, 5 * 3600) }, "Travel NOW", "Depletes at "],
  [20, { samples: createSalesSamples(20, 30 * 3600) }, "Travel NOW", "Depletes in more than a day"],
  // Others have bought from the stock since it was reported.
  [20, { samples: createSalesSamples(20, 5 * 3600) }, "Caution, depletes at ", "", 2],
  [20, { samples: createSalesSamples(20, 5 * 3600) }, "Caution, may be sold out since ", "", 6],
])(
  "with %i items left and the history %j, the advice is: %s",
  (quantity, historyFields, adviceStart, soldOutStart, reportAgeHours = 0) => {
    const stockHistory = {
      samples: [],
      averageSoldOutSeconds: 0,
      restockReliability: 0,
      lastSoldOutAt: 0,
      ...historyFields,
    };
    const advice = getFlightTimingAdvice(
      { quantity, lastUpdated: startMs / 1000 - reportAgeHours * 3600 },
      getEarliestJourney("JAPAN", createFlight("Zendra", -5), startMs),
      stockHistory,
      startMs,
    );
    // Every text starts with an empty string, so the second element checks separately that the
    // advice is empty exactly when none is expected.
    expect([
      advice.text.startsWith(adviceStart),
      advice.text === "",
      advice.soldOutTimeText.startsWith(soldOutStart),
    ]).toEqual([true, adviceStart === "", true]);
    // The restock is due after 300 minutes and the flight takes 225, so take-off is 75 minutes
    // after the start. Advice without a wait has no take-off time.
    expect(advice.takeOffAt).toBe(adviceStart === "Travel at " ? getTimeAfterStart(75) : null);
  },
);

/** Returns stock samples in which `count` items are sold within `seconds`. */
function createSalesSamples(count: number, seconds: number) {
  // Starting at twice the count keeps the stock above zero throughout: for 20 items it falls from
  // 40 to 20, which gives a plain rate of sales.
  return [
    { at: 0, quantity: 2 * count },
    { at: seconds, quantity: count },
  ];
}

test("measures bars and cooldowns from the time of the game's response", () => {
  const userStatus = createUserStatus({
    energy: { fulltime: 0 },
    nerve: { fulltime: 440 * 60 },
    cooldowns: { drug: 460 * 60, booster: 60 },
  });
  // The response is two minutes old by now, and the return is 450 minutes after it. Nerve is full
  // after 440 minutes, hence 10 minutes early; counting from now would give 8. The drug cooldown
  // of 460 minutes outlasts the trip, and the booster's 60 seconds are already over.
  const nowMs = startMs + 2 * minuteMs;
  expect(
    getWasteChecksIfDepartingNow(
      userStatus,
      getEarliestJourney("JAPAN", createFlight("Zendra", -5), startMs),
      nowMs,
    ).map(({ text }) => text),
  ).toEqual([
    "- Energy is full",
    "- Nerve will be full 00h 10m before your return",
    "- Drug cooldown OK",
    "- No booster cooldown",
  ]);
});
