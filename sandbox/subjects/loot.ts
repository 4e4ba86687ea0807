import { npcNames } from "../../src/config/npc_names.ts";
import { lootLevelAt } from "../../src/services/loot_levels.ts";
import { between } from "../chance.ts";
import type { Player } from "../state.ts";
import type { Subject } from "../subject.ts";
import { hour, minute } from "../times.ts";
import type { World } from "../world.ts";

/** Those who are beaten together, in this order. */
const planned = [19, 15, 4];
/** Somebody beats these, too, whenever they like. */
const others = [20, 21];
const watched = [4, 15, 19, 20, 21];

/** Long enough for a boss to leave hospital and reach the last level. */
const round = 10 * hour;
const attackSeconds = 10 * minute;
/** After an attack nobody plans the next one yet. */
const restSeconds = 30 * minute;

const romans = ["I", "II", "III", "IV", "V"];

export interface Defeat {
  n: number;
  at: number;
  until: number;
}

/** When a boss was last put into hospital, if it was not by a player's own hand. */
export function lastDefeat(world: World, { id }: Player): Defeat {
  const offset = others.includes(id) ? between(0, round, "boss", id) : (planned.indexOf(id) + 1) * 2 * minute;
  const n = Math.floor((world.now() - offset) / round);
  const at = n * round + offset;
  return { n, at, until: at + between(30, 120, "ward", id, n) * minute };
}

const releaseOf = (world: World, boss: Player) =>
  Math.max(lastDefeat(world, boss).until, boss.plight?.hospital?.until ?? 0);

/** What the game says of a boss who is up and about; nothing of anybody else. */
export function lootDetails(world: World, player: Player): string {
  const level = world.isBoss(player) ? lootLevelAt(releaseOf(world, player), world.clock.now()) : 0;
  return level > 0 ? `Loot level ${romans[level - 1]}` : "";
}

const releases = (world: World) => watched.map((id) => [String(id), releaseOf(world, world.player(id)!)] as const);

/** What the app's cloud knows of the bosses. */
export const lootTold = (world: World) => ({
  npcs: watched.join(", "),
  hospital: Object.fromEntries(releases(world)),
  lootRangersActive: true,
});

/** When the players who attack together will do so next. */
function schedule(world: World) {
  const now = world.now();
  const since = now % round;
  const isAttack = since < attackSeconds;
  const rests = !isAttack && since < attackSeconds + restSeconds;
  return {
    time: {
      clear: isAttack || rests ? 0 : now - since + round,
      current: now,
      attack: isAttack,
      reason: rests ? "everybody has been patched up" : null,
    },
    npcs: Object.fromEntries(
      releases(world).map(([id, out]) => [
        id,
        { name: npcNames[id]!, hosp_out: out, clear: planned.includes(Number(id)) },
      ]),
    ),
    order: planned,
  };
}

/** Bosses who are beaten for what they carry: the longer they have been out of hospital, the more. */
export const loot: Subject = {
  services: { loot: ({ world, path }) => (path === "/loot" ? { body: schedule(world) } : undefined) },
};
