import { the } from "../../config/registry.ts";
import { HtmlParser } from "../../utils/html_parser.ts";
import { type ToastRequest, toastPalette } from "../../utils/toasts.ts";

/**
 * Adds all members of a faction to the user's friends. `id` is the id of the faction or, with `isPlayerId`, of one of
 * its members. Returns a toast with the result, which is red if the import failed.
 */
export async function addFactionMembersAndGetToast(isPlayerId: boolean, id: string): Promise<ToastRequest> {
  const importResult = await the("FriendsProvider").addFriendsFromFaction(isPlayerId, id);
  const { success, message, factionId, factionName, addedCount, existingCount, errorCount } = importResult;
  const subject = `friends from ${id}`;
  if (!success) return { text: `Error importing members. ${message}`, subject, color: toastPalette.red, seconds: 5 };
  const countsText = `Imported ${addedCount} members into Friends\nAlready existed: ${existingCount}\nErrors: ${errorCount}`;
  return {
    text: `${countsText}\n\n${HtmlParser.fix(factionName)} [${factionId}]`,
    subject,
    color: errorCount === 0 ? toastPalette.green : toastPalette.orange,
    seconds: 5,
  };
}
