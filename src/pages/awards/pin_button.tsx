import { mdiPin, mdiPinOutline } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { the } from "../../config/registry.ts";
import type { Award } from "../../models/awards/award.ts";
import { mostPinned } from "../../providers/awards/awards_provider.ts";
import { samePlayer } from "../../providers/same_player.ts";
import { showToast, toastColors } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { IconButton } from "../../widgets/common/icon_button.tsx";

const say = (text: string, isDone: boolean) =>
  showToast({ text, color: isDone ? toastColors.green : toastColors.red, seconds: 6, about: "award's pin" });

async function toggle(award: Award) {
  const awards = the("AwardsProvider");
  const isSame = samePlayer();
  const { name } = award;
  const again = "Please try again or do it directly in Ovik";
  if (awards.isPinned(award)) {
    const isDone = await awards.removePinned(award);
    if (isSame()) say(isDone ? `Unpinned ${name}!` : `Error unpinning ${name}! ${again}`, isDone);
    return;
  }
  const isFull = () => awards.pinnedList.length >= mostPinned;
  const isDone = !isFull() && (await awards.addPinned(award));
  // Another pin, tapped just before, may have taken the last place meanwhile.
  const fault = isFull()
    ? `Could not pin ${name}! Only ${mostPinned} pinned awards are allowed!`
    : `Error pinning ${name}! ${again}`;
  // The next player has pinned nothing.
  if (isSame()) say(isDone ? `Pinned ${name}!` : fault, isDone);
}

/** Pins an award at the site, or takes its pin off; it rests while the site is asked. */
export const PinButton = observer(({ award }: { award: Award }) => {
  const awards = the("AwardsProvider");
  const isPinned = awards.isPinned(award);
  const isBusy = awards.isAsked(award);
  const run = () => {
    if (!isBusy) unawaited(toggle(award), "award's pin");
  };
  return (
    <IconButton
      path={isPinned ? mdiPin : mdiPinOutline}
      label={isBusy ? `Asking the site about ${award.name}` : `${isPinned ? "Unpin" : "Pin"} ${award.name}`}
      className={isBusy ? "aw-busy" : isPinned ? "aw-pinned k-green" : "k-quiet"}
      onTap={run}
    />
  );
});
