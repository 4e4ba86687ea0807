import type { Shortcut } from "../models/shortcuts/shortcut.ts";

interface PlayersIds {
  playerId: number;
  factionId: number;
  companyId: number;
}

/** Where a shortcut leads, with the player's own ids in their places. */
export function shortcutAddress({ url, addPlayerId, addFactionId, addCompanyId }: Shortcut, ids: PlayersIds): string {
  let address = url;
  if (addPlayerId) address = address.replaceAll("##P##", String(ids.playerId));
  if (addFactionId) address = address.replaceAll("##F##", String(ids.factionId));
  if (addCompanyId) address = address.replaceAll("##C##", String(ids.companyId));
  return address;
}
