/*
 * Simulates trades between two players and two outside price sites that value items. The trade
 * page and the `trade` property setter both change a trade through `addToOrEndTrade`, and the
 * page's script fetches the page again to show such changes. The price sites don't touch trades:
 * they answer requests about items using `getPriceSitePrice`, and `priceSiteBehavior` can make
 * both refuse. One of them also stores receipts in the world's state, so a receipt has to be
 * created before its prices can be updated.
 */
import { ControlError, requireNumber, toFieldsOrEmpty } from "../control_fields.ts";
import { getNamedPlayersAndRivals } from "../population.ts";
import type { ServiceCall, ServiceResponse } from "../services.ts";
import { html } from "../site/html.ts";
import { drawButton, drawPlayerLink, drawPostForm, type PageRequest } from "../site/page.ts";
import type { Player } from "../state.ts";
import type { Subject } from "../subject.ts";
import { formatDollars } from "../texts.ts";
import type { World } from "../world.ts";
import { propertyKinds } from "./housing.ts";
import { formatSharesWithPrice } from "./stocks.ts";

/**
 * One player's side of a trade. Item and stock ids are object keys and therefore text, which is
 * why they are converted with `Number` before a lookup.
 */
interface Offer {
  player: number;
  money: number;
  /** Number of pieces by item id. */
  items: Record<string, number>;
  /** The offered properties, as indexes in `propertyKinds`. */
  homes: number[];
  /** Number of shares by stock id. */
  shares?: Record<string, number>;
}

declare module "../state.ts" {
  interface LocalGameState {
    /**
     * The order of the two offers says nothing about who is looking at the trade, so code has to
     * find a side by its player id.
     */
    trades: { id: number; offers: [Offer, Offer]; isOver: boolean }[];
    /** How the two trade price sites respond: correctly, with errors, or with missing prices. */
    priceSiteBehavior: "fine" | "refusing" | "confused";
  }
}

const formatNumber = (value: number) => value.toLocaleString("en-US");
/**
 * Includes trades that are over, which the page still shows with a note.
 */
const getTrades = ({ state }: World, { id }: Player) =>
  state.trades.filter(({ offers }) => offers.some(({ player }) => player === id));

/** Draws what one player offers in a trade, in four groups of lines with different colours, as the game does. */
function drawTradeSide(world: World, offer: Offer, side: "left" | "right") {
  const player = world.getPlayer(offer.player)!;
  const items = Object.entries(offer.items).map(
    ([id, amount]) => `${world.getItem(Number(id))!.name} x${formatNumber(amount)}`,
  );
  const shares = Object.entries(offer.shares ?? {}).map(([id, amount]) =>
    formatSharesWithPrice(world, Number(id), amount),
  );
  // The position of a group determines its colour class, from `color1` for money to `color4` for
  // shares. Groups must therefore stay in this order and remain present when empty; without homes,
  // the third group simply has no lines.
  const offerLines = [
    [offer.money ? formatDollars(offer.money) : "No money in trade"],
    items.length > 0 ? items : ["No items in trade"],
    offer.homes.map((kind) => `${propertyKinds[kind]![0]} (${formatNumber(propertyKinds[kind]![1])} happiness)`),
    shares.length > 0 ? shares : ["No shares in trade"],
  ];
  return html`<div class="${side}"><div class="title-black">${player.name}'s side</div>
    <ul>${offerLines.map(
      (lines, groupIndex) =>
        html`<li class="color${groupIndex + 1}">${lines.map((line) => html`<div class="name"> ${line} </div>`)}</li>`,
    )}</ul></div>`;
}

/**
 * Draws links to the player's trades and puts the content of each trade into a `template`, which
 * browsers don't display. `tradeScript` copies the template that matches the id in the address
 * into `open-trade`. The player's own side goes to the left, whichever position it has in
 * `offers`.
 */
