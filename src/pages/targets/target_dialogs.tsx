import { mdiDeleteForever, mdiTargetAccount } from "@mdi/js";
import Button from "@mui/material/Button";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import { the } from "../../config/registry.ts";
import type { TargetModel } from "../../models/chaining/target_model.ts";
import { noteColors } from "../../providers/notes/player_note.ts";
import { isPlayerId } from "../../utils/player_id.ts";
import { showToast, type ToastRequest, toastColors } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { SwitchRow } from "../../widgets/common/form.tsx";
import { KuvoDialog } from "../../widgets/common/kuvo_dialog.tsx";
import { PlayerIdField } from "../../widgets/common/player_id_field.tsx";
import { useToldWork } from "../../widgets/common/use_told_work.ts";

async function add(id: string): Promise<ToastRequest> {
  const targets = the("TargetsProvider");
  const added = await targets.addTarget(await targets.getAttacks(), id);
  return added.success
    ? { text: `Added ${added.targetName} [${added.targetId}]`, color: toastColors.green }
    : { text: `Error adding ${id}. ${added.errorReason}`, color: toastColors.orange };
}

export function AddDialog({ onClose }: { onClose(): void }) {
  const [id, setId] = useState("");
  const [fault, setFault] = useState("");
  const [isBusy, run] = useToldWork();
  const submit = async () => {
    const trimmed = id.trim();
    if (!isPlayerId(trimmed)) {
      setFault(trimmed === "" ? "Cannot be empty!" : `${id} is not a valid ID!`);
      return;
    }
    if (await run(() => add(trimmed))) onClose();
  };
  return (
    <KuvoDialog
      badge={{ path: mdiTargetAccount }}
      dismissible={false}
      onClose={onClose}
      actions={
        <>
          <Button loading={isBusy} onClick={() => unawaited(submit, "new target")}>
            Add
          </Button>
          <Button onClick={onClose}>Cancel</Button>
        </>
      }
    >
      <PlayerIdField
        focused
        label="Insert player ID"
        value={id}
        fault={fault}
        onChange={(typed) => {
          setId(typed);
          setFault("");
        }}
        onSubmit={() => !isBusy && unawaited(submit, "new target")}
      />
    </KuvoDialog>
  );
}

export function WipeDialog({ onClose }: { onClose(): void }) {
  const wipe = () => {
    unawaited(the("TargetsProvider").wipeAllTargets(), "wipe targets");
    onClose();
  };
  return (
    <KuvoDialog
      title={<span className="k-red">CAUTION</span>}
      badge={{ path: mdiDeleteForever }}
      dismissible={false}
      onClose={onClose}
      actions={
        <>
          <Button color="error" onClick={wipe}>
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

export function remove(target: TargetModel, withNote = false) {
  const { playerId, name } = target;
  const id = String(playerId);
  const notes = the("PlayerNotesController");
  const note = withNote ? notes.getNoteForPlayer(id) : undefined;
  const undo = async () => {
    if (note) await notes.put(note);
    await the("TargetsProvider").putBack(target);
  };
  unawaited(async () => {
    await the("TargetsProvider").deleteTargetById(id);
    if (note) await notes.removePlayerNote(id);
  }, "remove target");
  showToast({
    text: `Deleted ${name ?? "target"}!`,
    color: toastColors.orange,
    seconds: 5,
    action: { text: "Undo", run: () => unawaited(undo, "bring target back") },
  });
}

export function RemoveDialog({ target, onClose }: { target: TargetModel; onClose(): void }) {
  const choose = (withNote: boolean) => () => {
    remove(target, withNote);
    onClose();
  };
  return (
    <KuvoDialog
      title="Remove target?"
      onClose={onClose}
      actions={
        <>
          <Button onClick={onClose}>Cancel</Button>
          <Button onClick={choose(false)}>Remove</Button>
          <Button color="error" onClick={choose(true)}>
            Remove + delete note
          </Button>
        </>
      }
    >
      {target.name ?? "target"} has a note attached. Do you want to keep or also delete the note?
    </KuvoDialog>
  );
}

const colors = [
  ["z", "No color", "transparent"],
  ["red", "Red", noteColors.red.fill],
  ["orange", "Yellow", noteColors.orange.fill],
  ["green", "Green", noteColors.green.fill],
] as const;

export const ColorFilterDialog = observer(({ onClose }: { onClose(): void }) => {
  const { colorFilterOut, setFilterColorsOut } = the("TargetsProvider").choices;
  return (
    <KuvoDialog title="Filter out colors" onClose={onClose} actions={<Button onClick={onClose}>Close</Button>}>
      <p>Choose if you would like to filter OUT targets based on their note color.</p>
      {colors.map(([code, label, fill]) => (
        <SwitchRow
          key={code}
          hides
          label={
            <span className="k-line">
              <i className="k-dot" style={{ background: fill }} />
              {label}
            </span>
          }
          value={colorFilterOut.includes(code)}
          onChange={(isOut) =>
            setFilterColorsOut(isOut ? [...colorFilterOut, code] : colorFilterOut.filter((one) => one !== code))
          }
        />
      ))}
    </KuvoDialog>
  );
});
