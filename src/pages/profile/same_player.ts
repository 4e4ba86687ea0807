import { find } from "../../config/registry.ts";

const current = () => find("UserController")?.playerId;

/** Tells later whether the player is still the one of now: no late answer to a former one is kept for the next. */
export function samePlayer(): () => boolean {
  const player = current();
  return () => current() === player;
}
