/*
 * Runs the city's shops: it lists items with price and stock, and buys and sells them for the
 * player. The `step` in the address picks the shop, and page, title and trade all read it through
 * the same function. A form sends the item's id as the value of its button, and the trade looks
 * that id up again among the shop's items before it changes wallet and items. Stock is computed
 * from item and day, not stored.
 */
import { seededInteger } from "../seeded_random.ts";
import { html } from "../site/html.ts";
import {
  drawAmountField,
  drawDelayedContent,
  type PageDefinition,
  type PageRequest,
  readAmount,
} from "../site/page.ts";
import type { Player } from "../state.ts";
import type { Subject } from "../subject.ts";
import { formatDollars } from "../texts.ts";
import { daySeconds } from "../times.ts";
import type { World } from "../world.ts";

const shopsByKey: Record<string, { name: string; types: string[] }> = {
  candy: { name: "Sweet Shop", types: ["Candy"] },
  pharmacy: { name: "Pharmacy", types: ["Medical"] },
  guns: { name: "Big Al's Toys", types: ["Primary", "Secondary"] },
};
/**
 * Limits one purchase, not a day: a player can buy again right away.
 */
const maxPerPurchase = 100;

/**
 * The fallback lets `bigalgunshop.php` work without a `step`.
 */
const getShopKeyFromUrl = (request: PageRequest) => request.query.get("step") ?? "guns";
/**
 * An unknown shop key gives an empty list. Items with a buy price of 0 are left out, so they can
 * be neither bought nor sold here.
 */
const getShopItems = (world: World, shopKey: string) =>
  world.items.filter(({ type, buyPrice }) => shopsByKey[shopKey]?.types.includes(type) && buyPrice > 0);
/** Returns the shop's stock of an item. Some items are sold out for a day. */
const getShopItemStock = (world: World, id: number) =>
  Math.max(0, seededInteger(-300, 4_000, "shop", id, Math.floor(world.nowSeconds() / daySeconds)));

/**
 * The field names must match those that `tradeWithShop` reads: `buyAmount[]` for buying and
 * `amount` for selling. The sell form lists only items that this shop trades and the player owns.
 * Its button starts disabled until the script of this subject sees a digit from 1 to 9 in the
 * field.
 */
function drawShopPage(request: PageRequest) {
  const { world, player } = request;
  const shopItems = getShopItems(world, getShopKeyFromUrl(request));
  const ownedItems = shopItems.filter(({ id }) => player.items[id]);
  return drawDelayedContent(html`
    <ul class="shop">${shopItems.map(({ id, name, buyPrice }) => {
      const stock = getShopItemStock(world, id);
      return html`<li class="item-desc">
        <span class="desc"><span class="name">${name}</span> <span class="price">${formatDollars(buyPrice)}</span>
        <span class="stock">${stock ? `(${stock.toLocaleString("en-US")} in stock)` : "(out of stock)"}</span></span>
        <form method="post" class="buy-act-wrap">${drawAmountField("buyAmount[]", html`value="1"`)} <button name="buy" value="${id}">Buy</button></form>
      </li>`;
    })}</ul>
    ${ownedItems.length > 0 && html`<h5>Sell</h5>`}
    ${ownedItems.map(
      ({ id, name, sellPrice }) => html`<form method="post"><ul class="item sell">
        <li>${name}, ${formatDollars(sellPrice)} each</li>
        <li class="amount">${drawAmountField("amount", html`id="sell-${id}" data-money="${player.items[id]!}"`)}</li>
        <li><button name="sell" value="${id}" disabled>Sell</button></li>
      </ul></form>`,
    )}`);
}

/**
 * Returns the message for the player. Every check comes before the first change, so a refused
 * trade leaves wallet and items as they were.
 */
function tradeWithShop(world: World, player: Player, shopKey: string, sentForm: URLSearchParams): string {
  const isSale = sentForm.has("sell");
  const id = Number(sentForm.get(isSale ? "sell" : "buy"));
  // Searches this shop's items only, so an id from another shop ends in the same "How many?" as a
  // missing amount.
  const item = getShopItems(world, shopKey).find((one) => one.id === id);
  const amount = readAmount(sentForm, isSale ? "amount" : "buyAmount[]");
  if (!item || !amount) return "How many?";
  const ownedCount = player.items[id] ?? 0;
  if (isSale) {
    if (amount > ownedCount) return "You don't have so many.";
    player.money.wallet += item.sellPrice * amount;
    player.items[id] = ownedCount - amount;
    // Removes the entry instead of keeping a 0: selling 5 of 5 deletes it, selling 3 of 5 leaves
    // 2.
    if (ownedCount === amount) delete player.items[id];
    return `You sold ${amount} x ${item.name}.`;
  }
  // The smaller limit wins: a stock of 60 allows 60, a stock of 2,000 allows 100, and a sold-out
  // item allows none. Buying doesn't lower the stock, which stays the same until the next day.
  if (amount > Math.min(maxPerPurchase, getShopItemStock(world, id))) return "The shop doesn't sell so many.";
  // A wallet that matches the price exactly is enough: 3 items at $40 need $120 and leave 0.
  if (player.money.wallet < item.buyPrice * amount) return "You can't pay for so many.";
  player.money.wallet -= item.buyPrice * amount;
  player.items[id] = ownedCount + amount;
  return `You bought ${amount} x ${item.name}.`;
}

/**
 * Both shop pages share these functions, so they differ just in path and default shop. A form is
 * handled for the shop in its own address.
 */
const defineShopPage = (path: string, queryPatterns?: PageDefinition["queryPatterns"]): PageDefinition => ({
  path,
  queryPatterns,
  title: (request) => shopsByKey[getShopKeyFromUrl(request)]?.name ?? "Shops",
  draw: drawShopPage,
  handleForm: (request, sentForm) => tradeWithShop(request.world, request.player, getShopKeyFromUrl(request), sentForm),
});

/** The city's shops, which buy and sell at fixed prices. */
export const cityShopsSubject: Subject = {
  pages: [defineShopPage("shops.php"), defineShopPage("bigalgunshop.php")],
  cityMapEntries: [
    ["Getting by", "shops.php?step=candy", "Sweet shop"],
    ["Getting by", "shops.php?step=pharmacy", "Pharmacy"],
    ["Getting into trouble", "bigalgunshop.php", "Big Al's toys"],
  ],
  // Enables the "Sell" button once an amount is entered.
  siteWideScript: `
document.addEventListener("keyup", ({ target }) => {
  const sell = target.closest("ul.sell")?.querySelector("button[name=sell]");
  if (sell) sell.disabled = !/[1-9]/.test(target.value);
});`,
};
