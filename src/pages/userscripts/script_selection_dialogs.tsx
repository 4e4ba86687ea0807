/*
 * Lets the user choose scripts from a list, then hands the chosen ones to the page state for
 * export or import. The switches change a `ScriptSelection`, and the confirm buttons pass on its
 * current array, so scripts arrive in the order of selection rather than that of the list. The
 * import dialog adds a choice between appending and overwriting, which it keeps to itself until
 * the user confirms.
 */
import Button from "@mui/material/Button";
import Switch from "@mui/material/Switch";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import { the } from "../../config/registry.ts";
import { getLayoutPartAttribute } from "../../utils/layout_parts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { SwitchRow } from "../../widgets/common/form.tsx";
import { KuvoDialog } from "../../widgets/common/kuvo_dialog.tsx";
import type { ScriptSelection } from "./script_selection.ts";
import type { UserScriptsPageState } from "./user_scripts_page_state.ts";

interface ScriptSelectionDialogProps {
  selection: ScriptSelection;
  pageState: UserScriptsPageState;
}

/**
 * Sharing is disabled while nothing is selected, so an empty file can't be requested from here.
 * The click handler can't wait for the export, so its promise goes to `unawaited` with a label.
 */
export const ExportScriptsDialog = observer(({ selection, pageState }: ScriptSelectionDialogProps) => (
  <KuvoDialog
    title="Select Scripts to Export"
    maxWidth={640}
    onClose={pageState.closeDialog}
    actions={
      <>
        <Button onClick={pageState.closeDialog}>Cancel</Button>
        <Button
          disabled={selection.selectedScripts.length === 0}
          onClick={() => unawaited(pageState.exportSelectedScriptsAsFile(selection.selectedScripts), "export scripts")}
        >
          Share File
        </Button>
      </>
    }
  >
    <ScriptSelectionList selection={selection} />
  </KuvoDialog>
));

/**
 * One flag, `shouldOverwrite`, drives the mode label, the warning, the button's look and text, the
 * conflict marks and the argument of the import, so the dialog can't announce one mode and request
 * the other.
 */
export const ImportScriptsDialog = observer(({ selection, pageState }: ScriptSelectionDialogProps) => {
  // Starts with appending, so overwriting takes a deliberate tap. The choice is lost when the
  // dialog unmounts.
  const [shouldOverwrite, setShouldOverwrite] = useState(false);
  const importModeLabel = shouldOverwrite ? <b className="k-red">Overwrite</b> : <b className="k-green">Append</b>;
  // The import button needs at least one selected script in both modes; otherwise, overwriting
  // could be requested with nothing to put in place of the current scripts. Conflict marks are off
  // when overwriting, since the scripts whose names could clash are to be deleted.
  return (
    <KuvoDialog
      title="Import Options"
      maxWidth={640}
      onClose={pageState.closeDialog}
      actions={
        <>
          <Button onClick={pageState.closeDialog}>Cancel</Button>
          <Button
            variant={shouldOverwrite ? "contained" : "text"}
            color={shouldOverwrite ? "error" : "primary"}
            disabled={selection.selectedScripts.length === 0}
            onClick={() =>
              unawaited(pageState.importSelectedScripts(selection.selectedScripts, shouldOverwrite), "import scripts")
            }
          >
            {shouldOverwrite ? "Overwrite" : "Import"}
          </Button>
        </>
      }
    >
      <SwitchRow label={<>Mode: {importModeLabel}</>} value={shouldOverwrite} onChange={setShouldOverwrite} />
      {shouldOverwrite && (
        <p className="k-red k-t12">
          <b>Warning: this will delete ALL your current scripts!</b>
        </p>
      )}
      <ScriptSelectionList selection={selection} marksConflicts={!shouldOverwrite} />
    </KuvoDialog>
  );
});

/**
 * List of scripts to select. `marksConflicts`: marks scripts that an import will rename because their name is taken.
 */
const ScriptSelectionList = observer(
  ({ selection, marksConflicts }: { selection: ScriptSelection; marksConflicts?: boolean }) => {
    // The methods are taken off the object and called bare, which works only because
    // `ScriptSelection` binds them.
    const { selectableScripts, selectedScripts, setSelected, selectAll, deselectAll } = selection;
    // Also called without its object, so `isNameTaken` must not depend on an unbound `this`.
    const { isNameTaken } = the("UserScriptsProvider");
    // Built anew on each render for a quick lookup per row. Scripts are compared by identity, not
    // by name, so two scripts with the same name can be switched separately.
    const chosenScripts = new Set(selectedScripts);
    return (
      <>
        <div
          className="u-actions"
          {...getLayoutPartAttribute("uncoveredButtons")}
          style={{ borderBottom: "1px solid var(--line)" }}
        >
          <Button onClick={selectAll}>Select All</Button>
          <Button onClick={deselectAll}>Deselect All</Button>
        </div>
        {selectableScripts.map((script, index) => (
          // biome-ignore lint/a11y/noLabelWithoutControl: the switch is one
          // biome-ignore lint/suspicious/noArrayIndexKey: two scripts of a file may have the same name; none moves
          <label key={index} className="u-choice">
            <Switch color="success" checked={chosenScripts.has(script)} onChange={(_, on) => setSelected(script, on)} />
            <span>
              {script.name}
              {marksConflicts && isNameTaken(script.name) && (
                <span className="k-orange k-t12" style={{ display: "block" }}>
                  Name conflict: Will be renamed
                </span>
              )}
            </span>
          </label>
        ))}
      </>
    );
  },
);
