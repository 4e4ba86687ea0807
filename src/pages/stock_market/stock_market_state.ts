import { makeAutoObservable, observable, observableRef, runInAction } from "mobx";
import { the } from "../../config/registry.ts";
import type { StockMarketStock } from "../../models/stock_market/stock_market_model.ts";
import type { Stock } from "../../models/stock_market/stock_market_user_model.ts";
import { ApiCallsV1 } from "../../providers/api/api_calls_v1.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import { type AlertPrices, parseAlertEntry, roundToCents } from "./alert_entry.ts";

type Holding = Pick<StockMarketStock, "owned" | "sharesOwned" | "gain" | "percentageGain">;
const noHolding: Holding = { owned: 0, sharesOwned: null, gain: null, percentageGain: null };

/** Calculates the number of shares and the profit at the current price from all purchases. */
function calculateHolding(price: number, { transactions }: Stock): Holding {
  let [shares, cost] = [0, 0];
  for (const purchase of transactions?.values() ?? []) {
    shares += purchase.shares ?? 0;
    cost += (purchase.shares ?? 0) * (purchase.boughtPrice ?? 0);
  }
  const gain = price * shares - cost;
  return { owned: 1, sharesOwned: shares, gain, percentageGain: cost > 0 ? (gain / cost) * 100 : 0 };
}

/** Returns the current value of the user's shares of a stock. */
export const getHoldingValue = ({ sharesOwned, currentPrice }: StockMarketStock) =>
  roundToCents((sharesOwned ?? 0) * (currentPrice ?? 0));

/** State of the stock market page: all stocks, with the user's shares and price alerts. */
export class StockMarketState {
  /** Error of the last load; null if it succeeded. Prices from an earlier load stay visible. */
  loadError: ApiError | null = null;
  private _market: readonly StockMarketStock[] | null = null;
  private _holdings: readonly Stock[] = [];
  private readonly _openAcronyms = observable.set<string>();
  private _loadPromise: Promise<void> | null = null;

  constructor() {
    makeAutoObservable<this, "_market" | "_holdings" | "_openAcronyms" | "_loadPromise">(
      this,
      {
        loadError: observableRef,
        _market: observableRef,
        _holdings: observableRef,
        _openAcronyms: false,
        _loadPromise: false,
      },
      { autoBind: true },
    );
  }

  /**
   * Whether prices and alerts are loaded. Without the alerts, stocks would seem to have none, and a new alert would
   * overwrite them.
   */
  get isLoaded() {
    const { user, loadError } = the("FirestoreHelper");
    return this._market !== null && (user !== null || loadError === "off");
  }
  /** Whether the alerts can't be loaded because the cloud doesn't answer. */
  get areAlertsUnavailable() {
    return the("FirestoreHelper").loadError === "away";
  }

  /** Reloads prices and alerts. Called when the player opens the page or refreshes it. */
  async loadStocksAndAlerts() {
    await Promise.all([the("FirestoreHelper").refresh(), this.loadStocks()]);
  }

  /** Loads prices and shares. Calls during a load share its result. */
  loadStocks(): Promise<void> {
    this._loadPromise ??= this._fetchStocks().finally(() => {
      this._loadPromise = null;
    });
    return this._loadPromise;
  }

  private async _fetchStocks(): Promise<void> {
    const { playerId } = the("UserController");
    const [market, holdings] = await Promise.all([ApiCallsV1.getAllStocks(), ApiCallsV1.getUserStocks()]);
    // Discards the shares of a player who has signed out meanwhile.
    if (playerId !== the("UserController").playerId) return;
    runInAction(() => {
      this.loadError = [market, holdings].find((response) => response instanceof ApiError) ?? null;
      if (market instanceof ApiError || holdings instanceof ApiError) return;
      this._market = [...(market.stocks?.values() ?? [])];
      this._holdings = [...(holdings.stocks?.values() ?? [])];
    });
  }

  private get _alerts(): ReadonlyMap<string, AlertPrices> {
    const entries = the("FirestoreHelper").user?.stockMarketShares ?? [];
    // Skips invalid entries, so that they don't hide the others.
    return new Map(entries.map(parseAlertEntry).filter((entry) => entry !== null));
  }

  /** All stocks, the user's first; both groups sorted by acronym. */
  get stocks(): readonly StockMarketStock[] {
    const holdingsById = new Map(this._holdings.map((holding) => [holding.stockId, holding]));
    const all = (this._market ?? []).map((stock): StockMarketStock => {
      const holding = holdingsById.get(stock.stockId);
      const { gain: alertGain = null, loss: alertLoss = null } = this._alerts.get(stock.acronym ?? "") ?? {};
      return {
        ...stock,
        ...(holding ? calculateHolding(stock.currentPrice ?? 0, holding) : noHolding),
        alertGain,
        alertLoss,
      };
    });
    const getAcronym = ({ acronym }: StockMarketStock) => acronym ?? "";
    return all.sort((one, other) => other.owned - one.owned || (getAcronym(one) < getAcronym(other) ? -1 : 1));
  }
  get ownedCount() {
    return this.stocks.filter(({ owned }) => owned === 1).length;
  }
  get totalValue() {
    return roundToCents(this.stocks.reduce((sum, stock) => sum + getHoldingValue(stock), 0));
  }
  get totalGain() {
    return roundToCents(this.stocks.reduce((sum, { gain }) => sum + (gain ?? 0), 0));
  }

  isCardOpen(acronym: string) {
    return this._openAcronyms.has(acronym);
  }
  toggleCard(acronym: string) {
    if (!this._openAcronyms.delete(acronym)) this._openAcronyms.add(acronym);
  }
}
