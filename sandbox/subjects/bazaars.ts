/*
 * Lets players sell items from their own bazaar page and buy from the pages of others. The owner
 * comes from the address, and the page shows the add form only to the owner. Both forms arrive at
 * one handler, which moves items between `player.items` and `bazaar` and, for purchases, money
 * between wallets. A small script opens the add form according to the address's hash.
 */
import { html } from "../site/html.ts";
import { drawAmountField, drawDelayedContent, type PageRequest, readAmount } from "../site/page.ts";
import type { Player } from "../state.ts";
import type { Subject } from "../subject.ts";
import { formatDollars } from "../texts.ts";
import type { World } from "../world.ts";

/**
 * Falls back to the viewer if no player has the given id. The result is then the same object as
 * `player`, which the comparisons by identity below rely on.
 */
const getOwner = ({ world, player, query }: PageRequest) => world.getPlayer(Number(query.get("userId"))) ?? player;

/** Shows a bazaar's items. Like on the real website, the layout differs between narrow and wide screens. */
const drawOffers = (world: World, owner: Player) =>
  drawDelayedContent(html`<div class="offers___b1">${owner.bazaar.map(({ item, quantity, price }) => {
    const { name } = world.getItem(item)!;
    return html`<form method="post" class="item___b1">
      <span>${name}</span> <span class="price___b1">${formatDollars(price)}</span>
      <span class="amount___b1">(${quantity.toLocaleString("en-US")} in stock)</span>
      <span class="field___b1">${drawAmountField("amount", html`class="buyAmountInput_b1"`)}</span>
      <span><button class="buy___b1" name="buy" value="${item}" aria-label="Buy: ${name}">Buy</button></span>
    </form>`;
  })}</div>
  ${owner.bazaar.length === 0 && html`<p>Nothing is for sale.</p>`}`);

/** The form for adding items, which the script shows at the address "#/add". */
const drawAddForm = ({ world, player }: PageRequest) =>
  html`<form method="post" class="add-items">${Object.entries(player.items).map(([id, count]) => {
    const item = world.getItem(Number(id))!;
    return html`<div class="clearfix no-mods">
      <span>${item.name} ${count > 1 && html`<b class="t-show">x${count.toLocaleString("en-US")}</b>`}</span>
      <span class="amount">${drawAmountField(`amount${id}`, html`class="clear-all"`)}</span>
    </div>`;
  })}<p><button name="add" value="1">Add to bazaar</button></p></form>`;

/**
 * A sent "add" field selects adding, which always concerns the sender's own items; anything else
 * is treated as a purchase from the page's owner.
 */
function handleAddOrBuyForm(request: PageRequest, sentForm: URLSearchParams): string {
  const { world, player } = request;
  const owner = getOwner(request);
  if (sentForm.has("add")) {
    // Amounts of zero or above the player's stock are dropped without a message, so the count in
    // the reply covers only accepted items. The price is the market value at this moment.
    const addedOffers = Object.keys(player.items).flatMap((id) => {
      const amount = readAmount(sentForm, `amount${id}`);
      const isAvailable = amount > 0 && amount <= player.items[id]!;
      return isAvailable ? [{ item: Number(id), quantity: amount, price: world.getItem(Number(id))!.marketValue }] : [];
    });
    // Offered items leave the inventory, and an entry that reaches zero is deleted so that the add
    // form no longer lists it.
    for (const { item, quantity } of addedOffers) {
      player.items[item]! -= quantity;
      if (!player.items[item]) delete player.items[item];
    }
    player.bazaar.push(...addedOffers);
    return `${addedOffers.length} kinds of items are for sale now.`;
  }
  const offer = owner.bazaar.find(({ item }) => String(item) === sentForm.get("buy"));
  const amount = readAmount(sentForm, "amount");
  // One reply covers an item that isn't on offer, the player's own bazaar and a missing amount.
  // These checks and the next two come before any change, so a refused purchase leaves money and
  // stock untouched.
  if (!offer || owner === player || !amount) return "How many?";
  if (amount > offer.quantity) return "There aren't so many.";
  if (player.money.wallet < offer.price * amount) return "You can't pay for so many.";
  // Three items at $500 move $1,500 from the buyer's wallet to the owner's.
  player.money.wallet -= offer.price * amount;
  owner.money.wallet += offer.price * amount;
  player.items[offer.item] = (player.items[offer.item] ?? 0) + amount;
  offer.quantity -= amount;
  // `offer` is the object inside the owner's list, so the subtraction has already changed the
  // stock; this removes offers that are sold out.
  owner.bazaar = owner.bazaar.filter(({ quantity }) => quantity > 0);
  return `You bought ${amount}.`;
}

/** Players' own shops in the home city. */
export const bazaarPageSubject: Subject = {
  pages: [
    {
      path: "bazaar.php",
      title: (request) => (getOwner(request) === request.player ? "Your Bazaar" : `${getOwner(request).name}'s Bazaar`),
      draw: (request) => {
        const owner = getOwner(request);
        if (owner !== request.player) return drawOffers(request.world, owner);
        return html`<p><a class="button" href="bazaar.php#/add">Add items</a></p>${drawAddForm(request)}${drawOffers(request.world, owner)}`;
      },
      handleForm: handleAddOrBuyForm,
    },
  ],
  cityMapEntries: [["Getting by", "bazaar.php", "Your bazaar"]],
  siteWideScript: `
const showAdding = () =>
  document.querySelector(".add-items")?.classList.toggle("open", location.hash.startsWith("#/add"));
addEventListener("hashchange", showAdding);
showAdding();`,
};
