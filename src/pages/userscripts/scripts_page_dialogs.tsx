/*
 * Draws whichever dialog the userscripts page has open, based on the page state's `openedDialog`.
 * Control runs in a circle: something on the page sets the value, its `is` tag picks a dialog
 * here, and the dialog's buttons call back into the page state, which is then free to close it or
 * open the next. Since there is a single value, two of these dialogs can't be open at once. Data
 * that a dialog needs, such as a script, a selection or an error, travels inside that value.
 */
import { mdiBackupRestore } from "@mdi/js";
import Button from "@mui/material/Button";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import { unawaited } from "../../utils/unawaited.ts";
import { ConfirmDialog } from "../../widgets/common/confirm_dialog.tsx";
import { SwitchRow } from "../../widgets/common/form.tsx";
import { KuvoDialog } from "../../widgets/common/kuvo_dialog.tsx";
import { DisclaimerDialog } from "./disclaimer_dialog.tsx";
import { ExportScriptsDialog, ImportScriptsDialog } from "./script_selection_dialogs.tsx";
import type { UserScriptsPageState } from "./user_scripts_page_state.ts";

/**
 * Shared by the dispatcher and by the two dialogs below that need several members of the state.
 */
interface PageStateProps {
  state: UserScriptsPageState;
}

/** Renders the dialog that is open on the userscripts page, if any. */
export const ScriptsPageDialogs = observer(({ state }: PageStateProps) => {
  // Both are read on each render: `openedDialog` so that MobX tracks it, `closeDialog` to pass it
  // on as a bare callback, which requires that it works without `state` in front of it.
  const { openedDialog, closeDialog } = state;
  // Each case narrows `openedDialog` to one shape, so data such as `selection` or `script` is
  // available only where it exists. A new kind of dialog needs a case here, or else setting it
  // shows nothing.
  switch (openedDialog?.is) {
    case "caution":
      return <UserscriptsCautionDialog state={state} />;
    // Gets just a callback instead of the whole state, as the disclaimer only has to be closed.
    case "disclaimer":
      return <DisclaimerDialog onClose={closeDialog} />;
    case "examples":
      return <UserScriptsRevertDialog state={state} />;
    // Export and import each get the `ScriptSelection` stored in the opened dialog. As it isn't
    // created here, a redraw doesn't reset what the user has switched.
    case "export":
      return <ExportScriptsDialog selection={openedDialog.selection} pageState={state} />;
    case "import":
      return <ImportScriptsDialog selection={openedDialog.selection} pageState={state} />;
    // Nothing changes until "Proceed" is tapped. The confirm button isn't marked as destructive
    // because the previous states are to be remembered, though, as the text says, only until the
    // list is changed in some other way.
    case "disableAll":
      return (
        <ConfirmDialog
          title="Temporarily disable all scripts and remember state?"
          confirmLabel="Proceed"
          cancelLabel="Cancel"
          onConfirm={state.disableAllAndRememberStates}
          onCancel={closeDialog}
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
        </ConfirmDialog>
      );
    // The arrow function holds on to the script from this render, so the one named in the question
    // is the one passed to `removeScript`. A name can be one long word, which `overflowWrap`
    // allows to break.
    case "remove":
      return (
        <ConfirmDialog
          isDestructive
          confirmLabel="Do it!"
          cancelLabel="Oh no!"
          onConfirm={() => state.removeScript(openedDialog.script)}
          onCancel={closeDialog}
        >
          <p style={{ overflowWrap: "anywhere" }}>Remove {openedDialog.script.name}?</p>
        </ConfirmDialog>
      );
    // No single script is involved, so the value carries no data and the handler is passed
    // directly. Like `remove`, it leaves out `closesOnOutsideTap`, which only the two
    // introductions below set.
    case "wipe":
      return (
        <ConfirmDialog
          isDestructive
          confirmLabel="Do it!"
          cancelLabel="Oh no!"
          onConfirm={state.removeAllScripts}
          onCancel={closeDialog}
        >
          <p className="k-red">
            <b>CAUTION</b>
          </p>
          <p>This will remove all user scripts!</p>
          <p>Are you sure?</p>
        </ConfirmDialog>
      );
    // First step of an export: it only explains, and "Continue" leads on through
    // `openExportSelection`. Losing this dialog by accident costs nothing, in contrast to the
    // questions above.
    case "aboutExport":
      return (
        <ConfirmDialog
          title="Export Scripts"
          confirmLabel="Continue"
          cancelLabel="Cancel"
          onConfirm={state.openExportSelection}
          onCancel={closeDialog}
          closesOnOutsideTap
        >
          <p>You can export your scripts to a JSON file to share them or save them manually.</p>
          <p>
            Note: bear in mind that you can also export through the Share, Cloud backup and Local backup features in
            Settings.
          </p>
        </ConfirmDialog>
      );
    // First step of an import. `pickImportFile` returns a promise, which a click handler can't
    // await, so `unawaited` takes it together with a label for the task.
    case "aboutImport":
      return (
        <ConfirmDialog
          title="Import Scripts"
          confirmLabel="Select File"
          cancelLabel="Cancel"
          onConfirm={() => unawaited(state.pickImportFile(), "import scripts")}
          onCancel={closeDialog}
          closesOnOutsideTap
        >
          <p>
            You can import scripts from a JSON file (a specific format valid for Zendra Kuvo is required, so it's easier
            if it comes from previous Zendra Kuvo export).
          </p>
          <p>
            Note: bear in mind that you can also restore from the Share, Cloud backup and Local backup features in
            Settings.
          </p>
        </ConfirmDialog>
      );
    // Uses `KuvoDialog` directly, since a message with a single "OK" has no second choice for
    // `ConfirmDialog` to offer. Both the button and the frame simply close it.
    case "invalidFile":
      return (
        <KuvoDialog title="Invalid Format" onClose={closeDialog} actions={<Button onClick={closeDialog}>OK</Button>}>
          <p style={{ overflowWrap: "anywhere" }}>
            The file could not be parsed as a valid script list.
            <br />
            Error: {openedDialog.error}
          </p>
        </KuvoDialog>
      );
  }
  // Reached when no dialog is open: the optional chaining above then yields undefined, which
  // matches no case.
  return null;
});

