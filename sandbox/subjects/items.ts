import type { Writable } from "../../src/utils/exact_json.ts";
import { type Item, uses } from "../catalogue.ts";
import { number } from "../control_fields.ts";
import { html } from "../site/html.ts";
import { button, form, type View } from "../site/page.ts";
import type { Player } from "../state.ts";
import type { Subject } from "../subject.ts";
import { minute } from "../times.ts";
import type { World } from "../world.ts";
import { barOf, cooldownOf, setBar } from "./bars.ts";
import { plightOf } from "./status.ts";

declare module "../state.ts" {
  interface Player {
    /** How many of each. */
    items: Record<string, number>;
    /** How often the game has given an item another id. */
    newIds: Record<string, number>;
    /** Ids of pieces. */
    worn: string[];
    loadout: number;
  }
}

/** The n-th item of a type. */
export const typed = ({ items }: World, type: string, n = 0) => items.filter((item) => item.type === type)[n]?.id ?? 1;

/** Out of the player's own hands or the faction's. */
function consume(world: World, player: Player, item: Item | undefined, held: Record<string, number>): string {
  const use = item && uses[item.type];
  if (!use || !held[item.id]) return "You can't use that.";
  const cooldown = cooldownOf(world, player, use.cooldown);
  if (cooldown > 0 && use.cooldown === "drug") return "Not so soon after the last one.";
  held[item.id]!--;
  if (!held[item.id]) delete held[item.id];
  const { current, maximum } = barOf(world, player, use.bar);
  const filled = current + use.amount;
  setBar(world, player, use.bar, use.bar === "life" ? Math.min(maximum, filled) : filled);
  player.cooldowns[use.cooldown] = world.now() + cooldown + use.minutes * minute;
  const { hospital } = plightOf(world, player);
  if (use.bar === "life" && hospital) hospital.until -= 20 * minute;
  return `You used one ${item.name}.`;
}

const worn = ["Primary", "Secondary", "Melee", "Defensive"];

/** By which the game knows what can be worn: each weapon has its own, the thrown ones get another with each use. */
function idsOf({ items, newIds }: Player, { id, type }: Item): string[] {
  const count = items[id] ?? 0;
  if (worn.includes(type)) return Array.from({ length: count }, (_, n) => String(id * 1000 + n));
  return type === "Temporary" && count > 0 ? [String(id * 1000 + (newIds[id] ?? 0))] : [];
}

const pieceOf = (world: World, id: string) => world.item(Math.floor(Number(id) / 1000));

function equip(world: World, player: Player, id: string): string | null {
  const item = pieceOf(world, id);
  if (!item || !idsOf(player, item).includes(id)) return null;
  const isThrown = item.type === "Temporary";
  if (isThrown) player.newIds[item.id] = (player.newIds[item.id] ?? 0) + 1;
  const others = player.worn.filter((one) => pieceOf(world, one)?.type !== item.type);
  player.worn = [...others, isThrown ? idsOf(player, item)[0]! : id];
  return `You equipped your ${item.name}.`;
}

/** Anchors under which other pages link to a kind of item. */
const anchors: Record<string, string> = { Medical: "medical", Drug: "drugs", Candy: "candy", Booster: "boosters" };

const heldBy = ({ world, player }: View) =>
  Object.entries(player.items).map(([id, count]) => ({ item: world.item(Number(id)) as Item, count }));

/** A stack, or one piece of those that have an id each. */
function row({ player }: View, item: Item, count: number, id = "") {
  const isPiece = worn.includes(item.type);
  const isWorn = player.worn.includes(id);
  const bonus = (kind: string, value: number) =>
    html`<li><i class="bonus-attachment-item-${kind}-bonus"></i><span>${value.toFixed(2)}</span></li>`;
  return html`<li data-item="${item.id}" data-category="${item.type}" data-sort="${item.name}" data-armoryid="${id}"
    data-rowkey="${isPiece ? `u${id}` : `g${item.id}`}" data-qty="${isPiece ? 1 : count}" data-equipped="${String(isWorn)}">
    <img src="images/items/${item.id}.svg" alt="" width="48" height="48">
    <span class="name-wrap"><span class="name">${item.name}</span>${!isPiece && ` x${count}`}${isWorn && " (worn)"}</span>
    ${isPiece && html`<ul class="bonuses-wrap">${bonus("damage", 20 + (Number(id) % 17))}${bonus("accuracy", 50)}</ul>`}
    <div class="actions-wrap">${uses[item.type] && form(button("Use", "use", item.id))}
    ${id !== "" && html`<form method="post"><button data-action="equip" name="equip" value="${id}">Equip</button></form>`}</div>
  </li>`;
}

const rows = (view: View, held: { item: Item; count: number }[]) =>
  held.flatMap(({ item, count }) => {
    const ids = idsOf(view.player, item);
    return ids.length > 0 ? ids.map((id) => row(view, item, count, id)) : row(view, item, count);
  });

function itemPage(view: View) {
  const held = heldBy(view);
  const types = [...new Set([...Object.keys(anchors), ...held.map(({ item }) => item.type)])];
  const sections = types.map((type) => {
    const found = rows(
      view,
      held.filter(({ item }) => item.type === type),
    );
    return html`<section id="${anchors[type] ?? type.toLowerCase()}-items"><h5>${type}</h5>
      <ul class="items">${found}</ul>${found.length === 0 && html`<p>None.</p>`}</section>`;
  });
  return html`<p id="worn">${wornBy(view)}</p>
  <p><a href="#" class="link-icon-svg list active">List</a> <a href="#" class="link-icon-svg thumbnails">Grid</a></p>
  <div class="items-wrap"><template id="all-items">${sections}</template></div>`;
}

