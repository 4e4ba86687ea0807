import { mdiAccountCheck, mdiAccountPlus, mdiCheckCircleOutline, mdiPlusCircleOutline } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { the } from "../../config/registry.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { IconButton } from "../common/icon_button.tsx";
import { type ListedPlayer, listsFor } from "./player_lists.ts";

interface Props extends ListedPlayer {
  /** Among the other small signs of a player's card. */
  isOnCard?: boolean;
}

/** Tells whether somebody is in any of the player's lists; a tap changes that. */
export const ProfileCheckAddButton = observer(({ isOnCard = false, ...player }: Props) => {
  const isListed = listsFor(player).some(({ has }) => has);
  const [plus, check] = isOnCard ? [mdiPlusCircleOutline, mdiCheckCircleOutline] : [mdiAccountPlus, mdiAccountCheck];
  return (
    <IconButton
      path={isListed ? check : plus}
      className={isListed ? "k-orange" : isOnCard ? "" : "k-green"}
      label={isListed ? `${player.playerName} is in your lists` : `Add ${player.playerName} to a list`}
      onTap={() => unawaited(the("Navigation").ask("ProfileCheckAddDialog", player), "lists of a player")}
    />
  );
});
