/*
 * Turns requests of a player into changes of the world, in one pattern: checks first, then the
 * cost, then the outcome. A refusal is an ordinary returned sentence, given before the deed has
 * written anything, so callers need no error handling for it. Time, bars and status are read
 * through the world, while wallets, items and plights are changed on the player directly.
 */
import { type Item, uses } from "./items.ts";
import { between, chance, countries, home, minute } from "./tables.ts";
import { escapeHtml, money } from "./texts.ts";
import type { Player, World } from "./world.ts";

/** What players do on the website. Each deed changes the world and returns what the page says about it. */

const whyNot = (world: World, player: Player): string | undefined => {
  // Undefined means that the player is free to act. Otherwise the callers return this sentence as
  // it stands.
  const { state } = world.status(player);
  return state === "Okay" ? undefined : `You can't do that now: ${world.status(player).description}.`;
};

/**
 * The names serve as fields of the player and as words in the reply, and the literal types let
 * train write to the field it has found.
 */
export const gymStats = ["strength", "defense", "speed", "dexterity"] as const;

/**
 * Spends energy in fives and keeps the rest: 87 energy and 10,000 strength make 17 times, a gain
 * of 17 * (5 + 5) = 170, and 2 energy left. The gain uses the stat as it was before the session.
 */
export function train(world: World, player: Player, stat: string): string {
  // Looking the text up in the list keeps a request from raising another field, such as level.
  const name = gymStats.find((one) => one === stat);
  if (!name) return "There is no such machine.";
  const reason = whyNot(world, player);
  if (reason) return reason;
  const energy = world.bar(player, "energy").current;
  if (energy < 5) return "You are too tired to train.";
  const times = Math.floor(energy / 5);
  const gain = Math.round(times * (5 + player[name] / 2_000));
  player[name] += gain;
  world.setBar(player, "energy", energy % 5);
  return `You trained ${times} times and gained ${gain.toLocaleString("en-US")} ${name}.`;
}

/** Name, nerve, most money. */
export const crimes = [
  ["Look for coins behind the clock tower", 2, 400],
  ["Swap the price tags in the toy shop", 4, 2_500],
  ["Sell a tourist the harbour bridge", 8, 20_000],
] as const;

/**
 * The nerve is spent and the crime counted even if the player is caught.
 */
export function commitCrime(world: World, player: Player, which: number): string {
  const crime = crimes[which];
  if (!crime) return "There is no such crime.";
  const reason = whyNot(world, player);
  if (reason) return reason;
  const [, cost, most] = crime;
  const nerve = world.bar(player, "nerve").current;
  if (nerve < cost) return "You don't dare.";
  world.setBar(player, "nerve", nerve - cost);
  // Counted before the draws, so that each attempt has a key of its own.
  player.crimes++;
  const luck = chance("crime", player.id, player.crimes);
  // One draw decides both things: below 0.1 means jail, and anything else is the share of the most
  // money. A draw of 0.5 on the third crime pays 10,000, and no success pays less than about a
  // tenth.
  if (luck < 0.1) {
    const until = world.now() + between(5, 40, "term", player.id, player.crimes) * minute;
    player.plight = { ...world.plight(player), jail: { until, details: "Caught in the act" } };
    return "Somebody was watching. You are in jail.";
  }
  const loot = Math.round(most * luck);
  player.money.wallet += loot;
  return `That went well: ${money(loot)}.`;
}

/**
 * A player abroad can only fly home, and pays nothing for it.
 */
export function fly(world: World, player: Player, to: string): string {
  const from = world.place(player);
  const away = world.status(player).state === "Abroad";
  if (!away) {
    const reason = whyNot(world, player);
    if (reason) return reason;
  }
  // The way home uses the row of the country being left, so it takes as long as the way out.
  const flight = countries.find(([name]) => name === (away ? from : to));
  if (!flight || (away && to !== home)) return "Nobody flies there.";
  const [, , minutes, price] = flight;
  if (!away) {
    if (player.money.wallet < price) return "You can't pay for the flight.";
    player.money.wallet -= price;
  }
  // Replaces the whole plight, so nothing of an earlier one remains during the flight.
  player.plight = { flight: { from, to, departed: world.now(), arrives: world.now() + minutes * minute } };
  return `You are on your way to ${to}.`;
}

