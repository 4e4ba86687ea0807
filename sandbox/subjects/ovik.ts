import { between, chance } from "../chance.ts";
import type { ServiceCall, ServiceReply } from "../services.ts";
import { type Sighting, sightings, totalSeen } from "../spied.ts";
import type { Player } from "../state.ts";
import type { Subject } from "../subject.ts";
import { day } from "../times.ts";
import type { World } from "../world.ts";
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

const refusal = (error: string): ServiceReply => ({ status: 400, body: { error: { error, code: 1 } } });

/** The community site that shares spies and estimates. */
function answer({ world, path, query }: ServiceCall): ServiceReply | undefined {
  const player = world.playerWithKey(query.get("key") ?? "");
  if (path === "/api/v1/spies/") {
    if (!player) return refusal("This key is unknown here");
    const spies = sightings(world, player, "ovik").map((one) => [String(one.player.id), spy(world, one)] as const);
    return { body: { spies: new Map(spies) } };
  }
  const id = /^\/api\/v1\/bs\/(\d+)\/$/.exec(path)?.[1];
  if (!id) return path === "/" ? { body: { site: "Ovik" } } : undefined;
  if (!player) return refusal("This key is unknown here");
  const asked = world.player(Number(id));
  return { body: asked ? { [id]: estimate(world, asked) } : { error: "Nobody has this id" } };
}

export const ovik: Subject = { services: { ovik: answer } };