function drawTradePage({ world, player }: PageRequest) {
  return html`<ul>${getTrades(world, player).map(({ id, offers }) => {
    const otherPlayer = world.getPlayer(offers.find((offer) => offer.player !== player.id)!.player)!;
    return html`<li><a href="trade.php#step=view&ID=${id}">Trade with ${otherPlayer.name}</a></li>`;
  })}</ul>
  <div id="open-trade"></div>
  ${getTrades(world, player).map(({ id, offers, isOver }) => {
    const ownOffer = offers.find((offer) => offer.player === player.id)!;
    const otherOffer = offers.find((offer) => offer !== ownOffer)!;
    return html`<template data-trade="${id}">${isOver && html`<p>The trade was accepted by ${player.name}</p>`}
      <div id="trade-container">${drawTradeSide(world, ownOffer, "left")}${drawTradeSide(world, otherOffer, "right")}
      <ul class="log"><li><span class="desc">${drawPlayerLink(world.getPlayer(otherOffer.player)!)} began the trade</span></li></ul></div>
      ${drawPostForm([html`<input type="hidden" name="trade" value="${id}">`, drawButton("Add $1,000", "money", 1000)])}</template>`;
  })}`;
}

/** Shows the trade whose id is in the address. Checks every two seconds whether the other player has changed it. */
const tradeScript = `
const place = document.getElementById("open-trade");
if (place) {
  let shownHtml = "";
  const show = (page) => {
    const id = /ID=(\\d+)/.exec(location.hash)?.[1];
    const trade = page.querySelector('template[data-trade="' + id + '"]');
    const tradeHtml = trade?.innerHTML ?? "";
    if (tradeHtml === shownHtml) return;
    shownHtml = tradeHtml;
    place.innerHTML = tradeHtml;
  };
  const reloadTrade = async () => {
    const reply = await fetch("trade.php");
    show(new DOMParser().parseFromString(await reply.text(), "text/html"));
  };
  // Waits before showing the new trade. On the real website, too, the previous trade stays visible for a moment.
  addEventListener("hashchange", () => setTimeout(() => show(document), 500));
  setTimeout(() => show(document), 300);
  setInterval(reloadTrade, 2000);
}
`;

/**
 * Changes only the given player's own offer, and adds to it instead of replacing it: a money value
 * of 1,000 turns 1,250,000 into 1,251,000.
 */
function addToOrEndTrade(world: World, player: Player, tradeChange: Record<string, unknown>) {
  // Compares strictly, so the id has to arrive as a number; the text "8001" would find nothing.
  const trade = getTrades(world, player).find(({ id }) => id === tradeChange.trade);
  const offer = trade?.offers.find((one) => one.player === player.id);
  // Also covers trades of other players, because `getTrades` returns only those in which this
  // player takes part.
  if (!trade || !offer) throw new ControlError("There is no such trade");
  if (tradeChange.money !== undefined) offer.money += requireNumber(tradeChange.money, "money");
  if (tradeChange.item !== undefined) {
    const item = requireNumber(tradeChange.item, "item");
    // An item that isn't in the offer yet starts at 0, and a missing amount counts as 1. Sending
    // the same item twice without an amount therefore adds two pieces.
    offer.items[item] = (offer.items[item] ?? 0) + requireNumber(tradeChange.amount ?? 1, "amount");
  }
  // Can only end a trade: a false value is ignored and doesn't reopen it.
  if (tradeChange.isOver) trade.isOver = true;
}

/** Returns the price that a price site suggests: less than the market value, or 0 for items without a price. */
const getPriceSitePrice = ({ id, marketValue }: { id: number; marketValue: number }) =>
  id % 7 === 0 ? 0 : Math.floor(marketValue * 0.93);
const findItemByName = (world: World, name: string) => world.items.find((item) => item.name === name);

/**
 * Returns undefined if the sites should answer normally, so callers can put their normal response
 * after `??`.
 */
function getErrorIfPriceSitesRefuse({ state }: World): ServiceResponse | undefined {
  return state.priceSiteBehavior === "refusing" ? { status: 500, body: { error: "The till is stuck" } } : undefined;
}

/**
 * Answers two POST paths, one for receipts and one for prices. Returns undefined for other
 * requests, even while the sites refuse.
 */
