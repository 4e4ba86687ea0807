import { compareStructural, makeAutoObservable, observableRef, reaction, runInAction } from "mobx";
import { the } from "../../config/registry.ts";
import { errorText } from "../../utils/log.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { ApiError } from "../api/api_error.ts";
import { isIncomplete, type Matched, matchPrices, type Receipt, type SitePrices, withSets } from "./site_prices.ts";
import {
  exact,
  readSide,
  type SideTexts,
  TooMuchMoney,
  type TradeItem,
  type TradeSide,
  type Values,
  valuesOf,
} from "./trade_lines.ts";
import { hasTradeSite, type PriceRequest, type TradeSite, type TradeSiteName, tradeSites } from "./trade_sites.ts";

/** What stands on the page of a trade that is still open. */
export interface TradeTexts {
  left: SideTexts;
  right: SideTexts;
  /** Markup of the other side's heading. */
  seller: string;
}

export interface SiteView {
  prices: SitePrices;
  /** Complete sets as one. */
  matched: readonly Matched[];
  /** Of the other side, what the site doesn't pay for. */
  left: readonly TradeItem[];
  isIncomplete: boolean;
}

/** While the other player still adds items, the site isn't asked about each. */
const settleMs = 700;

const noItems: readonly TradeItem[] = [];

/** The trade that one tab shows: what both sides give and what it is worth. Another trade begins with nothing. */
export class OpenTrade {
  private readonly _texts: () => TradeTexts | null;
  private readonly _tradeId: () => number | null;
  private _values: Values | null = null;
  /** Why there are no market values. */
  private _valuesProblem = "";
  private _prices: SitePrices | null = null;
  /** Why the site gave no prices. */
  sitePriceProblem = "";
  isAskingSite = false;
  isChangingReceipt = false;
  private readonly _stops: readonly (() => void)[];
  private _timer: ReturnType<typeof setTimeout> | undefined;

  constructor(texts: () => TradeTexts | null, tradeId: () => number | null) {
    this._texts = texts;
    this._tradeId = tradeId;
    makeAutoObservable<OpenTrade, "_texts" | "_tradeId" | "_values" | "_prices" | "_stops" | "_timer">(
      this,
      { _texts: false, _tradeId: false, _values: observableRef, _prices: observableRef, _stops: false, _timer: false },
      { autoBind: true },
    );
    this._stops = [
      reaction(
        () => this._texts() !== null,
        (isOpen) => isOpen && this.readValues(),
        { fireImmediately: true },
      ),
      reaction(
        () => this._request,
        (request) => {
          // Prices and receipt were for other items.
          this._forgetPrices();
          if (request) this._askSoon(request);
        },
        { equals: compareStructural, fireImmediately: true },
      ),
    ];
  }

  dispose() {
    for (const stop of this._stops) stop();
    clearTimeout(this._timer);
  }

  get isOpen(): boolean {
    return this._texts() !== null;
  }

  /** What the game's market pays for each item. */
  readValues() {
    this._valuesProblem = "";
    unawaited(async () => {
      const items = await the("ItemCatalogue").get();
      runInAction(() => {
        if (items instanceof ApiError) this._valuesProblem = `Market values are missing: ${items.zendraErrorDetails}`;
        else this._values = valuesOf(items);
      });
    }, "market values");
  }

  /** Null until all of it can be told. */
  get sides(): { left: TradeSide; right: TradeSide } | null {
    const read = this._read;
    return read instanceof Error ? null : read;
  }
  /** Why there are no sums. */
  get problem(): string {
    if (this._texts() === null) return "";
    return this._read instanceof Error ? this._read.message : this._values ? "" : this._valuesProblem;
  }

  get site(): TradeSite | null {
    const name = this._siteName;
    return name && tradeSites[name];
  }
  /** Null: no site, or it hasn't answered for what the trade holds now. */
  get siteView(): SiteView | null {
    const prices = this._prices;
    if (!prices || !this.sides) return null;
    const items = this.site?.edit ? withSets(prices.items) : prices.items;
    const { matched, left } = matchPrices(this.sides.right.items, { ...prices, items });
    return { prices, matched, left, isIncomplete: isIncomplete(this.sides.right, left, prices) };
  }

