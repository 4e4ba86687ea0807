import { createPendingIdsStore } from "../../utils/session_storage_value.ts";

/**
 * The ways to add an id to one of the user's lists, in the order in which they continue after a reload. The last two
 * import a whole faction, which may take minutes.
 */
export const pendingIdKinds = [
  "targets",
  "friends",
  "stakeouts",
  "panic",
  "war",
  "warByPlayer",
  "allies",
  "alliesByPlayer",
  "friendsByFaction",
  "friendsByMember",
] as const;
export type PendingIdKind = (typeof pendingIdKinds)[number];

/**
 * Returns the store of the ids that are still being added to a list. The browser tab keeps them, so that the app can
 * add them after a reload.
 */
export const getPendingIdsStore = (list: PendingIdKind) => createPendingIdsStore(`kuvo_asked_${list}`);

export const hasPendingIds = (): boolean => pendingIdKinds.some((list) => getPendingIdsStore(list).getAll().length > 0);

/** Discards all pending ids, because another player has signed in. */
export function discardPendingIds() {
  for (const list of pendingIdKinds) getPendingIdsStore(list).clear();
}
