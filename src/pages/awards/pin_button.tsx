import { mdiPin, mdiPinOutline } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { the } from "../../config/registry.ts";
import type { Award } from "../../models/awards/award.ts";
import { maxPinnedAwards } from "../../providers/awards/awards_provider.ts";
import { createSamePlayerCheck } from "../../providers/same_player_check.ts";
import { showToast, toastPalette } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { IconButton } from "../../widgets/common/icon_button.tsx";

const showAwardPinToast = (text: string, isDone: boolean) =>
  showToast({ text, color: isDone ? toastPalette.green : toastPalette.red, seconds: 6, subject: "award's pin" });

async function togglePinOnOvik(award: Award) {
  const awards = the("AwardsProvider");
  const isSamePlayer = createSamePlayerCheck();
  const { name } = award;
  const retryText = "Please try again or do it directly in Ovik";
  if (awards.isPinned(award)) {
    const isUnpinned = await awards.removePinned(award);
    if (isSamePlayer())
      showAwardPinToast(isUnpinned ? `Unpinned ${name}!` : `Error unpinning ${name}! ${retryText}`, isUnpinned);
    return;
  }
  const isPinListFull = () => awards.pinnedList.length >= maxPinnedAwards;
  const isNowPinned = !isPinListFull() && (await awards.addPinned(award));
  // Checks the limit again, because another award may have taken the last free place during the request.
  const errorMessage = isPinListFull()
    ? `Could not pin ${name}! Only ${maxPinnedAwards} pinned awards are allowed!`
    : `Error pinning ${name}! ${retryText}`;
  // Doesn't show the result to a different player.
  if (isSamePlayer()) showAwardPinToast(isNowPinned ? `Pinned ${name}!` : errorMessage, isNowPinned);
}

/** Button that pins or unpins an award on the Ovik site. Ignores taps while this award's pin is being changed. */
export const PinButton = observer(({ award }: { award: Award }) => {
  const awards = the("AwardsProvider");
  const isPinned = awards.isPinned(award);
  const isChangingPin = awards.isChangingPin(award);
  const togglePinIfIdle = () => {
    if (!isChangingPin) unawaited(togglePinOnOvik(award), "award's pin");
  };
  return (
    <IconButton
      icon={isPinned ? mdiPin : mdiPinOutline}
      label={isChangingPin ? `Waiting for Ovik: ${award.name}` : `${isPinned ? "Unpin" : "Pin"} ${award.name}`}
      className={isChangingPin ? "aw-busy" : isPinned ? "aw-pinned k-green" : "k-quiet"}
      onTap={togglePinIfIdle}
    />
  );
});
