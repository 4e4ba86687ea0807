/** Parses the texts of the game's trade page. Amounts are whole dollars, except the price of a share. */
import type { ItemsById } from "../items/item_catalogue.ts";

/** The texts of one side of the trade, grouped by kind. */
export interface TradeSideTexts {
  money: string[];
  items: string[];
  properties: string[];
  shares: string[];
}

/** Some pieces of an item, or some shares of one company. */
export interface TradeItem {
  /** Id of the item; 0 for shares, and for items that the game's item catalogue doesn't contain. */
  id: number;
  name: string;
  quantity: number;
  /** Market value of one item or share; 0 if unknown. */
  unitValue: number;
  total: number;
}

export interface TradeSide {
  money: number;
  items: readonly TradeItem[];
  properties: readonly { name: string; happiness: string }[];
  shares: readonly TradeItem[];
  /** Total value without properties, which have no market value. */
  totalWithoutProperties: number;
  /** Names of items and shares whose value is unknown. */
  unvaluedItemNames: readonly string[];
}

/** Thrown for amounts above 2^53, which a number can't hold exactly. The app then shows no total. */
export class AmountTooLargeError extends Error {
  constructor() {
    super("These amounts are too large to be added up exactly");
  }
}

export function requireSafeInteger(amount: number): number {
  if (!Number.isSafeInteger(amount)) throw new AmountTooLargeError();
  return amount;
}
export const sumAmounts = (amounts: readonly number[]): number =>
  amounts.reduce((sum, one) => requireSafeInteger(sum + one), 0);

const parseIntegerWithCommas = (text: string | undefined) =>
  requireSafeInteger(Number((text ?? "").replaceAll(",", "")));
/** Returns whether the text is the placeholder of an empty list, e.g. "No items in trade". */
const isEmptyListText = (text: string) => text === "" || /^No \w+ in trade$/i.test(text);
const removePlaceholders = (texts: readonly string[]) => texts.filter((text) => !isEmptyListText(text));

export const hasTradeSideItems = ({ items }: TradeSideTexts): boolean => removePlaceholders(items).length > 0;

/** Market values by the exact names of the items. */
export type ItemIdsAndValuesByName = ReadonlyMap<string, { id: number; value: number }>;

export const indexItemCatalogueByName = (items: ItemsById): ItemIdsAndValuesByName =>
  new Map([...items].map(([id, { name, marketValue }]) => [name ?? "", { id: Number(id), value: marketValue ?? 0 }]));

/** Parses an item, e.g. "Teapot x1,250". */
function parseItem(text: string, values: ItemIdsAndValuesByName): TradeItem {
  const [, name = text, count = "1"] = /^(.*) x([\d,]+)$/.exec(text) ?? [];
  const { id = 0, value = 0 } = values.get(name.trim()) ?? {};
  const quantity = parseIntegerWithCommas(count);
  return { id, name: name.trim(), quantity, unitValue: value, total: requireSafeInteger(quantity * value) };
}

/** Parses shares, e.g. "FHG x10 at $12.50 ($125)". */
function parseShares(text: string): TradeItem {
  const match = /([A-Z]{3}) x([\d,]+) at \$([\d,.]+) \(\$([\d,]+)\)/.exec(text);
  if (!match) return { id: 0, name: text, quantity: 0, unitValue: 0, total: 0 };
  const [, name = "", count, price = "", total] = match;
  return {
    id: 0,
    name,
    quantity: parseIntegerWithCommas(count),
    unitValue: Number(price.replaceAll(",", "")),
    total: parseIntegerWithCommas(total),
  };
}

const parseProperty = (text: string) => ({
  name: text.split(" (")[0]!.trim(),
  happiness: /[\d,]+ happiness/.exec(text)?.[0] ?? "",
});

export function parseTradeSide(texts: TradeSideTexts, values: ItemIdsAndValuesByName): TradeSide {
  const money = sumAmounts(
    removePlaceholders(texts.money).map((text) => parseIntegerWithCommas(/\d[\d,]*/.exec(text)?.[0])),
  );
  const items = removePlaceholders(texts.items).map((text) => parseItem(text, values));
  const shares = removePlaceholders(texts.shares).map(parseShares);
  const valuedItems = [...items, ...shares];
  return {
    money,
    items,
    properties: removePlaceholders(texts.properties).map(parseProperty),
    shares,
    totalWithoutProperties: sumAmounts([money, ...valuedItems.map(({ total }) => total)]),
    unvaluedItemNames: valuedItems.filter(({ total }) => total === 0).map(({ name }) => name),
  };
}
