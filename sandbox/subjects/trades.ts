import { castOf } from "../cast.ts";
import { ControlError, fields, number } from "../control_fields.ts";
import type { ServiceCall, ServiceReply } from "../services.ts";
import { html } from "../site/html.ts";
import { button, form, person, type View } from "../site/page.ts";
import type { Player } from "../state.ts";
import type { Subject } from "../subject.ts";
import { dollars } from "../texts.ts";
import type { World } from "../world.ts";
import { homes } from "./housing.ts";
import { sharesText } from "./stocks.ts";

interface Offer {
  player: number;
  money: number;
  /** Count by item. */
  items: Record<string, number>;
  /** Kinds of homes. */
  homes: number[];
  /** Count by stock. */
  shares?: Record<string, number>;
}

declare module "../state.ts" {
  interface State {
    trades: { id: number; offers: [Offer, Offer]; isOver: boolean }[];
    /** How the traders' sites feel today. */
    traders: "fine" | "refusing" | "confused";
  }
}

const count = (value: number) => value.toLocaleString("en-US");
const tradesOf = ({ state }: World, { id }: Player) =>
  state.trades.filter(({ offers }) => offers.some(({ player }) => player === id));

/** One side, in the four kinds of lines that the game colours. */
function side(world: World, offer: Offer, place: "left" | "right") {
  const player = world.player(offer.player)!;
  const items = Object.entries(offer.items).map(([id, amount]) => `${world.item(Number(id))!.name} x${count(amount)}`);
  const shares = Object.entries(offer.shares ?? {}).map(([id, amount]) => sharesText(world, Number(id), amount));
  const lines = [
    [offer.money ? dollars(offer.money) : "No money in trade"],
    items.length > 0 ? items : ["No items in trade"],
    offer.homes.map((kind) => `${homes[kind]![0]} (${count(homes[kind]![1])} happiness)`),
    shares.length > 0 ? shares : ["No shares in trade"],
  ];
  return html`<div class="${place}"><div class="title-black">${player.name}'s side</div>
    <ul>${lines.map(
      (some, kind) =>
        html`<li class="color${kind + 1}">${some.map((line) => html`<div class="name"> ${line} </div>`)}</li>`,
    )}</ul></div>`;
}

function tradePage({ world, player }: View) {
  return html`<ul>${tradesOf(world, player).map(({ id, offers }) => {
    const other = world.player(offers.find((offer) => offer.player !== player.id)!.player)!;
    return html`<li><a href="trade.php#step=view&ID=${id}">Trade with ${other.name}</a></li>`;
  })}</ul>
  <div id="open-trade"></div>
  ${tradesOf(world, player).map(({ id, offers, isOver }) => {
    const own = offers.find((offer) => offer.player === player.id)!;
    const other = offers.find((offer) => offer !== own)!;
    return html`<template data-trade="${id}">${isOver && html`<p>The trade was accepted by ${player.name}</p>`}
      <div id="trade-container">${side(world, own, "left")}${side(world, other, "right")}
      <ul class="log"><li><span class="desc">${person(world.player(other.player)!)} began the trade</span></li></ul></div>
      ${form([html`<input type="hidden" name="trade" value="${id}">`, button("Add $1,000", "money", 1000)])}</template>`;
  })}`;
}

/** The open trade follows the address, and what the other player does. */
const script = `
const place = document.getElementById("open-trade");
if (place) {
  let drawn = "";
  const show = (page) => {
    const id = /ID=(\\d+)/.exec(location.hash)?.[1];
    const trade = page.querySelector('template[data-trade="' + id + '"]');
    const text = trade?.innerHTML ?? "";
    if (text === drawn) return;
    drawn = text;
    place.innerHTML = text;
  };
  const look = async () => {
    const reply = await fetch("trade.php");
    show(new DOMParser().parseFromString(await reply.text(), "text/html"));
  };
  // What stood there before stays for a moment.
  addEventListener("hashchange", () => setTimeout(() => show(document), 500));
  setTimeout(() => show(document), 300);
  setInterval(look, 2000);
}
`;

function addTo(world: World, player: Player, change: Record<string, unknown>) {
  const trade = tradesOf(world, player).find(({ id }) => id === change.trade);
  const offer = trade?.offers.find((one) => one.player === player.id);
  if (!trade || !offer) throw new ControlError("There is no such trade");
  if (change.money !== undefined) offer.money += number(change.money, "money");
  if (change.item !== undefined) {
    const item = number(change.item, "item");
    offer.items[item] = (offer.items[item] ?? 0) + number(change.amount ?? 1, "amount");
  }
  if (change.isOver) trade.isOver = true;
}

/** What a site pays: less than the market, and for some things nothing. */
const priceOf = ({ id, marketValue }: { id: number; marketValue: number }) =>
  id % 7 === 0 ? 0 : Math.floor(marketValue * 0.93);
const itemNamed = (world: World, name: string) => world.items.find((item) => item.name === name);

