import { npcNames } from "../src/config/npc_names.ts";
import { between } from "./chance.ts";
import type { Faction, Player } from "./state.ts";
import type { World } from "./world.ts";

/** Who lives in a new world. Everything else about them comes from the subjects. */

const factions: [Pick<Faction, "id" | "name" | "tag">, members: number][] = [
  [{ id: 41_207, name: "Harbour Lanterns", tag: "GLOW" }, 50],
  [{ id: 9_533, name: "Fox & Thistle", tag: "F&T" }, 48],
  [{ id: 27_010, name: "The Late Shift", tag: "LATE" }, 4],
  [{ id: 50_118, name: "Umbrella Society", tag: "" }, 4],
];
const [lanterns, thistle] = [41_207, 9_533];
/** The first two are at war with each other, which takes more than those whom the stories tell of. */
const warriors = 100;

/** The players that somebody plays: name, level, faction. The first one is the one that the app offers. */
const played: [string, number, number][] = [
  ["MaraQuill", 38, lanterns],
  ["TobiasFenn", 61, thistle],
  ["OdetteMarsh", 17, lanterns],
  ["PietNovice", 1, 0],
  ["InesCalloway", 84, lanterns],
];

const firstNames = ["Quiet", "Rusty", "Velvet", "Lucky", "Foggy", "Copper", "Midnight", "Salty", "Paper", "Nimble"];
const lastNames = [
  "Otter",
  "Magpie",
  "Badger",
  "Lantern",
  "Teapot",
  "Compass",
  "Heron",
  "Mitten",
  "Walnut",
  "Trombone",
  "Ferret",
];

type Newcomer = Pick<Player, "id" | "name" | "key" | "level" | "faction">;

/** Ids are not in the order of anything else, as in a grown game. */
const idOf = (n: number) => 2_400_000 + ((n * 7_919) % 99_991);

/** The so many-th player of the world, whom nobody plays. */
export function stranger(number: number, faction = 0): Newcomer {
  const id = idOf(number);
  const last = lastNames[Math.floor(number / firstNames.length) % lastNames.length]!;
  const round = Math.floor(number / firstNames.length / lastNames.length);
  const name = `${firstNames[number % firstNames.length]}${last}${round > 0 ? round + 1 : ""}`;
  return { id, name, key: "", level: between(5, 95, "level", id), faction };
}

/** Those whom the game itself plays. */
export const bosses = (): Newcomer[] =>
  Object.entries(npcNames).map(([id, name]) => ({ id: Number(id), name, key: "", level: 100, faction: 0 }));

export function newcomers(): { players: Newcomer[]; factions: Pick<Faction, "id" | "name" | "tag">[] } {
  const players: Newcomer[] = played.map(([name, level, faction], n) => ({
    id: idOf(n + 1),
    name,
    key: `KuvoLocalPlayer${n + 1}`,
    level,
    faction,
  }));
  for (const [{ id: faction }, members] of factions) {
    for (let n = players.filter((player) => player.faction === faction).length; n < members; n++) {
      players.push(stranger(players.length + 1, faction));
    }
  }
  for (const faction of [lanterns, thistle]) {
    const members = players.filter((player) => player.faction === faction).length;
    for (let n = members; n < warriors; n++) players.push(stranger(players.length + 1, faction));
  }
  // Each world adds to its own.
  return { players, factions: factions.map(([faction]) => ({ ...faction })) };
}

/** Those whom the first stories are about. */
export function castOf({ state: { players } }: World) {
  const [mara, tobias, odette, piet, ines] = players as [Player, Player, Player, Player, Player];
  const friends = players.filter(({ faction }) => faction === mara.faction);
  const rivals = players.filter(({ faction }) => faction === tobias.faction);
  return { mara, tobias, odette, piet, ines, friends, rivals, foe: rivals[3]! };
}
