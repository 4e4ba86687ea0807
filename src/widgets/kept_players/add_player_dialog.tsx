import Button from "@mui/material/Button";
import { unawaited } from "../../utils/unawaited.ts";
import { KuvoDialog } from "../common/kuvo_dialog.tsx";
import { PlayerIdField, usePlayerIdField } from "../common/player_id_field.tsx";
import { useRequestWithResultToast } from "../common/use_request_with_toast.ts";
import { addIdAndGetToast } from "../player_lists/add_id_to_list.ts";

interface Props {
  /** Icon of the list. */
  icon: string;
  label: string;
  listName: "targets" | "stakeouts";
  onClose(): void;
}

/** Adds a player to a list by their id. */
export function AddPlayerDialog({ icon, label, listName, onClose }: Props) {
  const playerIdField = usePlayerIdField();
  const [isBusy, runRequest, cancelRequest] = useRequestWithResultToast(onClose);
  const addTypedPlayer = async () => {
    const id = playerIdField.readValidId();
    if (id !== null && (await runRequest((cancelSignal) => addIdAndGetToast(listName, id, cancelSignal)))) onClose();
  };
  return (
    <KuvoDialog
      isForTyping
      name="Add a player"
      badge={{ icon }}
      closesOnOutsideTap={false}
      onClose={onClose}
      onCancel={cancelRequest}
      actions={
        <>
          <Button loading={isBusy} onClick={() => unawaited(addTypedPlayer, "add player")}>
            Add
          </Button>
          <Button onClick={cancelRequest}>Cancel</Button>
        </>
      }
    >
      <PlayerIdField
        label={label}
        {...playerIdField.fieldProps}
        onEnter={() => !isBusy && unawaited(addTypedPlayer, "add player")}
      />
    </KuvoDialog>
  );
}
