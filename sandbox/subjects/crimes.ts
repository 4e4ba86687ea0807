import { between, chance } from "../chance.ts";
import { html } from "../site/html.ts";
import { button, form, heading, type View } from "../site/page.ts";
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

function commit(world: World, player: Player, cost: number, most: number): string {
  const reason = hindrance(world, player);
  if (reason) return reason;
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

const list = ({ world, player }: View) => html`<p>You have ${barOf(world, player, "nerve").current} nerve.</p>
  ${form(kinds.map(([name, nerve], n) => html`<p class="choice"><span>${name} (${nerve}&nbsp;nerve)</span> ${button("Go", "crime", n)}</p>`))}`;

/** What the older pages of this kind send: the crime by its name in the game, and what it costs. */
function doCrime(view: View, sent: URLSearchParams): string {
  const [crime, nerve] = [sent.get("crime") ?? "", Number(sent.get("nervetake"))];
  const step = nerve > 3 ? "docrime4" : "docrime2";
  if (!/^\w+$/.test(crime) || !(nerve >= 2) || view.query.get("step") !== step) return "There is no such crime.";
  return `${crime}: ${commit(view.world, view.player, nerve, nerve ** 2 * 300)}`;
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
      draw: list,
      act({ world, player }, sent) {
        const crime = kinds[Number(sent.get("crime") ?? -1)];
        return crime ? commit(world, player, crime[1], crime[2]) : "There is no such crime.";
      },
    },
  ],
  answers: [
    {
      path: "crimes.php",
      query: { step: /^docrime/ },
      answer: (view, sent) =>
        html`${heading("Crimes")}<p class="note" role="status">${doCrime(view, sent)}</p>${list(view)}`,
    },
  ],
  map: [["Getting by", "crimes.php", "Crimes"]],
};
