/** What stands on the game's trade page, in numbers. Amounts are whole dollars, except the price of a share. */
import type { Items } from "../items/item_catalogue.ts";

/** The texts of one side, by the kind of line. */
export interface SideTexts {
  money: string[];
  items: string[];
  properties: string[];
  shares: string[];
}

export interface TradeItem {
  /** 0: the game's catalogue has no such item. */
  id: number;
  name: string;
  quantity: number;
  /** Market value of one. */
  unit: number;
  total: number;
}

export interface TradeSide {
  money: number;
  items: readonly TradeItem[];
  properties: readonly { name: string; happiness: string }[];
  shares: readonly TradeItem[];
  /** Without properties, which have no market value. */
  total: number;
  /** Lines that the total can't count. */
  unvalued: readonly string[];
}

/** Beyond 2^53 a number is no longer exact, and nothing is said in its place. */
export class TooMuchMoney extends Error {
  constructor() {
    super("These amounts are too large to be added up exactly");
  }
}

export function exact(amount: number): number {
  if (!Number.isSafeInteger(amount)) throw new TooMuchMoney();
  return amount;
}
export const sumOf = (amounts: readonly number[]): number => amounts.reduce((sum, one) => exact(sum + one), 0);

const whole = (text: string | undefined) => exact(Number((text ?? "").replaceAll(",", "")));
/** A side without any of them says so in a line of its own. */
const isNothing = (text: string) => text === "" || /^No \w+ in trade$/i.test(text);
const real = (texts: readonly string[]) => texts.filter((text) => !isNothing(text));

export const hasItems = ({ items }: SideTexts): boolean => real(items).length > 0;

/** Market values by the items' exact names. */
export type Values = ReadonlyMap<string, { id: number; value: number }>;

export const valuesOf = (items: Items): Values =>
  new Map([...items].map(([id, { name, marketValue }]) => [name ?? "", { id: Number(id), value: marketValue ?? 0 }]));

/** "Teapot x1,250" */
function itemIn(text: string, values: Values): TradeItem {
  const [, name = text, count = "1"] = /^(.*) x([\d,]+)$/.exec(text) ?? [];
  const { id = 0, value = 0 } = values.get(name.trim()) ?? {};
  const quantity = whole(count);
  return { id, name: name.trim(), quantity, unit: value, total: exact(quantity * value) };
}

/** "FHG x10 at $12.50 ($125)" */
function shareIn(text: string): TradeItem {
  const found = /([A-Z]{3}) x([\d,]+) at \$([\d,.]+) \(\$([\d,]+)\)/.exec(text);
  if (!found) return { id: 0, name: text, quantity: 0, unit: 0, total: 0 };
  const [, name = "", count, price = "", total] = found;
  return { id: 0, name, quantity: whole(count), unit: Number(price.replaceAll(",", "")), total: whole(total) };
}

const propertyIn = (text: string) => ({
  name: text.split(" (")[0]!.trim(),
  happiness: /[\d,]+ happiness/.exec(text)?.[0] ?? "",
});

export function readSide(texts: SideTexts, values: Values): TradeSide {
  const money = sumOf(real(texts.money).map((text) => whole(/\d[\d,]*/.exec(text)?.[0])));
  const items = real(texts.items).map((text) => itemIn(text, values));
  const shares = real(texts.shares).map(shareIn);
  const valued = [...items, ...shares];
  return {
    money,
    items,
    properties: real(texts.properties).map(propertyIn),
    shares,
    total: sumOf([money, ...valued.map(({ total }) => total)]),
    unvalued: valued.filter(({ total }) => total === 0).map(({ name }) => name),
  };
}
