import { find } from "../../config/registry.ts";
import { createSessionStorageValue } from "../../utils/session_storage_value.ts";
import { showToast, toastPalette } from "../../utils/toasts.ts";

/** Ids of the players whom a running import is adding to this list. They survive a reload. */
const createImportedIdsStorage = (listName: string) =>
  createSessionStorageValue<readonly string[]>(`kuvo_import_${listName}`);

/** Stores the ids of the imported players until the import has ended, for `showToastIfImportInterrupted`. */
export function storeIdsUntilImported<T>(
  listName: string,
  playerIds: readonly string[],
  importResult: Promise<T>,
): Promise<T> {
  const importedIdsStorage = createImportedIdsStorage(listName);
  importedIdsStorage.set(playerIds);
  return importResult.finally(() => {
    // Keeps the ids if the import has failed because another device uses the app now. The user gets the message when
    // they return to this client, which then reloads.
    if (find("HostConnection")?.stateStream.value !== "elsewhere") importedIdsStorage.set(null);
  });
}

interface ImportDestinationList {
  readonly whenLoaded: Promise<void>;
  getPlayer(playerId: number): unknown;
}

/**
 * Tells the user how many players were added by an import that a reload has stopped. The import isn't resumed:
 * another player may have signed in, and "Replace" would also remove players who were added since.
 */
export async function showToastIfImportInterrupted(listName: string, getList: () => ImportDestinationList) {
  const playerIds = createImportedIdsStorage(listName).take();
  if (!playerIds?.length) return;
  const list = getList();
  await list.whenLoaded;
  const addedCount = playerIds.filter((id) => list.getPlayer(Number(id))).length;
  const result =
    addedCount < playerIds.length
      ? `${addedCount} of ${playerIds.length} ${listName} are in your list. Start the import again to finish it.`
      : `all ${addedCount} ${listName} are in your list. Nobody was removed from it.`;
  showToast({
    text: `Import stopped because the app reloaded: ${result}`,
    color: toastPalette.orange,
    seconds: 10,
  });
}
