import { compareStructural, makeAutoObservable, observableRef, reaction, runInAction } from "mobx";
import { the } from "../../config/registry.ts";
import { clock } from "../../utils/clock.ts";
import { errorText } from "../../utils/log.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { ApiError } from "../api/api_error.ts";
import { keepTrade, keptOwnPrices, keptPrices } from "./kept_trades.ts";
import {
  isIncomplete,
  type Matched,
  matchPrices,
  type Receipt,
  revalued,
  type SitePrices,
  withSets,
} from "./site_prices.ts";
import {
  exact,
  hasItems,
  readSide,
  type SideTexts,
  sumOf,
  TooMuchMoney,
  type TradeItem,
  type TradeSide,
  type Values,
  valuesOf,
} from "./trade_lines.ts";
import {
  hasTradeSite,
  type PriceRequest,
  SiteAway,
  type TradeSite,
  type TradeSiteName,
  tradeSites,
} from "./trade_sites.ts";

/** What stands on the page of a trade that is still open. */
export interface TradeTexts {
  left: SideTexts;
  right: SideTexts;
  /** Markup of the other side's heading. */
  seller: string;
}

interface Sides {
  left: TradeSide;
  right: TradeSide;
}

type SiteRequest = PriceRequest & { site: TradeSiteName };

/** A site's prices beside the lines that it was asked about. */
interface PricedLines {
  prices: SitePrices;
  asked: readonly TradeItem[];
  /** The lines, by what the site says that the market pays. */
  items: readonly TradeItem[];
  /** Complete sets as one. */
  matched: readonly Matched[];
  /** What the site doesn't pay for. */
  left: readonly TradeItem[];
}
export interface SiteView extends PricedLines {
  isIncomplete: boolean;
}

type Private =
  | "_texts"
  | "_tradeId"
  | "_marketValues"
  | "_asked"
  | "_priced"
  | "_own"
  | "_market"
  | "_hasLoaded"
  | "_stops"
  | "_timer";

/** While the other player still adds items, the site isn't asked about each. */
const settleMs = 700;
const marketKeptMs = 600_000;

const noValues: Values = new Map();

/** The trade that one tab shows: what both sides give and what it is worth. Another trade begins with nothing. */
export class OpenTrade {
  private readonly _texts: () => TradeTexts | null;
  private readonly _tradeId: () => number | null;
  private _marketValues: Values | null = null;
  /** Why there are no market values. */
  private _valuesProblem = "";
  /** What the site was asked last: only the answer to that counts. */
  private _asked: SiteRequest | null = null;
  private _priced: PricedLines | null = null;
  /** Why the site gave no prices. */
  sitePriceProblem = "";
  /** It didn't answer, and may do so when it is asked again. */
  isSiteAway = false;
  isChangingReceipt = false;
  /** What the player pays for items of this trade, by their ids: it holds when more comes in, too. */
  private _own: { of: PriceRequest; prices: ReadonlyMap<number, number> } | null = null;
  private _market: { askedMs: number; prices: Promise<SitePrices["market"]> } | null = null;
  /** The page has loaded since the app did: prices from before that may be old. */
  private _hasLoaded = false;
  private readonly _stops: readonly (() => void)[];
  private _timer: ReturnType<typeof setTimeout> | undefined;

  constructor(texts: () => TradeTexts | null, tradeId: () => number | null) {
    this._texts = texts;
    this._tradeId = tradeId;
    makeAutoObservable<OpenTrade, Private>(
      this,
      {
        _texts: false,
        _tradeId: false,
        _marketValues: observableRef,
        _asked: observableRef,
        _priced: observableRef,
        _own: false,
        _market: false,
        _hasLoaded: false,
        _stops: false,
        _timer: false,
      },
      { autoBind: true },
    );
    this._stops = [
      // A player without a key may enter one while the page is open.
      reaction(
        () => [this.isOpen, the("UserController").apiKey],
        ([isOpen]) => isOpen && unawaited(this.readValues, "market values"),
        { equals: compareStructural, fireImmediately: true },
      ),
      reaction(() => this._request, this.askSite, { equals: compareStructural, fireImmediately: true }),
    ];
  }

  dispose() {
    for (const stop of this._stops) stop();
    clearTimeout(this._timer);
  }

  get isOpen(): boolean {
    return this._texts() !== null;
  }

