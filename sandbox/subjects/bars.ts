/*
 * Keeps the players' bars and cooldowns and shows them in page fragments, API selections and
 * status icons. Nothing ticks in the background: a bar is stored as a value with a time, a
 * cooldown as its end, and `getBar` and `getCooldownSeconds` work out the present state from the
 * world's clock. Writes to a bar go through `setBar`, which renews the time together with the
 * value.
 */
import { requireOwnPlayer } from "../api_call.ts";
import { requireNumber } from "../control_fields.ts";
import { html } from "../site/html.ts";
import type { Player } from "../state.ts";
import { createInitialValueGetterByOwnerName, type StatusIcon, type Subject } from "../subject.ts";
import { formatDuration, formatIconDuration } from "../texts.ts";
import { daySeconds, hourSeconds, minuteSeconds } from "../times.ts";
import type { World } from "../world.ts";
import { getChain } from "./chain.ts";
import { getHomePropertyKind, propertyKinds } from "./housing.ts";

declare module "../state.ts" {
  interface Player {
    /** Each bar's value at a time in epoch seconds. `getBar` adds what has refilled since then. */
    bars: Record<BarName, { value: number; at: number }>;
    /** When each cooldown ends, in epoch seconds. */
    cooldowns: Record<CooldownName, number>;
  }
}

/**
 * The order is also the display order. `BarName` derives from this list, so a new name also needs
 * a refill rule, a maximum in `getBar` and initial values.
 */
const barNames = ["energy", "nerve", "happy", "life"] as const;
export type BarName = (typeof barNames)[number];
const cooldownNames = ["drug", "medical", "booster"] as const;
export type CooldownName = (typeof cooldownNames)[number];

/**
 * Intervals are in seconds. The increment receives the maximum because life refills by a share of
 * it: 6% of 350 is 21 per tick.
 */
const barRefillRules: Record<BarName, { interval: number; increment: (maximum: number) => number }> = {
  energy: { interval: 600, increment: () => 5 },
  nerve: { interval: 300, increment: () => 1 },
  happy: { interval: 900, increment: () => 5 },
  life: { interval: 300, increment: (maximum) => Math.round(maximum * 0.06) },
};

export function getBar(world: World, player: Player, name: BarName) {
  const now = world.nowSeconds();
  // All four maximums are computed on each call, whichever bar is asked for, so
  // `getHomePropertyKind` must not call `getBar` itself, or the two would recurse endlessly. At
  // level 15, nerve has 10 + 7 = 17 and life 475.
  const maximum = {
    energy: player.donator ? 150 : 100,
    nerve: 10 + Math.floor(player.level / 2),
    happy: propertyKinds[getHomePropertyKind(world, player)]![1],
    life: 100 + player.level * 25,
  }[name];
  const { interval, increment } = barRefillRules[name];
  const amountPerTick = increment(maximum);
  const { value, at } = player.bars[name];
  // Ticks fall on multiples of the interval on the clock, not at intervals after `at`. With an
  // interval of 600, a value stored at 1190 has gained one tick by 1210, since 2 - 1 = 1.
  const tickCount = Math.max(0, Math.floor(now / interval) - Math.floor(at / interval));
  // A value above the maximum stays as it is, neither refilled nor cut; a lower one stops at the
  // maximum.
  const currentValue = value >= maximum ? value : Math.min(maximum, value + tickCount * amountPerTick);
  const secondsToNextTick = interval - (now % interval);
  // The first tick comes after the rest of the current interval, the others after whole ones.
  // Energy of 85 out of 150 needs 13 ticks of 5; with 200 seconds to the next tick that is 200 +
  // 12 * 600 = 7400 seconds.
  const secondsUntilFull =
    currentValue >= maximum
      ? 0
      : secondsToNextTick + (Math.ceil((maximum - currentValue) / amountPerTick) - 1) * interval;
  return {
    current: currentValue,
    maximum,
    increment: amountPerTick,
    interval,
    ticktime: secondsToNextTick,
    fulltime: secondsUntilFull,
  };
}
/** Returns the maximum of the nerve bar without bonuses. */
export const getNaturalMaxNerve = (world: World, player: Player) => getBar(world, player, "nerve").maximum;
/**
 * Sets no upper limit, so a bar can be filled beyond its maximum. To add or subtract, start from
 * `current` of `getBar`: the stored value lacks the refill since `at`, which is overwritten here.
 */
export function setBar(world: World, player: Player, name: BarName, value: number) {
  player.bars[name] = { value: Math.max(0, Math.round(value)), at: world.nowSeconds() };
}
export const getCooldownSeconds = (world: World, player: Player, name: CooldownName) =>
  Math.max(0, player.cooldowns[name] - world.nowSeconds());

