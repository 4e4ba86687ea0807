import { castOf } from "../cast.ts";
import { between, chance } from "../chance.ts";
import type { ServiceCall, ServiceReply } from "../services.ts";
import { type Sighting, sightings, totalSeen } from "../spied.ts";
import type { Player } from "../state.ts";
import type { Subject } from "../subject.ts";
import { day } from "../times.ts";
import type { World } from "../world.ts";
import { answerAwards } from "./awards.ts";
import { naturalNerve } from "./bars.ts";
import { membersOf } from "./factions.ts";
import { ovikTravel } from "./foreign_stocks.ts";
import { totalOf } from "./gym.ts";

function spy(world: World, sighting: Sighting) {
  const { player, values } = sighting;
  const all = { ...values, total: totalSeen(sighting) };
  const entries = Object.entries(all);
  return Object.fromEntries([
    ...entries.map(([stat, seen]) => [stat, seen?.value ?? -1]),
    ...entries.map(([stat, seen]) => [`${stat}_timestamp`, seen?.at ?? null]),
    ["update", Math.max(0, ...entries.map(([, seen]) => seen?.at ?? 0))],
    ["target_name", player.name],
    ["target_id", String(player.id)],
    ["target_faction_name", world.faction(player.faction)?.name ?? ""],
    ["target_faction_id", player.faction],
  ]);
}

/** What the site makes of a player's fights: near the truth, never on it. */
function estimate(world: World, player: Player) {
  const total = Math.round(totalOf(player) * (0.75 + chance("ovik", player.id) / 2));
  return {
    total,
    score: Math.round(2 * Math.sqrt(total)),
    type: player.level > 50 ? "balanced" : "skewed",
    skewness: between(2, 60, "skewness", player.id),
    timestamp: world.now() - between(0, 40, "estimated", player.id) * day,
    version: 1,
  };
}

/** What a member of a faction shares with the others; some keep their nerve to themselves. */
function member(world: World, player: Player) {
  const shares = player.id % 5 !== 0;
  return { id: player.id, name: player.name, nnb_share: Number(shares), nnb: shares ? naturalNerve(world, player) : 0 };
}

const refusal = (error: string): ServiceReply => ({ status: 400, body: { error: { error, code: 1 } } });

declare module "../state.ts" {
  interface Player {
    /** On the community site, by player id. */
    ovikTargets: Record<string, Noted>;
  }
}

interface Noted {
  note: string;
  color: number;
}
const stranger: ServiceReply = { status: 404, body: { error: "Player not found" } };

function giveTargets(world: World, player: Player | undefined): ServiceReply {
  if (!player) return stranger;
  const named = Object.entries(player.ovikTargets).map(
    ([id, noted]) => [id, { name: world.player(Number(id))?.name ?? "", ...noted }] as const,
  );
  return { body: { targets: new Map(named) } };
}

/** Notes and colours are overwritten, nobody is taken off the list. */
function takeTargets(world: World, body: string): ServiceReply {
  const { key, targets } = JSON.parse(body) as { key: string; targets: Record<string, Noted> };
  const player = world.playerWithKey(key);
  if (!player) return stranger;
  const added = Object.keys(targets).filter((id) => !(id in player.ovikTargets)).length;
  Object.assign(player.ovikTargets, targets);
  world.save();
  return { body: { message: added ? `You added ${added} targets` : "No new targets added" } };
}

/** The community site that shares spies and estimates, and keeps lists of targets. */
function answer(call: ServiceCall): ServiceReply | undefined {
  const { world, method, path, query, body } = call;
  const awarded = answerAwards(call);
  if (awarded) return awarded;
  if (path.startsWith("/api/v1/travel/")) return ovikTravel(call);
  if (path === "/api/v1/targets/import/" && method === "POST") return takeTargets(world, body);
  const player = world.playerWithKey(query.get("key") ?? "");
  if (path === "/api/v1/targets/export/") return giveTargets(world, player);
  if (path === "/api/v1/spies/") {
    if (!player) return refusal("This key is unknown here");
    const spies = sightings(world, player, "ovik").map((one) => [String(one.player.id), spy(world, one)] as const);
    return { body: { spies: new Map(spies) } };
  }
  if (path === "/api/v1/faction/members/") {
    if (!player) return refusal("This key is unknown here");
    const members = membersOf(world, player.faction).map((one) => [String(one.id), member(world, one)] as const);
    return { body: { members: new Map(members), timestamp: world.now() } };
  }
  const id = /^\/api\/v1\/bs\/(\d+)\/$/.exec(path)?.[1];
  if (!id) return path === "/" ? { body: { site: "Ovik" } } : undefined;
  if (!player) return refusal("This key is unknown here");
  const asked = world.player(Number(id));
  return { body: asked ? { [id]: estimate(world, asked) } : { error: "Nobody has this id" } };
}

export const ovik: Subject = {
  player: {
    ovikTargets: (player, world) => {
      const { mara, rivals, foe } = castOf(world);
      if (player !== mara) return {};
      const listed = [foe, ...rivals.slice(-6)].map(({ id }, n) => [id, { note: n % 2 ? "" : "Easy", color: n % 4 }]);
      return Object.fromEntries(listed);
    },
  },
  services: { ovik: answer },
};
