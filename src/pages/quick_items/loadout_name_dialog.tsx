/*
 * Lets the user type a custom name for a loadout. The text stays in local state until Save or
 * Enter hands it to `onSave`; cancelling just closes the dialog, so the typed text is dropped.
 */
import { mdiBagPersonal } from "@mdi/js";
import Button from "@mui/material/Button";
import TextField from "@mui/material/TextField";
import { useState } from "react";
import type { QuickItem } from "../../models/items/quick_item.ts";
import { KuvoDialog } from "../../widgets/common/kuvo_dialog.tsx";
import { createEnterHandler } from "../../widgets/common/on_enter.ts";

interface Props {
  loadout: QuickItem;
  onSave(name: string): void;
  onClose(): void;
}

export function LoadoutNameDialog({ loadout, onSave, onClose }: Props) {
  // Read on the first render only: a different `loadout` prop on a mounted dialog wouldn't replace
  // the text.
  const [name, setName] = useState(loadout.loadoutName ?? "");
  const saveName = () => {
    // Trimming turns " War set " into "War set". A blank field is passed on as "", not rejected.
    onSave(name.trim());
    onClose();
  };
  return (
    <KuvoDialog
      isForTyping
      name="Loadout"
      badge={{ icon: mdiBagPersonal }}
      closesOnOutsideTap={false}
      onClose={onClose}
      actions={
        <>
          <Button onClick={saveName}>Save</Button>
          <Button onClick={onClose}>Forget it</Button>
        </>
      }
    >
      <TextField
        fullWidth
        margin="dense"
        label={`Enter a custom name for this loadout (${loadout.loadoutNumber}):`}
        placeholder={loadout.name ?? ""}
        value={name}
        slotProps={{ htmlInput: { maxLength: 15 }, inputLabel: { shrink: true } }}
        onChange={(event) => setName(event.target.value)}
        onKeyDown={createEnterHandler(saveName)}
      />
    </KuvoDialog>
  );
}
