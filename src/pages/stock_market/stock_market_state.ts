import { makeAutoObservable, observable, observableRef, runInAction } from "mobx";
import { the } from "../../config/registry.ts";
import type { StockMarketStock } from "../../models/stock_market/stock_market_model.ts";
import type { Stock } from "../../models/stock_market/stock_market_user_model.ts";
import { platform } from "../../platform/platform.ts";
import { ApiCallsV1 } from "../../providers/api/api_calls_v1.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import { createSamePlayerCheck } from "../../providers/same_player_check.ts";
import { type AlertPrices, parseStockAlertEntry, roundToCents } from "./price_alerts.ts";

type OwnedShares = Pick<StockMarketStock, "owned" | "sharesOwned" | "gain" | "percentageGain">;
const noOwnedShares: OwnedShares = { owned: 0, sharesOwned: null, gain: null, percentageGain: null };

/** Calculates the number of shares and the profit at the current price from all purchases. */
function calculateOwnedSharesAndGain(price: number, { transactions }: Stock): OwnedShares {
  let [shareCount, totalCost] = [0, 0];
  for (const purchase of transactions?.values() ?? []) {
    shareCount += purchase.shares ?? 0;
    totalCost += (purchase.shares ?? 0) * (purchase.boughtPrice ?? 0);
  }
  const gain = price * shareCount - totalCost;
  return { owned: 1, sharesOwned: shareCount, gain, percentageGain: totalCost > 0 ? (gain / totalCost) * 100 : 0 };
}

/** Returns the current value of the user's shares of a stock. */
export const getOwnedSharesValueOfStock = ({ sharesOwned, currentPrice }: StockMarketStock) =>
  roundToCents((sharesOwned ?? 0) * (currentPrice ?? 0));

/** State of the stock market page: all stocks, with the user's shares and price alerts. */
export class StockMarketState {
  /** Error of the last request for prices and shares, or null if it succeeded. Earlier prices stay visible. */
  stocksApiError: ApiError | null = null;
  private _allStocks: readonly StockMarketStock[] | null = null;
  private _ownedStocks: readonly Stock[] = [];
  readonly #openAcronyms = observable.set<string>();
  #runningLoadPromise: Promise<void> | null = null;

  constructor() {
    makeAutoObservable<this, "_allStocks" | "_ownedStocks">(
      this,
      {
        stocksApiError: observableRef,
        _allStocks: observableRef,
        _ownedStocks: observableRef,
      },
      { autoBind: true },
    );
  }

  /**
   * Whether prices and alerts are loaded, or only prices if no cloud is configured. Without the alerts, stocks would
   * seem to have none, and a new alert would overwrite them.
   */
  get canShowStocks() {
    return this._allStocks !== null && (the("FirestoreHelper").user !== null || !platform().config.hasCloud);
  }
  /** Whether the cloud, which stores the alerts, doesn't answer. */
  get isCloudUnreachable() {
    return the("FirestoreHelper").isCloudUnreachable;
  }

  /** Reloads prices, the user's shares and the alerts. */
  async loadStocksAndAlerts() {
    await Promise.all([the("FirestoreHelper").loadDocument(), this.loadStocks()]);
  }

  /** Loads the prices and the user's shares, but not the alerts. Calls during a load share its result. */
  loadStocks(): Promise<void> {
    this.#runningLoadPromise ??= this._fetchStocks().finally(() => {
      this.#runningLoadPromise = null;
    });
    return this.#runningLoadPromise;
  }

  private async _fetchStocks(): Promise<void> {
    const isSamePlayer = createSamePlayerCheck();
    const [marketResponse, ownedStocksResponse] = await Promise.all([
      ApiCallsV1.getAllStocks(),
      ApiCallsV1.getUserStocks(),
    ]);
    // Discards the shares of a player who has signed out meanwhile.
    if (!isSamePlayer()) return;
    runInAction(() => {
      this.stocksApiError =
        [marketResponse, ownedStocksResponse].find((response) => response instanceof ApiError) ?? null;
      if (marketResponse instanceof ApiError || ownedStocksResponse instanceof ApiError) return;
      this._allStocks = [...(marketResponse.stocks?.values() ?? [])];
      this._ownedStocks = [...(ownedStocksResponse.stocks?.values() ?? [])];
    });
  }

  private get _priceAlerts(): ReadonlyMap<string, AlertPrices> {
    const alertEntries = the("FirestoreHelper").user?.stockMarketShares ?? [];
    // Skips invalid entries, so that they don't hide the others.
    return new Map(alertEntries.map(parseStockAlertEntry).filter((entry) => entry !== null));
  }

  /** All stocks, the user's first; both groups sorted by acronym. */
  get stocks(): readonly StockMarketStock[] {
    const holdingsById = new Map(this._ownedStocks.map((holding) => [holding.stockId, holding]));
    const stocksWithAlerts = (this._allStocks ?? []).map((stock): StockMarketStock => {
      const ownedStock = holdingsById.get(stock.stockId);
      const { gain: alertGain = null, loss: alertLoss = null } = this._priceAlerts.get(stock.acronym ?? "") ?? {};
      return {
        ...stock,
        ...(ownedStock ? calculateOwnedSharesAndGain(stock.currentPrice ?? 0, ownedStock) : noOwnedShares),
        alertGain,
        alertLoss,
      };
    });
    const getAcronym = ({ acronym }: StockMarketStock) => acronym ?? "";
    return stocksWithAlerts.sort(
      (one, other) => other.owned - one.owned || (getAcronym(one) < getAcronym(other) ? -1 : 1),
    );
  }
  get ownedStockCount() {
    return this.stocks.filter(({ owned }) => owned === 1).length;
  }
  get totalValue() {
    return roundToCents(this.stocks.reduce((sum, stock) => sum + getOwnedSharesValueOfStock(stock), 0));
  }
  get totalGain() {
    return roundToCents(this.stocks.reduce((sum, { gain }) => sum + (gain ?? 0), 0));
  }

  isCardOpen(acronym: string) {
    return this.#openAcronyms.has(acronym);
  }
  toggleCard(acronym: string) {
    if (!this.#openAcronyms.delete(acronym)) this.#openAcronyms.add(acronym);
  }
}
