import { between, chance } from "../chance.ts";
import { html } from "../site/html.ts";
import { button, form } from "../site/page.ts";
import type { Player } from "../state.ts";
import { named, type Subject } from "../subject.ts";
import { dollars } from "../texts.ts";
import { minute } from "../times.ts";
import type { World } from "../world.ts";
import { barOf, setBar } from "./bars.ts";
import { hindrance, plightOf } from "./status.ts";

declare module "../state.ts" {
  interface Player {
    /** How many this one has committed. */
    crimes: number;
  }
}

/** Name, nerve, most money. */
const kinds = [
  ["Look for coins behind the clock tower", 2, 400],
  ["Swap the price tags in the toy shop", 4, 2_500],
  ["Sell a tourist the harbour bridge", 8, 20_000],
] as const;

/** Skill by slug, as crimes train them. */
const skills = {
  search_for_cash: "Search for Cash",
  bootlegging: "Bootlegging",
  graffiti: "Graffiti",
  shoplifting: "Shoplifting",
  pickpocketing: "Pickpocketing",
  card_skimming: "Card Skimming",
  burglary: "Burglary",
  hustling: "Hustling",
  disposal: "Disposal",
  cracking: "Cracking",
  forgery: "Forgery",
  scamming: "Scamming",
  racing: "Racing",
  reviving: "Reviving",
  hunting: "Hunting",
  arson: "Arson",
} as const;
const skillLevel = (player: Player, slug: string) =>
  Math.min(10_000, between(0, player.level * 110, "skill", player.id, slug)) / 100;

function commit(world: World, player: Player, which: number): string {
  const crime = kinds[which];
  if (!crime) return "There is no such crime.";
  const reason = hindrance(world, player);
  if (reason) return reason;
  const [, cost, most] = crime;
  const nerve = barOf(world, player, "nerve").current;
  if (nerve < cost) return "You don't dare.";
  setBar(world, player, "nerve", nerve - cost);
  player.crimes++;
  const luck = chance("crime", player.id, player.crimes);
  if (luck < 0.1) {
    const until = world.now() + between(5, 40, "term", player.id, player.crimes) * minute;
    player.plight = { ...plightOf(world, player), jail: { until, details: "Caught in the act" } };
    return "Somebody was watching. You are in jail.";
  }
  const loot = Math.round(most * luck);
  player.money.wallet += loot;
  return `That went well: ${dollars(loot)}.`;
}

export const crimes: Subject = {
  player: {
    crimes: named(
      () => ({ MaraQuill: 6_210, TobiasFenn: 14_800, OdetteMarsh: 420, PietNovice: 0, InesCalloway: 41_000 }),
      ({ id, level }) => Math.round(level ** 2 * (1 + chance("crimes", id) * 4)),
    ),
  },
  v2User: {
    skills: {
      now: ({ me }) => ({
        skills: Object.entries(skills).map(([slug, name]) => ({ slug, name, level: skillLevel(me, slug) })),
      }),
      before: ({ me }) =>
        Object.fromEntries(Object.keys(skills).map((slug) => [slug, skillLevel(me, slug).toFixed(2)])),
    },
  },
  pages: [
    {
      path: "crimes.php",
      title: "Crimes",
      draw: ({ world, player }) => html`<p>You have ${barOf(world, player, "nerve").current} nerve.</p>
      ${form(kinds.map(([name, nerve], n) => html`<p>${name} (${nerve} nerve) ${button("Go", "crime", n)}</p>`))}`,
      act: ({ world, player }, sent) => commit(world, player, Number(sent.get("crime") ?? -1)),
    },
  ],
  map: [["Getting by", "crimes.php", "Crimes"]],
};