  /** What the game's market pays for each item. Until it answers, what was said of that stays. */
  async readValues() {
    const items = await the("ItemCatalogue").get();
    runInAction(() => {
      const hasFailed = items instanceof ApiError;
      this._valuesProblem = hasFailed ? `Market values are missing: ${items.zendraErrorDetails}` : "";
      if (!hasFailed) this._marketValues = valuesOf(items);
    });
  }
  /** The sums wait for them, and the last question had no answer. */
  get lacksValues(): boolean {
    return this.isOpen && !this._values && this._valuesProblem !== "";
  }

  /** The page loads anew: the trader may have changed their price list, and what failed is tried once more. */
  renew() {
    this._hasLoaded = true;
    if (this.isOpen) unawaited(this.readValues, "market values");
    if (this._asked) this.askSite();
  }

  /** Null until all of it can be told. */
  get sides(): Sides | null {
    return this._valued instanceof Error ? null : this._valued;
  }
  /** Why there are no sums. */
  get problem(): string {
    if (this._texts() === null) return "";
    return this._valued instanceof Error ? this._valued.message : this._values ? "" : this._valuesProblem;
  }

  /** The site that prices what the other side gives; null: none, or there is nothing to price. */
  get site(): TradeSite | null {
    const name = this._siteName;
    const texts = this._texts();
    return name && texts && hasItems(texts.right) ? tradeSites[name] : null;
  }
  /** Null: it hasn't answered for what the trade holds now. */
  get siteView(): SiteView | null {
    const { _fitting: priced, sides } = this;
    return priced && sides && { ...priced, isIncomplete: isIncomplete(sides.right, priced.left, priced.prices) };
  }

  /** A receipt for other lines is forgotten with its prices. */
  askSite() {
    clearTimeout(this._timer);
    const request = this._request;
    const asked = request && { ...request, seller: this._texts()?.seller ?? "" };
    Object.assign(this, { _asked: asked, _priced: null, sitePriceProblem: "", isSiteAway: false });
    if (asked) this._timer = setTimeout(() => unawaited(this._ask(asked), "trader's prices"), settleMs);
  }

  /** The same question once more. What is said of the last try stays until the answer is there. */
  async askSiteAgain() {
    if (this._asked) await this._ask(this._asked);
  }

  /** The site's receipt for what the trade holds now; it is made when it is first wanted. */
  async receipt(): Promise<Receipt> {
    const { site, _asked: asked, _priced: priced } = this;
    if (!site || !asked || !priced) throw new Error("There is no receipt information available for this trade.");
    const { prices } = priced;
    if (prices.receipt) return prices.receipt;
    if (!site.receipt) throw new Error(`${site.name} gave no receipt.`);
    const receipt = await this._whileChanging(() => site.receipt!(asked, prices));
    this._replacePrices(priced, { ...prices, receipt });
    unawaited(this._keep(), "kept trade");
    return receipt;
  }

  async editPrices(changes: ReadonlyMap<number, number>) {
    const { site, _priced: priced, _asked: asked } = this;
    if (!site?.edit || !priced || !asked) throw new Error("There is no receipt for this trade yet.");
    // Should the page end before the site answers, the next one sees that these prices aren't the receipt's yet.
    const keepWanted = async () => {
      const own = await this._ownPrices(asked);
      this._own = { of: asked, prices: own };
      const wanted = new Map([...own, ...changes]);
      unawaited(keepTrade(asked, priced.prices, [...wanted]), "kept trade");
      return wanted;
    };
    try {
      // Both at once: the page may end, or the player tap again, before the kept prices are read.
      const [prices, own] = await this._whileChanging(() =>
        Promise.all([site.edit!(priced.prices, changes), keepWanted()]),
      );
      this._replacePrices(priced, prices);
      this._own = { of: asked, prices: own };
    } finally {
      unawaited(this._keep(), "kept trade");
    }
  }

  private get _siteName(): TradeSiteName | null {
    const { tradePriceProvider: name, zendraExchangeEnabledStatusRemoteConfig: mayExchange } = the("SettingsProvider");
    if (name === "none" || !hasTradeSite(name) || (name === "zendraExchange" && !mayExchange)) return null;
    // A site's prices are a player's own.
    return the("UserController").playerId === 0 ? null : name;
  }

  /** Money and shares tell their worth themselves. */
  private get _values(): Values | null {
    const texts = this._texts();
    const needsNone = texts && !hasItems(texts.left) && !hasItems(texts.right);
    return this._marketValues ?? (needsNone ? noValues : null);
  }

