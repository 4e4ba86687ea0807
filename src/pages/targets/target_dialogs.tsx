/*
 * Supplies the dialogs with which the targets page adds, wipes, removes and hides targets. They
 * keep no state here: the owner decides which one is mounted and passes `onClose`, while the
 * changes go straight to the shared `TargetsProvider`. Handlers that wipe or remove targets close
 * their dialog at once, without waiting for a result. The color filter stays open instead, so that
 * several colors can be switched in one go.
 */
import { mdiDeleteForever, mdiTargetAccount } from "@mdi/js";
import Button from "@mui/material/Button";
import { observer } from "mobx-react-lite";
import { the } from "../../config/registry.ts";
import type { TargetModel } from "../../models/chaining/target_model.ts";
import { cssColorsByNoteColor } from "../../providers/notes/player_note.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { SwitchRow } from "../../widgets/common/form.tsx";
import { KuvoDialog } from "../../widgets/common/kuvo_dialog.tsx";
import { AddPlayerDialog } from "../../widgets/kept_players/add_player_dialog.tsx";
import { removePlayerWithUndo } from "../../widgets/kept_players/remove_player.ts";

export const AddTargetDialog = ({ onClose }: { onClose(): void }) => (
  <AddPlayerDialog icon={mdiTargetAccount} label="Insert player ID" listName="targets" onClose={onClose} />
);

/**
 * Since this empties the whole list, a tap outside doesn't close the dialog; the user has to
 * choose one of the buttons.
 */
export function WipeTargetsDialog({ onClose }: { onClose(): void }) {
  const wipeTargets = () => {
    // Wiping goes on after the dialog has closed. The label tells `unawaited` which task this is.
    unawaited(the("TargetsProvider").wipeAllTargets(), "wipe targets");
    onClose();
  };
  return (
    <KuvoDialog
      title={<span className="k-red">CAUTION</span>}
      badge={{ icon: mdiDeleteForever }}
      closesOnOutsideTap={false}
      onClose={onClose}
      actions={
        <>
          <Button color="error" onClick={wipeTargets}>
            Wipe!
          </Button>
          <Button onClick={onClose}>Oh no!</Button>
        </>
      }
    >
      <p>This will wipe all your targets (consider performing a backup or exporting to Ovik).</p>
      <p style={{ marginTop: 12 }}>Are you sure?</p>
    </KuvoDialog>
  );
}

/** Asks whether to remove a target who has a note, and whether to delete the note too. */
export function RemoveTargetWithNoteDialog({ target, onClose }: { target: TargetModel; onClose(): void }) {
  // Builds a handler for either button. The outer call happens during rendering and just fixes
  // `withNote`; the target is removed when the returned function runs on a click.
  const createRemoveHandler = (withNote: boolean) => () => {
    // The page calls the same function without the last argument for targets who have no note
    // text, so both ways of removal offer the same undo.
    removePlayerWithUndo(the("TargetsProvider").targetList, target, withNote);
    onClose();
  };
  return (
    <KuvoDialog
      title="Remove target?"
      onClose={onClose}
      actions={
        <>
          <Button onClick={onClose}>Cancel</Button>
          <Button onClick={createRemoveHandler(false)}>Remove</Button>
          <Button color="error" onClick={createRemoveHandler(true)}>
            Remove + delete note
          </Button>
        </>
      }
    >
      {target.name ?? "target"} has a note attached. Do you want to keep or also delete the note?
    </KuvoDialog>
  );
}

/**
 * The first entry of each row is the code that goes into `colorFilterOut`, the second is only the
 * text shown. They may differ: the code "orange" is labelled "Yellow", and "z" covers notes
 * without a color. Changing a label is harmless, but a changed code would no longer match filters
 * already set.
 */
const noteColorFilterOptions = [
  ["z", "No color", "transparent"],
  ["red", "Red", cssColorsByNoteColor.red.fill],
  ["orange", "Yellow", cssColorsByNoteColor.orange.fill],
  ["green", "Green", cssColorsByNoteColor.green.fill],
] as const;

/** Hides targets by the colour of their note. */
export const ColorFilterDialog = observer(({ onClose }: { onClose(): void }) => {
  // Read while rendering, so the switches follow each change of the filter.
  const { colorFilterOut, setFilterColorsOut } = the("TargetsProvider").listSettings;
  // A switch that is on means hidden, hence the red. Each change passes a new array and leaves the
  // old one untouched: with "z" hidden, switching on red gives "z", "red", and switching off "z"
  // then leaves "red".
  return (
    <KuvoDialog title="Filter out colors" onClose={onClose} actions={<Button onClick={onClose}>Close</Button>}>
      <p>Choose if you would like to filter OUT targets based on their note color.</p>
      {noteColorFilterOptions.map(([code, label, fill]) => (
        <SwitchRow
          key={code}
          isRedWhenOn
          label={
            <span className="k-line">
              <i className="k-dot" style={{ background: fill }} />
              {label}
            </span>
          }
          value={colorFilterOut.includes(code)}
          onChange={(isOut) =>
            setFilterColorsOut(
              isOut ? [...colorFilterOut, code] : colorFilterOut.filter((hiddenCode) => hiddenCode !== code),
            )
          }
        />
      ))}
    </KuvoDialog>
  );
});
