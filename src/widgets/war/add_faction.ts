import { the } from "../../config/registry.ts";
import { ApiCallsV1 } from "../../providers/api/api_calls_v1.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import { HtmlParser } from "../../utils/html_parser.ts";
import { type ToastRequest, toastPalette } from "../../utils/toasts.ts";

const createErrorToast = (text: string): ToastRequest => ({ text, color: toastPalette.orange });

/** Adds a faction to the war page. Returns a toast with the result, which the caller shows. */
export async function addFactionToWarAndGetToast(id: string): Promise<ToastRequest> {
  const addResult = await the("WarController").addFaction(id);
  const subject = `war faction ${id}`;
  if (addResult.success) {
    const updateHint = "Update members/global to get more information (life, stats).";
    const text = `Added ${HtmlParser.fix(addResult.name)} [${id}]!\n\n${updateHint}`;
    return { text, subject, color: toastPalette.green, seconds: 5 };
  }
  const failureMessage = addResult.error
    ? `Error adding ${id}: ${addResult.error.zendraErrorDetails}`
    : `Faction ${id} is already in the list!`;
  return { ...createErrorToast(failureMessage), subject };
}

/** Adds the faction of this player to the war page. Returns a toast with the result, which the caller shows. */
export async function addFactionOfPlayerToWarAndGetToast(playerId: string): Promise<ToastRequest> {
  const player = await ApiCallsV1.getTarget(playerId);
  if (player instanceof ApiError)
    return createErrorToast(`Can't locate the given target: ${player.zendraErrorDetails}`);
  if (player.playerId === null) return createErrorToast("Can't locate the given target!");
  if (!player.faction?.factionId) return createErrorToast(`${player.name} does not belong to a faction!`);
  return addFactionToWarAndGetToast(String(player.faction.factionId));
}
