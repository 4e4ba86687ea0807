import { idsOverReload } from "../../utils/over_reload.ts";
import { showToast, toastColors } from "../../utils/toasts.ts";

/** Ids of the players whom a running import adds to the list. */
export const idsInImport = (listName: string) => idsOverReload(`kuvo_import_${listName}`);

interface List {
  readonly loaded: Promise<void>;
  get(playerId: number): unknown;
}

/**
 * Tells the player how far an import came that ended with the previous page. Nothing resumes by itself: another player may
 * have signed in, and "Replace" would also remove whoever was added since.
 */
export async function reportInterruptedImport(listName: string, getList: () => List) {
  const ids = idsInImport(listName).left();
  if (ids.length === 0) return;
  idsInImport(listName).forget();
  const list = getList();
  await list.loaded;
  const added = ids.filter((id) => list.get(Number(id))).length;
  showToast({
    text: `Import stopped because the app reloaded: ${added} of ${ids.length} ${listName} are in your list. Start the import again to finish it.`,
    color: toastColors.orange,
    seconds: 10,
  });
}
