/*
 * Turns the `dialog` value of the page state into the matching dialog, or into nothing. The
 * value's `is` tag selects the dialog, and some values also carry data, such as the script to
 * remove or the selection to export. Confirming calls a method of the page state, while cancelling
 * mostly just calls `closeDialog`; the components here never change the value themselves. The one
 * piece of local state is the overwrite switch for the example scripts.
 */
import { mdiBackupRestore } from "@mdi/js";
import Button from "@mui/material/Button";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import { unawaited } from "../../utils/unawaited.ts";
import { Asks } from "../../widgets/common/asks.tsx";
import { SwitchRow } from "../../widgets/common/form.tsx";
import { KuvoDialog } from "../../widgets/common/kuvo_dialog.tsx";
import { DisclaimerDialog } from "./disclaimer_dialog.tsx";
import { ExportDialog, ImportDialog } from "./script_selection_dialogs.tsx";
import type { UserScriptsPageState } from "./user_scripts_page_state.ts";

/**
 * The whole state object is handed down, so each dialog can take its own handlers and flags from
 * it.
 */
interface Props {
  state: UserScriptsPageState;
}

/** The page's one open dialog. */
export const ScriptsPageDialog = observer(({ state }: Props) => {
  // Reading `dialog` inside the observer is what makes another dialog appear when the state
  // changes. `closeDialog` is passed on without its object, so it has to work unbound from
  // `state`.
  const { dialog, closeDialog } = state;
  // Without a dialog, `dialog?.is` is undefined, no case matches and the component renders null.
  // The tag also narrows the type, so `dialog.script`, `dialog.selection` and `dialog.fault` can
  // be read only in the cases that have them.
  switch (dialog?.is) {
    case "caution":
      return <CautionDialog state={state} />;
    case "disclaimer":
      return <DisclaimerDialog onClose={closeDialog} />;
    case "examples":
      return <UserScriptsRevertDialog state={state} />;
    // The selection is part of the dialog value, so the user's choices survive redraws and last as
    // long as that value does.
    case "export":
      return <ExportDialog selection={dialog.selection} state={state} />;
    case "import":
      return <ImportDialog selection={dialog.selection} state={state} />;
    // Asked without `destroys`, unlike the two removal questions. The last paragraph is a rule for
    // the user: any later action on the list ends the chance to restore the remembered states.
    case "disableAll":
      return (
        <Asks
          title="Temporarily disable all scripts and remember state?"
          yes="Proceed"
          no="Cancel"
          onYes={state.disableAll}
          onNo={closeDialog}
        >
          <p>
            This feature allows you to temporarily disable all scripts, while remembering their current enabled/disabled
            state.
          </p>
          <p>
            This might be useful, for example, to quickly disable the additional features they provide or to test if any
            of them is causing issues in the browser.
          </p>
          <p>
            If you proceed, all scripts will be disabled but you will be able to restore their previous state by tapping
            this button again.
          </p>
          <p>
            IMPORTANT: if you perform any action on the script list, such as manually enabling/disabling, editing,
            adding or removing any script while this mode is active, the "restore" functionality will be disabled.
          </p>
        </Asks>
      );
    // The script comes from the dialog value, so the question and the removal concern the same
    // one. `overflowWrap` lets a long name without spaces break instead of running out of the
    // dialog.
    case "remove":
      return (
        <Asks destroys yes="Do it!" no="Oh no!" onYes={() => state.remove(dialog.script)} onNo={closeDialog}>
          <p style={{ overflowWrap: "anywhere" }}>Remove {dialog.script.name}?</p>
        </Asks>
      );
    // Has the same button texts as the removal of a single script; only the red heading and the
    // wording tell the user that all scripts are at stake.
    case "wipe":
      return (
        <Asks destroys yes="Do it!" no="Oh no!" onYes={state.wipe} onNo={closeDialog}>
          <p className="k-red">
            <b>CAUTION</b>
          </p>
          <p>This will remove all user scripts!</p>
          <p>Are you sure?</p>
        </Asks>
      );
    // An introduction before the actual export, as the selection has a dialog of its own. This
    // case and `aboutImport` set `closes`; the questions that change or remove scripts don't.
    case "aboutExport":
      return (
        <Asks title="Export Scripts" yes="Continue" no="Cancel" onYes={state.chooseExport} onNo={closeDialog} closes>
          <p>You can export your scripts to a JSON file to share them or save them manually.</p>
          <p>
            Note: bear in mind that you can also export through the Share, Cloud backup and Local backup features in
            Settings.
          </p>
        </Asks>
      );
    // `pickImport` is wrapped because its promise has to go to `unawaited`, while plain handlers
    // such as `chooseExport` are passed directly.
    case "aboutImport":
      return (
        <Asks
          title="Import Scripts"
          yes="Select File"
          no="Cancel"
          onYes={() => unawaited(state.pickImport(), "import scripts")}
          onNo={closeDialog}
          closes
        >
          <p>
            You can import scripts from a JSON file (a specific format valid for Zendra Kuvo is required, so it's easier
            if it comes from previous Zendra Kuvo export).
          </p>
          <p>
            Note: bear in mind that you can also restore from the Share, Cloud backup and Local backup features in
            Settings.
          </p>
        </Asks>
      );
    // There is nothing to decide here, so it is a plain dialog with a single button instead of a
    // question. The error text may contain long unbroken pieces, hence `overflowWrap`.
    case "invalidFile":
      return (
        <KuvoDialog title="Invalid Format" onClose={closeDialog} actions={<Button onClick={closeDialog}>OK</Button>}>
          <p style={{ overflowWrap: "anywhere" }}>
            The file could not be parsed as a valid script list.
            <br />
            Error: {dialog.fault}
          </p>
        </KuvoDialog>
      );
  }
  return null;
});

