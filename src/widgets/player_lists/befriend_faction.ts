import { the } from "../../config/registry.ts";
import { HtmlParser } from "../../utils/html_parser.ts";
import { type ToastRequest, toastColors } from "../../utils/toasts.ts";

/** Makes everybody of a faction a friend. The toast says how it went; a red one: nobody came. */
export async function befriendFaction(byPlayer: boolean, id: string): Promise<ToastRequest> {
  const outcome = await the("FriendsProvider").addFriendsFromFaction(byPlayer, id);
  const { success, message, factionId, factionName, addedCount, existingCount, errorCount } = outcome;
  if (!success) return { text: `Error importing members. ${message}`, color: toastColors.red, seconds: 5 };
  const counts = `Imported ${addedCount} members into Friends\nAlready existed: ${existingCount}\nErrors: ${errorCount}`;
  return {
    text: `${counts}\n\n${HtmlParser.fix(factionName)} [${factionId}]`,
    color: errorCount === 0 ? toastColors.green : toastColors.orange,
    seconds: 5,
  };
}
