import { mdiAlphaPCircleOutline } from "@mdi/js";
import { the } from "../../config/registry.ts";
import type { PanicTargetModel } from "../../models/chaining/panic_target_model.ts";
import { maxPanicTargets } from "../../providers/chain/watcher_settings.ts";
import { showToast, toastPalette } from "../../utils/toasts.ts";
import type { CardAction } from "../common/swipe_card.tsx";

/** Returns whether panic mode attacks this player. Reads observable state, so `observer` components stay up to date. */
export const isPanicTarget = (playerId: number): boolean =>
  the("ChainStatusController").panicTargets.some(({ id }) => id === playerId);

/** Creates the card action that adds a player to the targets of panic mode or removes them. */
export function createPanicTargetToggleAction(player: PanicTargetModel & { id: number }): CardAction {
  const { id, name } = player;
  const isAlreadyTarget = isPanicTarget(id);
  const toastOptions = { subject: `panic target ${id}`, color: toastPalette.green, seconds: 5 };
  const togglePanicTarget = () => {
    const chain = the("ChainStatusController");
    if (isAlreadyTarget) {
      chain.removePanicTargetById(id);
      showToast({ ...toastOptions, text: `Removed ${name} as a Panic Mode target!` });
    } else if (chain.panicTargets.length >= maxPanicTargets) {
      const text = `There are already ${maxPanicTargets} targets in the Panic Mode list, remove some!`;
      showToast({ text, color: toastPalette.orange, seconds: 5 });
    } else {
      chain.addPanicTarget(player);
      showToast({ ...toastOptions, text: `Added ${name} as a Panic Mode target!` });
    }
  };
  const label = isAlreadyTarget ? "PANIC TARGET" : "Add to panic!";
  return { icon: mdiAlphaPCircleOutline, label, color: "#1565C0", run: togglePanicTarget };
}
