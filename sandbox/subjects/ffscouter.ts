/*
 * Imitates the FF Scouter service: registration of keys, estimates of battle stats, a search for
 * targets, activity and current flights. `handleFFScouterRequest` receives each request, answers
 * what needs no registration first, then demands a registered key and passes the call on by
 * endpoint. The made-up values are seeded with labels and ids, so repeated requests agree although
 * only keys and registration attempts are stored. Changing a label or the parts of a seed changes
 * the made-up data.
 */
import type { JsonWritable } from "../../src/utils/exact_json.ts";
import { getSeededRandomNumber, seededInteger } from "../seeded_random.ts";
import type { ServiceCall, ServiceResponse } from "../services.ts";
import type { Player } from "../state.ts";
import type { ApiResponse, Subject } from "../subject.ts";
import { daySeconds, hourSeconds, minuteSeconds } from "../times.ts";
import type { World } from "../world.ts";
import { getTotalStats, statNames } from "./gym.ts";
import { getLastAction, getStatus, getStatusCauses } from "./status.ts";

declare module "../state.ts" {
  interface LocalGameState {
    /** API keys registered with the FF Scouter service, and the times of recent attempts to register. */
    scouted: { keys: string[]; attempts: number[] };
  }
}

/**
 * Chooses the unit by size: 2,345,678,901 becomes "2.35b", 4,560,000 becomes "4.6m" and 12,001
 * becomes "13k". Thousands are rounded up, so a small total above 0 still shows as 1k.
 */
const formatShortStats = (total: number) =>
  total >= 1e9
    ? `${(total / 1e9).toFixed(2)}b`
    : total >= 1e6
      ? `${(total / 1e6).toFixed(1)}m`
      : `${Math.ceil(total / 1e3)}k`;

/** Returns the service's estimate of a player's battle stats. It is never exact, and missing for some players. */
function createStatsEstimateJson(world: World, me: Player, player: Player | undefined, id: number) {
  // The draw depends on the id alone, so the same players, about 6%, stay without an estimate in
  // every request. Ids that belong to nobody get the same nulls.
  if (!player || getSeededRandomNumber("unscouted", id) < 0.06) {
    return { player_id: id, fair_fight: null, bs_estimate: null, bs_estimate_human: null, last_updated: null };
  }
  // The factor lies between 0.85 and 1.15 and is fixed for each player. A draw of 0.2 gives 0.91,
  // so a total of 1,000,000 is estimated as 910,000.
  const estimatedStats = Math.round(getTotalStats(player) * (0.85 + 0.3 * getSeededRandomNumber("scouted", id)));
  // Up to 960 hours, or 40 days, before now. The age stays the same while the clock runs on.
  const updatedAt = world.nowSeconds() - seededInteger(1, 40 * 24, "scouted", id) * hourSeconds;
  const hasDistribution = getSeededRandomNumber("distribution", id) < 0.5;
  // Copied first, because `sort` works in place and `statNames` is shared with other code. The
  // strongest stat comes first and the weakest is at index 3.
  const sortedStatNames = [...statNames].sort((one, other) => player[other] - player[one]);
  // Fair fight grows with the square root of the ratio of the totals. An equal opponent gives 1 +
  // 8/3 = 3.67, one with a quarter of the stats gives 2.33, and the cap of 5 is reached at 2.25
  // times the caller's total. The percentages come from the real stats, not from the estimate, and
  // have one decimal.
  return {
    player_id: id,
    fair_fight: Math.round(Math.min(5, 1 + (8 / 3) * Math.sqrt(estimatedStats / getTotalStats(me))) * 100) / 100,
    bs_estimate: estimatedStats,
    bs_estimate_human: formatShortStats(estimatedStats),
    last_updated: updatedAt,
    bss_public: Math.round(2 * Math.sqrt(estimatedStats)),
    source: "bss",
    distribution: hasDistribution
      ? {
          last_updated: updatedAt,
          distribution_human: `Mostly ${sortedStatNames[0]}, little ${sortedStatNames[3]}`,
          stats_percentage: Object.fromEntries(
            statNames.map((stat) => [stat, Math.round((player[stat] / getTotalStats(player)) * 1000) / 10]),
          ),
        }
      : null,
  };
}

/** Returns the probability that a player is online at this time. Most have regular hours, some never play. */
function getOnlineProbability(id: number, time: number): number {
  // Returns before the minimum of 0.04 below can apply, so about a tenth of the players are never
  // online.
  if (getSeededRandomNumber("idle", id) < 0.1) return 0;
  const hoursApart = Math.abs((time % daySeconds) / hourSeconds - seededInteger(0, 23, "awake", id));
  // Hours form a circle, so the shorter way round counts: 23 and 1 differ by 22, but are 2 hours
  // apart, which gives 0.95 - 0.26 = 0.69. From 7 hours on, the minimum of 0.04 applies.
  return Math.max(0.04, 0.95 - 0.13 * Math.min(hoursApart, 24 - hoursApart));
}