  /** The site's receipt for what the trade holds now; it is made when it is first wanted. */
  async receipt(): Promise<Receipt> {
    const { site, _prices: prices, _request: request } = this;
    if (!site || !prices || !request) throw new Error("There is no receipt information available for this trade.");
    if (prices.receipt) return prices.receipt;
    if (!site.receipt) throw new Error(`${site.name} gave no receipt.`);
    const receipt = await this._whileChanging(() => site.receipt!(request, prices));
    if (this._prices !== prices) throw new Error("The trade has changed meanwhile, try again.");
    this._setPrices({ ...prices, receipt });
    return receipt;
  }

  async editPrices(changes: ReadonlyMap<number, number>) {
    const { site, _prices: prices } = this;
    if (!site?.edit || !prices) return;
    const changed = await this._whileChanging(() => site.edit!(prices, changes));
    if (this._prices === prices) this._setPrices(changed);
  }

  private get _siteName(): TradeSiteName | null {
    const { tradePriceProvider: name, zendraExchangeEnabledStatusRemoteConfig: mayExchange } = the("SettingsProvider");
    if (name === "none" || !hasTradeSite(name) || (name === "zendraExchange" && !mayExchange)) return null;
    return name;
  }

  private get _read(): { left: TradeSide; right: TradeSide } | TooMuchMoney | null {
    const texts = this._texts();
    if (!texts || !this._values) return null;
    try {
      const market = this._prices?.market;
      const right = readSide(texts.right, this._values);
      return { left: readSide(texts.left, this._values), right: market ? revalued(right, market) : right };
    } catch (error) {
      if (error instanceof TooMuchMoney) return error;
      throw error;
    }
  }

  /** What the site is asked: the same trade with the same lines isn't asked about again. */
  private get _request(): (PriceRequest & { site: TradeSiteName }) | null {
    const site = this._siteName;
    const texts = this._texts();
    if (!site || !texts || !this._values) return null;
    let items = noItems;
    try {
      items = readSide(texts.right, this._values).items;
    } catch {
      // The player is told by `problem`.
    }
    if (items.length === 0) return null;
    const { playerId, playerName } = the("UserController");
    return { site, playerId, playerName, seller: texts.seller, tradeId: this._tradeId() ?? 0, items };
  }

  private _askSoon(request: PriceRequest & { site: TradeSiteName }) {
    this.isAskingSite = true;
    this._timer = setTimeout(() => unawaited(this._ask(request), "trader's prices"), settleMs);
  }

  private async _ask(request: PriceRequest & { site: TradeSiteName }) {
    const isWanted = () => compareStructural(this._request, request);
    try {
      const prices = await tradeSites[request.site].prices(request);
      if (isWanted()) this._setPrices(prices);
    } catch (error) {
      if (isWanted()) this._failed(errorText(error));
    }
  }

  private _forgetPrices() {
    clearTimeout(this._timer);
    this._prices = null;
    this.sitePriceProblem = "";
    this.isAskingSite = false;
  }
  private _setPrices(prices: SitePrices) {
    this._prices = prices;
    this.isAskingSite = false;
  }
  private _failed(problem: string) {
    this.sitePriceProblem = problem;
    this.isAskingSite = false;
  }

  private async _whileChanging<T>(work: () => Promise<T>): Promise<T> {
    this._setChanging(true);
    try {
      return await work();
    } finally {
      this._setChanging(false);
    }
  }
  private _setChanging(isChanging: boolean) {
    this.isChangingReceipt = isChanging;
  }
}

/** By what the trader's site says that the market pays. */
function revalued(side: TradeSide, market: ReadonlyMap<number, number>): TradeSide {
  const items = side.items.map((item) => {
    const unit = market.get(item.id);
    return unit === undefined ? item : { ...item, unit, total: exact(unit * item.quantity) };
  });
  const gained = items.reduce((sum, { total }, place) => exact(sum + total - side.items[place]!.total), 0);
  const unvalued = side.unvalued.filter((name) => !items.some((item) => item.name === name && item.total > 0));
  return { ...side, items, total: exact(side.total + gained), unvalued };
}
