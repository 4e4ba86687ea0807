import { makeAutoObservable, observableRef, runInAction } from "mobx";
import { ApiCallsV2 } from "../../providers/api/api_calls_v2.ts";
import { ApiError, unusableResponseMessage } from "../../providers/api/api_error.ts";
import { clock } from "../../utils/clock.ts";
import { intOrUndefined, type JsonValue, objectOrUndefined } from "../../utils/exact_json.ts";

/** Minimum age in milliseconds of market offers before a reopened card refreshes them. */
const minOffersAgeForRefreshMs = 60_000;

export interface MarketOffer {
  amount: number;
  price: number;
}

/** Returns a list with the offer, or an empty list if its amount or price is missing. */
function parseOneOfferOrEmptyList(listing: JsonValue): MarketOffer[] {
  const [amount, price] = ["amount", "price"].map((key) => intOrUndefined(objectOrUndefined(listing)?.get(key)));
  return amount === undefined || price === undefined ? [] : [{ amount, price }];
}

/** Loads and keeps the market offers of one item. */
export class ItemMarketOffersState {
  /** Offers as returned by the game, cheapest first; null before the first response. */
  offers: readonly MarketOffer[] | null = null;
  /** When the offers were loaded, in epoch milliseconds. */
  loadedAt = 0;
  /** Null if the last request succeeded or is still running. */
  lastRequestError: ApiError | null = null;
  readonly #itemId: number;
  #refreshPromise: Promise<void> | null = null;
  #requestedAt = 0;

  constructor(id: number) {
    this.#itemId = id;
    makeAutoObservable(
      this,
      {
        offers: observableRef,
        lastRequestError: observableRef,
      },
      { autoBind: true },
    );
  }

  /**
   * Refreshes the offers if they are outdated or the last request failed. Called when the user looks at them again.
   */
  async refreshIfStale() {
    if (this.lastRequestError || clock.getMsSince(this.#requestedAt) >= minOffersAgeForRefreshMs) await this.refresh();
  }

  /** Loads the offers. Calls during a request share its result, e.g. when a card is closed and reopened. */
  refresh(): Promise<void> {
    this.#refreshPromise ??= this._fetchAndStoreOffers().finally(() => {
      this.#refreshPromise = null;
    });
    return this.#refreshPromise;
  }

  private async _fetchAndStoreOffers() {
    this.#requestedAt = clock.now();
    this.lastRequestError = null;
    const response = await ApiCallsV2.getMarketItemApi_v2({ id: this.#itemId });
    runInAction(() => {
      if (response === null || response instanceof ApiError) {
        this.lastRequestError = response ?? new ApiError({ zendraErrorDetails: unusableResponseMessage });
        return;
      }
      this.offers = response.itemmarket.listings.flatMap(parseOneOfferOrEmptyList);
      this.loadedAt = clock.now();
    });
  }
}
