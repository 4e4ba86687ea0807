import { type Item, uses } from "../catalogue.ts";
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
  }
}

/** The n-th item of a type. */
export const typed = ({ items }: World, type: string, n = 0) => items.filter((item) => item.type === type)[n]?.id ?? 1;

function useItem(world: World, player: Player, item: Item | undefined): string {
  const use = item && uses[item.type];
  if (!use || !player.items[item.id]) return "You can't use that.";
  const cooldown = cooldownOf(world, player, use.cooldown);
  if (cooldown > 0 && use.cooldown === "drug") return "Not so soon after the last one.";
  player.items[item.id]!--;
  if (!player.items[item.id]) delete player.items[item.id];
  const { current, maximum } = barOf(world, player, use.bar);
  const filled = current + use.amount;
  setBar(world, player, use.bar, use.bar === "life" ? Math.min(maximum, filled) : filled);
  player.cooldowns[use.cooldown] = world.now() + cooldown + use.minutes * minute;
  const { hospital } = plightOf(world, player);
  if (use.bar === "life" && hospital) hospital.until -= 20 * minute;
  return `You used one ${item.name}.`;
}

/** Anchors under which other pages link to a kind of item. */
const anchors: Record<string, string> = { Medical: "medical", Drug: "drugs", Candy: "candy", Booster: "boosters" };

function itemPage({ world, player }: View) {
  const held = Object.entries(player.items).map(([id, count]) => ({ item: world.item(Number(id)) as Item, count }));
  const types = [...new Set([...Object.keys(anchors), ...held.map(({ item }) => item.type)])];
  const sections = types.map((type) => {
    const rows = held.filter(({ item }) => item.type === type);
    return html`<section id="${anchors[type] ?? type.toLowerCase()}-items"><h5>${type}</h5>
      <ul class="items">${rows.map(
        ({ item, count }) => html`<li>
          <img src="images/items/${item.id}.svg" alt="" width="48" height="48"> ${item.name} x${count}
          ${uses[type] && form(button("Use", "use", item.id))}
        </li>`,
      )}</ul>${rows.length === 0 && html`<p>None.</p>`}</section>`;
  });
  return html`${sections}`;
}

export const items: Subject = {
  player: {
    items: ({ name }, world) => {
      if (name !== "MaraQuill") return {};
      const types = ["Drug", "Medical", "Candy", "Energy Drink", "Melee", "Temporary", "Flower", "Plushie", "Book"];
      return Object.fromEntries(types.map((type, n) => [typed(world, type, n % 3), n * 2 + 1]));
    },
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
      act: ({ world, player }, sent) => useItem(world, player, world.item(Number(sent.get("use")))),
    },
  ],
  map: [["Getting by", "item.php", "Items"]],
};
