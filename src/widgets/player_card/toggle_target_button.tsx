/*
 * Offers either removal or adding, depending on whether the player is found among the targets.
 * Both taps run asynchronously and end in a toast, and adding also keeps a local busy flag that
 * disables the button meanwhile.
 */
import { mdiLoading, mdiMinusCircleOutline, mdiPlusCircleOutline } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import { the } from "../../config/registry.ts";
import { pauseAfterButtonChange } from "../../utils/pause.ts";
import { showToast, toastPalette } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { IconButton } from "../common/icon_button.tsx";

/** Button that adds a player to the user's targets or removes them. */
export const ToggleTargetButton = observer(({ name, id }: { name: string; id: string }) => {
  const targets = the("TargetsProvider");
  const [isAdding, setIsAdding] = useState(false);
  const toastOptions = { subject: `target ${id}`, seconds: 5 };
  // While adding, the add button stays even once the target is in the list, so the busy icon
  // doesn't turn into a remove button under the user's finger.
  if (targets.findTarget(Number(id)) && !isAdding) {
    const removeTarget = async () => {
      await targets.deleteTargetById(id);
      showToast({ ...toastOptions, text: `Removed ${name}!`, color: toastPalette.orange });
    };
    return (
      <IconButton
        icon={mdiMinusCircleOutline}
        label={`Remove ${name} from your targets`}
        className="k-red"
        onTap={() => unawaited(removeTarget, "remove target")}
      />
    );
  }
  const addTarget = async () => {
    setIsAdding(true);
    // The attacks are fetched first, because `addTarget` takes them as its first argument.
    const addResult = await targets.addTarget(await targets.getAttacks(), id);
    if (addResult.success)
      showToast({ ...toastOptions, text: `Added ${addResult.name} [${id}]`, color: toastPalette.green });
    else showToast({ ...toastOptions, text: `Error adding ${id}. ${addResult.errorReason}`, color: toastPalette.red });
    // The busy state outlasts the answer by this pause; only then can the remove button appear.
    await pauseAfterButtonChange();
    setIsAdding(false);
  };
  return (
    <IconButton
      icon={isAdding ? mdiLoading : mdiPlusCircleOutline}
      label={`Add ${name} to your targets`}
      className={isAdding ? "pc-busy" : "k-green"}
      disabled={isAdding}
      onTap={() => unawaited(addTarget, "add target")}
    />
  );
});
