import { the } from "../../config/registry.ts";
import { ApiCallsV1 } from "../../providers/api/api_calls_v1.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import { idsOverReload } from "../../utils/over_reload.ts";
import { showToast, type ToastRequest, toastColors } from "../../utils/toasts.ts";
import { addFaction, addFactionOf } from "../war/add_faction.ts";
import { addFriendlyFaction } from "./add_friendly_faction.ts";
import { befriendFaction } from "./befriend_faction.ts";

const added = (name: string | null, id: string): ToastRequest => ({
  text: `Added ${name} [${id}]`,
  color: toastColors.green,
});

/** The lists that the player adds to by an id, for which the game has to be asked first. The toast says how it went. */
const lists = {
  async targets(id: string, cancelled?: AbortSignal): Promise<ToastRequest> {
    const targets = the("TargetsProvider");
    const answer = await targets.addTarget(await targets.getAttacks(), id, { cancelled });
    if (answer.success) return added(answer.name, id);
    return { text: `Error adding ${id}. ${answer.errorReason}`, color: toastColors.orange };
  },
  async friends(id: string): Promise<ToastRequest> {
    const answer = await the("FriendsProvider").addFriend(id);
    if (answer.success) return added(answer.name, id);
    return { text: `Error adding ${id}. ${answer.errorReason}`, color: toastColors.red };
  },
  async stakeouts(id: string, cancelled?: AbortSignal): Promise<ToastRequest> {
    const answer = await the("StakeoutsController").addStakeout(id, { cancelled });
    if (answer.success) return added(answer.name, id);
    return { text: `Error adding ${id}: ${answer.errorReason}`, color: toastColors.orange };
  },
  async panic(playerId: string): Promise<ToastRequest> {
    const target = await ApiCallsV1.getTarget(playerId);
    if (target instanceof ApiError)
      return { text: `Can't locate the given target: ${target.zendraErrorDetails}`, color: toastColors.orange };
    const { playerId: id, name, level, faction } = target;
    the("ChainStatusController").addPanicTarget({ id, name, level, factionName: faction?.factionName ?? null });
    return { text: `Added ${name}!`, color: toastColors.green };
  },
  war: addFaction,
  warByPlayer: addFactionOf,
  allies: (id: string, cancelled?: AbortSignal) => addFriendlyFaction(Number(id), false, cancelled),
  alliesByPlayer: (id: string, cancelled?: AbortSignal) => addFriendlyFaction(Number(id), true, cancelled),
  // They may take minutes, so the others come first.
  friendsByFaction: (id: string) => befriendFaction(false, id),
  friendsByMember: (id: string) => befriendFaction(true, id),
};
type List = keyof typeof lists;

/** Who is on the way into a list. Whatever adds somebody in words of its own keeps them here, too. */
export const asked = (list: List) => idsOverReload(`kuvo_asked_${list}`);

/**
 * Should the page end before the game has answered, the next one asks again. Who comes in at the second try is no longer
 * said to have failed.
 */
export const addById = async (list: List, id: string, cancelled?: AbortSignal): Promise<ToastRequest> => ({
  about: `${list} ${id}`,
  ...(await asked(list).until([id], () => lists[list](id, cancelled), cancelled)),
});

/** Ends the import of a faction into the friends; the next page doesn't take it up either. */
export function cancelFriendsImport() {
  the("FriendsProvider").factionImport?.cancel();
  asked("friendsByFaction").forget();
  asked("friendsByMember").forget();
}

/** Whom the former player asked for is nothing to the next one. */
export function forgetLeft() {
  for (const list of Object.keys(lists) as List[]) asked(list).forget();
}

/** What the page before this one had no time for. */
export async function addLeft() {
  for (const list of Object.keys(lists) as List[])
    for (const id of asked(list).left()) showToast(await addById(list, id));
}
