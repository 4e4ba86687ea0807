import { makeAutoObservable, observableRef, runInAction } from "mobx";
import { the } from "../../config/registry.ts";
import { CountryHelper, type CountryName, countries } from "../../models/travel/country_name.ts";
import { getStockAlertName, type PricedStock, type ReportedStock } from "../../models/travel/foreign_stock_in.ts";
import type { StockSortType } from "../../models/travel/foreign_stock_sort.ts";
import { platform } from "../../platform/platform.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import { readAsUser } from "../../providers/cloud/read_as_user.ts";
import "../../providers/foreign_stocks/stock_choices.ts";
import { type ForeignStockData, fetchStocks } from "../../providers/foreign_stocks/stock_sources.ts";
import type { ItemsById } from "../../providers/items/item_catalogue.ts";
import { countryCheck } from "../../services/player_location.ts";
import { type Flight, findEarliestTrip } from "../../services/travel/flights.ts";
import { readStockHistory, type StockHistory } from "../../services/travel/restocks.ts";
import { getProfit, getProfitPerHour } from "../../services/travel/stock_profit.ts";
import { isTourismDay } from "../../services/travel/tourism_day.ts";
import { TravelTimes } from "../../services/travel/travel_times.ts";
import { clock } from "../../utils/clock.ts";
import { errorText, log } from "../../utils/log.ts";
import { pause } from "../../utils/pause.ts";
import { showToast, toastColors } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";

const retryDelaySeconds = 8;
/** Pauses between refreshes of the player's money after a visit to a vault: the game reports changes late. */
const moneyRefreshDelaysSeconds = [5, 10, 20];
const unknownCirculation = 999_999;

/** Stock history from the cloud: "none" if nothing is stored, "failed" if the cloud didn't answer. */
export type HistoryResult = StockHistory | "none" | "failed";

export interface Destination {
  country: CountryName;
  name: string;
  /** Why only this country is shown, as text for the player. */
  reason: string;
}

const destinationReasons: Record<string, string> = {
  Traveling: "(you are traveling there)",
  Abroad: "(you are currently there)",
  Hospital: "(you are hospitalised there)",
};

type Comparator = (one: PricedStock, other: PricedStock) => number;
const compareTexts = (one: string, other: string) => (one < other ? -1 : Number(one > other));

/** State of the foreign stock page: loaded stocks, filters, open cards and travel advice. */
export class ForeignStockPageState {
  data: ForeignStockData | null = null;
  items: ItemsById | null = null;
  /**
   * The source that failed in the last load: the stock sites or the game. Null after a successful load. Data from an
   * earlier load stays visible.
   */
  failedSource: "sources" | "game" | null = null;
  /** Whether the player has removed the filter for their destination, until they leave the page. */
  isDestinationDismissed = false;
  private _openCardKeys: readonly string[] = [];
  private _histories: ReadonlyMap<string, HistoryResult> = new Map();
  private readonly _requestedCountry: string;
  private readonly _leaveController = new AbortController();
  private _loadPromise: Promise<void> | undefined;

  /**
   * `destinationCountry`: the country from a tapped travel notification, whose stocks are shown alone. Empty otherwise.
   */
  constructor(destinationCountry = "") {
    this._requestedCountry = destinationCountry;
    makeAutoObservable<
      this,
      "_openCardKeys" | "_histories" | "_requestedCountry" | "_leaveController" | "_loadPromise"
    >(
      this,
      {
        data: observableRef,
        items: observableRef,
        // MobX doesn't cache the capacity, since its value also depends on the current date.
        capacity: false,
        _openCardKeys: observableRef,
        _histories: observableRef,
        _requestedCountry: false,
        _leaveController: false,
        _loadPromise: observableRef,
      },
      { autoBind: true },
    );
  }

  get userStatus() {
    return the("OwnStatusController").statusModel;
  }
  /** The player's current or last flight; null while their location is unknown. */
  get flight(): Flight | null {
    return this.userStatus?.travel ?? null;
  }

  get hasFailed(): boolean {
    return this.failedSource !== null;
  }

  /** Whether a load is running. Slow stock sites may take half a minute. */
  get isLoading() {
    return this._loadPromise !== undefined;
  }

