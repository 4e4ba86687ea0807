import { permanentNpcNames } from "../src/config/npc_names.ts";
import { seededInteger } from "./seeded_random.ts";
import type { Faction, Player } from "./state.ts";
import type { World } from "./world.ts";

/** The players and factions of a new world. The files in `subjects/` add all other data. */

const initialFactionsAndMemberCounts: [Pick<Faction, "id" | "name" | "tag">, members: number][] = [
  [{ id: 41_207, name: "Harbour Lanterns", tag: "GLOW" }, 50],
  [{ id: 9_533, name: "Fox & Thistle", tag: "F&T" }, 48],
  [{ id: 27_010, name: "The Late Shift", tag: "LATE" }, 4],
  [{ id: 50_118, name: "Umbrella Society", tag: "" }, 4],
];
const [lanternsFactionId, thistleFactionId] = [41_207, 9_533];
/**
 * Members of the first two factions, which are at war with each other. Larger than in the other factions, to test long
 * lists.
 */
const membersPerWarringFaction = 100;

/** Players that can be signed in to: name, level, faction. The app offers the first one. */
const playablePlayers: [string, number, number][] = [
  ["MaraQuill", 38, lanternsFactionId],
  ["TobiasFenn", 61, thistleFactionId],
  ["OdetteMarsh", 17, lanternsFactionId],
  ["PietNovice", 1, 0],
  ["InesCalloway", 84, lanternsFactionId],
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

type NewPlayer = Pick<Player, "id" | "name" | "key" | "level" | "faction">;

/** Returns an id for the nth player. Ids are in no particular order, as in the real game. */
const getNthPlayerId = (n: number) => 2_400_000 + ((n * 7_919) % 99_991);

/** Returns the nth player of the world, who can't be signed in to. */
export function createNthSimulatedPlayer(number: number, factionId = 0): NewPlayer {
  const id = getNthPlayerId(number);
  const lastName = lastNames[Math.floor(number / firstNames.length) % lastNames.length]!;
  const nameNumber = Math.floor(number / firstNames.length / lastNames.length);
  const name = `${firstNames[number % firstNames.length]}${lastName}${nameNumber > 0 ? nameNumber + 1 : ""}`;
  return { id, name, key: "", level: seededInteger(5, 95, "level", id), faction: factionId };
}

/** Returns the non-player characters. */
export const createNpcs = (): NewPlayer[] =>
  Object.entries(permanentNpcNames).map(([id, name]) => ({ id: Number(id), name, key: "", level: 100, faction: 0 }));

export function createPlayersAndFactions(): { players: NewPlayer[]; factions: Pick<Faction, "id" | "name" | "tag">[] } {
  const players: NewPlayer[] = playablePlayers.map(([name, level, faction], n) => ({
    id: getNthPlayerId(n + 1),
    name,
    key: `KuvoLocalPlayer${n + 1}`,
    level,
    faction,
  }));
  for (const [{ id: faction }, members] of initialFactionsAndMemberCounts) {
    for (let n = players.filter((player) => player.faction === faction).length; n < members; n++) {
      players.push(createNthSimulatedPlayer(players.length + 1, faction));
    }
  }
  for (const faction of [lanternsFactionId, thistleFactionId]) {
    const members = players.filter((player) => player.faction === faction).length;
    for (let n = members; n < membersPerWarringFaction; n++)
      players.push(createNthSimulatedPlayer(players.length + 1, faction));
  }
  // Copies the factions, because each world adds its own fields to them.
  return { players, factions: initialFactionsAndMemberCounts.map(([faction]) => ({ ...faction })) };
}

/**
 * Returns the players about whom a new world tells its stories, such as past attacks: those as whom one can sign in,
 * the members of Mara's faction (`friends`) and of the faction at war with it (`rivals`), and one of the latter
 * (`foe`).
 */
export function getNamedPlayersAndRivals({ state: { players } }: World) {
  const [mara, tobias, odette, piet, ines] = players as [Player, Player, Player, Player, Player];
  const factionMates = players.filter(({ faction }) => faction === mara.faction);
  const opponents = players.filter(({ faction }) => faction === tobias.faction);
  return { mara, tobias, odette, piet, ines, friends: factionMates, rivals: opponents, foe: opponents[3]! };
}
