/*
 * Makes the card action that toggles a player's place in the panic list, which the chain
 * controller holds. It comes as a list of one or none, so a card can spread it among its other
 * actions.
 */
import { mdiAlphaPCircleOutline } from "@mdi/js";
import { hasPage } from "../../config/pages.ts";
import { the } from "../../config/registry.ts";
import type { PanicTargetModel } from "../../models/chaining/panic_target_model.ts";
import { mostPanicTargets } from "../../providers/chain/watcher_choices.ts";
import { showToast, toastColors } from "../../utils/toasts.ts";
import type { CardAction } from "../common/swipe_card.tsx";

/** For observers. */
export const isPanicTarget = (playerId: number): boolean =>
  the("ChainStatusController").panicTargets.some(({ id }) => id === playerId);

/** Puts somebody among those whom panic mode attacks, or takes them out; nothing where there is no panic mode. */
export function panicActions(player: PanicTargetModel & { id: number }): CardAction[] {
  if (!hasPage("WebViewPanic")) return [];
  const { id, name } = player;
  // Read when the action is made, not when it runs, so label and effect agree. Callers have to
  // make the actions anew once the list has changed.
  const isPanic = isPanicTarget(id);
  const told = { about: `panic target ${id}`, color: toastColors.green, seconds: 5 };
  // Removal is decided first, so it works with a full list too; the limit only stops adding.
  const run = () => {
    const chain = the("ChainStatusController");
    if (isPanic) {
      chain.removePanicTargetById(id);
      showToast({ ...told, text: `Removed ${name} as a Panic Mode target!` });
    } else if (chain.panicTargets.length >= mostPanicTargets) {
      const text = `There are already ${mostPanicTargets} targets in the Panic Mode list, remove some!`;
      showToast({ text, color: toastColors.orange, seconds: 5 });
    } else {
      chain.addPanicTarget(player);
      showToast({ ...told, text: `Added ${name} as a Panic Mode target!` });
    }
  };
  const label = isPanic ? "PANIC TARGET" : "Add to panic!";
  return [{ path: mdiAlphaPCircleOutline, label, color: "#1565C0", run }];
}
