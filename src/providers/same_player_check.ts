import { find } from "../config/registry.ts";

const getCurrentPlayerId = () => find("UserController")?.playerId;

/**
 * Returns a function that tells whether the player who is signed in at this call is still signed in. Used to discard
 * responses that arrive after another player has signed in.
 */
export function createSamePlayerCheck(): () => boolean {
  const initialPlayerId = getCurrentPlayerId();
  return () => getCurrentPlayerId() === initialPlayerId;
}
