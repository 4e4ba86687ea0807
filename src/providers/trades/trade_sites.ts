import { int, type Kind, listOf, maybe, needed, or, type RecordOf, record, text } from "../../models/record.ts";
import type { TradePriceProvider } from "../../models/trades/trade_price_provider.ts";
import { logErrorToCrashlytics } from "../../platform/crash_reports.ts";
import { platform } from "../../platform/platform.ts";
import { isFailure } from "../../platform/platform_error.ts";
import type { ServiceName } from "../../platform/service_names.ts";
import { askSite, sendsJson } from "../../services/outside_site.ts";
import { asInt, asText, JsonObject, Real, readJsonObject, type Writable, writeJson } from "../../utils/exact_json.ts";
import { errorText, log } from "../../utils/log.ts";
import type { PricedItem, Receipt, SitePrices } from "./site_prices.ts";
import { exact, sumOf, TooMuchMoney, type TradeItem } from "./trade_lines.ts";

export type TradeSiteName = Exclude<TradePriceProvider, "none">;

/** What a site is told of a trade. */
export interface PriceRequest {
  playerId: number;
  playerName: string;
  /** The game's own markup of the other side's heading: the sites read the name out of it. */
  seller: string;
  /** 0: the page's address has none. */
  tradeId: number;
  items: readonly TradeItem[];
}

export interface TradeSite {
  name: string;
  /** In figures of profit. */
  short: string;
  color: string;
  /** It says what profit it sees in each item. */
  tellsProfit: boolean;
  /** Rejects with what to tell the player. */
  prices(request: PriceRequest): Promise<Omit<SitePrices, "market">>;
  /** What it says that the market pays, by item id: for all that there is, whatever the trade holds. */
  market?(): Promise<SitePrices["market"]>;
  /** Made when the player asks for it; absent: it comes with the prices. */
  receipt?(request: PriceRequest, prices: SitePrices): Promise<Receipt>;
  /** Changes prices of a receipt, by item id. */
  edit?<P extends Omit<SitePrices, "market">>(prices: P, changes: ReadonlyMap<number, number>): Promise<P>;
}

const thanks = (name: string, url: string) => `Thanks for the trade! Your ${name} receipt is available at ${url}`;

interface Request {
  /** Under which a failure is reported to the app's makers; absent: it is only logged. */
  report?: string;
  service: ServiceName;
  path: string;
  /** Without one it is asked by GET. */
  body?: Record<string, Writable>;
  totalMs?: number;
}

async function ask<T>(request: Request, read: (json: JsonObject) => T): Promise<T> {
  try {
    return await answerOf(request, read);
  } catch (error) {
    const { message, cause = message, stack } = error as Error;
    log(`${request.service}${request.path}: ${errorText(cause)}`);
    if (request.report) {
      logErrorToCrashlytics(`KUVO ${request.report} error`, `KUVO Error: ${errorText(cause)}`, stack);
    }
    throw error;
  }
}

/** It may answer a little later. */
export class SiteAway extends Error {}

/** Rejects with what to tell the player. */
async function answerOf<T>(
  { service, path, body, totalMs = 15_000 }: Request,
  read: (json: JsonObject) => T,
): Promise<T> {
  const asked = { headers: sendsJson, body: body && writeJson(body), totalMs };
  const reply = await askSite(service, path, asked).catch((error) => {
    const reason = isFailure(error, "timeout") ? "It doesn't answer in time" : "It can't be reached";
    throw new SiteAway(reason, { cause: error });
  });
  const told = reply.text.trim();
  if (reply.status !== 200) {
    // A page of markup tells the player nothing.
    const more = told !== "" && told.length < 200 && !told.startsWith("<") ? `: ${told}` : "";
    const Failure = reply.status >= 500 ? SiteAway : Error;
    throw new Failure(`${reply.status} ${reply.reason}${more}`);
  }
  try {
    return read(readJsonObject(told));
  } catch (error) {
    throw error instanceof TooMuchMoney ? error : new Error(`Its answer can't be read (${errorText(error)})`);
  }
}

// Zendra Exchange

const count: Kind<number> = {
  ...int,
  kind: "a number from 0",
  read: (value) => (Number(int.read(value)) >= 0 ? int.read(value) : undefined),
};
const ExchangePrices = record({
  items: needed(listOf(text)),
  quantities: needed(listOf(count)),
  prices: needed(listOf(count)),
  profit_per_item: needed(listOf(int)),
});
const ExchangeReceipt = record({ receipt_id: needed(text), trade_message: needed(text) });

