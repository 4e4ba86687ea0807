import { the } from "../../../config/registry.ts";
import { platform } from "../../../platform/platform.ts";
import { type AttackAssistRequest, firebaseFunctions } from "../../../providers/cloud/firebase_functions.ts";
import { createSamePlayerCheck } from "../../../providers/same_player_check.ts";
import type { GamePageKindAndId } from "../../../services/game_page.ts";
import { errorText, log } from "../../../utils/log.ts";
import { showBrowserToast, toastPalette } from "../../../utils/toasts.ts";

/**
 * Returns the player whom the user is attacking on this page of the game, and against whom they can ask their faction
 * for help. Null: there is none, the user has no faction, or there is no cloud to send the request.
 */
export const getOpponentIdForAssist = (page: GamePageKindAndId | null | undefined): number | null =>
  page?.kind === "attack" && the("UserController").factionId !== 0 && platform().config.hasCloud ? page.idInUrl : null;

function getResultTextAndColor(notifiedCount: number): [text: string, color: number] {
  if (notifiedCount < 0)
    return ["There was a problem locating your faction's details, please try again!", toastPalette.orange];
  if (notifiedCount === 0) {
    const reason = "not using Zendra Kuvo or assists messages deactivated";
    return [`No faction member could be notified (${reason})!`, toastPalette.orange];
  }
  return [
    `${notifiedCount} faction member${notifiedCount === 1 ? " has" : "s have"} been notified!`,
    toastPalette.green,
  ];
}

/**
 * Sends the request for help. Returns the number of notified faction members; negative if the cloud doesn't know the
 * user's faction. The user's profile is then uploaded and the request sent again.
 */
async function sendAssistRequestAndCountNotified(
  facts: AttackAssistRequest,
  isSamePlayer: () => boolean,
): Promise<number> {
  const notifiedCount = await firebaseFunctions.sendAttackAssistMessage(facts);
  const { basic } = the("UserController");
  if (notifiedCount >= 0 || !basic || !isSamePlayer()) return notifiedCount;
  await the("FirestoreHelper").uploadUsersProfileDetail(basic);
  // Doesn't repeat the request after a change of the user, as it would go to the new user's faction.
  return isSamePlayer() ? firebaseFunctions.sendAttackAssistMessage(facts) : notifiedCount;
}

/** Also logs the error. */
function getFailureTextAndColor(error: unknown): [text: string, color: number] {
  log(`Faction assistance: ${errorText(error)}`);
  return ["Your faction could not be asked for help: please try again!", toastPalette.red];
}

/** Asks the user's faction for help against a player, after a dialog in which the user chooses what to include. */
export async function requestFactionAssistAfterDialog(playerId: number) {
  const facts = await the("Navigation").openDialog("FactionAssistDialog", { playerId });
  if (!facts) return;
  const isSamePlayer = createSamePlayerCheck();
  const closeWaitingToast = showBrowserToast({ text: "Requesting assistance from faction members!", seconds: null });
  const [text, color] = await sendAssistRequestAndCountNotified(facts, isSamePlayer).then(
    getResultTextAndColor,
    getFailureTextAndColor,
  );
  closeWaitingToast();
  if (isSamePlayer()) showBrowserToast({ text, color, seconds: 5 });
}
