import Button from "@mui/material/Button";
import { KuvoDialog } from "../common/kuvo_dialog.tsx";
import { getIdErrorOrEmpty, PlayerIdField, usePlayerIdField } from "../common/player_id_field.tsx";
import { addIdAndGetToast } from "../player_lists/add_id_to_list.ts";

interface Props {
  /** Icon of the list. */
  icon: string;
  label: string;
  listName: "targets" | "stakeouts";
  /** Returns why no more players can be added, or "". `addingCount`: number of players who are being added. */
  getListErrorOrEmpty?(addingCount: number): string;
  onClose(): void;
}

/** Adds players to a list by their ids. Stays open after Enter, so that the user can type several. */
export function AddPlayerDialog({ icon, label, listName, getListErrorOrEmpty, onClose }: Props) {
  const { fieldProps, submitId } = usePlayerIdField(
    (id) => addIdAndGetToast(listName, id),
    (text, addingCount) => getIdErrorOrEmpty(text) || (getListErrorOrEmpty?.(addingCount) ?? ""),
  );
  return (
    <KuvoDialog
      isForTyping
      name="Add a player"
      badge={{ icon }}
      closesOnOutsideTap={false}
      onClose={onClose}
      actions={
        <>
          <Button onClick={() => submitId() && onClose()}>Add</Button>
          <Button onClick={onClose}>Cancel</Button>
        </>
      }
    >
      <PlayerIdField label={label} {...fieldProps} />
    </KuvoDialog>
  );
}
