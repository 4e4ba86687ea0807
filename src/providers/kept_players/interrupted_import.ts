import { createPendingIdsStore } from "../../utils/session_storage_value.ts";
import { showToast, toastPalette } from "../../utils/toasts.ts";

/** Creates the store for the ids of the players whom a running import is adding to this list. It survives a reload. */
export const createStoreForIdsBeingImported = (listName: string) => createPendingIdsStore(`kuvo_import_${listName}`);

interface ImportDestinationList {
  readonly whenLoaded: Promise<void>;
  getPlayer(playerId: number): unknown;
}

/**
 * Tells the user how many players were added by an import that a reload has stopped. The import isn't resumed:
 * another player may have signed in, and "Replace" would also remove players who were added since.
 */
export async function showToastIfImportInterrupted(listName: string, getList: () => ImportDestinationList) {
  const pendingIds = createStoreForIdsBeingImported(listName).getAll();
  if (pendingIds.length === 0) return;
  createStoreForIdsBeingImported(listName).clear();
  const list = getList();
  await list.whenLoaded;
  const addedCount = pendingIds.filter((id) => list.getPlayer(Number(id))).length;
  showToast({
    text: `Import stopped because the app reloaded: ${addedCount} of ${pendingIds.length} ${listName} are in your list. Start the import again to finish it.`,
    color: toastPalette.orange,
    seconds: 10,
  });
}