  /** Reloads stocks, items and the player's status. Calls during a load share its result. */
  load(): Promise<void> {
    this._loadPromise ??= this._load().finally(() =>
      runInAction(() => {
        this._loadPromise = undefined;
      }),
    );
    return this._loadPromise;
  }

  private async _load() {
    const settings = the("SettingsProvider");
    await settings.whenLoaded;
    const [data, items, isUserStatusKnown] = await Promise.all([
      fetchStocks(settings.foreignStocksDataProvider, this._leaveController.signal, this.hasFailed),
      this._fetchWithRetry(() => the("ItemCatalogue").getItems()),
      this._fetchWithRetry(() => this._fetchUserStatus()),
      the("ForeignStockChoices").whenLoaded,
    ]);
    if (this._leaveController.signal.aborted) return;
    // The cloud's copy of the stocks is the last resort, so it is shown even without the game's data.
    const isEnough = data?.source === "cloud" || (items !== null && isUserStatusKnown !== null);
    runInAction(() => {
      this.failedSource = data === null ? "sources" : isEnough ? null : "game";
      if (data && isEnough) this.data = data;
      if (items) this.items = items;
      // The history of open cards is loaded again, since there may be new samples.
      this._histories = new Map([...this._histories].filter(([key]) => this.isCardOpen(key)));
      for (const key of this._openCardKeys) this._loadHistory(key);
    });
  }

  /** Fetches the player's status. If that fails, an earlier status is good enough. */
  private async _fetchUserStatus(): Promise<true | ApiError> {
    const statusController = the("OwnStatusController");
    return (await statusController.fetchStatus()) || statusController.statusModel
      ? true
      : (statusController.lastError ?? new ApiError());
  }

  private async _fetchWithRetry<T>(fetchOnce: () => Promise<T | ApiError>): Promise<T | null> {
    const firstResult = await fetchOnce();
    if (!(firstResult instanceof ApiError)) return firstResult;
    const { signal } = this._leaveController;
    // After a failed load, the page shows the error and retries by itself, so no second attempt is needed here.
    if (signal.aborted || this.hasFailed) return null;
    const subject = "stocks and the game";
    const closeToast = showToast({
      text: "Zendra API replied with error, retrying after a few seconds, please wait...",
      color: toastColors.orange,
      seconds: 5,
      subject,
      isAboutWorkInProgress: true,
    });
    await pause(retryDelaySeconds, signal);
    // Removes the "retrying" message, which otherwise stays until the player looks at the app again.
    closeToast();
    if (signal.aborted) return null;
    const secondResult = await fetchOnce();
    if (!(secondResult instanceof ApiError)) return secondResult;
    const text = `Zendra API response with error: ${secondResult.zendraErrorDetails}`;
    if (!signal.aborted) showToast({ text, color: toastColors.red, seconds: 4, subject });
    return null;
  }

  /** Cancels requests, retries and money refreshes when the player leaves the page. */
  dispose() {
    this._leaveController.abort();
  }

  /** Refreshes the player's money once they close the browser after a visit to a vault. */
  refreshMoneyAfterVaultVisit() {
    const stopListening = the("WebViewProvider").browserHasClosedStream.listen(() => {
      stopListening();
      unawaited(this._refreshMoney, "money for a journey");
    });
    this._leaveController.signal.addEventListener("abort", stopListening);
  }
  private async _refreshMoney() {
    showToast({
      text: "Refreshing cash on hand, might take a few seconds...",
      seconds: 4,
      isAboutWorkInProgress: true,
    });
    for (const seconds of moneyRefreshDelaysSeconds) {
      await pause(seconds, this._leaveController.signal);
      if (this._leaveController.signal.aborted) return;
      await the("OwnStatusController").fetchStatus();
    }
  }

  /** The only country whose stocks are shown, e.g. because the player is flying there; null for all countries. */
  get destination(): Destination | null {
    if (this.isDestinationDismissed) return null;
    const status = this.userStatus?.status;
    const isAutomatic = this._requestedCountry === "" && the("SettingsProvider").stockAutoFilterOnTravel && status;
    const name = isAutomatic ? countryCheck(status.description, status.state) : this._requestedCountry;
    const country = CountryHelper.fromName(name);
    if (country === "ZENDRA") return null;
    const reason = isAutomatic
      ? (destinationReasons[status.state ?? ""] ?? "(you are traveling or abroad)")
      : "from your travel tap";
    return { country, name, reason };
  }
  dismissDestination() {
    this.isDestinationDismissed = true;
  }

