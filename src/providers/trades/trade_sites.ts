import {
  int,
  listOf,
  nullable,
  type RecordOf,
  record,
  required,
  text,
  type ValueType,
  withDefault,
} from "../../models/record.ts";
import type { TradePriceProvider } from "../../models/trades/trade_price_provider.ts";
import { logErrorToCrashlytics } from "../../platform/crash_reports.ts";
import type { OutsideServiceName } from "../../platform/outside_service_names.ts";
import { platform } from "../../platform/platform.ts";
import { hasErrorKind } from "../../platform/platform_error.ts";
import { jsonHeaders, requestService } from "../../services/outside_service.ts";
import {
  intOrUndefined,
  JsonObject,
  type JsonWritable,
  RealNumber,
  readJsonObject,
  textOrUndefined,
  writeJson,
} from "../../utils/exact_json.ts";
import { errorText, log } from "../../utils/log.ts";
import type { PricedItem, Receipt, SitePrices } from "./site_prices.ts";
import { AmountTooLargeError, requireSafeInteger, sumAmounts, type TradeItem } from "./trade_sides.ts";

export type TradeSiteName = Exclude<TradePriceProvider, "none">;

/** The details of a trade that a trading site needs to price the items or to create a receipt. */
export interface TradeDetails {
  ownPlayerId: number;
  userName: string;
  /** HTML of the heading above the other player's side. The sites extract the player's name from it. */
  sellerHeadingHtml: string;
  /** 0 if the address of the trade's page contains no id. */
  tradeId: number;
  sellerItems: readonly TradeItem[];
}

export interface TradeSite {
  name: string;
  /** Short name, shown beside profits. */
  shortName: string;
  color: string;
  /** Whether the trading site reports the profit for each item. */
  hasProfits: boolean;
  /** Fetches prices for the items. Rejects with a message for the user. */
  fetchPrices(request: TradeDetails): Promise<Omit<SitePrices, "marketPrices">>;
  /** Fetches the trading site's market prices of all items, by item id. */
  fetchAllMarketPrices?(): Promise<SitePrices["marketPrices"]>;
  /** Creates a receipt. Missing if the trading site sends the receipt with the prices. */
  createReceipt?(request: TradeDetails, prices: SitePrices): Promise<Receipt>;
  /** Changes prices on a receipt, and returns all prices as they are then. `changes` holds new prices by item id. */
  changeReceiptPrices?<P extends Omit<SitePrices, "marketPrices">>(
    prices: P,
    changes: ReadonlyMap<number, number>,
  ): Promise<P>;
}

const createReceiptMessage = (siteName: string, url: string) =>
  `Thanks for the trade! Your ${siteName} receipt is available at ${url}`;

interface SiteRequest {
  /** Name for the error report to the app's developers. Without a name, errors are only logged. */
  errorReportName?: string;
  service: OutsideServiceName;
  path: string;
  /** Data for a POST request. Without a body, the request is a GET. */
  body?: Record<string, JsonWritable>;
  timeoutMs?: number;
}

/**
 * Sends a request and parses the response. Logs errors, reports them if the request has an `errorReportName`, and
 * rejects with a message for the user.
 */
async function fetchReplyOrLogAndRethrow<T>(request: SiteRequest, parseJson: (json: JsonObject) => T): Promise<T> {
  try {
    return await fetchAndParseReply(request, parseJson);
  } catch (error) {
    const { message, cause = message, stack } = error as Error;
    log(`${request.service}${request.path}: ${errorText(cause)}`);
    if (request.errorReportName) {
      logErrorToCrashlytics(`KUVO ${request.errorReportName} error`, `KUVO Error: ${errorText(cause)}`, stack);
    }
    throw error;
  }
}

/** Thrown when the trading site can't be reached, is too slow or has an internal error, so that a retry may help. */
export class SiteUnavailableError extends Error {}