/**
 * Has no check of the player's state, so that medical items work in hospital.
 */
export function useItem(world: World, player: Player, item: Item | undefined): string {
  const use = item && uses[item.type];
  if (!use || !player.items[item.id]) return "You can't use that.";
  // Only drugs must wait for their cooldown. The others add up: 60 minutes left and 30 more make
  // 90.
  if (world.cooldown(player, use.cooldown) > 0 && use.cooldown === "drug") return "Not so soon after the last one.";
  player.items[item.id]!--;
  // A count of zero is removed, so items lists only what the player has.
  if (!player.items[item.id]) delete player.items[item.id];
  const { current, maximum } = world.bar(player, use.bar);
  // Life stops at its maximum, but other bars may be set above theirs: 140 of 150 energy plus 50
  // asks for 190.
  world.setBar(player, use.bar, use.bar === "life" ? Math.min(maximum, current + use.amount) : current + use.amount);
  player.cooldowns[use.cooldown] = world.now() + world.cooldown(player, use.cooldown) + use.minutes * minute;
  const { hospital } = world.plight(player);
  if (use.bar === "life" && hospital) hospital.until -= 20 * minute;
  return `You used one ${item.name}.`;
}

/**
 * Settles the fight at once and then records it in the chain, the attack log, the target's events
 * and the loser's plight.
 */
export function attack(world: World, player: Player, target: Player): string {
  const reason = whyNot(world, player);
  if (reason) return reason;
  if (target === player) return "You can't attack yourself.";
  const { state, description } = world.status(target);
  if (state !== "Okay") return `${target.name} can't be attacked: ${description}.`;
  const energy = world.bar(player, "energy").current;
  if (energy < 25) return "You need 25 energy to attack.";
  world.setBar(player, "energy", energy - 25);

  const now = world.now();
  const odds = world.total(player) / world.total(target);
  // A draw from 0 to 1 moves the needed ratio of totals from 0.8 to 1.2, so equal players win with
  // a draw below 0.5.
  const won = odds > 0.8 + chance("fight", player.id, target.id, now) * 0.4;
  const faction = world.faction(player.faction);
  const { current, start } = faction ? world.chain(faction) : { current: 0, start: 0 };
  if (won && faction) {
    // A win within the timeout turns 27 hits into 28 and keeps the start. Otherwise a new chain
    // begins at 1.
    const goesOn = current > 0 && world.chain(faction).timeout > 0;
    faction.chain = { hits: goesOn ? current + 1 : 1, start: goesOn ? start : now, last: now, pace: 0, partyEnds: 0 };
  }
  const war = world.wars().find(({ sides, start: begins, end }) => {
    const ids = sides.map((side) => side.faction.id);
    return begins <= now && !end && ids.includes(player.faction) && ids.includes(target.faction);
  });
  // The fair fight value is kept between 1 and 3: odds of 2 give 1.5, and odds of 0.4 give 3
  // instead of 3.5.
  world.state.attacks.push({
    id: world.newId(),
    started: now,
    ended: now,
    attacker: player.id,
    defender: target.id,
    result: won ? "Hospitalized" : "Lost",
    stealthed: false,
    chain: won && faction ? current + 1 : 0,
    war: war !== undefined,
    fairFight: Math.round(Math.min(3, Math.max(1, 1 + 1 / odds)) * 100) / 100,
    abroad: false,
  });
  // The name is escaped because events are HTML. The returned sentences use the plain name.
  const link = `<a href="/profiles.php?XID=${player.id}">${escapeHtml(player.name)}</a>`;
  world.tell(target, won ? `${link} attacked and hospitalized you` : `${link} attacked you and lost`);
  const loser = won ? target : player;
  const winner = won ? player : target;
  const details = `Hospitalized by <a href="/profiles.php?XID=${winner.id}">${escapeHtml(winner.name)}</a>`;
  // The loser is taken to hospital whichever side that is, and any earlier plight is replaced.
  // Passing is set for players without a key.
  loser.plight = { hospital: { until: now + 45 * minute, place: home, details }, passing: !loser.key };
  return won ? `You won. ${target.name} needs a doctor.` : `You lost against ${target.name}.`;
}
