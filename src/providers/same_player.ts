import { find } from "../config/registry.ts";

const current = () => find("UserController")?.playerId;

/** Tells later whether the player is still the one of now: the next neither keeps nor hears a late answer to a former one. */
export function samePlayer(): () => boolean {
  const player = current();
  return () => current() === player;
}