/** Sends a request and parses the response. Rejects with a message for the user, without logging it. */
async function fetchAndParseReply<T>(
  { service, path, body, timeoutMs = 15_000 }: SiteRequest,
  parseJson: (json: JsonObject) => T,
): Promise<T> {
  const options = { headers: jsonHeaders, body: body && writeJson(body), timeoutMs };
  const reply = await requestService(service, path, options).catch((error) => {
    const reason = hasErrorKind(error, "timeout") ? "It doesn't answer in time" : "It can't be reached";
    throw new SiteUnavailableError(reason, { cause: error });
  });
  const responseText = reply.text.trim();
  if (reply.status !== 200) {
    // Omits HTML pages and long texts from the error message.
    const details =
      responseText !== "" && responseText.length < 200 && !responseText.startsWith("<") ? `: ${responseText}` : "";
    const ErrorClass = reply.status >= 500 ? SiteUnavailableError : Error;
    throw new ErrorClass(`${reply.status} ${reply.statusText}${details}`);
  }
  try {
    return parseJson(readJsonObject(responseText));
  } catch (error) {
    throw error instanceof AmountTooLargeError ? error : new Error(`Its answer can't be read (${errorText(error)})`);
  }
}

// Requests to the Zendra Exchange site

const nonNegativeIntType: ValueType<number> = {
  ...int,
  typeName: "a number from 0",
  readValueOrUndefined: (value) =>
    Number(int.readValueOrUndefined(value)) >= 0 ? int.readValueOrUndefined(value) : undefined,
};
const ExchangePricesResponse = record({
  items: required(listOf(text)),
  quantities: required(listOf(nonNegativeIntType)),
  prices: required(listOf(nonNegativeIntType)),
  profit_per_item: required(listOf(int)),
});
const ExchangeReceiptResponse = record({ receipt_id: required(text), trade_message: required(text) });

/** HTML escapes that the trading site uses in its message for a receipt. They are replaced in this order. */
const htmlEscapesWithCharacters = [
  ["&amp;", "&"],
  ["&#x27;", "'"],
  ["&quot;", '"'],
  ["&lt;", "<"],
  ["&gt;", ">"],
] as const;

const exchangeSite: TradeSite = {
  name: "Zendra Exchange",
  shortName: "ZE",
  color: "#d186cf",
  hasProfits: true,
  async fetchPrices({ userName, sellerHeadingHtml, tradeId, sellerItems }) {
    const body = {
      items: sellerItems.map(({ name }) => name),
      quantities: sellerItems.map(({ quantity }) => quantity),
      user_name: userName,
      seller_name: sellerHeadingHtml,
      trade_id: String(tradeId),
    };
    const path = "/new_extension_get_prices";
    const request = {
      errorReportName: "ZendraExchange comm",
      service: "zendraexchange",
      path,
      body,
    } satisfies SiteRequest;
    const response = await fetchReplyOrLogAndRethrow(request, ExchangePricesResponse.fromJson);
    const { quantities, prices, profitPerItem } = response;
    if ([quantities, prices, profitPerItem].some(({ length }) => length !== response.items.length)) {
      throw new Error("Its lists don't fit together");
    }
    const pricedItems = response.items.map((name, index): PricedItem => {
      const [quantity, price] = [quantities[index]!, prices[index]!];
      return {
        itemId: 0,
        name,
        quantity,
        price,
        total: requireSafeInteger(price * quantity),
        profit: profitPerItem[index]!,
      };
    });
    return {
      total: sumAmounts(pricedItems.map(({ total }) => total)),
      profit: sumAmounts(profitPerItem),
      items: pricedItems,
      unpricedItemNames: [],
      receipt: null,
    };
  },
  async createReceipt({ ownPlayerId, userName, sellerHeadingHtml }, { items }) {
    const body = {
      owner_username: userName,
      owner_user_id: ownPlayerId,
      seller_username: sellerHeadingHtml,
      prices: items.map(({ price }) => price),
      item_quantities: items.map(({ quantity }) => quantity),
      item_names: items.map(({ name }) => name),
    };
    const request = {
      service: "zendraexchange",
      path: "/new_create_receipt",
      body,
      timeoutMs: 7_000,
    } satisfies SiteRequest;
    const response = await fetchReplyOrLogAndRethrow(request, ExchangeReceiptResponse.fromJson);
    const { zendraexchange_web: publicAddress, zendraexchange: serviceAddress } = platform().config.serviceUrls;
    const url = `${publicAddress ?? serviceAddress}/receipt/${encodeURIComponent(response.receiptId)}`;
    const message = htmlEscapesWithCharacters.reduce(
      (unescaped, [escaped, character]) => unescaped.replaceAll(escaped, character),
      response.tradeMessage,
    );
    return { id: response.receiptId, message: message || createReceiptMessage(exchangeSite.name, url), url };
  },
};

