import { the } from "../../../config/registry.ts";
import { isFailure } from "../../../platform/platform_error.ts";
import { type AttackAssist, firebaseFunctions } from "../../../providers/cloud/firebase_functions.ts";
import { createSamePlayerCheck } from "../../../providers/same_player_check.ts";
import { errorText, log } from "../../../utils/log.ts";
import { showBrowserToast, toastColors } from "../../../utils/toasts.ts";

function outcome(told: number): [text: string, color: number] {
  if (told < 0) return ["There was a problem locating your faction's details, please try again!", toastColors.orange];
  if (told === 0) {
    const why = "not using Zendra Kuvo or assists messages deactivated";
    return [`No faction member could be notified (${why})!`, toastColors.orange];
  }
  return [`${told} faction member${told === 1 ? " has" : "s have"} been notified!`, toastColors.green];
}

/** The cloud knows whose faction it is by the player's document there, which may be missing or hold an older key. */
async function send(facts: AttackAssist, isSame: () => boolean): Promise<number> {
  const told = await firebaseFunctions.sendAttackAssistMessage(facts);
  const { basic } = the("UserController");
  if (told >= 0 || !basic || !isSame()) return told;
  await the("FirestoreHelper").uploadUsersProfileDetail(basic);
  // The next player's faction has nothing to do with this fight.
  return isSame() ? firebaseFunctions.sendAttackAssistMessage(facts) : told;
}

function failure(error: unknown): [text: string, color: number] {
  log(`Faction assistance: ${errorText(error)}`);
  const why = isFailure(error, "notConfigured") ? "the cloud is switched off" : "please try again";
  return [`Your faction could not be asked for help: ${why}!`, toastColors.red];
}

/** Asks the player's faction for help against somebody, once the player has chosen what to tell of them. */
export async function askFaction(playerId: number) {
  const facts = await the("Navigation").openDialog("FactionAssistDialog", { playerId });
  if (!facts) return;
  const isSame = createSamePlayerCheck();
  const endWait = showBrowserToast({ text: "Requesting assistance from faction members!", seconds: null });
  const [text, color] = await send(facts, isSame).then(outcome, failure);
  endWait();
  if (isSame()) showBrowserToast({ text, color, seconds: 5 });
}
