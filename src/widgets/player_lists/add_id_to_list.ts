import { the } from "../../config/registry.ts";
import { ApiCallsV1 } from "../../providers/api/api_calls_v1.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import { showToast, type ToastRequest, toastPalette } from "../../utils/toasts.ts";
import { addFactionOfPlayerToWarAndGetToast, addFactionToWarAndGetToast } from "../war/add_faction.ts";
import { addFactionMembersAndGetToast } from "./add_faction_members_to_friends.ts";
import { addFriendlyFactionAndGetToast } from "./add_friendly_faction.ts";
import { getPendingIdsStore, type PendingIdKind, pendingIdKinds } from "./pending_ids.ts";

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
  friendsByFaction: (id: string) => addFactionMembersAndGetToast(false, id),
  friendsByMember: (id: string) => addFactionMembersAndGetToast(true, id),
} satisfies Record<PendingIdKind, unknown>;

/**
 * Adds an id to one of the user's lists. If the app reloads before the game has responded, it adds the id afterwards.
 * The toast's `subject` lets a success replace the message about an earlier failure.
 */
export const addIdAndGetToast = async (
  list: PendingIdKind,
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

/** Adds the ids that were still pending when the app reloaded. */
export async function addPendingIdsAfterAppReload() {
  for (const list of pendingIdKinds)
    for (const id of getPendingIdsStore(list).getAll()) showToast(await addIdAndGetToast(list, id));
}
