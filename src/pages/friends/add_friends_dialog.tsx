import "./friends.css";
import { mdiAccount, mdiAccountGroup, mdiAccountMultiplePlus } from "@mdi/js";
import Button from "@mui/material/Button";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import { the } from "../../config/registry.ts";
import type { FactionImporter } from "../../providers/friends/faction_import.ts";
import { FillBar } from "../../widgets/common/fill_bar.tsx";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { KuvoDialog } from "../../widgets/common/kuvo_dialog.tsx";
import { PlayerIdField, usePlayerIdField } from "../../widgets/common/player_id_field.tsx";
import { addFactionMembersAndGetToast } from "../../widgets/player_lists/add_faction_members_to_friends.ts";
import { addIdAndGetToast } from "../../widgets/player_lists/add_id_to_list.ts";

/** Adds one player or all members of a faction to the friends list. */
export const AddFriendsDialog = observer(({ onClose }: { onClose(): void }) => {
  const runningImport = the("FriendsProvider").runningFactionImporter;
  const [usesMemberId, setUsesMemberId] = useState(false);
  const { fieldProps, submitId } = usePlayerIdField((id) => addFactionMembersAndGetToast(usesMemberId, id));
  const cancelImportAndClose = () => {
    runningImport?.cancelImport();
    onClose();
  };
  return (
    <KuvoDialog
      isForTyping
      badge={{ icon: mdiAccountMultiplePlus }}
      title={runningImport ? "Importing friends" : "Add to Friends"}
      closesOnOutsideTap={false}
      onClose={onClose}
      onCancel={cancelImportAndClose}
      actions={
        <>
          {runningImport ? (
            <Button disabled={runningImport.isCancelled} onClick={runningImport.cancelImport}>
              {runningImport.isCancelled ? "Cancelling..." : "Cancel"}
            </Button>
          ) : (
            <Button onClick={submitId}>Import</Button>
          )}
          <Button onClick={cancelImportAndClose}>Close</Button>
        </>
      }
    >
      {runningImport ? (
        <FactionImportProgress factionImport={runningImport} />
      ) : (
        <div className="fr-add">
          <AddFriendForm />
          <hr />
          <b>From faction</b>
          <div className="k-line fr-field">
            <PlayerIdField label={usesMemberId ? "Insert user ID" : "Insert faction ID"} {...fieldProps} />
            <IconButton
              icon={usesMemberId ? mdiAccountGroup : mdiAccount}
              label={usesMemberId ? "Insert a faction's ID instead" : "Insert a member's ID instead"}
              onTap={() => setUsesMemberId(!usesMemberId)}
            />
          </div>
          <p className="k-help">Press the icon to the right to switch between faction ID or player ID input</p>
        </div>
      )}
    </KuvoDialog>
  );
});

function AddFriendForm() {
  const { fieldProps, submitId } = usePlayerIdField((id) => addIdAndGetToast("friends", id));
  return (
    <>
      <b>Individual</b>
      <div className="k-line fr-field">
        <PlayerIdField label="Insert friend ID" {...fieldProps} />
        <Button variant="contained" onClick={submitId}>
          Add
        </Button>
      </div>
    </>
  );
}

const FactionImportProgress = observer(
  ({
    factionImport: { progressMessage, processedCount: current, memberCount: total },
  }: {
    factionImport: FactionImporter;
  }) => (
    <div className="fr-progress" role="status">
      <FillBar
        fraction={current / total}
        color="#4CAF50"
        size="l"
        accessibleName="Import"
        className={total > 0 ? "" : "k-run"}
      >
        {total > 0 && `${current} / ${total}`}
      </FillBar>
      <p className="k-cut">{progressMessage}</p>
    </div>
  ),
);
