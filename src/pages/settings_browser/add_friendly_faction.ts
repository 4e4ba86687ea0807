import { the } from "../../config/registry.ts";
import { ApiCallsV1 } from "../../providers/api/api_calls_v1.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import { HtmlParser } from "../../utils/html_parser.ts";
import { showToast, toastColors } from "../../utils/toasts.ts";

const warn = (text: string, seconds = 4) => showToast({ text, color: toastColors.orange, seconds });

/** The faction of a player; null when there is none, which the player has been told. */
async function factionOf(playerId: number): Promise<number | null> {
  const player = await ApiCallsV1.getTarget(String(playerId));
  if (player instanceof ApiError) {
    warn("Can't locate the given target!", 3);
    return null;
  }
  const id = player.faction?.factionId;
  if (id) return id;
  warn(`${player.name} does not belong to a faction!`, 3);
  return null;
}

const isListed = (id: number) => the("SettingsProvider").friendlyFactions.some((faction) => faction.id === id);

/** Looks a faction up, by its own number or by that of a member, and lists it as friendly. */
export async function addFriendlyFaction(typed: number, isPlayer: boolean) {
  const id = isPlayer ? await factionOf(typed) : typed;
  if (id === null) return;
  if (id === the("UserController").factionId) {
    warn("There is no need to add your own faction, you will be alerted about it by default!");
    return;
  }
  if (isListed(id)) {
    warn("This faction is already in the list!");
    return;
  }
  const faction = await ApiCallsV1.getFaction(String(id));
  if (faction instanceof ApiError) {
    showToast({ text: "Error contacting API, please try again later!", color: toastColors.red });
    return;
  }
  const { name } = faction;
  if (!name) {
    warn(`Could not retrieve any faction matching id ${id}!`, 3);
    return;
  }
  // The same one may have been added while the game was asked.
  if (isListed(id)) return;
  const settings = the("SettingsProvider");
  const all = [...settings.friendlyFactions, { name, id }];
  settings.setFriendlyFactions(all.sort((one, other) => ((one.name ?? "") < (other.name ?? "") ? -1 : 1)));
  showToast({ text: `Added ${HtmlParser.fix(name)}!`, color: toastColors.green });
}
