import { own } from "../call.ts";
import { number } from "../control_fields.ts";
import { html } from "../site/html.ts";
import type { Player } from "../state.ts";
import { type Icon, named, type Subject } from "../subject.ts";
import { iconSpan, spanText } from "../texts.ts";
import { day, hour, minute } from "../times.ts";
import type { World } from "../world.ts";
import { chainOf } from "./chain.ts";
import { homeOf, homes } from "./housing.ts";

declare module "../state.ts" {
  interface Player {
    bars: Record<BarName, { value: number; at: number }>;
    /** When each ends. */
    cooldowns: Record<CooldownName, number>;
  }
}

const barNames = ["energy", "nerve", "happy", "life"] as const;
export type BarName = (typeof barNames)[number];
const cooldownNames = ["drug", "medical", "booster"] as const;
export type CooldownName = (typeof cooldownNames)[number];

const barRules: Record<BarName, { interval: number; increment: (maximum: number) => number }> = {
  energy: { interval: 600, increment: () => 5 },
  nerve: { interval: 300, increment: () => 1 },
  happy: { interval: 900, increment: () => 5 },
  life: { interval: 300, increment: (maximum) => Math.round(maximum * 0.06) },
};

export function barOf(world: World, player: Player, name: BarName) {
  const now = world.now();
  const maximum = {
    energy: player.donator ? 150 : 100,
    nerve: 10 + Math.floor(player.level / 2),
    happy: homes[homeOf(world, player)]![1],
    life: 100 + player.level * 25,
  }[name];
  const { interval, increment } = barRules[name];
  const step = increment(maximum);
  const { value, at } = player.bars[name];
  const ticks = Math.max(0, Math.floor(now / interval) - Math.floor(at / interval));
  const current = value >= maximum ? value : Math.min(maximum, value + ticks * step);
  const ticktime = interval - (now % interval);
  const fulltime = current >= maximum ? 0 : ticktime + (Math.ceil((maximum - current) / step) - 1) * interval;
  return { current, maximum, increment: step, interval, ticktime, fulltime };
}
/** Without what education and the like add. */
export const naturalNerve = (world: World, player: Player) => barOf(world, player, "nerve").maximum;
export function setBar(world: World, player: Player, name: BarName, value: number) {
  player.bars[name] = { value: Math.max(0, Math.round(value)), at: world.now() };
}
export const cooldownOf = (world: World, player: Player, name: CooldownName) =>
  Math.max(0, player.cooldowns[name] - world.now());

export function barLines(world: World, player: Player) {
  const bars = barNames.map((name) => {
    const { current, maximum } = barOf(world, player, name);
    return html`<p class="bar ${name} bar___h1 ${name}___h1"><span>${name}</span> <meter value="${current}" max="${maximum}"></meter> ${current} / ${maximum}</p>`;
  });
  const cooldowns = cooldownNames
    .filter((name) => cooldownOf(world, player, name) > 0)
    .map((name) => html`<dt>${name} cooldown</dt><dd>${spanText(cooldownOf(world, player, name))}</dd>`);
  return { bars, cooldowns };
}

const changes: Subject["changes"] = {};
for (const name of barNames) {
  changes[name] = (world, player, value) => setBar(world, player, name, number(value, name));
}
for (const name of cooldownNames) {
  changes[name] = (world, player, value) => {
    player.cooldowns[name] = world.now() + number(value, name);
  };
}

/** Name, title, first icon, and from how many seconds on the following ones stand. */
const cooldownIcons: [CooldownName, string, number, number[]][] = [
  ["booster", "Booster Cooldown", 39, [6 * hour, 12 * hour, 18 * hour, day]],
  ["medical", "Medical Cooldown", 44, [90 * minute, 3 * hour, 270 * minute, 6 * hour]],
  ["drug", "Drug Cooldown", 49, [10 * minute, hour, 2 * hour, 5 * hour]],
];

/** What fills up again and what must pass. */
export const bars: Subject = {
  player: {
    bars: named(
      (now) => ({
        MaraQuill: {
          energy: { value: 85, at: now },
          nerve: { value: 12, at: now },
          happy: { value: 900, at: now },
          life: { value: 1_050, at: now },
        },
      }),
      ({ level }, world) => {
        const at = world.now();
        return {
          energy: { value: 50, at },
          nerve: { value: 8, at },
          happy: { value: 100, at },
          life: { value: 100 + level * 25, at },
        };
      },
    ),
    cooldowns: named(
      (now) => ({
        MaraQuill: { drug: now + 95 * minute, medical: 0, booster: now + 7 * hour },
        OdetteMarsh: { drug: 0, medical: now + 3 * hour, booster: 0 },
      }),
      () => ({ drug: 0, medical: 0, booster: 0 }),
    ),
  },
  v1: {
    user: {
      bars(call) {
        const { world } = call;
        const player = own(call);
        const faction = world.faction(player.faction);
        const { current, max, timeout, modifier, cooldown } = faction
          ? chainOf(world, faction)
          : { current: 0, max: 0, timeout: 0, modifier: 1, cooldown: 0 };
        return {
          server_time: world.now(),
          happy: barOf(world, player, "happy"),
          life: barOf(world, player, "life"),
          energy: barOf(world, player, "energy"),
          nerve: barOf(world, player, "nerve"),
          chain: { current, maximum: max, timeout, modifier, cooldown },
        };
      },
      cooldowns(call) {
        const left = (name: CooldownName) => cooldownOf(call.world, own(call), name);
        return { cooldowns: { drug: left("drug"), medical: left("medical"), booster: left("booster") } };
      },
    },
  },
  icons(world, player, own) {
    if (!own) return [];
    const icons: Icon[] = [];
    const { current, maximum } = barOf(world, player, "life");
    if (current <= maximum / 4) icons.push({ id: 12, title: "Low Life", description: "You should see a doctor" });
    for (const [name, title, first, steps] of cooldownIcons) {
      const left = cooldownOf(world, player, name);
      const id = first + steps.filter((step) => left >= step).length;
      if (left) icons.push({ id, title, description: iconSpan(left), until: world.now() + left });
    }
    return icons;
  },
  changes,
};