// Requests to the ZendraW3B site

/** Parses numbers that the trading site sends either as numbers or as texts like "$1,234". Other values become 0. */
const intDefaultingToZeroType: ValueType<number> = {
  typeName: "a number",
  readValueOrUndefined(value) {
    if (value instanceof RealNumber) return Math.round(value.value);
    const valueText = textOrUndefined(value);
    const number =
      valueText === undefined ? (intOrUndefined(value) ?? 0) : Math.round(Number(valueText.replace(/[^\d.-]/g, "")));
    return Number.isFinite(number) ? number : 0;
  },
  writeValue: (value) => value,
};

const ReceiptLine = record({
  itemId: withDefault(intDefaultingToZeroType, 0),
  name: withDefault(text, ""),
  quantity: withDefault(intDefaultingToZeroType, 0),
  priceUsed: withDefault(intDefaultingToZeroType, 0),
  totalValue: withDefault(intDefaultingToZeroType, 0),
});
const W3bReceiptItemsAndTotal = record({
  items: withDefault(listOf(ReceiptLine), () => []),
  total_value: withDefault(intDefaultingToZeroType, 0),
});
const listConvertedToTextsType = listOf({
  ...text,
  readValueOrUndefined: (value) => textOrUndefined(value) ?? writeJson(value),
});
const UnpricedItemWarnings = record({
  notFound: withDefault(listConvertedToTextsType, () => []),
  notPriced: withDefault(listConvertedToTextsType, () => []),
});
const W3bReceiptResponse = record({
  receipt: nullable(W3bReceiptItemsAndTotal),
  receiptURL: withDefault(text, ""),
  warnings: nullable(UnpricedItemWarnings),
});
const PriceChangeResponse = record({ data: nullable(W3bReceiptResponse) });

const itemMarketPricePairType: ValueType<[id: number, price: number]> = {
  typeName: "an item with its price",
  readValueOrUndefined(value) {
    if (!(value instanceof JsonObject)) return undefined;
    const readFirst = (...keys: string[]) =>
      intDefaultingToZeroType.readValueOrUndefined(keys.map((key) => value.get(key)).find((one) => one != null) ?? 0)!;
    return [readFirst("item_id", "itemId", "itemID"), readFirst("market_price", "marketPrice")];
  },
  // Never called, because market prices are only received.
  writeValue: () => undefined as never,
};
const MarketPricesResponse = record({ items: withDefault(listOf(itemMarketPricePairType), () => []) });

/** Converts a line of a receipt. `knownItem`, the same item in the trade, supplies values that the line lacks. */
function toPricedItem(
  line: RecordOf<typeof ReceiptLine>,
  knownItem?: { id: number; name: string; quantity: number },
): PricedItem {
  const quantity = line.quantity >= 1 ? line.quantity : (knownItem?.quantity ?? 0);
  const averagePrice = quantity >= 1 && line.totalValue >= 1 ? Math.round(line.totalValue / quantity) : 0;
  const price = line.priceUsed >= 1 ? line.priceUsed : averagePrice;
  return {
    itemId: line.itemId >= 1 ? line.itemId : (knownItem?.id ?? 0),
    name: line.name || (knownItem?.name ?? ""),
    quantity,
    price,
    total: line.totalValue >= 1 ? requireSafeInteger(line.totalValue) : requireSafeInteger(quantity * price),
    profit: null,
  };
}

/** Returns the trading site's total, which may contain a bonus, or the sum of the items if there is none. */
const getTotalOrItemSum = (siteTotal: number, items: readonly PricedItem[]): number =>
  siteTotal >= 1 ? requireSafeInteger(siteTotal) : sumAmounts(items.map(({ total }) => total));

