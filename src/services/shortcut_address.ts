import type { Shortcut } from "../models/shortcuts/shortcut.ts";

interface UserIds {
  playerId: number;
  factionId: number;
  companyId: number;
}

/** Returns a shortcut's address, with the user's ids in place of the placeholders. */
export function getShortcutAddress({ url, addPlayerId, addFactionId, addCompanyId }: Shortcut, ids: UserIds): string {
  let address = url;
  if (addPlayerId) address = address.replaceAll("##P##", String(ids.playerId));
  if (addFactionId) address = address.replaceAll("##F##", String(ids.factionId));
  if (addCompanyId) address = address.replaceAll("##C##", String(ids.companyId));
  return address;
}
