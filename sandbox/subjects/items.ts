/*
 * Manages the player's inventory: using items, equipping pieces, choosing a loadout and drawing
 * the item page. Counts are stored by item id, while ids of single pieces are derived from the
 * item id and a number below 1,000 and are never stored with the inventory. Forms on the page and
 * requests from scripts end in the same two functions, one that consumes and one that equips, and
 * both answer with a text for the player. The page delivers its list inside a template, from which
 * the script moves the sections into view bit by bit.
 */
import type { JsonWritable } from "../../src/utils/exact_json.ts";
import { barAndCooldownEffectByType, type Item } from "../catalogue.ts";
import { requireNumber } from "../control_fields.ts";
import { html } from "../site/html.ts";
import { drawButton, drawPostForm, type PageRequest } from "../site/page.ts";
import type { Player } from "../state.ts";
import type { Subject } from "../subject.ts";
import { minuteSeconds } from "../times.ts";
import type { World } from "../world.ts";
import { getBar, getCooldownSeconds, setBar } from "./bars.ts";
import { getStatusCauses } from "./status.ts";

declare module "../state.ts" {
  interface Player {
    /** Number of pieces by item id. */
    items: Record<string, number>;
    /** How often the ids of the player's temporary weapons have changed, by item id. The current ids result from it. */
    pieceIdChangeCounts: Record<string, number>;
    /** Ids of the equipped pieces. */
    worn: string[];
    /** Number of the chosen loadout. */
    loadout: number;
  }
}

/** Returns the id of the nth item of a type. */
export const getItemIdOfType = ({ items }: World, type: string, n = 0) =>
  items.filter((item) => item.type === type)[n]?.id ?? 1;

/** Uses an item from the player's inventory or the faction's armoury. */
function consumeItem(world: World, player: Player, item: Item | undefined, inventory: Record<string, number>): string {
  const itemEffect = item && barAndCooldownEffectByType[item.type];
  // Refuses unknown items, types without an effect, and items of which none is left. A missing
  // count and a count of 0 are treated alike.
  if (!itemEffect || !inventory[item.id]) return "You can't use that.";
  const cooldown = getCooldownSeconds(world, player, itemEffect.cooldown);
  // Only drugs have to wait for their cooldown to end. Other cooldowns add up, as the sum further
  // down shows.
  if (cooldown > 0 && itemEffect.cooldown === "drug") return "Not so soon after the last one.";
  inventory[item.id]!--;
  // Removes the entry with the last piece. Lists would otherwise show the item with a count of 0,
  // and the link for using another one depends on the missing entry too.
  if (!inventory[item.id]) delete inventory[item.id];
  const { current, maximum } = getBar(world, player, itemEffect.bar);
  const newValue = current + itemEffect.amount;
  // Life stops at its maximum, while other bars may go beyond theirs.
  setBar(world, player, itemEffect.bar, itemEffect.bar === "life" ? Math.min(maximum, newValue) : newValue);
  // The new time is added to what is left. With 10 minutes left and an item worth 30, the cooldown
  // ends 40 minutes from now.
  player.cooldowns[itemEffect.cooldown] = world.nowSeconds() + cooldown + itemEffect.minutes * minuteSeconds;
  const { hospital } = getStatusCauses(world, player);
  if (itemEffect.bar === "life" && hospital) hospital.until -= 20 * minuteSeconds;
  return `You used one ${item.name}.`;
}

/** Item types of which each piece has an id of its own. */
const uniquePieceTypes = ["Primary", "Secondary", "Melee", "Defensive"];

/**
 * Returns the ids of pieces that can be equipped. Each weapon has its own id; temporary weapons share one that changes
 * with every use.
 */
function getEquippablePieceIds({ items, pieceIdChangeCounts }: Player, { id, type }: Item): string[] {
  // Three pieces of the weapon 7 have the ids 7000, 7001 and 7002. A temporary weapon 7 whose id
  // has changed twice has the single id 7002, however many pieces there are.
  const count = items[id] ?? 0;
  if (uniquePieceTypes.includes(type)) return Array.from({ length: count }, (_, n) => String(id * 1000 + n));
  return type === "Temporary" && count > 0 ? [String(id * 1000 + (pieceIdChangeCounts[id] ?? 0))] : [];
}

/**
 * Reverses the derivation above: 7002 / 1000, rounded down, is item 7. This holds while the number
 * of the piece or of the changes stays below 1,000.
 */
const getItemByPieceId = (world: World, id: string) => world.getItem(Math.floor(Number(id) / 1000));

