/*
 * Renders the whole items page with a single mocked item called Cup and checks what its card
 * shows. Market requests are replaced by promises that stay pending until a test answers them, so
 * each test controls when a response arrives and can count the requests. The clock is stopped and
 * moves only when a test steps it. The app and the list of pending responses are created anew
 * before each test.
 */
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { the } from "../../config/registry.ts";
import { MarketItemMarketResponse } from "../../models/api_v2/market_responses.ts";
import { Coverage, Item } from "../../models/items/items_model.ts";
import { ApiCallsV2 } from "../../providers/api/api_calls_v2.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import { createTestApp, registerMock, type TestApp } from "../../testing.ts";
import { clock } from "../../utils/clock.ts";
import { readJsonObject } from "../../utils/exact_json.ts";
import { SectionInFrontProvider } from "../../widgets/common/use_is_page_visible.ts";
import ItemsPage from "./items_page.tsx";

/**
 * Failures are answers too: the mocked call resolves with an `ApiError` instead of rejecting.
 */
type MarketResponse = MarketItemMarketResponse | ApiError;

let app: TestApp;
/** Resolvers of the pending market requests, in request order. */
let pendingResponses: ((answer: MarketResponse) => void)[];
beforeEach(async () => {
  app = await createTestApp();
  clock.stopAt(Date.UTC(2026, 0, 5, 14, 28));
  pendingResponses = [];
  // Entries are never removed, so the length of the list is the number of requests so far,
  // including answered ones.
  vi.spyOn(ApiCallsV2, "getMarketItemApi_v2").mockImplementation(
    () => new Promise((resolve) => pendingResponses.push(resolve)),
  );
  // Offers are requested only while the page is visible, so its section has to be in front.
  the("DrawerPageState").openSection("items");
});
afterEach(async () => {
  // Unmounts the page before the app that it uses is ended.
  cleanup();
  vi.restoreAllMocks();
  await app.end();
});

/**
 * Builds one listing of 1,200 pieces for each price and sends it through the real parser. Without
 * prices the response is valid but has no offers.
 */
const createMarketResponse = (...prices: number[]) =>
  MarketItemMarketResponse.fromJson(
    readJsonObject(
      `{"itemmarket":{"item":{"id":7,"name":"","type":"","average_price":1},"cache_timestamp":1,"listings":${JSON.stringify(
        prices.map((price) => ({ price, amount: 1200 })),
      )}},"_metadata":{"links":{}}}`,
    ),
  );
/**
 * `act` lets the state changes and renders that follow the answer finish before the test goes on.
 */
const respond = (index: number, response: MarketResponse) => act(async () => pendingResponses[index]!(response));
const toggleCard = () => act(async () => fireEvent.click(screen.getByRole("button", { name: "Details of Cup" })));
/**
 * Text of neighbouring elements is joined without spaces, which is why the expected strings look
 * run together. A closed card without a body gives an empty string.
 */
const getDetailsText = () => document.querySelector(".k-opening-body")?.textContent ?? "";

/**
 * The catalogue is mocked before rendering because the page loads it on mounting. `findByRole`
 * then waits until the card has appeared.
 */
async function showItem(values: Partial<Item> = {}) {
  const item = { ...Item.createEmptyRecord(), name: "Cup", description: "A cup.", tradeable: true, ...values };
  registerMock("ItemCatalogue", { getItems: async () => new Map([["7", item]]), lastRequestError: null });
  render(
    <SectionInFrontProvider section="items">
      <ItemsPage />
    </SectionInFrontProvider>,
  );
  await screen.findByRole("article", { name: "Cup" });
}

test("loads offers once while a card is tapped repeatedly, and shows their age after a failed refresh", async () => {
  await showItem();
  expect(pendingResponses).toHaveLength(0);
  // Opens, closes and reopens the card while the first request is pending. The reopened card joins
  // that request, so the count stays at one.
  await toggleCard();
  await toggleCard();
  await toggleCard();
  expect(pendingResponses).toHaveLength(1);
  // Four offers arrive but only the three cheapest are shown, so $1,500 is missing from the
  // expected text.
  await respond(0, createMarketResponse(1250, 1300, 1400, 1500));
  expect(getDetailsText()).toBe("Market1,200x @ $1,2501,200x @ $1,3001,200x @ $1,400A cup.");
  await toggleCard();
  await toggleCard();
  await respond(1, new ApiError());
  expect(getDetailsText()).toMatch(/^MarketAs of 14:28 LT: no connection1,200x/);
});

