import { the } from "../../config/registry.ts";
import { ApiCallsV1 } from "../../providers/api/api_calls_v1.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import { type ToastRequest, toastPalette } from "../../utils/toasts.ts";

const createAddedToast = (name: string | null, id: string): ToastRequest => ({
  text: `Added ${name} [${id}]`,
  color: toastPalette.green,
});

/**
 * Functions that add a player to one of the user's lists, after loading their data from the game. They return a toast
 * with the result.
 */
const addFunctionByList = {
  async targets(id: string): Promise<ToastRequest> {
    const targets = the("TargetsProvider");
    const addResult = await targets.addTarget(await targets.getAttacks(), id);
    if (addResult.success) return createAddedToast(addResult.name, id);
    return { text: `Error adding ${id}. ${addResult.errorReason}`, color: toastPalette.orange };
  },
  async friends(id: string): Promise<ToastRequest> {
    const addResult = await the("FriendsProvider").addFriend(id);
    if (addResult.success) return createAddedToast(addResult.name, id);
    return { text: `Error adding ${id}. ${addResult.errorReason}`, color: toastPalette.red };
  },
  async stakeouts(id: string): Promise<ToastRequest> {
    const addResult = await the("StakeoutsController").addStakeout(id);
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
};

/**
 * Adds a player to one of the user's lists. The toast's `subject` lets a success replace the message about an earlier
 * failure.
 */
export const addIdAndGetToast = async (list: keyof typeof addFunctionByList, id: string): Promise<ToastRequest> => ({
  subject: `${list} ${id}`,
  ...(await addFunctionByList[list](id)),
});
