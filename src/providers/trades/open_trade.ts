import { compareStructural, makeAutoObservable, observableRef, reaction, runInAction } from "mobx";
import { the } from "../../config/registry.ts";
import { clock } from "../../utils/clock.ts";
import { errorText } from "../../utils/log.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { ApiError } from "../api/api_error.ts";
import {
  deleteSavedTradeWithoutId,
  loadSitePricesOfSavedTrade,
  loadUserPricesOfSavedTrade,
  moveSavedTradeToId,
  saveTrade,
} from "./saved_trades.ts";
import {
  combineItemsIntoSets,
  isAnythingOutsideSiteTotal,
  type MatchedItem,
  matchItemsAndCalculateProfits,
  type Receipt,
  revalueItemsAtMarketPrices,
  type SitePrices,
} from "./site_prices.ts";
import {
  AmountTooLargeError,
  hasTradeSideItems,
  type ItemIdsAndValuesByName,
  indexItemCatalogueByName,
  parseTradeSide,
  requireSafeInteger,
  sumAmounts,
  type TradeItem,
  type TradeSide,
  type TradeSideTexts,
} from "./trade_sides.ts";
import {
  isTradeSiteConfiguredOnHost,
  SiteUnavailableError,
  type TradeDetails,
  type TradeSite,
  type TradeSiteName,
  tradeSites,
} from "./trade_sites.ts";

/** The texts on the game's web page of an open trade. */
export interface TradeTexts {
  /** What the user gives. */
  left: TradeSideTexts;
  /** What the other player gives. */
  right: TradeSideTexts;
  /** HTML of the heading above the other player's side. */
  sellerHeadingHtml: string;
}

interface TradeSides {
  /** What the user gives. */
  left: TradeSide;
  /** What the other player gives. */
  right: TradeSide;
}

type SitePriceRequest = TradeDetails & { site: TradeSiteName };

/** The trading site's prices, matched with the items for which they were requested. */
interface MatchedPrices {
  sitePrices: SitePrices;
  requestedItems: readonly TradeItem[];
  /** `requestedItems` with values from the trading site's market prices. */
  itemsAtSiteMarketPrices: readonly TradeItem[];
  /** Priced items. Complete sets are combined into one entry. */
  matchedItems: readonly MatchedItem[];
  /** Items for which the trading site gives no price. */
  unpricedItems: readonly TradeItem[];
}
export interface CurrentSitePrices extends MatchedPrices {
  /** Whether the other player gives something that isn't part of the trading site's total, such as money. */
  isAnythingOutsideSiteTotal: boolean;
}

type PrivateFields = "_marketValuesByItemName" | "_latestSiteRequest" | "_matchedPrices";

/**
 * Wait after a change of the trade before the trading site is asked for prices, because the other player may add more
 * items.
 */
const requestDelayMs = 700;
/** Time for which the trading site's market prices are cached. */
const marketPricesCacheMs = 600_000;

const emptyMarketValues: ItemIdsAndValuesByName = new Map();

/** The trades of all browser tabs. Several tabs may show the same trade. */
const tradesOfAllTabs = new Set<OpenTrade>();

/**
 * The trade that is open in a browser tab: what both sides give, what it is worth, and the prices that the user's
 * chosen trading site gives.
 */
