/*
 * Draws the shop of the country that a player visits and carries out purchases there. Prices and
 * stock come from `getOffers`, which computes them from the time, so buying changes the player's
 * wallet and items but not the stock. Drawing and buying both take the number of items bought so
 * far from `countItemsBoughtOnTrip`, so the page and the check on buying use the same limit. The
 * script for the whole site opens the panels for buying, for descriptions and for flying home.
 */
import { html } from "../site/html.ts";
import { drawAmountField, readAmount } from "../site/page.ts";
import type { Player } from "../state.ts";
import type { Subject } from "../subject.ts";
import { formatDollars } from "../texts.ts";
import type { World } from "../world.ts";
import { getOffers } from "./foreign_stocks.ts";
import { getLocationOrDestination, getStatus, getStatusCauses } from "./status.ts";

declare module "../state.ts" {
  interface Player {
    /** Number of items bought on the current journey, which is identified by its departure. */
    latestForeignPurchases: { departed: number; count: number };
  }
}

/**
 * Applies to all items of a journey together, not to each kind.
 */
const maxItemsPerTrip = 15;

/**
 * The stored count is valid only for the journey with the same departure. A new flight has another
 * departure, so the count starts from 0 without being reset anywhere. Without a flight,
 * `undefined` equals no stored number and the result is 0 as well.
 */
const countItemsBoughtOnTrip = (world: World, player: Player) =>
  player.latestForeignPurchases.departed === getStatusCauses(world, player).flight?.departed
    ? player.latestForeignPurchases.count
    : 0;

/** Draws the shop of the country that the player visits, and the button for flying home. */
export function drawForeignShop(world: World, player: Player) {
  const boughtCount = countItemsBoughtOnTrip(world, player);
  // The field's maximum is the smaller of the stock and the room left: with 40 in stock and 12
  // bought, it is 3. `buyInForeignShop` works it out again, because the stock may have fallen by
  // the time the form arrives.
  const offerRows = getOffers(world, getLocationOrDestination(world, player)).map(
    ({ catalogueItem, price, quantity }) => html`<li>
      <div class="row___s1">
        <button type="button" class="item-picture" aria-label="About it">
          <img class="zendra-item" src="images/items/${catalogueItem.id}/large.png" alt="" width="32" height="32">
        </button>
        <span>${catalogueItem.name}</span><span>${catalogueItem.type}</span><span>${formatDollars(price)}</span>
        <div class="inlineStock___s1 tabletColC___s1"><span>stock:</span> ${quantity}</div>
        <button type="button" class="basket" aria-label="Buy some">+</button>
      </div>
      <form method="post" action="page.php?sid=travel" class="buyPanel___s1 tabletColE___s1">
        <p class="question___s1">How many would you like to buy?</p>
        ${drawAmountField("amount", html`class="input-money" data-money="${Math.min(quantity, maxItemsPerTrip - boughtCount)}"`)}
        <input type="hidden" name="item" value="${catalogueItem.id}">
        <button type="submit" class="zendra-btn">BUY</button>
      </form>
      <div class="show-item-info" id="${catalogueItem.id}-itemInfoWrapper">${catalogueItem.description} ${catalogueItem.effect}</div>
    </li>`,
  );
  return html`
    <p><a class="travel-home" href="#home">Travel home</a></p>
    <div id="travel-home-panel"><form method="post" action="page.php?sid=travel"><button class="zendra-btn" name="to" value="Zendra">Yes, fly home</button></form></div>
    <p class="messageContent___s1">You have purchased ${boughtCount} / ${maxItemsPerTrip} items so far.</p>
    <div class="stockTableWrapper___s1">
      <div class="itemsHeader___s1"><span></span><span>NAME</span><span>TYPE</span><span>COST</span><span>STOCK</span></div>
      <ul>${offerRows}</ul>
    </div>`;
}

/**
 * Returns the message for the player, whether the purchase succeeds or not. All checks come before
 * the first change, so a refused purchase leaves wallet, items and count as they were.
 */
export function buyInForeignShop(world: World, player: Player, sentForm: URLSearchParams): string {
  // Without this check, players could buy while they are still on their way.
  if (getStatus(world, player).state !== "Abroad") return "This shop is far away.";
  // Form values are strings, so the id is converted for the comparison. A form without an item
  // matches no offer.
  const offer = getOffers(world, getLocationOrDestination(world, player)).find(
    ({ catalogueItem }) => String(catalogueItem.id) === sentForm.get("item"),
  );
  const amount = readAmount(sentForm, "amount");
  const boughtCount = countItemsBoughtOnTrip(world, player);
  if (!offer || !amount) return "How many?";
  if (amount > Math.min(offer.quantity, maxItemsPerTrip - boughtCount)) return "So many can't be bought or carried.";
  if (player.money.wallet < offer.price * amount) return "You can't pay for so many.";
  player.money.wallet -= offer.price * amount;
  player.items[offer.catalogueItem.id] = (player.items[offer.catalogueItem.id] ?? 0) + amount;
  // Replaces the departure together with the count, so that the count belongs to this journey.
  // `boughtCount` was read before: 12 bought earlier and 3 now make 15, and no room is left.
  player.latestForeignPurchases = {
    departed: getStatusCauses(world, player).flight?.departed ?? 0,
    count: boughtCount + amount,
  };
  return `You bought ${amount} x ${offer.catalogueItem.name}.`;
}

/** The shops abroad. They appear on the travel page and on the home page. */
export const foreignShopsSubject: Subject = {
  initialPlayerValueGetters: { latestForeignPurchases: () => ({ departed: 0, count: 0 }) },
  siteWideScript: `
document.addEventListener("click", (event) => {
  const { target } = event;
  const row = target.closest("[class*='stockTableWrapper'] li");
  if (target.closest(".basket")) {
    row.classList.toggle("open");
    row.querySelector(".input-money").focus();
  } else if (target.closest(".item-picture")) {
    row.classList.toggle("known");
  } else if (target.closest(".travel-home")) {
    event.preventDefault();
    setTimeout(() => document.querySelector("#travel-home-panel").classList.add("open"), 300);
  }
});`,
};