function handleZendraExchange({ world, method, path, bodyText }: ServiceCall): ServiceResponse | undefined {
  if (method !== "POST") return undefined;
  const sentData = JSON.parse(bodyText) as { items: string[]; quantities: number[]; owner_username?: string };
  if (path === "/new_create_receipt") {
    const receipt = {
      receipt_id: `ze-${world.createId()}`,
      trade_message: `Thanks from ${sentData.owner_username} &amp; co.`,
    };
    return getErrorIfPriceSitesRefuse(world) ?? { body: { ...receipt, profit: 0, total: 0 } };
  }
  if (path !== "/new_extension_get_prices") return undefined;
  // Unknown names stay in the list as undefined. The lists in the response are matched by
  // position, so dropping a name would shift the prices of the items after it.
  const items = sentData.items.map((name) => findItemByName(world, name));
  const prices = items.map((item) => (item ? getPriceSitePrice(item) : 0));
  // In the "confused" case, the first price is missing, so `prices` is one shorter than `items`
  // and the rest no longer line up. Otherwise, five pieces of an item with a market value of 1,000
  // and an id not divisible by 7 get a price of 930 and a profit of 5 * 70 = 350.
  return (
    getErrorIfPriceSitesRefuse(world) ?? {
      body: {
        seller_name: "",
        buyer_name: "",
        items: sentData.items,
        quantities: sentData.quantities,
        prices: world.state.priceSiteBehavior === "confused" ? prices.slice(1) : prices,
        profit_per_item: items.map((item, n) =>
          item ? (item.marketValue - getPriceSitePrice(item)) * sentData.quantities[n]! : 0,
        ),
        image_url: sentData.items.map(() => ""),
        market_prices: items.map((item) => item?.marketValue ?? 0),
      },
    }
  );
}

declare module "../state.ts" {
  interface LocalGameState {
    /** Items and prices in the receipts of the price site "Zendra W3B", by receipt id. */
    w3bReceiptLines: Record<string, { itemId: number; name: string; quantity: number; priceUsed: number }[]>;
  }
}

/**
 * Builds the receipt from the stored lines each time, so it shows updated prices. An id without
 * stored lines gives an empty receipt with a total of 0.
 */
function getW3bReceiptJson(world: World, id: string) {
  const items = (world.state.w3bReceiptLines[id] ?? []).map((line) => ({
    ...line,
    // Text instead of a number, because the real site returns some numbers as text.
    totalValue: `$${formatNumber(line.quantity * line.priceUsed)}`,
  }));
  // Calculated again from the numbers, because `totalValue` is already text: two pieces at 930
  // have "$1,860" there, but add 1860 here.
  const totalPrice = items.reduce((sum, { quantity, priceUsed }) => sum + quantity * priceUsed, 0);
  return { receipt: { items, total_value: totalPrice }, receiptURL: `https://w3b.example/receipt/${id}` };
}

function handleZendraW3b({ world, method, path, bodyText }: ServiceCall): ServiceResponse | undefined {
  // Comes before the checks of path and method, so a refusing site answers everything with the
  // error.
  const priceSiteError = getErrorIfPriceSitesRefuse(world);
  if (priceSiteError) return priceSiteError;
  if (path === "/api/marketplace") {
    return { body: { items: world.items.map(({ id, marketValue }) => ({ item_id: id, market_price: marketValue })) } };
  }
  if (method !== "POST") return undefined;
  // Covers the bodies of two requests: price lists identify items by `itemID` or `name`, whereas
  // receipt updates use `itemId` with a `price`.
  const { items } = JSON.parse(bodyText) as {
    items: { itemID?: number; itemId?: number; name?: string; quantity: number; price: number }[];
  };
  if (path.startsWith("/api/pricelist/")) {
    // The id takes precedence over the name. Items that can't be found are kept for now, because
    // the warnings below need their names.
    const requestedItems = items.map(({ itemID, name, quantity }) => ({
      item: itemID ? world.getItem(itemID) : findItemByName(world, name ?? ""),
      name: name ?? "",
      quantity,
    }));
    const id = String(world.createId());
    // Stores only items that were found. Those with a price of 0 are stored too, and also appear
    // in the `notPriced` warning.
    world.state.w3bReceiptLines[id] = requestedItems.flatMap(({ item, quantity }) =>
      item ? { itemId: item.id, name: item.name, quantity, priceUsed: getPriceSitePrice(item) } : [],
    );
    world.save();
    // `flatMap` leaves out empty arrays but adds a returned text as a single element, so these are
    // lists of whole names.
    const notPriced = requestedItems.flatMap(({ item }) => (item && getPriceSitePrice(item) === 0 ? item.name : []));
    const notFound = requestedItems.flatMap(({ item, name }) => (item ? [] : name));
    return { body: { ...getW3bReceiptJson(world, id), warnings: { notFound, notPriced } } };
  }
  const [, id = ""] = /^\/api\/updateReceipt\/(\d+)$/.exec(path) ?? [];
  const receiptLines = world.state.w3bReceiptLines[id];
  // Reached both for other paths and for receipts that don't exist.
  if (!receiptLines) return undefined;
  // Changes the stored lines themselves, so the response below already has the new total: two
  // pieces changed from 930 to 900 make 1,800 instead of 1,860. Quantities stay as they are, and
  // items that aren't in the receipt are ignored.
  for (const { itemId, price } of items)
    for (const line of receiptLines) if (line.itemId === itemId) line.priceUsed = price;
  world.save();
  return { body: { success: true, data: getW3bReceiptJson(world, id) } };
}

