import "../../widgets/chaining/chaining.css";
import { mdiDeleteForeverOutline } from "@mdi/js";
import Button from "@mui/material/Button";
import { observer } from "mobx-react-lite";
import { the } from "../../config/registry.ts";
import type { PanicTargetModel } from "../../models/chaining/panic_target_model.ts";
import { maxPanicTargets } from "../../providers/chain/watcher_settings.ts";
import { HtmlParser } from "../../utils/html_parser.ts";
import { parsePlayerIdOrNull } from "../../utils/player_id.ts";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { ListDialog } from "../../widgets/common/list_dialog.tsx";
import { usePageHandle } from "../../widgets/common/page_handle.ts";
import { getIdErrorOrEmpty, PlayerIdField, usePlayerIdField } from "../../widgets/common/player_id_field.tsx";
import { SortableList, useSortableRow } from "../../widgets/common/sortable_list.tsx";
import { addIdAndGetToast } from "../../widgets/player_lists/add_id_to_list.ts";

/** Lets the user add, remove and sort the players that panic mode attacks. */
const AddChainTargetDialog = observer(() => {
  const { close } = usePageHandle();
  const { panicTargets, reorderPanicTarget } = the("ChainStatusController").watcherSettings;
  const { fieldProps, submitId } = usePlayerIdField(
    (id) => addIdAndGetToast("panic", id),
    (text, addingCount) => getAddTargetErrorOrEmpty(text, panicTargets, addingCount),
  );
  return (
    <ListDialog
      title="Panic Mode Targets"
      onClose={() => close()}
      actions={
        <>
          <Button onClick={submitId}>Add</Button>
          <Button onClick={() => close()}>Close</Button>
        </>
      }
    >
      <PlayerIdField label="Insert user ID" {...fieldProps} />
      <div className="k-grow" style={{ overflowY: "auto" }}>
        {panicTargets.length === 0 && (
          <p className="k-quiet" style={{ textAlign: "center" }}>
            No targets yet: panic mode only sounds its alarm
          </p>
        )}
        <SortableList ids={panicTargets.map(({ id }) => String(id))} onRowIndexChange={reorderPanicTarget}>
          {panicTargets.map((target) => (
            <PanicTargetRow key={target.id} target={target} />
          ))}
        </SortableList>
      </div>
    </ListDialog>
  );
});

function PanicTargetRow({ target }: { target: PanicTargetModel }) {
  const { id, name, level, factionName } = target;
  const { handle, row } = useSortableRow(String(id), name ?? "");
  const factionText = factionName && factionName !== "None" ? `(${HtmlParser.fix(factionName)}) - ` : "";
  return (
    <div {...row} className="c-panic-target">
      {handle}
      <p>
        {name} [{id}]
        <br />
        <span className="k-t12 k-quiet">
          {factionText}L{level}
        </span>
      </p>
      <IconButton
        icon={mdiDeleteForeverOutline}
        label={`Remove ${name}`}
        className="k-red"
        onTap={() => the("ChainStatusController").removePanicTargetById(id)}
      />
    </div>
  );
}

/**
 * Returns why the typed id can't be added to the panic mode targets, or "" if it can. `addingCount`: number of players who
 * are being added.
 */
function getAddTargetErrorOrEmpty(text: string, targets: readonly PanicTargetModel[], addingCount: number): string {
  if (text.trim() !== "" && targets.length + addingCount >= maxPanicTargets)
    return `Maximum ${maxPanicTargets} targets!`;
  const id = parsePlayerIdOrNull(text);
  return targets.some((target) => String(target.id) === id) ? "Already in the list!" : getIdErrorOrEmpty(text);
}

export default AddChainTargetDialog;