function refusing({ state }: World): ServiceReply | undefined {
  return state.traders === "refusing" ? { status: 500, body: { error: "The till is stuck" } } : undefined;
}

function exchange({ world, method, path, body }: ServiceCall): ServiceReply | undefined {
  if (method !== "POST") return undefined;
  const sent = JSON.parse(body) as { items: string[]; quantities: number[]; owner_username?: string };
  if (path === "/new_create_receipt") {
    const receipt = {
      receipt_id: `ze-${world.newId()}`,
      trade_message: `Thanks from ${sent.owner_username} &amp; co.`,
    };
    return refusing(world) ?? { body: { ...receipt, profit: 0, total: 0 } };
  }
  if (path !== "/new_extension_get_prices") return undefined;
  const items = sent.items.map((name) => itemNamed(world, name));
  const prices = items.map((item) => (item ? priceOf(item) : 0));
  return (
    refusing(world) ?? {
      body: {
        seller_name: "",
        buyer_name: "",
        items: sent.items,
        quantities: sent.quantities,
        prices: world.state.traders === "confused" ? prices.slice(1) : prices,
        profit_per_item: items.map((item, n) => (item ? (item.marketValue - priceOf(item)) * sent.quantities[n]! : 0)),
        image_url: sent.items.map(() => ""),
        market_prices: items.map((item) => item?.marketValue ?? 0),
      },
    }
  );
}

declare module "../state.ts" {
  interface State {
    /** Of the second site, by id. */
    priceLists: Record<string, { itemId: number; name: string; quantity: number; priceUsed: number }[]>;
  }
}

function receipt(world: World, id: string) {
  const items = (world.state.priceLists[id] ?? []).map((line) => ({
    ...line,
    // The site writes some numbers as texts.
    totalValue: `$${count(line.quantity * line.priceUsed)}`,
  }));
  const total = items.reduce((sum, { quantity, priceUsed }) => sum + quantity * priceUsed, 0);
  return { receipt: { items, total_value: total }, receiptURL: `https://w3b.example/receipt/${id}` };
}

function w3b({ world, method, path, body }: ServiceCall): ServiceReply | undefined {
  const refused = refusing(world);
  if (refused) return refused;
  if (path === "/api/marketplace") {
    return { body: { items: world.items.map(({ id, marketValue }) => ({ item_id: id, market_price: marketValue })) } };
  }
  if (method !== "POST") return undefined;
  const { items } = JSON.parse(body) as {
    items: { itemID?: number; itemId?: number; name?: string; quantity: number; price: number }[];
  };
  if (path.startsWith("/api/pricelist/")) {
    const asked = items.map(({ itemID, name, quantity }) => ({
      item: itemID ? world.item(itemID) : itemNamed(world, name ?? ""),
      name: name ?? "",
      quantity,
    }));
    const id = String(world.newId());
    world.state.priceLists[id] = asked.flatMap(({ item, quantity }) =>
      item && priceOf(item) > 0 ? { itemId: item.id, name: item.name, quantity, priceUsed: priceOf(item) } : [],
    );
    world.save();
    const notPriced = asked.flatMap(({ item }) => (item && priceOf(item) === 0 ? item.name : []));
    const notFound = asked.flatMap(({ item, name }) => (item ? [] : name));
    return { body: { ...receipt(world, id), warnings: { notFound, notPriced } } };
  }
  const [, id = ""] = /^\/api\/updateReceipt\/(\d+)$/.exec(path) ?? [];
  const list = world.state.priceLists[id];
  if (!list) return undefined;
  for (const { itemId, price } of items) for (const line of list) if (line.itemId === itemId) line.priceUsed = price;
  world.save();
  return { body: { success: true, data: receipt(world, id) } };
}

const tradeable = (world: World, from: number) =>
  world.items.filter(({ tradeable }) => tradeable).slice(from, from + 3);

export const trades: Subject = {
  state: {
    traders: () => "fine",
    priceLists: () => ({}),
    trades(_, world) {
      const { mara, tobias, ines } = castOf(world);
      const offer = (player: Player, money: number, from: number, homes: number[] = []): Offer => ({
        player: player.id,
        money,
        items: Object.fromEntries(from < 0 ? [] : tradeable(world, from).map(({ id }, n) => [id, 3 ** n * 4])),
        homes,
      });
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
      draw: tradePage,
      act({ world, player }, sent) {
        addTo(world, player, { trade: Number(sent.get("trade")), money: Number(sent.get("money")) });
        return "Added.";
      },
    },
  ],
  script,
  map: [["Getting by", "trade.php", "Trades"]],
  changes: {
    /** { trade, money?, item?, amount?, isOver? } */
    trade: (world, player, value) => addTo(world, player, fields(value)),
    traders(world, _, value) {
      if (value !== "fine" && value !== "refusing" && value !== "confused") throw new ControlError("No such mood");
      world.state.traders = value;
    },
  },
  services: { zendraexchange: exchange, zendraw3b: w3b },
};