/**
 * `from` counts only tradeable items, because filtering happens before slicing. Near the end of
 * the catalogue, fewer than three may remain.
 */
const pickThreeTradeableCatalogueItems = (world: World, from: number) =>
  world.items.filter(({ tradeable }) => tradeable).slice(from, from + 3);

export const tradesSubject: Subject = {
  initialLocalGameValueGetters: {
    priceSiteBehavior: () => "fine",
    w3bReceiptLines: () => ({}),
    trades(_, world) {
      const { mara, tobias, ines } = getNamedPlayersAndRivals(world);
      // The amounts of the three items are 4, 12 and 36. A negative `from` means an offer without
      // items.
      const offer = (player: Player, money: number, from: number, homes: number[] = []): Offer => ({
        player: player.id,
        money,
        items: Object.fromEntries(
          from < 0 ? [] : pickThreeTradeableCatalogueItems(world, from).map(({ id }, n) => [id, 3 ** n * 4]),
        ),
        homes,
      });
      // Mara takes part in both trades, once as the first and once as the second player. The
      // shares are added separately because `offer` has no parameter for them.
      return [
        { id: 8_001, offers: [offer(mara, 1_250_000, -1), offer(tobias, 0, 10)], isOver: false },
        { id: 8_002, offers: [{ ...offer(ines, 0, 40, [3]), shares: { 1: 10 } }, offer(mara, 500, 2)], isOver: false },
      ];
    },
  },
  pages: [
    {
      path: "trade.php",
      title: "Trade",
      draw: drawTradePage,
      handleForm({ world, player }, sentForm) {
        // Form values are text, so both are converted for the strict id comparison and the
        // addition. A missing trade id becomes 0, which matches neither initial trade.
        addToOrEndTrade(world, player, { trade: Number(sentForm.get("trade")), money: Number(sentForm.get("money")) });
        return "Added.";
      },
    },
  ],
  siteWideScript: tradeScript,
  cityMapEntries: [["Getting by", "trade.php", "Trades"]],
  playerPropertySetters: {
    /**
     * Adds money or items to the player's side of a trade, or ends the trade: `{ trade, money?, item?, amount?, isOver?
     * }` with the ids of the trade and the item.
     */
    trade: (world, player, value) => addToOrEndTrade(world, player, toFieldsOrEmpty(value)),
    /** Sets `priceSiteBehavior`. */
    traders(world, _, value) {
      // Checked before the assignment, so an unknown value leaves the previous behaviour in place.
      if (value !== "fine" && value !== "refusing" && value !== "confused") throw new ControlError("No such mood");
      world.state.priceSiteBehavior = value;
    },
  },
  outsideServiceHandlersByName: { zendraexchange: handleZendraExchange, zendraw3b: handleZendraW3b },
};
