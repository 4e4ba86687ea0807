/*
 * Answers requests to a community site about battle stats, nerve and targets. One handler goes
 * through the paths in a fixed order: awards and foreign stocks are passed on to their own
 * subjects, and the import of targets is handled before the player is looked up, because it has
 * its key in the body instead of the query. The saved targets are the only state declared here;
 * spied stats, estimates and nerve are put together on request.
 */
import { getNamedPlayersAndRivals } from "../population.ts";
import { getSeededRandomNumber, seededInteger } from "../seeded_random.ts";
import type { ServiceCall, ServiceResponse } from "../services.ts";
import { getTotalWithSpyTime, listOtherFactionsSpiedStats, type SpiedStats } from "../spied_stats.ts";
import type { Player } from "../state.ts";
import type { Subject } from "../subject.ts";
import { daySeconds } from "../times.ts";
import type { World } from "../world.ts";
import { handleOvikAwardsRequest } from "./awards.ts";
import { getNaturalMaxNerve } from "./bars.ts";
import { getMemberPlayers } from "./factions.ts";
import { handleOvikForeignStocksRequest } from "./foreign_stocks.ts";
import { getTotalStats } from "./gym.ts";

/**
 * Flattens the spied stats into one object with two keys for each stat: its value and its time,
 * such as `total` and `total_timestamp`. A stat that nobody has spied on gets -1 and null.
 */
function createSpyJson(world: World, spiedStats: SpiedStats) {
  const { player, valuesWithSpyTimes } = spiedStats;
  // The total joins the stats here so that it gets the same two keys as they do.
  const valuesWithTotal = { ...valuesWithSpyTimes, total: getTotalWithSpyTime(spiedStats) };
  const entries = Object.entries(valuesWithTotal);
  // `update` is the latest of all times. The extra 0 covers a player about whom nothing is known.
  return Object.fromEntries([
    ...entries.map(([stat, seen]) => [stat, seen?.value ?? -1]),
    ...entries.map(([stat, seen]) => [`${stat}_timestamp`, seen?.at ?? null]),
    ["update", Math.max(0, ...entries.map(([, seen]) => seen?.at ?? 0))],
    ["target_name", player.name],
    ["target_id", String(player.id)],
    ["target_faction_name", world.getFaction(player.faction)?.name ?? ""],
    ["target_faction_id", player.faction],
  ]);
}

/** Returns the site's estimate of a player's battle stats, which is never exact. */
function createStatsEstimateJson(world: World, player: Player) {
  // A random number from 0 to 1 gives a factor between 0.75 and 1.25: real stats of 1,000,000 with
  // 0.2 become 850,000. The seed is the player's id, so the factor stays the same, and the
  // estimate only moves when the real stats do.
  const estimatedTotal = Math.round(getTotalStats(player) * (0.75 + getSeededRandomNumber("ovik", player.id) / 2));
  // The score is twice the root of the estimate, so 1,000,000 gives 2,000. The age in days is
  // seeded too, which means that the timestamp moves along with the clock and the estimate never
  // gets older.
  return {
    total: estimatedTotal,
    score: Math.round(2 * Math.sqrt(estimatedTotal)),
    type: player.level > 50 ? "balanced" : "skewed",
    skewness: seededInteger(2, 60, "skewness", player.id),
    timestamp: world.nowSeconds() - seededInteger(0, 40, "estimated", player.id) * daySeconds,
    version: 1,
  };
}

/** Returns the natural nerve of a faction member as the site's API does. Some members don't share theirs. */
function createNaturalNerveJson(world: World, player: Player) {
  // Members whose id is divisible by 5 don't share. Their nerve is then sent as 0, so `nnb` only
  // means something together with `nnb_share`.
  const isSharing = player.id % 5 !== 0;
  return {
    id: player.id,
    name: player.name,
    nnb_share: Number(isSharing),
    nnb: isSharing ? getNaturalMaxNerve(world, player) : 0,
  };
}

/**
 * Paths for spies, members and stats use this nested form with status 400, whereas the paths for
 * targets answer an unknown key with a plain text and 404.
 */
const createErrorResponse = (error: string): ServiceResponse => ({ status: 400, body: { error: { error, code: 1 } } });

declare module "../state.ts" {
  interface Player {
    /** The player's targets on the site, each with a note and a colour, by target id. */
    ovikTargets: Record<string, TargetNote>;
  }
}