/** In the order in which the site escapes. */
const escapes = [
  ["&amp;", "&"],
  ["&#x27;", "'"],
  ["&quot;", '"'],
  ["&lt;", "<"],
  ["&gt;", ">"],
] as const;

const exchange: TradeSite = {
  name: "Zendra Exchange",
  short: "ZE",
  color: "#d186cf",
  tellsProfit: true,
  async prices({ playerName, seller, tradeId, items }) {
    const body = {
      items: items.map(({ name }) => name),
      quantities: items.map(({ quantity }) => quantity),
      user_name: playerName,
      seller_name: seller,
      trade_id: String(tradeId),
    };
    const path = "/new_extension_get_prices";
    const request = { report: "ZendraExchange comm", service: "zendraexchange", path, body } satisfies Request;
    const answer = await ask(request, ExchangePrices.fromJson);
    const { quantities, prices, profitPerItem } = answer;
    if ([quantities, prices, profitPerItem].some(({ length }) => length !== answer.items.length)) {
      throw new Error("Its lists don't fit together");
    }
    const priced = answer.items.map((name, place): PricedItem => {
      const [quantity, price] = [quantities[place]!, prices[place]!];
      return { itemId: 0, name, quantity, price, total: exact(price * quantity), profit: profitPerItem[place]! };
    });
    return {
      total: sumOf(priced.map(({ total }) => total)),
      profit: sumOf(profitPerItem),
      items: priced,
      missing: [],
      receipt: null,
    };
  },
  async receipt({ playerId, playerName, seller }, { items }) {
    const body = {
      owner_username: playerName,
      owner_user_id: playerId,
      seller_username: seller,
      prices: items.map(({ price }) => price),
      item_quantities: items.map(({ quantity }) => quantity),
      item_names: items.map(({ name }) => name),
    };
    const request = { service: "zendraexchange", path: "/new_create_receipt", body, totalMs: 7_000 } satisfies Request;
    const answer = await ask(request, ExchangeReceipt.fromJson);
    const { zendraexchange_web: web, zendraexchange: base } = platform().config.services;
    const url = `${web ?? base}/receipt/${encodeURIComponent(answer.receiptId)}`;
    const message = escapes.reduce((told, [escaped, sign]) => told.replaceAll(escaped, sign), answer.tradeMessage);
    return { id: answer.receiptId, message: message || thanks(exchange.name, url), url };
  },
};

// ZendraW3B

/** The site writes numbers now as numbers, now as texts like "$1,234". What is none is 0. */
const loose: Kind<number> = {
  kind: "a number",
  read(value) {
    if (value instanceof Real) return Math.round(value.value);
    const told = asText(value);
    const number = told === undefined ? (asInt(value) ?? 0) : Math.round(Number(told.replace(/[^\d.-]/g, "")));
    return Number.isFinite(number) ? number : 0;
  },
  write: (value) => value,
};

const ReceiptLine = record({
  itemId: or(loose, 0),
  name: or(text, ""),
  quantity: or(loose, 0),
  priceUsed: or(loose, 0),
  totalValue: or(loose, 0),
});
const ReceiptData = record({ items: or(listOf(ReceiptLine), () => []), total_value: or(loose, 0) });
const names = listOf({ ...text, read: (value) => asText(value) ?? writeJson(value) });
const Warnings = record({ notFound: or(names, () => []), notPriced: or(names, () => []) });
const PriceList = record({ receipt: maybe(ReceiptData), receiptURL: or(text, ""), warnings: maybe(Warnings) });
const ChangedPriceList = record({ data: maybe(PriceList) });

const marketLine: Kind<[id: number, price: number]> = {
  kind: "an item with its price",
  read(value) {
    if (!(value instanceof JsonObject)) return undefined;
    const first = (...keys: string[]) => loose.read(keys.map((key) => value.get(key)).find((one) => one != null) ?? 0)!;
    return [first("item_id", "itemId", "itemID"), first("market_price", "marketPrice")];
  },
  write: () => undefined as never,
};
const Marketplace = record({ items: or(listOf(marketLine), () => []) });

