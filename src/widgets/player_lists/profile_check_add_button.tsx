import { mdiAccountCheck, mdiAccountPlus, mdiCheckCircleOutline, mdiPlusCircleOutline } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { showDialog } from "../../providers/navigation.ts";
import { IconButton } from "../common/icon_button.tsx";
import { getMembershipAndActionsPerList, type PlayerReference } from "./list_memberships.ts";

interface Props extends PlayerReference {
  /** Whether the button stands among the small icons of a player card. */
  isOnPlayerCard?: boolean;
}

/** Button that shows whether a player is in any of the user's lists. A tap opens a dialog to change that. */
export const ProfileCheckAddButton = observer(({ isOnPlayerCard = false, ...player }: Props) => {
  const isListed = getMembershipAndActionsPerList(player).some(({ isListed: isInList }) => isInList);
  const [addIcon, listedIcon] = isOnPlayerCard
    ? [mdiPlusCircleOutline, mdiCheckCircleOutline]
    : [mdiAccountPlus, mdiAccountCheck];
  return (
    <IconButton
      icon={isListed ? listedIcon : addIcon}
      className={isListed ? "k-orange" : isOnPlayerCard ? "" : "k-green"}
      label={isListed ? `${player.playerName} is in your lists` : `Add ${player.playerName} to a list`}
      onTap={() => showDialog("ProfileCheckAddDialog", player)}
    />
  );
});
