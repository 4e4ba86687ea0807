import { the } from "../../config/registry.ts";
import { ApiCallsV1 } from "../../providers/api/api_calls_v1.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import { createPendingIdsStore } from "../../utils/session_storage_value.ts";
import { showToast, type ToastRequest, toastPalette } from "../../utils/toasts.ts";
import { addFactionOfPlayerToWarAndGetToast, addFactionToWarAndGetToast } from "../war/add_faction.ts";
import { addFactionMembersAndGetToast } from "./add_faction_members_to_friends.ts";
import { addFriendlyFactionAndGetToast } from "./add_friendly_faction.ts";

const createAddedToast = (name: string | null, id: string): ToastRequest => ({
  text: `Added ${name} [${id}]`,
  color: toastPalette.green,
});

/**
 * Functions that add an id to one of the user's lists, after loading the data from the game. They return a toast with
 * the result.
 */
const addFunctionByList = {
  async targets(id: string, cancelSignal?: AbortSignal): Promise<ToastRequest> {
    const targets = the("TargetsProvider");
    const addResult = await targets.addTarget(await targets.getAttacks(), id, { cancelSignal });
    if (addResult.success) return createAddedToast(addResult.name, id);
    return { text: `Error adding ${id}. ${addResult.errorReason}`, color: toastPalette.orange };
  },
  async friends(id: string): Promise<ToastRequest> {
    const addResult = await the("FriendsProvider").addFriend(id);
    if (addResult.success) return createAddedToast(addResult.name, id);
    return { text: `Error adding ${id}. ${addResult.errorReason}`, color: toastPalette.red };
  },
  async stakeouts(id: string, cancelSignal?: AbortSignal): Promise<ToastRequest> {
    const addResult = await the("StakeoutsController").addStakeout(id, { cancelSignal });
    if (addResult.success) return createAddedToast(addResult.name, id);
    return { text: `Error adding ${id}: ${addResult.errorReason}`, color: toastPalette.orange };
  },
  async panic(playerId: string): Promise<ToastRequest> {
    const target = await ApiCallsV1.getTarget(playerId);
    if (target instanceof ApiError)
      return { text: `Can't locate the given target: ${target.zendraErrorDetails}`, color: toastPalette.orange };
    const { playerId: id, name, level, faction } = target;
    the("ChainStatusController").addPanicTarget({ id, name, level, factionName: faction?.factionName ?? null });
    return { text: `Added ${name}!`, color: toastPalette.green };
  },
  war: addFactionToWarAndGetToast,
  warByPlayer: addFactionOfPlayerToWarAndGetToast,
  allies: (id: string, cancelSignal?: AbortSignal) => addFriendlyFactionAndGetToast(Number(id), false, cancelSignal),
  alliesByPlayer: (id: string, cancelSignal?: AbortSignal) =>
    addFriendlyFactionAndGetToast(Number(id), true, cancelSignal),
  // Import a whole faction, which may take minutes. Both functions come last, so that `addPendingIdsAfterAppReload`
  // adds everything else first.
  friendsByFaction: (id: string) => addFactionMembersAndGetToast(false, id),
  friendsByMember: (id: string) => addFactionMembersAndGetToast(true, id),
};
type AddFunctionKey = keyof typeof addFunctionByList;

/**
 * Returns the store of the ids that are still being added to a list. The browser tab keeps them, so that the app can
 * add them after a reload.
 */
export const getPendingIdsStore = (list: AddFunctionKey) => createPendingIdsStore(`kuvo_asked_${list}`);

/**
 * Adds an id to one of the user's lists. If the app reloads before the game has responded, it adds the id afterwards.
 * The toast's `subject` lets a success replace the message about an earlier failure.
 */
export const addIdAndGetToast = async (
  list: AddFunctionKey,
  id: string,
  cancelSignal?: AbortSignal,
): Promise<ToastRequest> => ({
  subject: `${list} ${id}`,
  ...(await getPendingIdsStore(list).keepUntilDone(
    [id],
    () => addFunctionByList[list](id, cancelSignal),
    cancelSignal,
  )),
});

/** Cancels a running import of a faction into the friends. The import doesn't continue after a reload either. */
export function cancelFactionImportToFriends() {
  the("FriendsProvider").runningFactionImporter?.cancelImport();
  getPendingIdsStore("friendsByFaction").clear();
  getPendingIdsStore("friendsByMember").clear();
}

/** Discards all pending ids, because another player has signed in. */
export function discardPendingIds() {
  for (const list of Object.keys(addFunctionByList) as AddFunctionKey[]) getPendingIdsStore(list).clear();
}

/** Adds the ids that were still pending when the app reloaded. */
export async function addPendingIdsAfterAppReload() {
  for (const list of Object.keys(addFunctionByList) as AddFunctionKey[])
    for (const id of getPendingIdsStore(list).getAll()) showToast(await addIdAndGetToast(list, id));
}