function equipItem(world: World, player: Player, id: string): string | null {
  const item = getItemByPieceId(world, id);
  // An id is accepted only if it is valid right now. An id from an older page fails here once the
  // temporary weapon has got a new one.
  if (!item || !getEquippablePieceIds(player, item).includes(id)) return null;
  const isThrown = item.type === "Temporary";
  // Equipping a temporary weapon uses up the id with which it was requested.
  if (isThrown) player.pieceIdChangeCounts[item.id] = (player.pieceIdChangeCounts[item.id] ?? 0) + 1;
  // One piece per item type can be worn, so anything of the same type is taken off first,
  // including the same weapon under its former id.
  const otherEquippedIds = player.worn.filter((one) => getItemByPieceId(world, one)?.type !== item.type);
  // For temporary weapons the id is derived again, after the count went up. The requested one is
  // outdated by now, and storing it would leave the row without its "worn" mark.
  player.worn = [...otherEquippedIds, isThrown ? getEquippablePieceIds(player, item)[0]! : id];
  return `You equipped your ${item.name}.`;
}

/** Anchors to which other pages link, by item type. */
const anchorByItemType: Record<string, string> = {
  Medical: "medical",
  Drug: "drugs",
  Candy: "candy",
  Booster: "boosters",
};

const getPlayerItemsWithCounts = ({ world, player }: PageRequest) =>
  Object.entries(player.items).map(([id, count]) => ({ item: world.getItem(Number(id)) as Item, count }));

/** A row of the item list: a stack of equal items, or a single piece with its own id. */
function drawItemRow({ player }: PageRequest, item: Item, count: number, id = "") {
  // Stacks and temporary weapons aren't pieces in this sense: they show their count and get a key
  // with "g" and the item id. Pieces get "u" and their own id, so that two equal weapons have
  // different keys.
  const isPiece = uniquePieceTypes.includes(item.type);
  const isEquipped = player.worn.includes(id);
  // The damage passed in below comes from the piece's id, so it stays the same on each drawing:
  // 7002 % 17 is 15, which gives 35.00.
  const drawBonus = (kind: string, value: number) =>
    html`<li><i class="bonus-attachment-item-${kind}-bonus"></i><span>${value.toFixed(2)}</span></li>`;
  return html`<li data-item="${item.id}" data-category="${item.type}" data-sort="${item.name}" data-armoryid="${id}"
    data-rowkey="${isPiece ? `u${id}` : `g${item.id}`}" data-qty="${isPiece ? 1 : count}" data-equipped="${String(isEquipped)}">
    <img src="images/items/${item.id}.svg" alt="" width="48" height="48">
    <span class="name-wrap"><span class="name">${item.name}</span>${!isPiece && ` x${count}`}${isEquipped && " (worn)"}</span>
    ${isPiece && html`<ul class="bonuses-wrap">${drawBonus("damage", 20 + (Number(id) % 17))}${drawBonus("accuracy", 50)}</ul>`}
    <div class="actions-wrap">${barAndCooldownEffectByType[item.type] && drawPostForm(drawButton("Use", "use", item.id))}
    ${id !== "" && html`<form method="post"><button data-action="equip" name="equip" value="${id}">Equip</button></form>`}</div>
  </li>`;
}

const drawItemRows = (request: PageRequest, inventory: { item: Item; count: number }[]) =>
  inventory.flatMap(({ item, count }) => {
    // Three equal weapons become three rows. A temporary weapon has one id and thus one row with
    // the full count, and items that can't be equipped give one row without an id.
    const ids = getEquippablePieceIds(request.player, item);
    return ids.length > 0 ? ids.map((id) => drawItemRow(request, item, count, id)) : drawItemRow(request, item, count);
  });

function drawItemPage(request: PageRequest) {
  const inventory = getPlayerItemsWithCounts(request);
  // Types with an anchor come first and get a section even when the player has none of them, so
  // links to them find their target. Other types follow in the order of the inventory.
  const itemTypes = [...new Set([...Object.keys(anchorByItemType), ...inventory.map(({ item }) => item.type)])];
  const itemSections = itemTypes.map((type) => {
    const itemRows = drawItemRows(
      request,
      inventory.filter(({ item }) => item.type === type),
    );
    // "Drug" becomes "drugs-items" through the table, and "Flower", which isn't in it,
    // "flower-items".
    return html`<section id="${anchorByItemType[type] ?? type.toLowerCase()}-items"><h5>${type}</h5>
      <ul class="items">${itemRows}</ul>${itemRows.length === 0 && html`<p>None.</p>`}</section>`;
  });
  // Elements in a template aren't part of the document, so searches in the page don't find a row
  // until the script has moved its section out. The first batch has at least 6 sections, or more
  // if the address names a later one: for the ninth it is 9.
  return html`<p id="worn">${drawEquippedItemsHtml(request)}</p>
  <p><a href="#" class="link-icon-svg list active">List</a> <a href="#" class="link-icon-svg thumbnails">Grid</a></p>
  <div class="items-wrap"><template id="all-items">${itemSections}</template></div>`;
}

/**
 * Also answers the script's request for the worn items, whose response replaces the content of the
 * paragraph "worn". It must therefore remain a fragment and not a whole page.
 */
const drawEquippedItemsHtml = ({ world, player }: PageRequest) =>
  html`You wear: ${player.worn.map((id) => getItemByPieceId(world, id)?.name).join(", ") || "nothing"}.`;

/**
 * Draws the item list some time after the page, and its end only when scrolled to. On narrow screens, the button has
 * the piece's id instead of the row. The app's tools have to handle the same on the real website.
 */