const wornBy = ({ world, player }: View) =>
  html`You wear: ${player.worn.map((id) => pieceOf(world, id)?.name).join(", ") || "nothing"}.`;

/** The list comes late, and its end only when it is scrolled to. On a narrow screen the button knows the piece, not its row. */
const script = `
const allItems = document.getElementById("all-items");
if (allItems) {
  const parts = [...allItems.content.children];
  const draw = (count) => {
    for (const part of parts.splice(0, count)) {
      if (innerWidth < 785) {
        for (const row of part.querySelectorAll("li[data-armoryid]")) {
          const button = row.querySelector("[data-action]");
          if (button) button.dataset.armoryid = row.dataset.armoryid;
          delete row.dataset.armoryid;
        }
      }
      allItems.before(part);
    }
  };
  setTimeout(() => {
    const named = parts.findIndex(({ id }) => id === location.hash.slice(1));
    draw(Math.max(6, named + 1));
    document.getElementById(location.hash.slice(1))?.scrollIntoView();
  }, 300);
  addEventListener("scroll", () => {
    if (scrollY + innerHeight > document.documentElement.scrollHeight - 50) draw(2);
  });
  const links = [...document.querySelectorAll(".link-icon-svg")];
  const choose = (grid) => {
    links[0].classList.toggle("active", !grid);
    links[1].classList.toggle("active", grid);
    allItems.parentElement.classList.toggle("grid", grid);
    localStorage.setItem("items", grid ? "grid" : "list");
  };
  choose(localStorage.getItem("items") === "grid");
  links.forEach((link, place) => (link.onclick = () => choose(place === 1)));
}
window.loadEquippedItems = async () => {
  const worn = document.getElementById("worn");
  if (worn) worn.innerHTML = await (await fetch("item.php?worn=all")).text();
};
`;

/** What the page's scripts ask for, by the step that they name. */
function answer(view: View, sent: URLSearchParams): { [key: string]: Writable } {
  const { world, player } = view;
  const step = sent.get("step");
  if (step === "getSearchList") {
    const text = (sent.get("q") ?? "").toLowerCase();
    const found = heldBy(view).filter(({ item }) => item.name.toLowerCase().includes(text));
    return { success: true, html: html`${rows(view, found)}`.text };
  }
  if (step === "actionForm" && sent.get("action") === "equip") {
    const text = equip(world, player, sent.get("id") ?? "");
    return text ? { success: true, text } : { success: false, text: "Wrong itemID" };
  }
  if (step !== "useItem") return { success: false, text: "You can't do that." };
  const item = world.item(Number(sent.get("itemID")));
  const isOfFaction = sent.get("fac") === "1";
  const held = isOfFaction ? world.faction(player.faction)?.armoury : player.items;
  const text = consume(world, player, item, held ?? {});
  const links =
    item && held?.[item.id] ? [{ title: "Use another", url: `#${isOfFaction ? "fac=1" : ""}`, class: "next-act" }] : [];
  return { success: text.startsWith("You used"), text, links };
}

export const items: Subject = {
  player: {
    items: ({ name }, world) => {
      if (name !== "MaraQuill") return {};
      const types = ["Drug", "Medical", "Candy", "Energy Drink", "Melee", "Temporary", "Flower", "Plushie", "Book"];
      return Object.fromEntries(types.map((type, n) => [typed(world, type, n % 3), n * 2 + 1]));
    },
    newIds: () => ({}),
    worn: () => [],
    loadout: () => 1,
  },
  v1: {
    zendra: {
      items: ({ world, site }) => ({
        items: new Map(
          world.items.map((item) => [
            String(item.id),
            {
              name: item.name,
              description: item.description,
              effect: item.effect,
              requirement: item.requirement,
              type: item.type,
              weapon_type: item.weaponType,
              buy_price: item.buyPrice,
              sell_price: item.sellPrice,
              market_value: item.marketValue,
              circulation: item.circulation,
              image: `${site}/images/items/${item.id}.svg`,
              tradeable: item.tradeable,
              coverage: item.coverage ?? undefined,
            },
          ]),
        ),
      }),
    },
  },
  pages: [
    {
      path: "item.php",
      title: "Items",
      draw: itemPage,
      act({ world, player }, sent) {
        const id = sent.get("equip");
        if (id !== null) return equip(world, player, id) ?? "You don't have that.";
        return consume(world, player, world.item(Number(sent.get("use"))), player.items);
      },
    },
  ],
  answers: [
    { path: "item.php", query: { worn: /./ }, answer: wornBy },
    { path: "item.php", query: { rfcv: /./ }, answer },
    {
      path: "page.php",
      query: { sid: /^itemsLoadouts$/, step: /^changeLoadout$/ },
      answer({ player, query }) {
        const loadout = Number(query.get("setID"));
        if (loadout === player.loadout || !(loadout > 0 && loadout < 10)) return { success: false };
        player.loadout = loadout;
        return { success: true, equippedSet: loadout };
      },
    },
  ],
  script,
  changes: {
    /** The game gives what the player throws another id, also while a page shows the old one. */
    reissue({ items }, player) {
      for (const { id, type } of items) if (type === "Temporary") player.newIds[id] = (player.newIds[id] ?? 0) + 1;
    },
    /** So many kinds of things there are in the game, until it starts again. */
    catalogue: (world, _, count) => world.stock(number(count, "catalogue")),
  },
  map: [["Getting by", "item.php", "Items"]],
};