/**
 * Serves both activity endpoints, told apart by the end of the path. Both compare the same draw
 * for id and time with the same probability, so a faction's count equals the sum of its members'
 * own scores for that bucket.
 */
function createPlayerOrFactionActivity({ world, path, query }: ServiceCall): ServiceResponse {
  const [start = 0, end = 0, length = 300] = ["start", "end", "bucket"].map((name) => Number(query.get(name)));
  const isAboutFaction = path.endsWith("/faction");
  const id = Number(query.get(isAboutFaction ? "faction_id" : "target"));
  const members = world.state.players.filter(({ faction }) => faction === id);
  const activityBuckets: ApiResponse[] = [];
  // Shorter buckets yield an empty list. With a length of 0 the loop would never advance.
  if (length >= 300) {
    // Buckets start at multiples of their length, so the first may begin before `start`: 1,000
    // with a length of 300 gives 900. The end is exclusive.
    for (let ts = start - (start % length); ts < end; ts += length) {
      if (isAboutFaction) {
        const activeMembers = members.filter(
          (member) => getSeededRandomNumber(member.id, ts) < getOnlineProbability(member.id, ts),
        ).length;
        // The divisor is at least 1, so a faction without members has a ratio of 0 instead of NaN.
        activityBuckets.push({
          ts,
          active_players: activeMembers,
          active_ratio: activeMembers / Math.max(1, members.length),
        });
      } else {
        activityBuckets.push({
          ts,
          activity_score: getSeededRandomNumber(id, ts) < getOnlineProbability(id, ts) ? 1 : 0,
        });
      }
    }
  }
  const activityMetadata = {
    subject_type: isAboutFaction ? "faction" : "player",
    subject_id: id,
    start,
    end,
    bucket_seconds: length,
    bucket_count: activityBuckets.length,
    truncated: false,
    ...(isAboutFaction && { member_count: members.length }),
  };
  return { body: { meta: activityMetadata, buckets: activityBuckets } };
}

function createPlayerCurrentFlightResponse({ world, query }: ServiceCall): ServiceResponse {
  const player = world.getPlayer(Number(query.get("target")));
  const currentFlight = player && getStatusCauses(world, player).flight;
  // Having a flight isn't enough, because `buyInForeignShop` finds one for players who are abroad
  // too. Only the status tells whether they are in the air.
  const isInAir = player && currentFlight && getStatus(world, player).state === "Traveling";
  // Call this only when `isInAir` holds, as it relies on there being a flight. With 2 and 4 the
  // range runs from 2 minutes before the arrival to 4 minutes after it.
  const getArrivalRange = (before: number, after: number) => ({
    earliest_arrival_time: currentFlight!.arrives - before * minuteSeconds,
    latest_arrival_time: currentFlight!.arrives + after * minuteSeconds,
  });
  return {
    body: {
      player_id: player?.id ?? null,
      current: isInAir
        ? {
            takeoff_time: currentFlight.departed,
            status_description: getStatus(world, player).description,
            ...getArrivalRange(2, 4),
            travel_method: "Private",
            book_likely_being_used: getSeededRandomNumber("book", player.id) < 0.3,
            approx_landing_time: currentFlight.arrives,
          }
        : null,
      recent_flights: [],
    },
  };
}

/**
 * Estimates every player, filters, sorts with the highest first and only then applies the limit,
 * so the limit keeps the top of the whole list.
 */
