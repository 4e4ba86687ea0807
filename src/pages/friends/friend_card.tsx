import "./friends.css";
import { mdiDelete, mdiEmailOutline, mdiEyeOutline, mdiInformationOutline, mdiSwapHorizontal } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { the } from "../../config/registry.ts";
import type { FriendModel } from "../../models/friends/friend_model.ts";
import { getGameUrl, openLink } from "../../services/open_link.ts";
import { HtmlParser } from "../../utils/html_parser.ts";
import { showToast, toastPalette } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { GameLinkButton } from "../../widgets/common/game_link_button.tsx";
import { Icon } from "../../widgets/common/icon.tsx";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { CardMenuForMouse, SwipeCard } from "../../widgets/common/swipe_card.tsx";
import { removePlayerWithUndo } from "../../widgets/kept_players/remove_player.ts";
import { CardRow, PlayerCard } from "../../widgets/player_card/player_card.tsx";
import {
  FactionIconWithToast,
  GreyDataAge,
  LastActionAgeAndStatus,
  NoteTextButton,
  PlayerStatusLabel,
  RefreshButton,
  SameCompanyMark,
} from "../../widgets/player_card/player_card_elements.tsx";

/** Returns handlers that open a page of the game, with separate browser settings for a tap and a long press. */
const createTapHandlersForGamePage = (path: string) => ({
  onTap: () => openLink(getGameUrl(path)),
  onLongPress: () => openLink(getGameUrl(path), "long"),
});

export const FriendCard = observer(({ friend }: { friend: FriendModel }) => {
  const { friendList } = the("FriendsProvider");
  const playerId = friend.playerId!;
  const name = friend.name ?? `[${playerId}]`;
  const { hasFaction, faction } = friend;
  const refreshResult = friendList.playerRefresher.getStatus(playerId);
  const removeAction = {
    icon: mdiDelete,
    label: "Remove",
    color: "#C62828",
    run: () => removePlayerWithUndo(friendList, friend),
  };
  const refreshFriend = async () => {
    if (!(await friendList.refreshPlayer(playerId)))
      showToast({ text: `Error updating ${name}!`, color: toastPalette.red });
  };
  return (
    <SwipeCard name={name} startActions={[removeAction]}>
      <PlayerCard name={name} refreshResult={refreshResult}>
        <CardRow position="first">
          <GameLinkButton gamePath={`profiles.php?XID=${playerId}`} className="pc-name">
            <Icon path={mdiEyeOutline} accessibleName="Profile of" />
            <span className="k-cut">{name}</span>
          </GameLinkButton>
          <span className="pc-end pc-tight">
            <IconButton
              icon={mdiInformationOutline}
              label={`Details of ${name}`}
              onTap={() => unawaited(the("Navigation").openPage("FriendDetailsPage", { playerId }), "friend")}
            />
            <IconButton
              icon={mdiSwapHorizontal}
              label={`Trade with ${name}`}
              {...createTapHandlersForGamePage(`trade.php#step=start&userID=${playerId}`)}
            />
            <IconButton
              icon={mdiEmailOutline}
              label={`Write to ${name}`}
              {...createTapHandlersForGamePage(`messages.php#/p=compose&XID=${playerId}`)}
            />
          </span>
        </CardRow>
        <CardRow>
          <span className="pc-row k-grow fr-low">
            Lvl&nbsp;{friend.level}
            {hasFaction && faction && (
              <>
                <FactionIconWithToast playerName={name} faction={faction} />
                <span className="k-cut k-t11">{HtmlParser.fix(faction.factionName ?? "")}</span>
              </>
            )}
            <SameCompanyMark name={name} job={friend.job} />
          </span>
          <span className="pc-end">
            <PlayerStatusLabel status={friend.status} />
          </span>
        </CardRow>
        <CardRow>
          <LastActionAgeAndStatus lastAction={friend.lastAction} textBeforeAge="Action:" />
          <span className="pc-end fr-low">
            <GreyDataAge at={friend.lastUpdated} />
            <RefreshButton
              name={name}
              isRefreshing={refreshResult === "running"}
              onTap={() => unawaited(refreshFriend, "friend")}
            />
          </span>
        </CardRow>
        <CardRow position="last">
          <NoteTextButton playerId={playerId} name={name} />
          <span className="pc-end fr-low">
            <CardMenuForMouse name={name} actions={[removeAction]} />
          </span>
        </CardRow>
      </PlayerCard>
    </SwipeCard>
  );
});
