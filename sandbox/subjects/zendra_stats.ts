import type { ServiceCall, ServiceReply } from "../services.ts";
import type { Player } from "../state.ts";
import type { Subject } from "../subject.ts";
import { day } from "../times.ts";
import type { World } from "../world.ts";
import { totalOf } from "./gym.ts";

const points = 60;

/** A player's stats as they grew: a point every nine days, the last one of yesterday. */
function history(world: World, player: Player) {
  const grown = (value: number, n: number, pace: number) => Math.round(value * ((n + 1) / points) ** pace);
  return Array.from({ length: points }, (_, n) => {
    const strength = grown(player.strength, n, 1.4);
    const defense = grown(player.defense, n, 1.1);
    const speed = grown(player.speed, n, 1.8);
    const dexterity = grown(player.dexterity, n, 0.8);
    const timestamp = world.now() - day - (points - 1 - n) * 9 * day;
    return { strength, defense, speed, dexterity, total: strength + defense + speed + dexterity, timestamp };
  });
}

/** The community site that records players' battle stats. */
function answer({ world, path }: ServiceCall): ServiceReply | undefined {
  if (path === "/") return { body: { site: "Zendra Stats" } };
  const [, version, key = "", what] = /^\/api\/(v\d)\/([^/]+)\/battlestats\/(\w+)$/.exec(path) ?? [];
  const player = world.playerWithKey(decodeURIComponent(key));
  if (version && !player) return { status: 404, body: { status: false, message: "ERROR: User not found." } };
  if (!player) return undefined;
  if (version === "v1" && what === "graph") {
    return { body: { status: true, message: "", share_hof: 0, data: history(world, player) } };
  }
  if (version !== "v2" || what !== "record") return undefined;
  const message = `Recorded for ${player.name}: ${totalOf(player).toLocaleString("en-US")} in total.`;
  return { body: { age: "1 day", status: true, message, deltaStrength: 120, deltaDefense: 80, deltaDexterity: 0 } };
}

export const zendraStats: Subject = { services: { zendrastats: answer } };