export class OpenTrade {
  readonly #getTradeTexts: () => TradeTexts | null;
  readonly #getTradeId: () => number | null;
  private _marketValuesByItemName: ItemIdsAndValuesByName | null = null;
  /** Why market values are missing, as a message for the user; empty if they aren't. */
  private _marketValuesError = "";
  /** The latest request to the trading site, sent or about to be sent. Responses to earlier ones are ignored. */
  private _latestSiteRequest: SitePriceRequest | null = null;
  private _matchedPrices: MatchedPrices | null = null;
  /** Why the trading site gave no prices, as a message for the user; empty if it did. */
  sitePriceError = "";
  /** Whether the trading site didn't respond or reported a server error, so that a retry may help. */
  isSiteUnavailable = false;
  /** Whether a receipt is being created or changed. */
  isChangingReceipt = false;
  #cachedSiteMarketPrices: { sentAt: number; prices: Promise<SitePrices["marketPrices"]> } | null = null;
  /** Whether the trade's web page was reloaded since the app was opened. Saved prices may then be stale. */
  #hasPageEverReloaded = false;
  readonly #disposers: readonly (() => void)[];
  #requestTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(getTradeTexts: () => TradeTexts | null, getTradeId: () => number | null) {
    this.#getTradeTexts = getTradeTexts;
    this.#getTradeId = getTradeId;
    makeAutoObservable<OpenTrade, PrivateFields>(
      this,
      {
        _marketValuesByItemName: observableRef,
        _latestSiteRequest: observableRef,
        _matchedPrices: observableRef,
      },
      { autoBind: true },
    );
    this.#disposers = [
      // Retries when the user enters an API key while the trade is open.
      reaction(
        () => [this.isTradeOpen, the("UserController").apiKey],
        ([isOpen]) => isOpen && unawaited(this.refreshMarketValues, "market values"),
        { equals: compareStructural, fireImmediately: true },
      ),
      reaction(() => this._siteRequestParameters, this.scheduleSiteRequest, {
        equals: compareStructural,
        fireImmediately: true,
      }),
      reaction(
        () => this._tradeWithoutSellerItems,
        (newTrade) => newTrade && unawaited(deleteSavedTradeWithoutId(newTrade), "kept trade"),
        { equals: compareStructural, fireImmediately: true },
      ),
    ];
    tradesOfAllTabs.add(this);
  }

  dispose() {
    tradesOfAllTabs.delete(this);
    for (const stop of this.#disposers) stop();
    clearTimeout(this.#requestTimer);
  }

  /** Whether the web page shows an open trade. False while the trade calculator is switched off. */
  get isTradeOpen(): boolean {
    return this.#getTradeTexts() !== null;
  }

  /** Fetches the market values of all items. The last error message stays until the response arrives. */
  async refreshMarketValues() {
    const items = await the("ItemCatalogue").getItems();
    runInAction(() => {
      const hasFailed = items instanceof ApiError;
      this._marketValuesError = hasFailed ? `Market values are missing: ${items.zendraErrorDetails}` : "";
      if (!hasFailed) this._marketValuesByItemName = indexItemCatalogueByName(items);
    });
  }
  /** Whether the totals are missing because the market values couldn't be fetched. */
  get hasFailedToLoadMarketValues(): boolean {
    return this.isTradeOpen && !this._marketValuesOrEmptyIfUnneeded && this._marketValuesError !== "";
  }

  /**
   * Fetches prices again after a reload of the trade's web page, because the trader may have changed their price list.
   */
  refetchPricesAfterPageReload() {
    this.#hasPageEverReloaded = true;
    if (this.isTradeOpen) unawaited(this.refreshMarketValues, "market values");
    if (this._latestSiteRequest) this.scheduleSiteRequest();
  }

  /** What both sides give, or null if the totals can't be calculated. */
  get tradeSides(): TradeSides | null {
    return this._revaluedSidesOrError instanceof Error ? null : this._revaluedSidesOrError;
  }
  /** Why there are no totals, as a message for the user; empty if there are. */
  get totalsCalculationError(): string {
    if (this.#getTradeTexts() === null) return "";
    return this._revaluedSidesOrError instanceof Error
      ? this._revaluedSidesOrError.message
      : this._marketValuesOrEmptyIfUnneeded
        ? ""
        : this._marketValuesError;
  }

  /** The trading site that prices the other side's items, or null if the user has chosen none or there are no items. */
  get tradeSite(): TradeSite | null {
    const name = this._chosenSiteNameIfUsable;
    const texts = this.#getTradeTexts();
    return name && texts && hasTradeSideItems(texts.right) ? tradeSites[name] : null;
  }
  /** The trading site's prices for the trade as it is now. Null until the response arrives, and after an error. */
  get currentSitePrices(): CurrentSitePrices | null {
    const { _currentMatchedPrices: currentPrices, tradeSides } = this;
    return (
      currentPrices &&
      tradeSides && {
        ...currentPrices,
        isAnythingOutsideSiteTotal: isAnythingOutsideSiteTotal(
          tradeSides.right,
          currentPrices.unpricedItems,
          currentPrices.sitePrices,
        ),
      }
    );
  }

  /** Requests new prices after a short wait, and drops the old prices with their receipt. */
  scheduleSiteRequest() {
    clearTimeout(this.#requestTimer);
    const request = this._siteRequestParameters;
    const requestWithSeller = request && {
      ...request,
      sellerHeadingHtml: this.#getTradeTexts()?.sellerHeadingHtml ?? "",
    };
    Object.assign(this, {
      _latestSiteRequest: requestWithSeller,
      _matchedPrices: null,
      sitePriceError: "",
      isSiteUnavailable: false,
    });
    if (requestWithSeller)
      this.#requestTimer = setTimeout(
        () => unawaited(this._updateSitePrices(requestWithSeller), "trader's prices"),
        requestDelayMs,
      );
  }

  /** Repeats the last request. The last error message stays until the response arrives. */
  async retrySiteRequest() {
    if (this._latestSiteRequest) await this._updateSitePrices(this._latestSiteRequest);
  }

  /** Returns the trading site's receipt for the trade. Creates the receipt if there is none yet. */
  async getOrCreateReceipt(): Promise<Receipt> {
    const { tradeSite, _latestSiteRequest: latestSiteRequest, _matchedPrices: matchedPrices } = this;
    if (!tradeSite || !latestSiteRequest || !matchedPrices)
      throw new Error("There is no receipt information available for this trade.");
    const { sitePrices } = matchedPrices;
    if (sitePrices.receipt) return sitePrices.receipt;
    if (!tradeSite.createReceipt) throw new Error(`${tradeSite.name} gave no receipt.`);
    const receipt = await this._runReceiptChange(() => tradeSite.createReceipt!(latestSiteRequest, sitePrices));
    this._setPricesOrThrowIfTradeChanged(matchedPrices, { ...sitePrices, receipt });
    unawaited(this._saveTrade(), "kept trade");
    return receipt;
  }

  /**
   * Changes prices on the trading site's receipt, and saves them in the app. `changes`: the new prices by item id. Returns
   * false if the trade has changed meanwhile: its new receipt will get the saved prices, whatever the site's response.
   */
  async changeReceiptPrices(changes: ReadonlyMap<number, number>): Promise<boolean> {
    const { tradeSite, _matchedPrices: matchedPrices, _latestSiteRequest: latestSiteRequest } = this;
    if (!tradeSite?.changeReceiptPrices || !matchedPrices || !latestSiteRequest)
      throw new Error("There is no receipt for this trade yet.");
    const saveUserPrices = (prices: ReadonlyMap<number, number | null>) =>
      unawaited(saveTrade(latestSiteRequest, matchedPrices.sitePrices, prices), "kept trade");
    // Saves the new prices without waiting for the trading site's response. If the client closes first, they are
    // applied after its restart.
    const saveNewAndGetOldPrices = async () => {
      const userPrices = await loadUserPricesOfSavedTrade(latestSiteRequest);
      saveUserPrices(changes);
      return new Map([...changes.keys()].map((id) => [id, userPrices.get(id) ?? null]));
    };
    const oldPricesRequest = saveNewAndGetOldPrices();
    const hasTradeChanged = () => this._matchedPrices !== matchedPrices;
    try {
      const prices = await this._runReceiptChange(() =>
        tradeSite.changeReceiptPrices!(matchedPrices.sitePrices, changes),
      );
      if (hasTradeChanged()) return false;
      this._setPricesOrThrowIfTradeChanged(matchedPrices, prices);
    } catch (error) {
      if (hasTradeChanged()) return false;
      saveUserPrices(await oldPricesRequest);
      throw error;
    }
    await oldPricesRequest;
    unawaited(this._saveTrade(), "kept trade");
    return true;
  }

  /** The trading site that the user has chosen, or null if it can't be used. */
  private get _chosenSiteNameIfUsable(): TradeSiteName | null {
    const { tradePriceProvider: name, zendraExchangeEnabledStatusRemoteConfig: isExchangeEnabled } =
      the("SettingsProvider");
    if (name === "none" || !isTradeSiteConfiguredOnHost(name) || (name === "zendraExchange" && !isExchangeEnabled))
      return null;
    // Uses no site without a signed-in player, because sites keep separate prices for each player.
    return the("UserController").playerId === 0 ? null : name;
  }

  /** Market values by item name. Empty if neither side has items, because money and shares need no market values. */
  private get _marketValuesOrEmptyIfUnneeded(): ItemIdsAndValuesByName | null {
    const texts = this.#getTradeTexts();
    const needsNoMarketValues = texts && !hasTradeSideItems(texts.left) && !hasTradeSideItems(texts.right);
    return this._marketValuesByItemName ?? (needsNoMarketValues ? emptyMarketValues : null);
  }

  /** Both sides with the game's market values. Null if no trade is open or the market values are missing. */
  private get _parsedSidesOrError(): TradeSides | AmountTooLargeError | null {
    const { _marketValuesOrEmptyIfUnneeded: values } = this;
    const texts = this.#getTradeTexts();
    if (!texts || !values) return null;
    return getResultOrAmountTooLargeError(() => ({
      left: parseTradeSide(texts.left, values),
      right: parseTradeSide(texts.right, values),
    }));
  }
  private get _parsedTradeSides(): TradeSides | null {
    return this._parsedSidesOrError instanceof Error ? null : this._parsedSidesOrError;
  }
  /** The trading site's prices, or null if the other side's items have changed since the request. */
  private get _currentMatchedPrices(): MatchedPrices | null {
    const matchedPrices = this._matchedPrices;
    return matchedPrices && compareStructural(matchedPrices.requestedItems, this._parsedTradeSides?.right.items)
      ? matchedPrices
      : null;
  }
  /** Like `_parsedSidesOrError`, but with the trading site's market prices for the other player's items, if known. */
  private get _revaluedSidesOrError(): TradeSides | AmountTooLargeError | null {
    const { _parsedTradeSides: sides, _currentMatchedPrices: currentPrices } = this;
    if (!sides || !currentPrices) return this._parsedSidesOrError;
    return getResultOrAmountTooLargeError(() => ({
      ...sides,
      right: revalueTradeSide(sides.right, currentPrices.itemsAtSiteMarketPrices),
    }));
  }

  /**
   * The request for the trade as it is now, or null if there is nothing to price. When this value changes, the request
   * is sent to the trading site.
   */
  private get _siteRequestParameters(): Omit<SitePriceRequest, "sellerHeadingHtml"> | null {
    const { _chosenSiteNameIfUsable: site, _parsedTradeSides: sides } = this;
    if (!site || !sides || sides.right.items.length === 0) return null;
    const { playerId, playerName } = the("UserController");
    return {
      site,
      ownPlayerId: playerId,
      userName: playerName,
      tradeId: this.#getTradeId() ?? 0,
      sellerItems: sides.right.items,
    };
  }

  /** The open trade if the other player gives no items, as in each trade that has just begun; otherwise null. */
  private get _tradeWithoutSellerItems() {
    const { _chosenSiteNameIfUsable: site } = this;
    const texts = this.#getTradeTexts();
    if (!site || !texts || hasTradeSideItems(texts.right)) return null;
    return {
      site,
      ownPlayerId: the("UserController").playerId,
      tradeId: this.#getTradeId() ?? 0,
      sellerHeadingHtml: texts.sellerHeadingHtml,
    };
  }

  /** Loads saved prices for the request, or asks the trading site. Then sets the prices or the error. */
  private async _updateSitePrices(request: SitePriceRequest) {
    if (request.tradeId > 0) unawaited(moveSavedTradeToId(request), "kept trade");
    const savedPrices = this.#hasPageEverReloaded ? null : await loadSitePricesOfSavedTrade(request);
    let hasNewPrices = false;
    let result: { _matchedPrices?: MatchedPrices; sitePriceError: string; isSiteUnavailable: boolean };
    try {
      const site = tradeSites[request.site];
      const [prices, marketPrices] = await Promise.all([
        this._fetchPricesAndApplyUserPrices(site, request, savedPrices),
        this._getOrFetchAllMarketPrices(site),
      ]);
      hasNewPrices = prices !== savedPrices;
      const _matchedPrices = matchSitePrices(request, { ...prices, marketPrices });
      result = { _matchedPrices, sitePriceError: "", isSiteUnavailable: false };
    } catch (error) {
      result = { sitePriceError: errorText(error), isSiteUnavailable: error instanceof SiteUnavailableError };
    }
    if (this._latestSiteRequest !== request) return;
    runInAction(() => Object.assign(this, result));
    // Saves only new prices, so that the saved ones keep their original time.
    if (hasNewPrices) await this._saveTrade();
  }

  /** Returns the saved prices, or else asks the trading site. Prices that the user has set replace the site's. */
  private async _fetchPricesAndApplyUserPrices(
    site: TradeSite,
    request: SitePriceRequest,
    savedPrices: Omit<SitePrices, "marketPrices"> | null,
  ) {
    const prices = savedPrices ?? (await site.fetchPrices(request));
    const changedUserPrices = [...(await loadUserPricesOfSavedTrade(request))].filter(([id, userPrice]) =>
      prices.items.some(({ itemId, price }) => itemId === id && price !== userPrice),
    );
    return site.changeReceiptPrices && changedUserPrices.length > 0
      ? site.changeReceiptPrices(prices, new Map(changedUserPrices))
      : prices;
  }

  private async _saveTrade() {
    const { _latestSiteRequest: latestSiteRequest, _matchedPrices: matchedPrices } = this;
    if (latestSiteRequest && matchedPrices) await saveTrade(latestSiteRequest, matchedPrices.sitePrices);
  }

  /**
   * Returns the trading site's market prices, cached for ten minutes. Returns an empty map on failure, because only the
   * comparison with the market needs them.
   */
  private async _getOrFetchAllMarketPrices(site: TradeSite): Promise<SitePrices["marketPrices"]> {
    if (!site.fetchAllMarketPrices) return new Map();
    if (!this.#cachedSiteMarketPrices || clock.now() - this.#cachedSiteMarketPrices.sentAt >= marketPricesCacheMs) {
      this.#cachedSiteMarketPrices = { sentAt: clock.now(), prices: site.fetchAllMarketPrices() };
    }
    const pricesRequest = this.#cachedSiteMarketPrices;
    try {
      return await pricesRequest.prices;
    } catch {
      if (this.#cachedSiteMarketPrices === pricesRequest) this.#cachedSiteMarketPrices = null;
      return new Map();
    }
  }

  /**
   * Replaces the prices after a change of the receipt, in all tabs with the same trade. Throws if the trade has changed
   * since `oldPrices`.
   */
  private _setPricesOrThrowIfTradeChanged(oldPrices: MatchedPrices, prices: SitePrices) {
    if (this._matchedPrices !== oldPrices || !this._latestSiteRequest)
      throw new Error("The trade has changed meanwhile, try again.");
    this._matchedPrices = matchSitePrices(this._latestSiteRequest, prices);
    for (const trade of tradesOfAllTabs) trade._copyPricesIfSameTrade(this);
  }

  /** Copies the prices and the receipt of another tab, if that tab shows the same trade with the same items. */
  private _copyPricesIfSameTrade(other: OpenTrade) {
    if (this._matchedPrices && compareStructural(this._siteRequestParameters, other._siteRequestParameters))
      this._matchedPrices = other._matchedPrices;
  }

  /** Runs a change of the receipt. `isChangingReceipt` is true meanwhile. */
  private async _runReceiptChange<T>(change: () => Promise<T>): Promise<T> {
    this._setIsChangingReceipt(true);
    try {
      return await change();
    } finally {
      this._setIsChangingReceipt(false);
    }
  }
  private _setIsChangingReceipt(isChanging: boolean) {
    this.isChangingReceipt = isChanging;
  }
}

/** Returns the result of the calculation, or the error if an amount is too large. */
function getResultOrAmountTooLargeError<T>(calculate: () => T): T | AmountTooLargeError {
  try {
    return calculate();
  } catch (error) {
    if (error instanceof AmountTooLargeError) return error;
    throw error;
  }
}

/** Matches the trading site's prices with the items. Throws if they don't fit together. */
function matchSitePrices(
  { site, sellerItems: requestedItems }: SitePriceRequest,
  sitePrices: SitePrices,
): MatchedPrices {
  const items = revalueItemsAtMarketPrices(requestedItems, sitePrices.marketPrices);
  const pricedItems = tradeSites[site].changeReceiptPrices ? combineItemsIntoSets(sitePrices.items) : sitePrices.items;
  return {
    sitePrices,
    requestedItems,
    itemsAtSiteMarketPrices: items,
    ...matchItemsAndCalculateProfits(items, { ...sitePrices, items: pricedItems }),
  };
}

/** Returns the side with other values for its items and a new total. */
function revalueTradeSide(side: TradeSide, items: readonly TradeItem[]): TradeSide {
  const addedValue = sumAmounts(items.map(({ total }, index) => total - side.items[index]!.total));
  const unvaluedItemNames = side.unvaluedItemNames.filter(
    (name) => !items.some((item) => item.name === name && item.total > 0),
  );
  return {
    ...side,
    items,
    totalWithoutProperties: requireSafeInteger(side.totalWithoutProperties + addedValue),
    unvaluedItemNames,
  };
}
