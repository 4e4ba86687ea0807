/*
 * Answers API requests for battle stats, spied stats and faction members' natural nerve. The
 * handler splits the path into version, key and endpoint, finds the player by the key, and then
 * picks the response for that pair of version and endpoint. The stat history is calculated from
 * the player's present stats at each request, so nothing is recorded here.
 */
import type { ServiceCall, ServiceResponse } from "../services.ts";
import { getTotalWithSpyTime, listOtherFactionsSpiedStats } from "../spied_stats.ts";
import type { Player } from "../state.ts";
import type { Subject } from "../subject.ts";
import { daySeconds } from "../times.ts";
import type { World } from "../world.ts";
import { getNaturalMaxNerve } from "./bars.ts";
import { getMemberPlayers } from "./factions.ts";
import { getTotalStats } from "./gym.ts";

const historyValueCount = 60;

/** Returns the history of a player's battle stats: 60 values, nine days apart. */
function getBattleStatsHistory(world: World, player: Player) {
  // Scales today's value along a curve that ends at exactly that value for the last n. A higher
  // pace means a slower start: halfway, at n = 29, a stat of 1,000 gives 379 with pace 1.4 but 574
  // with pace 0.8.
  const getValueAt = (value: number, n: number, pace: number) =>
    Math.round(value * ((n + 1) / historyValueCount) ** pace);
  return Array.from({ length: historyValueCount }, (_, n) => {
    const strength = getValueAt(player.strength, n, 1.4);
    const defense = getValueAt(player.defense, n, 1.1);
    const speed = getValueAt(player.speed, n, 1.8);
    const dexterity = getValueAt(player.dexterity, n, 0.8);
    // The last value is one day old and each earlier one nine days older, so the first lies 532
    // days back.
    const timestamp = world.nowSeconds() - daySeconds - (historyValueCount - 1 - n) * 9 * daySeconds;
    // Adding the rounded values makes the total match the four stats shown beside it.
    return { strength, defense, speed, dexterity, total: strength + defense + speed + dexterity, timestamp };
  });
}

/**
 * Returns the user's battle stats and those that spies have found out about others. Unknown stats are 0, and each spied
 * player has one time for all stats.
 */
function createSpiesResponse(world: World, player: Player) {
  const { strength, speed, defense, dexterity } = player;
  const spyRecords = listOtherFactionsSpiedStats(world, player, "zendrastats").map((one) => {
    // The total joins the stats as one more entry, so its value and time are handled like theirs
    // below.
    const statEntries = Object.entries({ ...one.valuesWithSpyTimes, total: getTotalWithSpyTime(one) });
    return {
      ...Object.fromEntries(statEntries.map(([stat, seen]) => [stat, seen?.value ?? 0])),
      timestamp: Math.max(0, ...statEntries.map(([, seen]) => seen?.at ?? 0)),
      player_name: one.player.name,
      player_id: String(one.player.id),
      player_level: one.player.level,
      player_faction: world.getFaction(one.player.faction)?.name ?? "",
    };
  });
  const user = { strength, speed, defense, dexterity, total: getTotalStats(player) };
  return { status: true, message: `${spyRecords.length} spies`, user, spies: spyRecords };
}

/** Responds as the community site "Zendra Stats", which records players' battle stats. */
function handleZendraStatsRequest({ world, path }: ServiceCall): ServiceResponse | undefined {
  if (path === "/") return { body: { site: "Zendra Stats" } };
  // A path that doesn't match leaves version undefined, which the checks below use to tell it from
  // a wrong key.
  const [, version, key = "", endpoint] =
    /^\/api\/(v\d)\/([^/]+)\/(battlestats\/\w+|faction\/(?:spies|crimes))$/.exec(path) ?? [];
  const player = world.getPlayerByKey(decodeURIComponent(key));
  // Only a well-formed API path with an unknown key gets the 404 response; other paths without a
  // player return undefined.
  if (version && !player) return { status: 404, body: { status: false, message: "ERROR: User not found." } };
  if (!player) return undefined;
  if (version === "v1" && endpoint === "faction/spies") return { body: createSpiesResponse(world, player) };
  if (version === "v1" && endpoint === "battlestats/graph") {
    return { body: { status: true, message: "", share_hof: 0, data: getBattleStatsHistory(world, player) } };
  }
  if (version === "v2" && endpoint === "faction/crimes") {
    const members = getMemberPlayers(world, player.faction).map(
      (one) =>
        [String(one.id), { name: one.name, natural_nerve: getNaturalMaxNerve(world, one), verified: 1 }] as const,
    );
    return { body: { status: true, message: "", members: new Map(members) } };
  }
  // Known endpoints under the wrong version, such as v1 with faction/crimes, also end here without
  // a response.
  if (version !== "v2" || endpoint !== "battlestats/record") return undefined;
  const message = `Recorded for ${player.name}: ${getTotalStats(player).toLocaleString("en-US")} in total.`;
  // The deltas are fixed and don't depend on the player; only the message carries the real total.
  return { body: { age: "1 day", status: true, message, deltaStrength: 120, deltaDefense: 80, deltaDexterity: 0 } };
}

export const zendraStatsSubject: Subject = { outsideServiceHandlersByName: { zendrastats: handleZendraStatsRequest } };
