import { makeAutoObservable, observableRef, runInAction } from "mobx";
import { the } from "../../config/registry.ts";
import { CountryHelper, type CountryName, countriesAndHomeCity } from "../../models/travel/country_name.ts";
import { getStockAlertKey, type PricedStock, type ReportedStock } from "../../models/travel/foreign_stock_in.ts";
import type { StockSortType } from "../../models/travel/foreign_stock_sort.ts";
import { platform } from "../../platform/platform.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import { runReadAsCloudUser } from "../../providers/cloud/read_as_cloud_user.ts";
import "../../providers/foreign_stocks/stock_choices.ts";
import {
  type ForeignStockData,
  fetchForeignStocksWithOutageToasts,
} from "../../providers/foreign_stocks/stock_sources.ts";
import type { ItemsById } from "../../providers/items/item_catalogue.ts";
import { countryCheck } from "../../services/player_location.ts";
import { getEarliestArrivalAndReturn } from "../../services/travel/earliest_return.ts";
import type { LatestFlight } from "../../services/travel/flights.ts";
import { readStockHistory, type StockHistory } from "../../services/travel/restocks.ts";
import { getProfitPerHour, getProfitPerItem } from "../../services/travel/stock_profit.ts";
import { isTourismDay } from "../../services/travel/tourism_day.ts";
import { TravelTimes } from "../../services/travel/travel_times.ts";
import { clock } from "../../utils/clock.ts";
import { errorText, log } from "../../utils/log.ts";
import { pauseForSeconds } from "../../utils/pause.ts";
import { showToast, type ToastRequest, toastPalette } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";

const gameApiRetryDelaySeconds = 8;
/** Minimum time between the last load and one that starts because the user returns to the page. */
const minReturnReloadIntervalMs = 60_000;
/** Pauses before each refresh of the user's money after a visit to a vault. The game reports changes late. */
const pausesBeforeMoneyRefreshesSeconds = [5, 10, 20];
/** Value for items whose circulation is unknown. Sorting by rarity puts them after all rare items. */
const circulationIfUnknown = 999_999;

/** Stock history from the cloud: "none" if nothing is stored, "failed" if the cloud didn't answer. */
export type StockHistoryResult = StockHistory | "none" | "failed";

export interface SingleCountryFilter {
  shownCountry: CountryName;
  shownCountryName: string;
  /** Why only this country is shown, as text for the user. */
  whyOnlyThisCountry: string;
}

const singleCountryReasonsByPlayerState: Record<string, string> = {
  Traveling: "(you are traveling there)",
  Abroad: "(you are currently there)",
  Hospital: "(you are hospitalised there)",
};

type StockComparator = (one: PricedStock, other: PricedStock) => number;
const compareTextsByCodeUnits = (one: string, other: string) => (one < other ? -1 : Number(one > other));

/** State of the foreign stock page: loaded stocks, filters, open cards and travel advice. */
export class ForeignStockPageState {
  stockData: ForeignStockData | null = null;
  allGameItemsById: ItemsById | null = null;
  /**
   * The source that failed in the last load: the stock sites or the game. Null after a successful load. Data from an
   * earlier load stays visible.
   */
  failedServerKind: "sources" | "game" | null = null;
  /** Whether the user has removed `singleCountryFilter`. Lasts until they leave the page. */
  hasUserDisabledSingleCountryFilter = false;
  private _openCardKeys: readonly string[] = [];
  private _histories: ReadonlyMap<string, StockHistoryResult> = new Map();
  readonly #requestedCountry: string;
  readonly #abortController = new AbortController();
  private _loadPromise: Promise<void> | undefined;
  #lastLoadStartedAt = Number.NEGATIVE_INFINITY;
  #isInFront = true;
  /** Functions that close this page's toasts. */
  #toastClosers: (() => void)[] = [];