  /** Number of items that the player can carry home; doubled on Tourism Day. */
  get capacity(): number {
    const { stockCapacity } = the("SettingsProvider");
    return isTourismDay(clock.now()) ? 2 * stockCapacity : stockCapacity;
  }

  /** All stocks abroad, with the profit per item and per hour. */
  get stocks(): readonly PricedStock[] {
    const { foreignStockSellingFee: fee, travelTicket } = the("SettingsProvider");
    const addPrices = (stock: ReportedStock): PricedStock => {
      const item = this.items?.get(String(stock.id));
      const value = item ? getProfit(item.marketValue ?? 1, stock.cost, fee) : 0;
      const minutes = TravelTimes.travelTimeMinutesOneWay(travelTicket, { countryCode: stock.country });
      return {
        ...stock,
        key: `${stock.countryCode}-${stock.id}`,
        countryFullName: countries.find(([country]) => country === stock.country)![2],
        itemType: item?.type ?? "OTHER",
        circulation: item?.circulation ?? unknownCirculation,
        value,
        profitPerHour: getProfitPerHour(value, minutes),
      };
    };
    // Removes duplicates: a stock site may list an item twice.
    return [...new Map(this.data?.stocks.map(addPrices).map((stock) => [stock.key, stock])).values()];
  }

  /** Stocks that pass the player's filters, in the chosen order. */
  get visibleStocks(): readonly PricedStock[] {
    const choices = the("ForeignStockChoices");
    const destination = this.destination?.country;
    return this.stocks
      .filter((stock) => choices.isStockShown(stock, destination))
      .sort(this._comparators[choices.sort]);
  }

  private get _comparators(): Record<StockSortType, Comparator> {
    const getCountryIndex = ({ country }: PricedStock) => countries.findIndex(([name]) => name === country);
    const { travelTicket } = the("SettingsProvider");
    const now = clock.now();
    const flight = this.flight ?? { destination: null, timestamp: null, departed: null };
    const arrivals = new Map(countries.map(([to]) => [to, findEarliestTrip(to, flight, travelTicket, now).arrivalAt]));
    return {
      country: (one, other) => getCountryIndex(one) - getCountryIndex(other),
      name: (one, other) => compareTexts(one.name, other.name),
      type: (one, other) => compareTexts(one.itemType, other.itemType),
      quantity: (one, other) => other.quantity - one.quantity,
      price: (one, other) => other.cost - one.cost,
      value: (one, other) => other.value - one.value,
      profit: (one, other) => other.profitPerHour - one.profitPerHour,
      arrivalTime: (one, other) => arrivals.get(one.country)! - arrivals.get(other.country)!,
      rarity: (one, other) => one.circulation - other.circulation,
    };
  }

  isCardOpen(key: string) {
    return this._openCardKeys.includes(key);
  }
  toggleCard(key: string) {
    const isOpen = this.isCardOpen(key);
    this._openCardKeys = isOpen ? this._openCardKeys.filter((one) => one !== key) : [...this._openCardKeys, key];
    const history = this._histories.get(key);
    if (!isOpen && (!history || history === "failed")) this._loadHistory(key);
  }

  getHistory(key: string): HistoryResult | undefined {
    return this._histories.get(key);
  }
  private _loadHistory(key: string) {
    const stock = this.stocks.find((one) => one.key === key);
    const storeHistory = (history: HistoryResult) =>
      runInAction(() => {
        // A failed refresh doesn't discard a history that was loaded before.
        if (history !== "failed" || !this._histories.has(key))
          this._histories = new Map(this._histories).set(key, history);
      });
    if (stock) unawaited(async () => storeHistory(await fetchHistory(stock)), "stock history");
  }
}

async function fetchHistory({ countryCode, name }: ReportedStock): Promise<HistoryResult> {
  // A name with a slash isn't a valid document id in the cloud.
  if (name.includes("/")) return "none";
  try {
    const id = getStockAlertName({ countryCode, name });
    const fields = await readAsUser(() => platform().cloud.readDocument("stocks-main", id));
    return fields ? readStockHistory(fields) : "none";
  } catch (error) {
    log(`Stock history: ${errorText(error)}`);
    return "failed";
  }
}
