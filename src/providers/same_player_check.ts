import { find } from "../config/registry.ts";

const getCurrentPlayerId = () => find("UserController")?.playerId;

/**
 * Returns a function that tells whether the player signed in now is still signed in. Used to discard responses that
 * arrive after a change of players.
 */
export function createSamePlayerCheck(): () => boolean {
  const initialPlayerId = getCurrentPlayerId();
  return () => getCurrentPlayerId() === initialPlayerId;
}