  private get _read(): Sides | TooMuchMoney | null {
    const { _values: values } = this;
    const texts = this._texts();
    if (!texts || !values) return null;
    return unlessTooMuch(() => ({ left: readSide(texts.left, values), right: readSide(texts.right, values) }));
  }
  private get _sides(): Sides | null {
    return this._read instanceof Error ? null : this._read;
  }
  private get _fitting(): PricedLines | null {
    const priced = this._priced;
    return priced && compareStructural(priced.asked, this._sides?.right.items) ? priced : null;
  }
  private get _valued(): Sides | TooMuchMoney | null {
    const { _sides: sides, _fitting: priced } = this;
    if (!sides || !priced) return this._read;
    return unlessTooMuch(() => ({ ...sides, right: withItems(sides.right, priced.items) }));
  }

  /** What the site is asked: the same trade with the same lines isn't asked about again. */
  private get _request(): Omit<SiteRequest, "seller"> | null {
    const { _siteName: site, _sides: sides } = this;
    if (!site || !sides || sides.right.items.length === 0) return null;
    const { playerId, playerName } = the("UserController");
    return { site, playerId, playerName, tradeId: this._tradeId() ?? 0, items: sides.right.items };
  }

  private async _ask(asked: SiteRequest) {
    const kept = this._hasLoaded ? null : await keptPrices(asked);
    let isNew = false;
    let news: { _priced?: PricedLines; sitePriceProblem: string; isSiteAway: boolean };
    try {
      const site = tradeSites[asked.site];
      const [prices, market] = await Promise.all([this._pricesOf(site, asked, kept), this._marketOf(site)]);
      isNew = prices !== kept;
      news = { _priced: pricedLines(asked, { ...prices, market }), sitePriceProblem: "", isSiteAway: false };
    } catch (error) {
      news = { sitePriceProblem: errorText(error), isSiteAway: error instanceof SiteAway };
    }
    if (this._asked !== asked) return;
    runInAction(() => Object.assign(this, news));
    // What was kept grows old from when it was told.
    if (isNew) await this._keep();
  }

  private async _pricesOf(site: TradeSite, asked: SiteRequest, kept: Omit<SitePrices, "market"> | null) {
    const prices = kept ?? (await site.prices(asked));
    const own = [...(await this._ownPrices(asked))].filter(([id, own]) =>
      prices.items.some(({ itemId, price }) => itemId === id && price !== own),
    );
    return site.edit && own.length > 0 ? site.edit(prices, new Map(own)) : prices;
  }

  private async _keep() {
    const { _asked: asked, _priced: priced } = this;
    if (asked && priced) await keepTrade(asked, priced.prices, [...(await this._ownPrices(asked))]);
  }

  /** One answer does for all changes of a trade. Without it only the comparison with the market is missing. */
  private async _marketOf(site: TradeSite): Promise<SitePrices["market"]> {
    if (!site.market) return new Map();
    if (!this._market || clock.now() - this._market.askedMs >= marketKeptMs) {
      this._market = { askedMs: clock.now(), prices: site.market() };
    }
    const asked = this._market;
    try {
      return await asked.prices;
    } catch {
      if (this._market === asked) this._market = null;
      return new Map();
    }
  }

  private async _ownPrices(asked: SiteRequest): Promise<ReadonlyMap<number, number>> {
    const { tradeId, playerId, seller } = asked;
    const { of, prices } = this._own ?? {};
    if (!of || !prices || of.tradeId !== tradeId || of.playerId !== playerId) return keptOwnPrices(asked);
    // Without an id, another player's trade is another one.
    return tradeId === 0 && of.seller !== seller ? new Map() : prices;
  }

  private _replacePrices(before: PricedLines, prices: SitePrices) {
    if (this._priced !== before || !this._asked) throw new Error("The trade has changed meanwhile, try again.");
    this._priced = pricedLines(this._asked, prices);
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

function unlessTooMuch<T>(work: () => T): T | TooMuchMoney {
  try {
    return work();
  } catch (error) {
    if (error instanceof TooMuchMoney) return error;
    throw error;
  }
}

/** Throws when the prices are for something else than the lines. */
function pricedLines({ site, items: asked }: SiteRequest, prices: SitePrices): PricedLines {
  const items = revalued(asked, prices.market);
  const rows = tradeSites[site].edit ? withSets(prices.items) : prices.items;
  return { prices, asked, items, ...matchPrices(items, { ...prices, items: rows }) };
}

/** The same side with other values for its items. */
function withItems(side: TradeSide, items: readonly TradeItem[]): TradeSide {
  const gained = sumOf(items.map(({ total }, place) => total - side.items[place]!.total));
  const unvalued = side.unvalued.filter((name) => !items.some((item) => item.name === name && item.total > 0));
  return { ...side, items, total: exact(side.total + gained), unvalued };
}
