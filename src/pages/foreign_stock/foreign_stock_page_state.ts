import { makeAutoObservable, observableRef, runInAction } from "mobx";
import { the } from "../../config/registry.ts";
import { CountryHelper, type CountryName, countries } from "../../models/travel/country_name.ts";
import { getStockAlertName, type PricedStock, type ReportedStock } from "../../models/travel/foreign_stock_in.ts";
import type { StockSortType } from "../../models/travel/foreign_stock_sort.ts";
import { platform } from "../../platform/platform.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import { readAsUser } from "../../providers/cloud/read_as_user.ts";
import "../../providers/foreign_stocks/stock_choices.ts";
import { fetchStocks, type StockData } from "../../providers/foreign_stocks/stock_sources.ts";
import type { ItemsById } from "../../providers/items/item_catalogue.ts";
import { countryCheck } from "../../services/places.ts";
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

const retrySeconds = 8;
/** The game's word on money is late: it is asked so often after a visit to a vault, with these pauses in between. */
const vaultPauses = [5, 10, 20];
const unknownCirculation = 999_999;

/** What the cloud knows of a stock's past, if anything. */
export type Past = StockHistory | "none" | "failed";

export interface Destination {
  country: CountryName;
  name: string;
  /** Why only that one is shown. */
  reason: string;
}

const reasons: Record<string, string> = {
  Traveling: "(you are traveling there)",
  Abroad: "(you are currently there)",
  Hospital: "(you are hospitalised there)",
};

type Order = (one: PricedStock, other: PricedStock) => number;
const byText = (one: string, other: string) => (one < other ? -1 : Number(one > other));

/** The foreign market while its page is open. */
export class ForeignStockPageState {
  data: StockData | null = null;
  items: ItemsById | null = null;
  /** Who left the last load without an answer; `null`: nobody. The list of an earlier load stays. */
  unanswered: "sources" | "game" | null = null;
  /** The player wants to see the other countries, too, until they leave. */
  isDestinationDismissed = false;
  private _opened: readonly string[] = [];
  private _pasts: ReadonlyMap<string, Past> = new Map();
  private readonly _given: string;
  private readonly _left = new AbortController();
  private _loading: Promise<void> | undefined;

  /** `destinationCountry`: the player comes from a notice about their flight there. */
  constructor(destinationCountry = "") {
    this._given = destinationCountry;
    makeAutoObservable<this, "_opened" | "_pasts" | "_given" | "_left" | "_loading">(
      this,
      {
        data: observableRef,
        items: observableRef,
        // Time changes it, too.
        capacity: false,
        _opened: observableRef,
        _pasts: observableRef,
        _given: false,
        _left: false,
        _loading: observableRef,
      },
      { autoBind: true },
    );
  }

  get own() {
    return the("OwnStatusController").statusModel;
  }
  /** Null: nobody knows where the player is. */
  get flight(): Flight | null {
    return this.own?.travel ?? null;
  }

  get hasFailed(): boolean {
    return this.unanswered !== null;
  }

  /** Slow sources may take half a minute. */
  get isLoading() {
    return this._loading !== undefined;
  }

  /** Asks everybody anew; who pulls meanwhile shares the answer. */
  load(): Promise<void> {
    this._loading ??= this._load().finally(() =>
      runInAction(() => {
        this._loading = undefined;
      }),
    );
    return this._loading;
  }

  private async _load() {
    const settings = the("SettingsProvider");
    await settings.loaded;
    const [data, items, isOwnKnown] = await Promise.all([
      fetchStocks(settings.foreignStocksDataProvider, this._left.signal, this.hasFailed),
      this._askTwice(() => the("ItemCatalogue").get()),
      this._askTwice(() => this._askOwn()),
      the("ForeignStockChoices").loaded,
    ]);
    if (this._left.signal.aborted) return;
    // The cloud's copy is for bad days: it shows with whatever else is known.
    const isEnough = data?.source === "cloud" || (items !== null && isOwnKnown !== null);
    runInAction(() => {
      this.unanswered = data === null ? "sources" : isEnough ? null : "game";
      if (data && isEnough) this.data = data;
      if (items) this.items = items;
      // By now there is more to tell of them.
      this._pasts = new Map([...this._pasts].filter(([key]) => this.isOpen(key)));
      for (const key of this._opened) this._learn(key);
    });
  }

  /** An older state is good enough. */
  private async _askOwn(): Promise<true | ApiError> {
    const own = the("OwnStatusController");
    return (await own.fetchStatus()) || own.statusModel ? true : (own.lastError ?? new ApiError());
  }

