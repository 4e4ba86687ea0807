import { makeAutoObservable, observable, observableRef, runInAction } from "mobx";
import { the } from "../../config/registry.ts";
import type { StockMarketStock } from "../../models/stock_market/stock_market_model.ts";
import type { Stock } from "../../models/stock_market/stock_market_user_model.ts";
import { ApiCallsV1 } from "../../providers/api/api_calls_v1.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import { type AlertPrices, cents, readAlertEntry } from "./alert_entry.ts";

type Listed = Pick<StockMarketStock, "owned" | "sharesOwned" | "gain" | "percentageGain">;
const notOwned: Listed = { owned: 0, sharesOwned: null, gain: null, percentageGain: null };

/** What the purchases have come to at today's price. */
function holdingOf(price: number, { transactions }: Stock): Listed {
  let [shares, cost] = [0, 0];
  for (const bought of transactions?.values() ?? []) {
    shares += bought.shares ?? 0;
    cost += (bought.shares ?? 0) * (bought.boughtPrice ?? 0);
  }
  const gain = price * shares - cost;
  return { owned: 1, sharesOwned: shares, gain, percentageGain: cost > 0 ? (gain / cost) * 100 : 0 };
}

/** Of the player's shares, today. */
export const worthOf = ({ sharesOwned, currentPrice }: StockMarketStock) =>
  cents((sharesOwned ?? 0) * (currentPrice ?? 0));

/** The listed companies, with what the player has of each and waits for. */
export class StockMarketState {
  /** Why the prices are missing, or grow old. */
  fault: ApiError | null = null;
  private _market: readonly StockMarketStock[] | null = null;
  private _holdings: readonly Stock[] = [];
  private readonly _open = observable.set<string>();
  private _loading: Promise<void> | null = null;

  constructor() {
    makeAutoObservable<this, "_market" | "_holdings" | "_open" | "_loading">(
      this,
      { fault: observableRef, _market: observableRef, _holdings: observableRef, _open: false, _loading: false },
      { autoBind: true },
    );
  }

  /** Without the alerts each share would seem to have none, and a new one would take their place. */
  get isLoaded() {
    const { user, loadError: fault } = the("FirestoreHelper");
    return this._market !== null && (user !== null || fault === "off");
  }
  /** The cloud can't tell of the alerts now. */
  get alertsFault() {
    return the("FirestoreHelper").loadError === "away";
  }

  /** The player comes to the page, or wants all of it anew. */
  async open() {
    await Promise.all([the("FirestoreHelper").refresh(), this.load()]);
  }

  /** Whoever asks meanwhile waits for the same answer. */
  load(): Promise<void> {
    this._loading ??= this._load().finally(() => {
      this._loading = null;
    });
    return this._loading;
  }

  private async _load(): Promise<void> {
    const { playerId } = the("UserController");
    const [market, holdings] = await Promise.all([ApiCallsV1.getAllStocks(), ApiCallsV1.getUserStocks()]);
    // What one player holds is nobody else's business: each has a page of their own.
    if (playerId !== the("UserController").playerId) return;
    runInAction(() => {
      this.fault = [market, holdings].find((answer) => answer instanceof ApiError) ?? null;
      if (market instanceof ApiError || holdings instanceof ApiError) return;
      this._market = [...(market.stocks?.values() ?? [])];
      this._holdings = [...(holdings.stocks?.values() ?? [])];
    });
  }

  private get _alerts(): ReadonlyMap<string, AlertPrices> {
    const entries = the("FirestoreHelper").user?.stockMarketShares ?? [];
    // One that nobody can read hides only itself.
    return new Map(entries.map(readAlertEntry).filter((entry) => entry !== null));
  }

  /** Those that the player holds first, each group by its short code. */
  get stocks(): readonly StockMarketStock[] {
    const held = new Map(this._holdings.map((holding) => [holding.stockId, holding]));
    const all = (this._market ?? []).map((stock): StockMarketStock => {
      const holding = held.get(stock.stockId);
      const { gain: alertGain = null, loss: alertLoss = null } = this._alerts.get(stock.acronym ?? "") ?? {};
      return { ...stock, ...(holding ? holdingOf(stock.currentPrice ?? 0, holding) : notOwned), alertGain, alertLoss };
    });
    const code = ({ acronym }: StockMarketStock) => acronym ?? "";
    return all.sort((one, other) => other.owned - one.owned || (code(one) < code(other) ? -1 : 1));
  }
  get ownedCount() {
    return this.stocks.filter(({ owned }) => owned === 1).length;
  }
  get value() {
    return cents(this.stocks.reduce((sum, stock) => sum + worthOf(stock), 0));
  }
  get gain() {
    return cents(this.stocks.reduce((sum, { gain }) => sum + (gain ?? 0), 0));
  }

  isOpen(acronym: string) {
    return this._open.has(acronym);
  }
  toggle(acronym: string) {
    if (!this._open.delete(acronym)) this._open.add(acronym);
  }
}
