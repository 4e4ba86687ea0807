import { makeAutoObservable, observable, observableRef, runInAction } from "mobx";
import { the } from "../../config/registry.ts";
import type { StockMarketStock } from "../../models/stock_market/stock_market_model.ts";
import type { Stock } from "../../models/stock_market/stock_market_user_model.ts";
import { ApiCallsV1 } from "../../providers/api/api_calls_v1.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import { type AlertPrices, parseAlertEntry, roundToCents } from "./alert_entry.ts";

type Holding = Pick<StockMarketStock, "owned" | "sharesOwned" | "gain" | "percentageGain">;
const noHolding: Holding = { owned: 0, sharesOwned: null, gain: null, percentageGain: null };

/** What the purchases have come to at today's price. */
function calculateHolding(price: number, { transactions }: Stock): Holding {
  let [shares, cost] = [0, 0];
  for (const bought of transactions?.values() ?? []) {
    shares += bought.shares ?? 0;
    cost += (bought.shares ?? 0) * (bought.boughtPrice ?? 0);
  }
  const gain = price * shares - cost;
  return { owned: 1, sharesOwned: shares, gain, percentageGain: cost > 0 ? (gain / cost) * 100 : 0 };
}

/** Of the player's shares, today. */
export const getHoldingValue = ({ sharesOwned, currentPrice }: StockMarketStock) =>
  roundToCents((sharesOwned ?? 0) * (currentPrice ?? 0));

/** The listed companies, with what the player has of each and waits for. */
export class StockMarketState {
  /** Why the prices are missing, or grow old. */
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

  /** Without the alerts each share would seem to have none, and a new one would take their place. */
  get isLoaded() {
    const { user, loadError: fault } = the("FirestoreHelper");
    return this._market !== null && (user !== null || fault === "off");
  }
  /** The cloud can't tell of the alerts now. */
  get areAlertsUnavailable() {
    return the("FirestoreHelper").loadError === "away";
  }

  /** The player comes to the page, or wants all of it anew. */
  async loadStocksAndAlerts() {
    await Promise.all([the("FirestoreHelper").refresh(), this.loadStocks()]);
  }

  /** Whoever asks meanwhile waits for the same answer. */
  loadStocks(): Promise<void> {
    this._loadPromise ??= this._fetchStocks().finally(() => {
      this._loadPromise = null;
    });
    return this._loadPromise;
  }

  private async _fetchStocks(): Promise<void> {
    const { playerId } = the("UserController");
    const [market, holdings] = await Promise.all([ApiCallsV1.getAllStocks(), ApiCallsV1.getUserStocks()]);
    // What one player holds is nobody else's business: each has a page of their own.
    if (playerId !== the("UserController").playerId) return;
    runInAction(() => {
      this.loadError = [market, holdings].find((answer) => answer instanceof ApiError) ?? null;
      if (market instanceof ApiError || holdings instanceof ApiError) return;
      this._market = [...(market.stocks?.values() ?? [])];
      this._holdings = [...(holdings.stocks?.values() ?? [])];
    });
  }

  private get _alerts(): ReadonlyMap<string, AlertPrices> {
    const entries = the("FirestoreHelper").user?.stockMarketShares ?? [];
    // One that nobody can read hides only itself.
    return new Map(entries.map(parseAlertEntry).filter((entry) => entry !== null));
  }

  /** Those that the player holds first, each group by its short code. */
  get stocks(): readonly StockMarketStock[] {
    const held = new Map(this._holdings.map((holding) => [holding.stockId, holding]));
    const all = (this._market ?? []).map((stock): StockMarketStock => {
      const holding = held.get(stock.stockId);
      const { gain: alertGain = null, loss: alertLoss = null } = this._alerts.get(stock.acronym ?? "") ?? {};
      return {
        ...stock,
        ...(holding ? calculateHolding(stock.currentPrice ?? 0, holding) : noHolding),
        alertGain,
        alertLoss,
      };
    });
    const code = ({ acronym }: StockMarketStock) => acronym ?? "";
    return all.sort((one, other) => other.owned - one.owned || (code(one) < code(other) ? -1 : 1));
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