function createReceiptFromUrl(url: string): Receipt | null {
  if (!URL.canParse(url) || !/^https?:$/.test(new URL(url).protocol)) return null;
  return { id: new URL(url).pathname.split("/").at(-1) ?? "", url, message: createReceiptMessage(w3bSite.name, url) };
}

const w3bSite: TradeSite = {
  name: "ZendraW3B",
  shortName: "W3B",
  color: "#4dd0e1",
  hasProfits: false,
  async fetchPrices({ ownPlayerId, userName, tradeId, sellerItems }) {
    const service = "zendraw3b" as const;
    const body = {
      items: sellerItems.map(({ id, name, quantity }) => (id >= 1 ? { itemID: id, quantity } : { name, quantity })),
      username: userName,
      tradeID: tradeId,
      includeMessage: true,
    };
    const request = {
      errorReportName: "ZendraW3B receipt",
      service,
      path: `/api/pricelist/${ownPlayerId}`,
      body,
    } satisfies SiteRequest;
    const { receipt, receiptURL, warnings } = await fetchReplyOrLogAndRethrow(request, W3bReceiptResponse.fromJson);
    if (!receipt) throw new Error("Its answer has no prices");
    const findRequestedItem = (line: RecordOf<typeof ReceiptLine>, index: number) =>
      sellerItems.find(({ id, name }) => (line.itemId >= 1 ? id === line.itemId : name === line.name)) ??
      // If no item has the line's id or name, takes the one at the same position. With fewer lines than items, the
      // positions differ.
      (receipt.items.length === sellerItems.length ? sellerItems[index] : undefined);
    const pricedItems = receipt.items.map((line, index) => toPricedItem(line, findRequestedItem(line, index)));
    return {
      total: getTotalOrItemSum(receipt.totalValue, pricedItems),
      profit: null,
      items: pricedItems,
      unpricedItemNames: warnings ? [...warnings.notFound, ...warnings.notPriced] : [],
      receipt: createReceiptFromUrl(receiptURL),
    };
  },
  async fetchAllMarketPrices() {
    const request = {
      errorReportName: "ZendraW3B marketplace",
      service: "zendraw3b",
      path: "/api/marketplace",
    } satisfies SiteRequest;
    const { items } = await fetchReplyOrLogAndRethrow(request, MarketPricesResponse.fromJson);
    return new Map(items.filter(([id, price]) => id !== 0 && price > 0));
  },
  async changeReceiptPrices(prices, changes) {
    if (!prices.receipt?.id) throw new Error("Receipt ID not available, unable to edit prices.");
    const items = [...changes].map(([itemId, price]) => ({ itemId, price }));
    const path = `/api/updateReceipt/${prices.receipt.id}`;
    const request = {
      errorReportName: "ZendraW3B receipt update",
      service: "zendraw3b",
      path,
      body: { items },
    } satisfies SiteRequest;
    const { data } = await fetchReplyOrLogAndRethrow(request, PriceChangeResponse.fromJson);
    if (!data?.receipt) throw new Error("Its answer has no prices");
    const lines = [...data.receipt.items];
    const changedItems = prices.items.map((item) => {
      const index = lines.findIndex(({ itemId }) => itemId >= 1 && itemId === item.itemId);
      return index < 0 ? item : toPricedItem(lines.splice(index, 1)[0]!, { ...item, id: item.itemId });
    });
    return {
      ...prices,
      total: getTotalOrItemSum(data.receipt.totalValue, changedItems),
      items: changedItems,
      receipt: createReceiptFromUrl(data.receiptURL) ?? prices.receipt,
    };
  },
};

export const tradeSites: Readonly<Record<TradeSiteName, TradeSite>> = {
  zendraExchange: exchangeSite,
  zendraW3b: w3bSite,
};

const serviceUrlKeysBySite: Record<TradeSiteName, OutsideServiceName> = {
  zendraExchange: "zendraexchange",
  zendraW3b: "zendraw3b",
};
export const isTradeSiteConfiguredOnHost = (site: TradeSiteName): boolean =>
  platform().config.serviceUrls[serviceUrlKeysBySite[site]] !== undefined;
