import "./friends.css";
import { mdiAccount, mdiAccountGroup, mdiAccountMultiplePlus } from "@mdi/js";
import Button from "@mui/material/Button";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import { the } from "../../config/registry.ts";
import type { FactionImport } from "../../providers/friends/faction_import.ts";
import { showToast, toastColors } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { FillBar } from "../../widgets/common/fill_bar.tsx";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { KuvoDialog } from "../../widgets/common/kuvo_dialog.tsx";
import { PlayerIdField, usePlayerIdField } from "../../widgets/common/player_id_field.tsx";
import { useRequestWithToast } from "../../widgets/common/use_request_with_toast.ts";
import { addById, cancelFriendsImport } from "../../widgets/player_lists/add_by_id.ts";

/** Puts one player into the friends list, or a whole faction. */
export const AddFriendsDialog = observer(({ onClose }: { onClose(): void }) => {
  const running = the("FriendsProvider").factionImport;
  const faction = usePlayerIdField();
  const [byPlayer, setByPlayer] = useState(false);
  const submit = async () => {
    const id = faction.read();
    if (id === null) return;
    // It goes on when the dialog is gone.
    const outcome = await addById(byPlayer ? "friendsByMember" : "friendsByFaction", id);
    showToast(outcome);
    if (outcome.color !== toastColors.red) faction.clear(id);
  };
  const begin = () => unawaited(submit, "import faction");
  const close = () => {
    if (running) cancelFriendsImport();
    onClose();
  };
  return (
    <KuvoDialog
      badge={{ path: mdiAccountMultiplePlus }}
      title={running ? "Importing friends" : "Add to Friends"}
      dismissible={false}
      onClose={close}
      actions={
        <>
          {running ? (
            <Button disabled={running.isCancelled} onClick={cancelFriendsImport}>
              {running.isCancelled ? "Cancelling..." : "Cancel"}
            </Button>
          ) : (
            <Button onClick={begin}>Import</Button>
          )}
          <Button onClick={close}>Close</Button>
        </>
      }
    >
      {running ? (
        <Progress of={running} />
      ) : (
        <div className="fr-add">
          <AddOne />
          <hr />
          <b>From faction</b>
          <div className="k-line fr-field">
            <PlayerIdField
              label={byPlayer ? "Insert user ID" : "Insert faction ID"}
              {...faction.field}
              onSubmit={begin}
            />
            <IconButton
              path={byPlayer ? mdiAccountGroup : mdiAccount}
              label={byPlayer ? "Insert a faction's ID instead" : "Insert a member's ID instead"}
              onTap={() => setByPlayer(!byPlayer)}
            />
          </div>
          <p className="k-help">Press the icon to the right to switch between faction ID or player ID input</p>
        </div>
      )}
    </KuvoDialog>
  );
});

function AddOne() {
  const typed = usePlayerIdField();
  const [isBusy, run] = useRequestWithToast();
  const submit = async () => {
    const id = typed.read();
    if (id !== null && (await run(() => addById("friends", id)))) typed.clear(id);
  };
  const add = () => !isBusy && unawaited(submit, "new friend");
  return (
    <>
      <b>Individual</b>
      <div className="k-line fr-field">
        <PlayerIdField label="Insert friend ID" {...typed.field} onSubmit={add} />
        <Button variant="contained" loading={isBusy} onClick={add}>
          Add
        </Button>
      </div>
    </>
  );
}

const Progress = observer(({ of: { message, processedCount: current, memberCount: total } }: { of: FactionImport }) => (
  <div className="fr-progress" role="status">
    <FillBar fraction={current / total} color="#4CAF50" size="l" label="Import" className={total > 0 ? "" : "k-run"}>
      {total > 0 && `${current} / ${total}`}
    </FillBar>
    <p className="k-cut">{message}</p>
  </div>
));