  private async _askTwice<T>(ask: () => Promise<T | ApiError>): Promise<T | null> {
    const first = await ask();
    if (!(first instanceof ApiError)) return first;
    const { signal } = this._left;
    // After a failure the page says so, and asks again by itself.
    if (signal.aborted || this.hasFailed) return null;
    const about = "stocks and the game";
    const endNotice = showToast({
      text: "Zendra API replied with error, retrying after a few seconds, please wait...",
      color: toastColors.orange,
      seconds: 5,
      subject: about,
      isAboutWorkInProgress: true,
    });
    await pause(retrySeconds, signal);
    // It stays until the player looks at the app again, and by then it would no longer be so.
    endNotice();
    if (signal.aborted) return null;
    const second = await ask();
    if (!(second instanceof ApiError)) return second;
    const text = `Zendra API response with error: ${second.zendraErrorDetails}`;
    if (!signal.aborted) showToast({ text, color: toastColors.red, seconds: 4, subject: about });
    return null;
  }

  /** Nothing goes on for who isn't there any more. */
  leave() {
    this._left.abort();
  }

  /** Back from there, they may have money with them. */
  visitVault() {
    const stop = the("WebViewProvider").browserHasClosedStream.listen(() => {
      stop();
      unawaited(this._refreshMoney, "money for a journey");
    });
    this._left.signal.addEventListener("abort", stop);
  }
  private async _refreshMoney() {
    showToast({
      text: "Refreshing cash on hand, might take a few seconds...",
      seconds: 4,
      isAboutWorkInProgress: true,
    });
    for (const seconds of vaultPauses) {
      await pause(seconds, this._left.signal);
      if (this._left.signal.aborted) return;
      await the("OwnStatusController").fetchStatus();
    }
  }

  /** Only this country is shown for now. */
  get destination(): Destination | null {
    if (this.isDestinationDismissed) return null;
    const status = this.own?.status;
    const isAuto = this._given === "" && the("SettingsProvider").stockAutoFilterOnTravel && status;
    const name = isAuto ? countryCheck(status.description, status.state) : this._given;
    const country = CountryHelper.fromName(name);
    if (country === "ZENDRA") return null;
    const reason = isAuto ? (reasons[status.state ?? ""] ?? "(you are traveling or abroad)") : "from your travel tap";
    return { country, name, reason };
  }
  dismissDestination() {
    this.isDestinationDismissed = true;
  }

  /** How many the player carries home. */
  get capacity(): number {
    const { stockCapacity } = the("SettingsProvider");
    return isTourismDay(clock.now()) ? 2 * stockCapacity : stockCapacity;
  }

  /** All that is sold abroad, with what it brings. */
  get stocks(): readonly PricedStock[] {
    const { foreignStockSellingFee: fee, travelTicket } = the("SettingsProvider");
    const price = (stock: ReportedStock): PricedStock => {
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
    // A site may name something twice.
    return [...new Map(this.data?.stocks.map(price).map((stock) => [stock.key, stock])).values()];
  }

  /** Those that the player wants to see, in their order. */
  get visible(): readonly PricedStock[] {
    const choices = the("ForeignStockChoices");
    const destination = this.destination?.country;
    return this.stocks.filter((stock) => choices.isShown(stock, destination)).sort(this._orders[choices.sort]);
  }

  private get _orders(): Record<StockSortType, Order> {
    const placeOf = ({ country }: PricedStock) => countries.findIndex(([name]) => name === country);
    const { travelTicket } = the("SettingsProvider");
    const now = clock.now();
    const flight = this.flight ?? { destination: null, timestamp: null, departed: null };
    const arrivals = new Map(countries.map(([to]) => [to, findEarliestTrip(to, flight, travelTicket, now).arrivalAt]));
    return {
      country: (one, other) => placeOf(one) - placeOf(other),
      name: (one, other) => byText(one.name, other.name),
      type: (one, other) => byText(one.itemType, other.itemType),
      quantity: (one, other) => other.quantity - one.quantity,
      price: (one, other) => other.cost - one.cost,
      value: (one, other) => other.value - one.value,
      profit: (one, other) => other.profitPerHour - one.profitPerHour,
      arrivalTime: (one, other) => arrivals.get(one.country)! - arrivals.get(other.country)!,
      rarity: (one, other) => one.circulation - other.circulation,
    };
  }

  isOpen(key: string) {
    return this._opened.includes(key);
  }
  toggle(key: string) {
    const isOpen = this.isOpen(key);
    this._opened = isOpen ? this._opened.filter((one) => one !== key) : [...this._opened, key];
    const past = this._pasts.get(key);
    if (!isOpen && (!past || past === "failed")) this._learn(key);
  }

  pastOf(key: string): Past | undefined {
    return this._pasts.get(key);
  }
  private _learn(key: string) {
    const stock = this.stocks.find((one) => one.key === key);
    const set = (past: Past) =>
      runInAction(() => {
        // What was known before a refresh is still true.
        if (past !== "failed" || !this._pasts.has(key)) this._pasts = new Map(this._pasts).set(key, past);
      });
    if (stock) unawaited(async () => set(await readPast(stock)), "stock history");
  }
}

async function readPast({ countryCode, name }: ReportedStock): Promise<Past> {
  // Nothing is kept under such a name.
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