function createTargetsResponse({ world, query }: ServiceCall, me: Player): ServiceResponse {
  // Only a missing parameter gets the default; one that is sent empty counts as 0.
  const getNumber = (name: string, defaultValue: number) => Number(query.get(name) ?? defaultValue);
  const filterPreset = query.get("preset");
  const matchingTargets = world.state.players.flatMap((player) => {
    const estimate = createStatsEstimateJson(world, me, player, player.id);
    // A missing estimate counts as 0, which is below both default minimums, so such players appear
    // only if `minff` is lowered to 0 or less.
    const fairFight = estimate.fair_fight ?? 0;
    const isOnline = getLastAction(world, player).status !== "Offline";
    // The two flags are numbers. `inactiveonly` is on unless it is sent as 0, while `factionless`
    // has to be asked for.
    const matchesFilters =
      player !== me &&
      player.level >= getNumber("minlevel", 1) &&
      player.level <= getNumber("maxlevel", 100) &&
      fairFight >= getNumber("minff", filterPreset ? 1.5 : 1) &&
      fairFight <= getNumber("maxff", 3) &&
      !(getNumber("inactiveonly", 1) && isOnline) &&
      !(getNumber("factionless", 0) && player.faction);
    if (!matchesFilters) return [];
    const { source: _, distribution: __, last_updated: bss_public_timestamp, ...scores } = estimate;
    const { timestamp: last_action } = getLastAction(world, player);
    return [{ ...scores, name: player.name, level: player.level, bss_public_timestamp, last_action }];
  });
  matchingTargets.sort((one, other) =>
    filterPreset === "level" ? other.level - one.level : other.fair_fight! - one.fair_fight!,
  );
  return {
    body: {
      parameters: { preset: filterPreset, limit: getNumber("limit", 25), generated_at: world.nowSeconds() },
      targets: matchingTargets.slice(0, getNumber("limit", 25)),
    },
  };
}

const createErrorResponse = (code: number, error: string): ServiceResponse => ({ status: 400, body: { code, error } });

/**
 * The order of the checks decides which error is reported when several apply. The key is added
 * only after all of them have passed.
 */
function registerKey({ world, bodyText }: ServiceCall): ServiceResponse {
  const { scouted } = world.state;
  const { key = "", agree_to_data_policy: hasAgreed } = JSON.parse(bodyText) as Record<string, unknown>;
  // Forgets attempts from a minute ago or earlier and counts this one before any check. Refused
  // attempts count as well, so the sixth within a minute fails, and retrying at once prolongs the
  // wait.
  scouted.attempts = [...scouted.attempts.filter((at) => at > world.nowSeconds() - minuteSeconds), world.nowSeconds()];
  if (scouted.attempts.length > 5) return createErrorResponse(7, "Too many attempts");
  if (typeof key !== "string" || !world.getPlayerByKey(key))
    return createErrorResponse(6, "The game doesn't know this key");
  // Only the JSON value true counts as consent, not 1 or a text.
  if (hasAgreed !== true) return createErrorResponse(2, "The data policy must be agreed to");
  if (scouted.keys.includes(key)) return createErrorResponse(8, "This key is registered already");
  scouted.keys.push(key);
  world.save();
  return { body: { success: true, key, message: "Welcome! Your first estimates are being made." } };
}

const aboutPage = `<!DOCTYPE html><meta name="viewport" content="width=device-width"><title>FFScouter</title>
<h1>FFScouter</h1><p>Estimates how strong players are, from fights that its users had.</p>
<h2>Data policy</h2><p>Keys are kept until they are deleted; estimates of others belong to everybody.</p>`;

/** The FF Scouter service, which estimates players' battle stats. */
function handleFFScouterRequest(call: ServiceCall): ServiceResponse | undefined {
  const { world, path, query, method } = call;
  if (path === "/") return { text: aboutPage, type: "text/html; charset=utf-8", body: null };
  const endpoint = /^\/api\/v1(\/.+)$/.exec(path)?.[1];
  // Has to come before the check of registration below, since the key to register is in the body
  // and isn't known to the service yet.
  if (endpoint === "/register" && method === "POST") return registerKey(call);
  const key = query.get("key") ?? "";
  const me = world.getPlayerByKey(key);
  const isRegistered = world.state.scouted.keys.includes(key);
  // Answers for unregistered keys too, so it must stay above the 401 response.
  if (endpoint === "/check-key") {
    return { body: { key, is_registered: isRegistered, registered_at: isRegistered ? world.state.born : null } };
  }
  if (!me || !isRegistered) return { status: 401, body: { code: 6, error: "This key is not registered" } };
  switch (endpoint) {
    case "/get-stats": {
      const ids = (query.get("targets") ?? "").split(",").map(Number);
      if (ids.length > 205) return createErrorResponse(4, "Too many targets");
      // Keeps the order and any duplicates of the requested ids, with one entry for each.
      return { body: ids.map((id): JsonWritable => createStatsEstimateJson(world, me, world.getPlayer(id), id)) };
    }
    case "/get-targets":
      return createTargetsResponse(call, me);
    case "/activity/player":
    case "/activity/faction":
      return createPlayerOrFactionActivity(call);
    case "/player-flights":
      return createPlayerCurrentFlightResponse(call);
  }
  // Reached only with a registered key; without one, an unknown endpoint gets the 401 response.
  return undefined;
}

export const ffscouterSubject: Subject = {
  initialLocalGameValueGetters: { scouted: () => ({ keys: [], attempts: [] }) },
  outsideServiceHandlersByName: { ffscouter: handleFFScouterRequest },
};