interface TargetNote {
  note: string;
  color: number;
}
const unknownPlayerError: ServiceResponse = { status: 404, body: { error: "Player not found" } };

function createSavedTargetsResponse(world: World, player: Player | undefined): ServiceResponse {
  if (!player) return unknownPlayerError;
  // Names aren't saved with the targets but looked up for each export, and an id that no player
  // has gets an empty name.
  const namedTargets = Object.entries(player.ovikTargets).map(
    ([id, targetNote]) => [id, { name: world.getPlayer(Number(id))?.name ?? "", ...targetNote }] as const,
  );
  return { body: { targets: new Map(namedTargets) } };
}

/** Adds targets and updates notes and colours. Targets are never removed. */
function saveTargetsFromApp(world: World, body: string): ServiceResponse {
  const { key, targets } = JSON.parse(body) as { key: string; targets: Record<string, TargetNote> };
  const player = world.getPlayerByKey(key);
  if (!player) return unknownPlayerError;
  // This has to be counted before the targets are merged, because afterwards each sent id would be
  // found and the count would be 0.
  const addedCount = Object.keys(targets).filter((id) => !(id in player.ovikTargets)).length;
  // A sent target replaces the whole note of the same id, while saved targets that weren't sent
  // stay as they are.
  Object.assign(player.ovikTargets, targets);
  world.save();
  return { body: { message: addedCount ? `You added ${addedCount} targets` : "No new targets added" } };
}

/** Responds as the community site "Ovik", which shares spied stats, estimates and lists of targets. */
function handleOvikRequest(call: ServiceCall): ServiceResponse | undefined {
  const { world, method, path, query, bodyText } = call;
  const awardsResponse = handleOvikAwardsRequest(call);
  if (awardsResponse) return awardsResponse;
  if (path.startsWith("/api/v1/travel/")) return handleOvikForeignStocksRequest(call);
  if (path === "/api/v1/targets/import/" && method === "POST") return saveTargetsFromApp(world, bodyText);
  // The player can be undefined here. Each branch below checks this for itself, because the start
  // page and unknown paths are answered without a key.
  const player = world.getPlayerByKey(query.get("key") ?? "");
  if (path === "/api/v1/targets/export/") return createSavedTargetsResponse(world, player);
  if (path === "/api/v1/spies/") {
    if (!player) return createErrorResponse("This key is unknown here");
    const spies = listOtherFactionsSpiedStats(world, player, "ovik").map(
      (one) => [String(one.player.id), createSpyJson(world, one)] as const,
    );
    return { body: { spies: new Map(spies) } };
  }
  if (path === "/api/v1/faction/members/") {
    if (!player) return createErrorResponse("This key is unknown here");
    const members = getMemberPlayers(world, player.faction).map(
      (one) => [String(one.id), createNaturalNerveJson(world, one)] as const,
    );
    return { body: { members: new Map(members), timestamp: world.nowSeconds() } };
  }
  // The id is undefined if the path has another form, so the next line also handles all paths that
  // weren't recognized.
  const id = /^\/api\/v1\/bs\/(\d+)\/$/.exec(path)?.[1];
  if (!id) return path === "/" ? { body: { site: "Ovik" } } : undefined;
  if (!player) return createErrorResponse("This key is unknown here");
  const requestedPlayer = world.getPlayer(Number(id));
  // An id without a player gives an error inside the body, with no error status.
  return {
    body: requestedPlayer ? { [id]: createStatsEstimateJson(world, requestedPlayer) } : { error: "Nobody has this id" },
  };
}

export const ovikSubject: Subject = {
  initialPlayerValueGetters: {
    ovikTargets: (player, world) => {
      const { mara, rivals, foe } = getNamedPlayersAndRivals(world);
      // Compares the objects themselves, so it only works if both come from the same state.
      if (player !== mara) return {};
      // The foe comes first, followed by the last six rivals at most. Notes alternate and colours
      // go round from 0 to 3: the third target (n = 2) gets "Easy" and colour 2, the sixth (n = 5)
      // an empty note and colour 1.
      const initialTargets = [foe, ...rivals.slice(-6)].map(({ id }, n) => [
        id,
        { note: n % 2 ? "" : "Easy", color: n % 4 },
      ]);
      return Object.fromEntries(initialTargets);
    },
  },
  outsideServiceHandlersByName: { ovik: handleOvikRequest },
};
