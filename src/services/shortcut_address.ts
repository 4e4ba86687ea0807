import type { Shortcut } from "../models/shortcuts/shortcut.ts";

interface UserIds {
  playerId: number;
  factionId: number;
  companyId: number;
}

/** Returns a shortcut's address, with the user's ids in place of the placeholders. */
export function getShortcutAddress(
  { url, addPlayerId, addFactionId, addCompanyId }: Shortcut,
  userIds: UserIds,
): string {
  let address = url;
  if (addPlayerId) address = address.replaceAll("##P##", String(userIds.playerId));
  if (addFactionId) address = address.replaceAll("##F##", String(userIds.factionId));
  if (addCompanyId) address = address.replaceAll("##C##", String(userIds.companyId));
  return address;
}