const itemPageScript = `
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

/** Handles requests from the page's script. `step` selects the function. */
function handleScriptRequest(request: PageRequest, sentForm: URLSearchParams): { [key: string]: JsonWritable } {
  const { world, player } = request;
  const step = sentForm.get("step");
  // An empty search text is contained in every name and so returns the whole inventory.
  if (step === "getSearchList") {
    const searchText = (sentForm.get("q") ?? "").toLowerCase();
    const matchingItems = getPlayerItemsWithCounts(request).filter(({ item }) =>
      item.name.toLowerCase().includes(searchText),
    );
    return { success: true, html: html`${drawItemRows(request, matchingItems)}`.text };
  }
  if (step === "actionForm" && sentForm.get("action") === "equip") {
    const resultText = equipItem(world, player, sentForm.get("id") ?? "");
    return resultText ? { success: true, text: resultText } : { success: false, text: "Wrong itemID" };
  }
  // Whatever isn't a known step ends here, before anything is consumed.
  if (step !== "useItem") return { success: false, text: "You can't do that." };
  const item = world.getItem(Number(sentForm.get("itemID")));
  const isOfFaction = sentForm.get("fac") === "1";
  // Without a faction there is no armoury. The empty object passed on instead makes the use fail
  // with the usual text.
  const inventory = isOfFaction ? world.getFaction(player.faction)?.armoury : player.items;
  const resultText = consumeItem(world, player, item, inventory ?? {});
  // Has to come after the use: the link is offered only if a piece is still left then.
  const followUpLinks =
    item && inventory?.[item.id]
      ? [{ title: "Use another", url: `#${isOfFaction ? "fac=1" : ""}`, class: "next-act" }]
      : [];
  // Success is recognised by the beginning of the text, so a new wording in the function that
  // consumes items has to be matched here.
  return { success: resultText.startsWith("You used"), text: resultText, links: followUpLinks };
}

export const itemsSubject: Subject = {
  initialPlayerValueGetters: {
    // One player starts with an item of each listed type. The position sets which one and how
    // many: "Melee" is at 4, so it is the second melee item (4 % 3 = 1), and there are 4 * 2 + 1 =
    // 9 pieces.
    items: ({ name }, world) => {
      if (name !== "MaraQuill") return {};
      const types = ["Drug", "Medical", "Candy", "Energy Drink", "Melee", "Temporary", "Flower", "Plushie", "Book"];
      return Object.fromEntries(types.map((type, n) => [getItemIdOfType(world, type, n % 3), n * 2 + 1]));
    },
    pieceIdChangeCounts: () => ({}),
    worn: () => [],
    loadout: () => 1,
  },
  v1Selections: {
    zendra: {
      // A Map keeps the order of the catalogue. A plain object would sort keys that look like
      // whole numbers.
      items: ({ world, siteAddress }) => ({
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
              image: `${siteAddress}/images/items/${item.id}.svg`,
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
      draw: drawItemPage,
      handleForm({ world, player }, sentForm) {
        const id = sentForm.get("equip");
        // The presence of the field decides, not its value: an empty "equip" is still a request to
        // equip and never consumes anything.
        if (id !== null) return equipItem(world, player, id) ?? "You don't have that.";
        return consumeItem(world, player, world.getItem(Number(sentForm.get("use"))), player.items);
      },
    },
  ],
  ajaxRoutes: [
    { path: "item.php", queryPatterns: { worn: /./ }, respondWithHtmlOrJson: drawEquippedItemsHtml },
    { path: "item.php", queryPatterns: { rfcv: /./ }, respondWithHtmlOrJson: handleScriptRequest },
    {
      path: "page.php",
      queryPatterns: { sid: /^itemsLoadouts$/, step: /^changeLoadout$/ },
      respondWithHtmlOrJson({ player, query }) {
        const loadout = Number(query.get("setID"));
        // Refuses the loadout that is already chosen and numbers outside the range from 1 to 9. A
        // missing "setID" becomes 0 and text becomes NaN, and both fail the comparison.
        if (loadout === player.loadout || !(loadout > 0 && loadout < 10)) return { success: false };
        player.loadout = loadout;
        return { success: true, equippedSet: loadout };
      },
    },
  ],
  siteWideScript: itemPageScript,
  playerPropertySetters: {
    /** Gives the player's temporary weapons new ids, as the game does even while a page shows the old ones. */
    reissue({ items }, player) {
      // Raises the count for every temporary weapon in the catalogue, owned or not, so one
      // received later starts with a changed id as well.
      for (const { id, type } of items)
        if (type === "Temporary") player.pieceIdChangeCounts[id] = (player.pieceIdChangeCounts[id] ?? 0) + 1;
    },
    /** Sets the size of the item catalogue until the local game restarts. */
    catalogue: (world, _, count) => world.setCatalogueSize(requireNumber(count, "catalogue")),
  },
  cityMapEntries: [["Getting by", "item.php", "Items"]],
};