/** `known`: what the app knows of the same item, for what the line leaves out. */
function lineOf(
  line: RecordOf<typeof ReceiptLine>,
  known?: { id: number; name: string; quantity: number },
): PricedItem {
  const quantity = line.quantity >= 1 ? line.quantity : (known?.quantity ?? 0);
  const share = quantity >= 1 && line.totalValue >= 1 ? Math.round(line.totalValue / quantity) : 0;
  const price = line.priceUsed >= 1 ? line.priceUsed : share;
  return {
    itemId: line.itemId >= 1 ? line.itemId : (known?.id ?? 0),
    name: line.name || (known?.name ?? ""),
    quantity,
    price,
    total: line.totalValue >= 1 ? exact(line.totalValue) : exact(quantity * price),
    profit: null,
  };
}

/** What the site adds up must be what it lists, give or take the cents that it may count in. */
function checkedTotal(total: number, items: readonly PricedItem[]): number {
  if (Math.abs(exact(total) - sumOf(items.map((item) => item.total))) > items.length) {
    throw new Error("Its total isn't the sum of its prices");
  }
  return total;
}

function receiptAt(url: string): Receipt | null {
  if (!URL.canParse(url) || !/^https?:$/.test(new URL(url).protocol)) return null;
  return { id: new URL(url).pathname.split("/").at(-1) ?? "", url, message: thanks(w3b.name, url) };
}

const w3b: TradeSite = {
  name: "ZendraW3B",
  short: "W3B",
  color: "#4dd0e1",
  tellsProfit: false,
  async prices({ playerId, playerName, tradeId, items }) {
    const service = "zendraw3b" as const;
    const body = {
      items: items.map(({ id, name, quantity }) => (id >= 1 ? { itemID: id, quantity } : { name, quantity })),
      username: playerName,
      tradeID: tradeId,
      includeMessage: true,
    };
    const request = {
      report: "ZendraW3B receipt",
      service,
      path: `/api/pricelist/${playerId}`,
      body,
    } satisfies Request;
    const { receipt, receiptURL, warnings } = await ask(request, PriceList.fromJson);
    if (!receipt) throw new Error("Its answer has no prices");
    const asked = (line: RecordOf<typeof ReceiptLine>, place: number) =>
      items.find(({ id, name }) => (line.itemId >= 1 ? id === line.itemId : name === line.name)) ??
      // What it doesn't buy has no line.
      (receipt.items.length === items.length ? items[place] : undefined);
    const priced = receipt.items.map((line, place) => lineOf(line, asked(line, place)));
    return {
      total: checkedTotal(receipt.totalValue, priced),
      profit: null,
      items: priced,
      missing: warnings ? [...warnings.notFound, ...warnings.notPriced] : [],
      receipt: receiptAt(receiptURL),
    };
  },
  async market() {
    const request = {
      report: "ZendraW3B marketplace",
      service: "zendraw3b",
      path: "/api/marketplace",
    } satisfies Request;
    const { items } = await ask(request, Marketplace.fromJson);
    return new Map(items.filter(([id, price]) => id !== 0 && price > 0));
  },
  async edit(prices, changes) {
    if (!prices.receipt?.id) throw new Error("Receipt ID not available, unable to edit prices.");
    const items = [...changes].map(([itemId, price]) => ({ itemId, price }));
    const path = `/api/updateReceipt/${prices.receipt.id}`;
    const request = {
      report: "ZendraW3B receipt update",
      service: "zendraw3b",
      path,
      body: { items },
    } satisfies Request;
    const { data } = await ask(request, ChangedPriceList.fromJson);
    if (!data?.receipt) throw new Error("Its answer has no prices");
    const lines = [...data.receipt.items];
    const changed = prices.items.map((item) => {
      const place = lines.findIndex(({ itemId }) => itemId >= 1 && itemId === item.itemId);
      return place < 0 ? item : lineOf(lines.splice(place, 1)[0]!, { ...item, id: item.itemId });
    });
    return {
      ...prices,
      total: checkedTotal(data.receipt.totalValue, changed),
      items: changed,
      receipt: receiptAt(data.receiptURL) ?? prices.receipt,
    };
  },
};

export const tradeSites: Readonly<Record<TradeSiteName, TradeSite>> = { zendraExchange: exchange, zendraW3b: w3b };

const services: Record<TradeSiteName, ServiceName> = { zendraExchange: "zendraexchange", zendraW3b: "zendraw3b" };
export const hasTradeSite = (site: TradeSiteName): boolean => platform().config.services[services[site]] !== undefined;