export function drawBarAndCooldownLists(world: World, player: Player) {
  const bars = barNames.map((name) => {
    const { current, maximum } = getBar(world, player, name);
    return html`<p class="bar ${name} bar___h1 ${name}___h1"><span>${name}</span> <meter value="${current}" max="${maximum}"></meter> ${current} / ${maximum}</p>`;
  });
  const cooldowns = cooldownNames
    .filter((name) => getCooldownSeconds(world, player, name) > 0)
    .map((name) => html`<dt>${name} cooldown</dt><dd>${formatDuration(getCooldownSeconds(world, player, name))}</dd>`);
  return { bars, cooldowns };
}

const barAndCooldownSetters: Subject["playerPropertySetters"] = {};
for (const name of barNames) {
  barAndCooldownSetters[name] = (world, player, value) => setBar(world, player, name, requireNumber(value, name));
}
for (const name of cooldownNames) {
  // The given value is a duration in seconds from now, whereas the player stores the end time.
  barAndCooldownSetters[name] = (world, player, value) => {
    player.cooldowns[name] = world.nowSeconds() + requireNumber(value, name);
  };
}

/** For each cooldown: title, first icon id, and the remaining seconds from which the next icons apply. */
const cooldownIconRules: [CooldownName, string, number, number[]][] = [
  ["booster", "Booster Cooldown", 39, [6 * hourSeconds, 12 * hourSeconds, 18 * hourSeconds, daySeconds]],
  ["medical", "Medical Cooldown", 44, [90 * minuteSeconds, 3 * hourSeconds, 270 * minuteSeconds, 6 * hourSeconds]],
  ["drug", "Drug Cooldown", 49, [10 * minuteSeconds, hourSeconds, 2 * hourSeconds, 5 * hourSeconds]],
];

/** The player's bars and cooldowns. */
export const barsSubject: Subject = {
  initialPlayerValueGetters: {
    bars: createInitialValueGetterByOwnerName(
      (now) => ({
        MaraQuill: {
          energy: { value: 85, at: now },
          nerve: { value: 12, at: now },
          happy: { value: 900, at: now },
          life: { value: 1_050, at: now },
        },
      }),
      ({ level }, world) => {
        // Life starts full because this formula equals the maximum in `getBar`; change both
        // together.
        const at = world.nowSeconds();
        return {
          energy: { value: 50, at },
          nerve: { value: 8, at },
          happy: { value: 100, at },
          life: { value: 100 + level * 25, at },
        };
      },
    ),
    cooldowns: createInitialValueGetterByOwnerName(
      (now) => ({
        MaraQuill: { drug: now + 95 * minuteSeconds, medical: 0, booster: now + 7 * hourSeconds },
        OdetteMarsh: { drug: 0, medical: now + 3 * hourSeconds, booster: 0 },
      }),
      () => ({ drug: 0, medical: 0, booster: 0 }),
    ),
  },
  v1Selections: {
    user: {
      bars(call) {
        const { world } = call;
        const player = requireOwnPlayer(call);
        const faction = world.getFaction(player.faction);
        // Without a faction the response still has a chain, with zeros and a neutral modifier of
        // 1.
        const { current, max, timeout, modifier, cooldown } = faction
          ? getChain(world, faction)
          : { current: 0, max: 0, timeout: 0, modifier: 1, cooldown: 0 };
        return {
          server_time: world.nowSeconds(),
          happy: getBar(world, player, "happy"),
          life: getBar(world, player, "life"),
          energy: getBar(world, player, "energy"),
          nerve: getBar(world, player, "nerve"),
          chain: { current, maximum: max, timeout, modifier, cooldown },
        };
      },
      cooldowns(call) {
        const getRemainingSeconds = (name: CooldownName) =>
          getCooldownSeconds(call.world, requireOwnPlayer(call), name);
        return {
          cooldowns: {
            drug: getRemainingSeconds("drug"),
            medical: getRemainingSeconds("medical"),
            booster: getRemainingSeconds("booster"),
          },
        };
      },
    },
  },
  // Other players' views get no icons from here, which keeps bars and cooldowns private.
  getPlayerStatusIcons(world, player, isOwnPlayer) {
    if (!isOwnPlayer) return [];
    const icons: StatusIcon[] = [];
    const { current, maximum } = getBar(world, player, "life");
    if (current <= maximum / 4) icons.push({ id: 12, title: "Low Life", description: "You should see a doctor" });
    for (const [name, title, firstIconId, minSecondsPerIcon] of cooldownIconRules) {
      const remainingSeconds = getCooldownSeconds(world, player, name);
      // Counts the thresholds reached, so each cooldown covers five consecutive ids. A drug
      // cooldown with 95 minutes left has passed 10 minutes and one hour, giving 49 + 2 = 51. A
      // fifth threshold would run into the next cooldown's ids for booster and medical.
      const id = firstIconId + minSecondsPerIcon.filter((minSeconds) => remainingSeconds >= minSeconds).length;
      if (remainingSeconds)
        icons.push({
          id,
          title,
          description: formatIconDuration(remainingSeconds),
          until: world.nowSeconds() + remainingSeconds,
        });
    }
    return icons;
  },
  playerPropertySetters: barAndCooldownSetters,
};