  /**
   * `destinationCountry`: the country from a tapped travel notification, whose stocks are shown alone. Empty otherwise.
   */
  constructor(destinationCountry = "") {
    this.#requestedCountry = destinationCountry;
    makeAutoObservable<this, "_openCardKeys" | "_histories" | "_loadPromise">(
      this,
      {
        stockData: observableRef,
        allGameItemsById: observableRef,
        // Keeps MobX from caching the capacity, because its value also depends on the current date.
        capacity: false,
        _openCardKeys: observableRef,
        _histories: observableRef,

        _loadPromise: observableRef,
      },
      { autoBind: true },
    );
  }

  get userStatus() {
    return the("OwnStatusController").statusModel;
  }
  /** The user's current or last flight; null while their location is unknown. */
  get latestFlight(): LatestFlight | null {
    return this.userStatus?.travel ?? null;
  }

  get hasFailed(): boolean {
    return this.failedServerKind !== null;
  }

  /** Whether a load is running. Slow stock sites may take half a minute. */
  get isLoading() {
    return this._loadPromise !== undefined;
  }

  /** Loads the data unless that has happened recently. Called when the user opens the page or returns to it. */
  async loadIfStale() {
    if (clock.getMsSince(this.#lastLoadStartedAt) >= minReturnReloadIntervalMs) await this.load();
  }

  /** Reloads stocks, items and the user's status. Calls during a load share its result. */
  load(): Promise<void> {
    this._loadPromise ??= this._fetchAndStoreAll().finally(() =>
      runInAction(() => {
        this._loadPromise = undefined;
      }),
    );
    return this._loadPromise;
  }

  private async _fetchAndStoreAll() {
    this.#lastLoadStartedAt = clock.now();
    const settings = the("SettingsProvider");
    await settings.whenLoaded;
    const [data, items, isUserStatusKnown] = await Promise.all([
      fetchForeignStocksWithOutageToasts(
        settings.foreignStocksDataProvider,
        this.#abortController.signal,
        this.hasFailed,
        this.showPageToast,
      ),
      this._callAndRetryAfterApiError(() => the("ItemCatalogue").getItems()),
      this._callAndRetryAfterApiError(() => this._refreshUserStatus()),
      the("ForeignStockChoices").whenLoaded,
    ]);
    if (this.#abortController.signal.aborted) return;
    // Accepts the cloud's copy of the stocks even without the game's data, because this copy is the last resort.
    const hasEnoughData = data?.source === "cloud" || (items !== null && isUserStatusKnown !== null);
    runInAction(() => {
      this.failedServerKind = data === null ? "sources" : hasEnoughData ? null : "game";
      if (data && hasEnoughData) this.stockData = data;
      if (items) this.allGameItemsById = items;
      // Reloads the history of open cards, since there may be new samples, and removes the history of closed cards.
      this._histories = new Map([...this._histories].filter(([key]) => this.isCardOpen(key)));
      for (const key of this._openCardKeys) this._loadHistory(key);
    });
  }

  /** Fetches the user's status. Returns an error only if there isn't an earlier status either. */
  private async _refreshUserStatus(): Promise<true | ApiError> {
    const statusController = the("OwnStatusController");
    return (await statusController.fetchStatus()) || statusController.statusModel
      ? true
      : (statusController.lastError ?? new ApiError());
  }

  /**
   * Calls `fetchOnce`. After an error of the game's API, shows a message and calls it once more. Returns null if both
   * calls fail.
   */
  private async _callAndRetryAfterApiError<T>(fetchOnce: () => Promise<T | ApiError>): Promise<T | null> {
    const firstResult = await fetchOnce();
    if (!(firstResult instanceof ApiError)) return firstResult;
    const { signal } = this.#abortController;
    // Skips the second attempt after a failed load: the page then shows the error and retries by itself.
    if (signal.aborted || this.hasFailed) return null;
    const toastSubject = "stocks and the game";
    const closeToast = this.showPageToast({
      text: "Zendra API replied with error, retrying after a few seconds, please wait...",
      color: toastPalette.orange,
      seconds: 5,
      subject: toastSubject,
    });
    await pauseForSeconds(gameApiRetryDelaySeconds, signal);
    // Removes the "retrying" message, which otherwise stays until the user looks at the app again.
    closeToast();
    if (signal.aborted) return null;
    const secondResult = await fetchOnce();
    if (!(secondResult instanceof ApiError)) return secondResult;
    const text = `Zendra API response with error: ${secondResult.zendraErrorDetails}`;
    this.showPageToast({ text, color: toastPalette.red, seconds: 4, subject: toastSubject });
    return null;
  }

  /**
   * Shows a toast about this page. It closes as soon as the page is covered, and isn't shown at all behind another page
   * or the browser.
   */
  showPageToast(request: ToastRequest): () => void {
    if (!this.#isInFront) return () => undefined;
    const closeToast = showToast(request);
    this.#toastClosers.push(closeToast);
    return closeToast;
  }
  /** Stores whether the page is in front of all others and of the browser. Closes its toasts if it isn't. */
  setInFront(isInFront: boolean) {
    this.#isInFront = isInFront;
    if (!isInFront) for (const closeToast of this.#toastClosers.splice(0)) closeToast();
  }

  /** Cancels requests, retries and money refreshes when the user leaves the page. */
  dispose() {
    this.#abortController.abort();
    this.setInFront(false);
  }

  /** Waits until the user closes the browser, in which they visit a vault, and then refreshes their money. */
  refreshMoneyWhenBrowserCloses() {
    const stopListening = the("WebViewProvider").browserHasClosedStream.listen(() => {
      stopListening();
      unawaited(this._refreshMoney, "money for a journey");
    });
    this.#abortController.signal.addEventListener("abort", stopListening);
  }
  /** Fetches the user's status several times, because the game reports changed money late. */
  private async _refreshMoney() {
    const closeToast = showToast({
      text: "Refreshing cash on hand, might take a few seconds...",
      seconds: 4,
    });
    this.#toastClosers.push(closeToast);
    for (const seconds of pausesBeforeMoneyRefreshesSeconds) {
      await pauseForSeconds(seconds, this.#abortController.signal);
      if (this.#abortController.signal.aborted) return;
      await the("OwnStatusController").fetchStatus();
    }
  }

  /** The only country whose stocks are shown, e.g. because the user is flying there; null for all countries. */
  get singleCountryFilter(): SingleCountryFilter | null {
    if (this.hasUserDisabledSingleCountryFilter) return null;
    const status = this.userStatus?.status;
    const isAutomatic = this.#requestedCountry === "" && the("SettingsProvider").stockAutoFilterOnTravel && status;
    const countryName = isAutomatic ? countryCheck(status.description, status.state) : this.#requestedCountry;
    const country = CountryHelper.fromName(countryName);
    if (country === "ZENDRA") return null;
    const whyOnlyThisCountry = isAutomatic
      ? (singleCountryReasonsByPlayerState[status.state ?? ""] ?? "(you are traveling or abroad)")
      : "from your travel tap";
    return { shownCountry: country, shownCountryName: countryName, whyOnlyThisCountry };
  }
  disableSingleCountryFilter() {
    this.hasUserDisabledSingleCountryFilter = true;
  }

  /** Number of items that the user can carry home; doubled on Tourism Day. */
  get capacity(): number {
    const { stockCapacity } = the("SettingsProvider");
    return isTourismDay(clock.now()) ? 2 * stockCapacity : stockCapacity;
  }

  /** All stocks abroad, with the profit per item and per hour. */
  get allStocksWithProfitFields(): readonly PricedStock[] {
    const { foreignStockSellingFee: fee, travelTicket } = the("SettingsProvider");
    const addPriceFields = (stock: ReportedStock): PricedStock => {
      const item = this.allGameItemsById?.get(String(stock.id));
      const profitPerItem = item ? getProfitPerItem(item.marketValue ?? 1, stock.cost, fee) : 0;
      const flightMinutes = TravelTimes.travelTimeMinutesOneWay(travelTicket, { countryCode: stock.country });
      return {
        ...stock,
        key: `${stock.countryCode}-${stock.id}`,
        countryFullName: countriesAndHomeCity.find(([country]) => country === stock.country)![2],
        itemType: item?.type ?? "OTHER",
        circulation: item?.circulation ?? circulationIfUnknown,
        value: profitPerItem,
        profitPerHour: getProfitPerHour(profitPerItem, flightMinutes),
      };
    };
    // Removes duplicates: a stock site may list an item twice.
    return [
      ...new Map(
        this.stockData?.stockListOfAllCountries.map(addPriceFields).map((stock) => [stock.key, stock]),
      ).values(),
    ];
  }

  /** Stocks that pass the user's filters, in the chosen order. */
  get visibleStocks(): readonly PricedStock[] {
    const stockChoices = the("ForeignStockChoices");
    const onlyCountry = this.singleCountryFilter?.shownCountry;
    return this.allStocksWithProfitFields
      .filter((stock) => stockChoices.isStockShown(stock, onlyCountry))
      .sort(this._stockComparators[stockChoices.currentSort]);
  }

  private get _stockComparators(): Record<StockSortType, StockComparator> {
    const getCountryIndex = ({ country }: PricedStock) => countriesAndHomeCity.findIndex(([name]) => name === country);
    const { travelTicket } = the("SettingsProvider");
    const now = clock.now();
    const flight = this.latestFlight ?? { destination: null, timestamp: null, departed: null };
    const arrivalTimes = new Map(
      countriesAndHomeCity.map(([to]) => [to, getEarliestArrivalAndReturn(to, flight, travelTicket, now).arrivalAt]),
    );
    return {
      country: (one, other) => getCountryIndex(one) - getCountryIndex(other),
      name: (one, other) => compareTextsByCodeUnits(one.name, other.name),
      type: (one, other) => compareTextsByCodeUnits(one.itemType, other.itemType),
      quantity: (one, other) => other.quantity - one.quantity,
      price: (one, other) => other.cost - one.cost,
      value: (one, other) => other.value - one.value,
      profit: (one, other) => other.profitPerHour - one.profitPerHour,
      arrivalTime: (one, other) => arrivalTimes.get(one.country)! - arrivalTimes.get(other.country)!,
      rarity: (one, other) => one.circulation - other.circulation,
    };
  }

  isCardOpen(key: string) {
    return this._openCardKeys.includes(key);
  }
  /** Opens or closes a stock's card. Opening it loads the stock's history. */
  toggleCard(key: string) {
    const isOpen = this.isCardOpen(key);
    this._openCardKeys = isOpen ? this._openCardKeys.filter((one) => one !== key) : [...this._openCardKeys, key];
    const history = this._histories.get(key);
    if (!isOpen && (!history || history === "failed")) this._loadHistory(key);
  }

  /** Returns a stock's history; undefined until it is loaded. */
  getHistoryIfLoaded(key: string): StockHistoryResult | undefined {
    return this._histories.get(key);
  }
  private _loadHistory(key: string) {
    const stock = this.allStocksWithProfitFields.find((one) => one.key === key);
    const storeHistory = (history: StockHistoryResult) =>
      runInAction(() => {
        // Keeps the history that was loaded before if a refresh fails.
        if (history !== "failed" || !this._histories.has(key))
          this._histories = new Map(this._histories).set(key, history);
      });
    if (stock && platform().config.hasCloud)
      unawaited(async () => storeHistory(await fetchHistoryFromCloud(stock)), "stock history");
  }
}

async function fetchHistoryFromCloud({ countryCode, name }: ReportedStock): Promise<StockHistoryResult> {
  // Skips names with a slash, which aren't valid document ids in the cloud.
  if (name.includes("/")) return "none";
  try {
    const documentId = getStockAlertKey({ countryCode, name });
    const documentFields = await runReadAsCloudUser(() => platform().cloud.readDocument("stocks-main", documentId));
    return documentFields ? readStockHistory(documentFields) : "none";
  } catch (error) {
    log(`Stock history: ${errorText(error)}`);
    return "failed";
  }
}
