/*
 * Lets the user copy a player's id or profile link and add the player to their lists or remove
 * them. The dialog creates the memberships while it renders as an observer, so a change in a
 * provider renders it again with new `isListed` values and actions. Each button runs one action,
 * shows the resulting toast and stays blocked meanwhile. The list name serves as the key, so a
 * button keeps its busy state when its membership object is replaced.
 */
import { mdiContentCopy, mdiMinusCircleOutline, mdiPlusCircleOutline } from "@mdi/js";
import Button from "@mui/material/Button";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import { copyText } from "../../services/copy_text.ts";
import { getGameUrl } from "../../services/open_link.ts";
import { pauseAfterButtonChange } from "../../utils/pause.ts";
import { showToast, toastPalette } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { Icon } from "../common/icon.tsx";
import { KuvoDialog } from "../common/kuvo_dialog.tsx";
import { usePageHandle } from "../common/page_handle.ts";
import { getMembershipAndActionsPerList, type ListMembership, type PlayerReference } from "./list_memberships.ts";

/** Shows in which of the user's lists a player is, with buttons to add or remove them. */
const ProfileCheckAddDialog = observer((player: PlayerReference) => {
  const { close } = usePageHandle();
  const { playerId, playerName } = player;
  return (
    <KuvoDialog
      title={`${playerName} [${playerId}]`}
      onClose={() => close()}
      actions={<Button onClick={() => close()}>Close</Button>}
    >
      <div style={{ display: "grid", gridTemplateColumns: "1fr 1fr", gap: 8 }}>
        <CopyIdOrLinkButton copiedName="ID" text={String(playerId)} />
        <CopyIdOrLinkButton copiedName="Link" text={getGameUrl(`profiles.php?XID=${playerId}`)} />
        {getMembershipAndActionsPerList(player).map((membership) => (
          <AddOrRemoveButton key={membership.singularListName} membership={membership} playerId={playerId} />
        ))}
      </div>
    </KuvoDialog>
  );
});
export default ProfileCheckAddDialog;

/**
 * The visible text is only "ID" or "Link", so the label adds the word "Copy" for screen readers.
 */
function CopyIdOrLinkButton({ copiedName, text }: { copiedName: string; text: string }) {
  const copyWithToast = () => copyText(text, { text: `${copiedName} copied!`, color: toastPalette.blue, seconds: 1 });
  return (
    <Button
      variant="outlined"
      aria-label={`Copy ${copiedName}`}
      startIcon={<Icon path={mdiContentCopy} />}
      onClick={() => unawaited(copyWithToast(), "copy")}
    >
      {copiedName}
    </Button>
  );
}

interface AddOrRemoveButtonProps {
  membership: ListMembership;
  playerId: number;
}

/**
 * Needs no observer of its own, since it gets plain values and the dialog passes new ones after
 * each change. Add and remove share one button, whose meaning follows `isListed`.
 */
function AddOrRemoveButton({
  membership: { singularListName, isListed, addPlayerAndGetToast, removePlayerAndGetToast },
  playerId,
}: AddOrRemoveButtonProps) {
  // Drives `loading`, which also disables the button, so a second tap can't start another action
  // while the first one runs.
  const [isBusy, setIsBusy] = useState(false);
  const toggleListed = async () => {
    setIsBusy(true);
    try {
      // Uses `isListed` from the render in which the user tapped, so the action matches the label
      // they saw, even if the list changes while it runs.
      const toast = await (isListed ? removePlayerAndGetToast() : addPlayerAndGetToast());
      // The subject comes after the spread and so wins over one in the toast. Adding and removing
      // player 7 as a target both give "target 7", which lets the later message replace the
      // earlier one.
      showToast({ ...toast, subject: `${singularListName} ${playerId}` });
      // The label may have just switched from "Add" to "Remove". Staying busy during this pause
      // keeps a quick second tap from undoing the change.
      await pauseAfterButtonChange();
    } finally {
      // Runs after a rejected action too, so the button can be used again. The error itself goes
      // on to `unawaited`.
      setIsBusy(false);
    }
  };
  return (
    <Button
      variant="outlined"
      loading={isBusy}
      loadingPosition="start"
      startIcon={
        <Icon
          path={isListed ? mdiMinusCircleOutline : mdiPlusCircleOutline}
          className={isListed ? "k-red" : "k-green"}
        />
      }
      sx={{ gridColumn: "1 / -1", minHeight: 44 }}
      onClick={() => unawaited(toggleListed(), `change ${singularListName}`)}
    >
      {isListed ? "Remove" : "Add"} {singularListName}
    </Button>
  );
}
