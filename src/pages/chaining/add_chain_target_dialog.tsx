import "../../widgets/chaining/chaining.css";
import { mdiDeleteForeverOutline } from "@mdi/js";
import Button from "@mui/material/Button";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import { the } from "../../config/registry.ts";
import type { PanicTargetModel } from "../../models/chaining/panic_target_model.ts";
import { maxPanicTargets } from "../../providers/chain/watcher_settings.ts";
import { HtmlParser } from "../../utils/html_parser.ts";
import { isPlayerId } from "../../utils/player_id.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { ListDialog } from "../../widgets/common/list_dialog.tsx";
import { usePageHandle } from "../../widgets/common/page_handle.ts";
import { PlayerIdField } from "../../widgets/common/player_id_field.tsx";
import { SortableList, useSortableRow } from "../../widgets/common/sortable_list.tsx";
import { useRequestWithResultToast } from "../../widgets/common/use_request_with_toast.ts";
import { addIdAndGetToast } from "../../widgets/player_lists/add_id_to_list.ts";

/** Lets the user add, remove and sort the players that panic mode attacks. */
const AddChainTargetDialog = observer(() => {
  const { close } = usePageHandle();
  const { panicTargets, reorderPanicTarget } = the("ChainStatusController").watcherSettings;
  const [id, setId] = useState("");
  const [error, setError] = useState("");
  const [isBusy, run] = useRequestWithResultToast();
  const addTypedTarget = async () => {
    const idError = getAddTargetErrorOrEmpty(id.trim(), panicTargets);
    setError(idError);
    if (idError !== "") return;
    if (await run(() => addIdAndGetToast("panic", id.trim()))) setId((typed) => (typed === id ? "" : typed));
  };
  return (
    <ListDialog
      title="Panic Mode Targets"
      onClose={() => close()}
      actions={
        <>
          <Button loading={isBusy} onClick={() => unawaited(addTypedTarget, "panic target")}>
            Add
          </Button>
          <Button onClick={() => close()}>Close</Button>
        </>
      }
    >
      <PlayerIdField
        label="Insert user ID"
        value={id}
        error={error}
        onChange={(typed) => {
          setId(typed);
          setError("");
        }}
        onEnter={() => !isBusy && unawaited(addTypedTarget, "panic target")}
      />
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

/** Returns why the typed id can't be added to the panic mode targets, or "" if it can. */
function getAddTargetErrorOrEmpty(id: string, targets: readonly PanicTargetModel[]): string {
  if (id === "") return "Cannot be empty!";
  if (targets.length >= maxPanicTargets) return `Maximum ${maxPanicTargets} targets!`;
  if (targets.some((target) => String(target.id) === id)) return "Already in the list!";
  return isPlayerId(id) ? "" : `${id} is not a valid ID!`;
}

export default AddChainTargetDialog;