test("shows an error without offers, and retries when the player returns to the page", async () => {
  await showItem({ effect: "Fills." });
  await toggleCard();
  await respond(0, new ApiError({ errorId: 2 }));
  // The effect "Fills." is absent here, since a card without offers shows only the error and the
  // description.
  expect(getDetailsText()).toBe("ERROR: could not contact API to retrieve details!incorrect KeyA cup.");
  await act(async () => the("DrawerPageState").openSection("about"));
  clock.step(3_600_000);
  // An hour has passed, but a page in the background sends no request.
  expect(pendingResponses).toHaveLength(1);
  await act(async () => the("DrawerPageState").openSection("items"));
  // An empty list is a successful answer: the error disappears, and there is no "Market" heading.
  await respond(1, createMarketResponse());
  expect(getDetailsText()).toBe("A cup.Effect: Fills.");
});

test.each<[string, Partial<Item>, string]>([
  [
    "effect and requirement",
    { effect: "Cheers &amp; warms.", requirement: "Tea" },
    "Effect: Cheers & warms.Requirement: Tea",
  ],
  ["a weapon's type instead of its effect", { weaponType: "Clubbing", effect: "Slow" }, "Weapon type: Clubbing"],
  [
    "coverage instead of other properties",
    { weaponType: "x", coverage: { ...Coverage.createEmptyRecord(), "Head Coverage": 24.25 } as never },
    "Full body coverage: 0.0Head coverage: 24.25Throat coverage: 0.0",
  ],
])("shows %s, and requests no offers for items that can't be traded", async (_, values, text) => {
  // The garbled characters in the description have to come out as a plain apostrophe. `values` is
  // spread last, so a row could override these defaults.
  await showItem({ tradeable: false, description: "Anna\u00e2\u0080\u0099s", ...values });
  await toggleCard();
  expect(getDetailsText()).toContain(`non-tradeableAnna's${text}`);
  expect(pendingResponses).toHaveLength(0);
});

// The pairs 99 and 100, and 499,999 and 500,000, lie on either side of a limit, so a limit that is
// off by one fails.
test.each([
  [0, ""],
  [1, "One of a kind"],
  [99, "Extremely rare"],
  [100, "Very rare"],
  [499_999, "Common"],
  [500_000, "Very common"],
])("labels a circulation of %i as %o", async (circulation, label) => {
  await showItem({ circulation });
  expect(document.querySelector(".it-rarity")?.textContent?.trim() ?? "").toBe(label);
});

test("lets keyboard users reach a card's pin button without a mouse, in reading order", async () => {
  // Gives every media query in this test the answer to "print". The argument is evaluated after
  // `spyOn`, but a new spy still calls the original function, so the answer comes from the test
  // environment.
  vi.spyOn(window, "matchMedia").mockReturnValue(window.matchMedia("print"));
  await showItem();
  const pinButton = screen.getByRole("button", { name: "Pin: Cup" });
  // Looks the card up each time, because pinning moves it to another place in the list.
  const getCard = () => screen.getByRole("article", { name: "Cup" });
  expect(pinButton.tabIndex).toBe(0);
  act(() => pinButton.focus());
  // Focusing the button slides the card aside by a quarter of its width, as a swipe would, so that
  // the button can be seen.
  expect(getCard().parentElement!.style.transform).toBe("translateX(-25%)");
  await act(async () => fireEvent.click(pinButton));
  expect(getCard().parentElement!.style.transform).toBe("");
  // Pinned cards stand above the search field. The result is a bit mask, hence the `&` with the
  // flag for "the card comes first".
  const searchFieldPosition = screen.getByRole("textbox").compareDocumentPosition(getCard());
  expect(searchFieldPosition & Node.DOCUMENT_POSITION_PRECEDING).toBeTruthy();
});
