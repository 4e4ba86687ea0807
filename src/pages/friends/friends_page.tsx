import { mdiAccountMultiple, mdiContentSaveOutline, mdiDeleteOutline, mdiMagnify, mdiSortVariant } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { useEffect, useState } from "react";
import { the } from "../../config/registry.ts";
import { friendSortOptions } from "../../providers/friends/sort_friends.ts";
import { analytics } from "../../services/analytics.ts";
import { showToast, toastPalette } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { CardGrid } from "../../widgets/common/card_grid.tsx";
import { ConfirmDialog } from "../../widgets/common/confirm_dialog.tsx";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { MenuButton } from "../../widgets/common/menu_button.tsx";
import { PageFrame } from "../../widgets/common/page_frame.tsx";
import { EmptyMessage, LoadingMessage } from "../../widgets/common/status_messages.tsx";
import { AddAndRefreshButtons } from "../../widgets/kept_players/list_actions.tsx";
import { useNameSearchElements } from "../../widgets/kept_players/use_name_search.tsx";
import { AddFriendsDialog } from "./add_friends_dialog.tsx";
import { FriendCard } from "./friend_card.tsx";

/** The friends list, with search, sorting, refresh, import and backup. */
const FriendsPage = observer(() => {
  const friends = the("FriendsProvider");
  const { friendList, currentSort, sortTargets } = friends;
  const nameSearch = useNameSearchElements("Friends", friends);
  const [openedDialog, setOpenedDialog] = useState<"" | "add" | "wipe">("");
  const [scroller, setScroller] = useState<HTMLElement | null>(null);
  useEffect(() => analytics.logScreenView("friends"), []);
  const closeDialog = () => setOpenedDialog("");
  const wipeFriendsList = async () => {
    closeDialog();
    // Cancels a running faction import, which would fill the list again.
    friends.runningFactionImporter?.cancelImport();
    await friendList.wipeList();
    showToast({ text: "Friends list wiped", color: toastPalette.orange });
  };
  return (
    <PageFrame
      title={nameSearch.title}
      scrollRef={setScroller}
      appBarButtons={
        <>
          {nameSearch.button}
          <MenuButton
            icon={mdiSortVariant}
            label="Sort"
            captionIfRoom
            actions={friendSortOptions.map(([sort, label]) => ({
              label,
              isChosen: sort === currentSort,
              run: () => unawaited(sortTargets(sort), "sort friends"),
            }))}
          />
          <IconButton icon={mdiDeleteOutline} label="Wipe" captionIfRoom onTap={() => setOpenedDialog("wipe")} />
          <IconButton
            icon={mdiContentSaveOutline}
            label="Backup"
            captionIfRoom
            onTap={() => unawaited(the("Navigation").openPage("FriendsBackupPage", {}), "friends backup")}
          />
        </>
      }
    >
      <div className="pc-head">
        <AddAndRefreshButtons list={friendList} successVerb="updated" onAdd={() => setOpenedDialog("add")} />
        {nameSearch.note}
      </div>
      {friendList.isLoaded && scroller ? <FriendList scroller={scroller} /> : <LoadingMessage />}
      {openedDialog === "add" && <AddFriendsDialog onClose={closeDialog} />}
      {openedDialog === "wipe" && (
        <ConfirmDialog
          title="Wipe friends list"
          confirmLabel="Wipe"
          cancelLabel="Cancel"
          isDestructive
          closesOnOutsideTap
          onConfirm={() => unawaited(wipeFriendsList, "wipe friends")}
          onCancel={closeDialog}
        >
          <p>This will remove all friends. Are you sure?</p>
        </ConfirmDialog>
      )}
    </PageFrame>
  );
});
export default FriendsPage;

const FriendList = observer(({ scroller }: { scroller: HTMLElement }) => {
  const { friendList, filteredFriends } = the("FriendsProvider");
  if (friendList.players.length === 0)
    return <EmptyMessage icon={mdiAccountMultiple} text="Your friends list is empty." />;
  if (filteredFriends.length === 0) {
    return (
      <EmptyMessage icon={mdiMagnify} text={`None of your ${friendList.players.length} friends matches your search.`} />
    );
  }
  return (
    <CardGrid scroller={scroller} items={filteredFriends} getId={({ playerId }) => playerId!}>
      {(friend) => <FriendCard friend={friend} />}
    </CardGrid>
  );
});