/**
 * Refusing has a handler of its own, `refuseCaution`, where the other questions just use
 * `closeDialog`, so the state can tell a refusal from an ordinary cancel. It needs no observer, as
 * it reads only handlers and no changing values.
 */
function CautionDialog({ state }: Props) {
  return (
    <Asks title="CAUTION" yes="Yes, I promise!" no="What?!" onYes={state.acceptCaution} onNo={state.refuseCaution}>
      <p>
        Be careful when using user scripts and ensure that you understand the code and what it accomplishes; otherwise,
        ensure they come from a reliable source and have been checked by someone you trust.
      </p>
      <p>
        As in any other browser, user scripts might be used maliciously to get information from your Zendra account or
        other websites you visit.
      </p>
      <p>
        <b>
          Zendra Kuvo has recently added support for remote scripts. Even though these scripts may have been safe
          previously, malicious updates can be added. Ensure you verify all changes before you install any updates from
          scripts. If you are unsure, please reach out in the UserScripts section of the Discord server.
        </b>
      </p>
      <p>Please, read the disclaimer by pressing the warning icon in the app bar for more information.</p>
      <p>Do you understand the risk?</p>
    </Asks>
  );
}

/** Brings example scripts back that the player deleted or changed. */
const UserScriptsRevertDialog = observer(({ state }: Props) => {
  // Starts as false whenever the dialog is mounted, so an earlier choice to overwrite doesn't
  // carry over.
  const [overwriteExisting, setOverwriteExisting] = useState(false);
  // The switch decides the button's colour and text, the explanation and the argument of
  // `resetExamples` together. While `state.isResetting` is true, the confirm button is disabled,
  // so a second tap can't start another reset; "Better not!" stays usable.
  return (
    <KuvoDialog
      name="Restore the example scripts"
      badge={{ path: mdiBackupRestore }}
      onClose={state.closeDialog}
      dismissible={false}
      actions={
        <>
          <Button
            color={overwriteExisting ? "error" : "primary"}
            disabled={state.isResetting}
            onClick={() => unawaited(state.resetExamples(overwriteExisting), "example scripts")}
          >
            {overwriteExisting ? "Reset!" : "Do it!"}
          </Button>
          <Button onClick={state.closeDialog}>Better not!</Button>
        </>
      }
    >
      <div className="u-text" style={{ textAlign: "center", marginBottom: 12 }}>
        {overwriteExisting ? (
          <b className="k-orange">
            This will REMOVE all example scripts and re-download fresh copies.
            <br />
            <br />
            Local modifications will be lost!
          </b>
        ) : (
          <>
            This will re-add any of the example userscripts that you may have deleted.
            <br />
            <br />
            Existing scripts will be kept.
          </>
        )}
      </div>
      <SwitchRow
        label="Overwrite existing (also if modified)"
        value={overwriteExisting}
        onChange={setOverwriteExisting}
      />
    </KuvoDialog>
  );
});
