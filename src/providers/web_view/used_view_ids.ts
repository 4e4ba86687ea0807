/** Ids of the views that this run of the client uses. Views from an earlier run may still be open in the host. */
export const viewIdsInUse = new Set<string>();
