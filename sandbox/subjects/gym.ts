import { type Call, own } from "../call.ts";
import { between, chance } from "../chance.ts";
import { html } from "../site/html.ts";
import { button, form } from "../site/page.ts";
import type { Player } from "../state.ts";
import { named, type Reply, type Subject } from "../subject.ts";
import type { World } from "../world.ts";
import { barOf, setBar } from "./bars.ts";
import { hindrance } from "./status.ts";

declare module "../state.ts" {
  interface Player {
    strength: number;
    defense: number;
    speed: number;
    dexterity: number;
  }
}

export const statNames = ["strength", "speed", "dexterity", "defense"] as const;
type StatName = (typeof statNames)[number];

export const totalOf = (player: Player) => player.strength + player.defense + player.speed + player.dexterity;

/** What acts on a player's battle stats, in percent. */
function effects(player: Player, stat: StatName) {
  const list = [{ value: Math.min(20, player.courses.length), reason: "from education" }];
  if (player.faction)
    list.push({ value: between(1, 15, stat, player.faction), reason: "from your faction's training hall" });
  if (stat === "speed" && player.home > 2) list.push({ value: -3, reason: "from too many stairs at home" });
  return list
    .filter(({ value }) => value !== 0)
    .map(({ value, reason }) => ({
      value,
      effect: `${value > 0 ? "+" : ""}${value}% ${stat} ${reason}`,
      type: "general",
    }));
}
const effectSum = (player: Player, stat: StatName) => effects(player, stat).reduce((sum, { value }) => sum + value, 0);

function battleStats(call: Call): Reply {
  const player = own(call);
  return Object.fromEntries([
    ...statNames.map((stat) => [stat, player[stat]]),
    ["total", totalOf(player)],
    ...statNames.map((stat) => [`${stat}_modifier`, effectSum(player, stat)]),
    ...statNames.map((stat) => [`${stat}_info`, effects(player, stat).map(({ effect }) => effect)]),
  ]);
}

function train(world: World, player: Player, stat: string): string {
  const name = statNames.find((one) => one === stat);
  if (!name) return "There is no such machine.";
  const reason = hindrance(world, player);
  if (reason) return reason;
  const energy = barOf(world, player, "energy").current;
  if (energy < 5) return "You are too tired to train.";
  const times = Math.floor(energy / 5);
  const gain = Math.round(times * (5 + player[name] / 2_000));
  player[name] += gain;
  setBar(world, player, "energy", energy % 5);
  return `You trained ${times} times and gained ${gain.toLocaleString("en-US")} ${name}.`;
}

const first = (stat: StatName) =>
  named<Player, number>(
    () => ({ PietNovice: 10 }),
    ({ id, level }) => Math.round(2 ** (6 + level / 5) * (0.6 + chance(stat, id)) * 10),
  );

export const gym: Subject = {
  player: {
    strength: first("strength"),
    defense: first("defense"),
    speed: first("speed"),
    dexterity: first("dexterity"),
  },
  v1: { user: { battlestats: battleStats } },
  v2User: {
    battlestats: {
      now: ({ me }) => ({
        battlestats: {
          ...Object.fromEntries(
            statNames.map((stat) => [
              stat,
              { value: me[stat], modifier: effectSum(me, stat), modifiers: effects(me, stat) },
            ]),
          ),
          total: totalOf(me),
        },
      }),
      before: battleStats,
    },
  },
  pages: [
    {
      path: "gym.php",
      title: "Gym",
      draw: ({ world, player }) => html`<p>You have ${barOf(world, player, "energy").current} energy.</p>
      ${form(
        (["strength", "defense", "speed", "dexterity"] as const).map(
          (stat) =>
            html`<p class="choice"><span>${stat}: ${player[stat].toLocaleString("en-US")}</span> ${button("Train", "train", stat)}</p>`,
        ),
      )}`,
      act: ({ world, player }, sent) => train(world, player, sent.get("train") ?? ""),
    },
  ],
  map: [["Getting by", "gym.php", "Gym"]],
};