/**
 * Asks the user to accept the risk of userscripts. Both answers have consequences beyond closing:
 * agreeing calls `acceptCautionAndAddExamples`, and declining calls `leavePageWithoutAccepting`.
 * Don't swap the latter for `closeDialog`, or a user who declined would be treated like one who
 * merely cancelled.
 */
function UserscriptsCautionDialog({ state }: PageStateProps) {
  // The disclaimer mentioned in the text is another value of `openedDialog`, so it can't be shown
  // on top of this question, only in its place.
  return (
    <ConfirmDialog
      title="CAUTION"
      confirmLabel="Yes, I promise!"
      cancelLabel="What?!"
      onConfirm={state.acceptCautionAndAddExamples}
      onCancel={state.leavePageWithoutAccepting}
    >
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
    </ConfirmDialog>
  );
}

/** Restores example scripts that the user has deleted, or optionally resets all of them. */
const UserScriptsRevertDialog = observer(({ state }: PageStateProps) => {
  // Local to the dialog, as the page state needs the choice only at the moment of confirming. Each
  // newly mounted dialog begins with the milder option, which keeps existing scripts.
  const [overwriteExisting, setOverwriteExisting] = useState(false);
  // With the switch off, the user sees "Do it!" and `restoreExamples(false)` is called; with it
  // on, a red "Reset!", the warning about lost changes and `restoreExamples(true)`.
  // `isRestoringExamples` blocks the confirm button during a running restore, so it can't be
  // started twice from here, while the cancel button keeps working. Outside taps are turned off
  // explicitly.
  return (
    <KuvoDialog
      name="Restore the example scripts"
      badge={{ icon: mdiBackupRestore }}
      onClose={state.closeDialog}
      closesOnOutsideTap={false}
      actions={
        <>
          <Button
            color={overwriteExisting ? "error" : "primary"}
            disabled={state.isRestoringExamples}
            onClick={() => unawaited(state.restoreExamples(overwriteExisting), "example scripts")}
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
