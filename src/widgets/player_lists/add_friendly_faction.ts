import { the } from "../../config/registry.ts";
import { ApiCallsV1 } from "../../providers/api/api_calls_v1.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import { HtmlParser } from "../../utils/html_parser.ts";
import { type ToastRequest, toastPalette } from "../../utils/toasts.ts";

const createWarningToast = (text: string, seconds = 4): ToastRequest => ({ text, color: toastPalette.orange, seconds });

/** Returns the id of a player's faction, or a toast that says why there is none. */
async function fetchPlayerFactionIdOrGetErrorToast(playerId: number): Promise<number | ToastRequest> {
  const player = await ApiCallsV1.getTarget(String(playerId));
  if (player instanceof ApiError)
    return createWarningToast(`Can't locate the given target: ${player.zendraErrorDetails}`);
  return player.faction?.factionId || createWarningToast(`${player.name} does not belong to a faction!`, 3);
}

const isFriendlyFaction = (id: number) => the("SettingsProvider").friendlyFactions.some((faction) => faction.id === id);

/**
 * Looks up a faction by its id or the id of a member, and adds it to the user's friendly factions. Returns a toast with
 * the result.
 */
export async function addFriendlyFactionAndGetToast(typedId: number, isPlayerId: boolean): Promise<ToastRequest> {
  const id = isPlayerId ? await fetchPlayerFactionIdOrGetErrorToast(typedId) : typedId;
  if (typeof id !== "number") return id;
  if (id === the("UserController").factionId)
    return createWarningToast("There is no need to add your own faction, you will be alerted about it by default!");
  const alreadyListedToast = createWarningToast("This faction is already in the list!");
  if (isFriendlyFaction(id)) return alreadyListedToast;
  const faction = await ApiCallsV1.getFaction(String(id));
  if (faction instanceof ApiError) {
    const text = `Error contacting API, please try again later! (${faction.zendraErrorDetails})`;
    return { text, color: toastPalette.red };
  }
  const { name } = faction;
  if (!name) return createWarningToast(`Could not retrieve any faction matching id ${id}!`, 3);
  // Checks again, because the faction may have been added while the request was running.
  if (isFriendlyFaction(id)) return alreadyListedToast;
  const settings = the("SettingsProvider");
  const friendlyFactions = [...settings.friendlyFactions, { name, id }];
  settings.setFriendlyFactions(friendlyFactions.sort((one, other) => ((one.name ?? "") < (other.name ?? "") ? -1 : 1)));
  return { text: `Added ${HtmlParser.fix(name)}!`, subject: `friendly faction ${id}`, color: toastPalette.green };
}
