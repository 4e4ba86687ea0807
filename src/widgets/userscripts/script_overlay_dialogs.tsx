/*
 * Shows at most one small dialog above the script dialog, chosen by the `is` tag of the state's
 * overlayDialog. Results flow back through the state: closing usually sets overlayDialog to null,
 * discarding calls closeWithoutSaving, and the permissions question hands a boolean to the
 * callback that came with it. A typed API key stays local to its dialog until Save passes it to
 * the state.
 */
import Button from "@mui/material/Button";
import TextField from "@mui/material/TextField";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import { the } from "../../config/registry.ts";
import { platform } from "../../platform/platform.ts";
import { KuvoDialog } from "../common/kuvo_dialog.tsx";
import { noAutoCorrectProps } from "../common/no_auto_correct.ts";
import type { UserScriptsAddDialogState } from "./user_scripts_add_dialog_state.ts";

interface DialogAboveScriptEditorProps {
  state: UserScriptsAddDialogState;
}

/** Renders the smaller dialog that is open above the script dialog, if any: a question or an explanation. */
export const DialogAboveScriptEditor = observer(({ state }: DialogAboveScriptEditorProps) => {
  // The setter is taken off the state and called on its own, so it must work without `this`.
  const { overlayDialog, setOverlayDialog } = state;
  const closeOverlay = () => setOverlayDialog(null);
  // With no overlay open the tag is undefined, matches no case and falls through to the final
  // null.
  switch (overlayDialog?.is) {
    case "key":
      return <CustomApiKeyDialog state={state} />;
    case "aboutKeys":
      return <CustomApiKeyHelpDialog onClose={closeOverlay} />;
    // Only the Discard button drops the changes. Closing the question in another way just removes
    // it and leaves the script dialog as it was.
    case "discard":
      return (
        <KuvoDialog
          title="Discard your changes?"
          onClose={closeOverlay}
          actions={
            <>
              <Button color="error" onClick={state.closeWithoutSaving}>
                Discard
              </Button>
              <Button onClick={closeOverlay}>Keep editing</Button>
            </>
          }
        >
          What you changed here has not been saved.
        </KuvoDialog>
      );
    // Every way out has to call answer: closing and Cancel give false, Continue gives true. This
    // branch doesn't clear overlayDialog itself, so the question stays until the state changes.
    // The grants are joined with line breaks, which `pre-line` keeps, so two grants show as two
    // lines that each start with "- ".
    case "grants":
      return (
        <KuvoDialog
          title="Script permissions"
          onClose={() => overlayDialog.answer(false)}
          actions={
            <>
              <Button onClick={() => overlayDialog.answer(false)}>Cancel</Button>
              <Button onClick={() => overlayDialog.answer(true)}>Continue</Button>
            </>
          }
        >
          <p>
            This script declares access to the following userscript APIs. Only continue if you trust the script and
            understand what these permissions are used for.
          </p>
          <p style={{ whiteSpace: "pre-line", overflowWrap: "anywhere", marginTop: 12 }}>
            {overlayDialog.grants.map((grant) => `- ${grant}`).join("\n")}
          </p>
        </KuvoDialog>
      );
  }
  return null;
});

const CustomApiKeyDialog = observer(({ state }: DialogAboveScriptEditorProps) => {
  // Local draft of the key, read from the state when the dialog mounts. Cancel drops it, and
  // reopening starts again from the stored key.
  const [key, setKey] = useState(state.customApiKey);
  // A new script has no warning to read, so this starts as true. For an existing script it starts
  // as false at each opening and keeps the text field and Save disabled until "Understood" is
  // pressed.
  const [isWarningRead, setIsWarningRead] = useState(state.script === undefined);
  // When this is set, the warning is rendered without its orange class.
  const hasPlainTexts = the("ThemeProvider").accesibilityNoTextColors;
  const close = () => state.setOverlayDialog(null);
  // An outside tap closes the dialog only while the draft equals the stored key, so a stray tap
  // can't lose a changed key. An emptied field can be saved too, since CustomApiKeyButton treats
  // "" as having no custom key.
  return (
    <KuvoDialog
      title="Custom API Key"
      onClose={close}
      closesOnOutsideTap={key === state.customApiKey}
      actions={
        <>
          <Button onClick={close}>Cancel</Button>
          <Button disabled={!isWarningRead} onClick={() => state.setCustomApiKey(key)}>
            Save
          </Button>
        </>
      }
    >
      {state.script && (
        <>
          <p className={hasPlainTexts ? "" : "k-orange"} style={{ whiteSpace: "pre-line" }}>
            {
              "IMPORTANT: be aware that this change MIGHT NOT take effect immediately, particularly if this script was already running before you set the API key.\n\nIf that's the case, it's highly recommended to reload the pages that it runs in to ensure the new API key is used and to avoid leaking your Zendra Kuvo API key."
            }
          </p>
          <p style={{ textAlign: "center", margin: "8px 0" }}>
            <Button disabled={isWarningRead} onClick={() => setIsWarningRead(true)}>
              Understood
            </Button>
          </p>
        </>
      )}
      <TextField
        fullWidth
        placeholder="Custom script API key"
        disabled={!isWarningRead}
        value={key}
        slotProps={{
          htmlInput: { "aria-label": "Custom script API key", autoComplete: "off", ...noAutoCorrectProps },
        }}
        onChange={(event) => setKey(event.target.value)}
      />
    </KuvoDialog>
  );
});

/**
 * Takes just a close callback because it reads nothing from the script's state.
 */
function CustomApiKeyHelpDialog({ onClose }: { onClose(): void }) {
  const { clientDevice, config } = platform();
  // If this is empty, the paragraph about the documentation and its link button are both left out.
  const docsUrl = config.serviceUrls.api_docs;
  return (
    <KuvoDialog title="About Custom API Keys" onClose={onClose} actions={<Button onClick={onClose}>Close</Button>}>
      <div className="u-text">
        <p>This script uses a special keyword that tells Zendra Kuvo that it needs an API Key to function.</p>
        <p>
          If you don't provide an alternative API key for this script, Zendra Kuvo will pass its own main application
          API Key.
        </p>
        <p>Usually, this is not an issue.</p>
        <p>
          However, it's a good security practice to create different API keys with specific, limited permissions based
          on the script's needs.
        </p>
        <p>
          This can help prevent unintentional information leaks or protect your game details if a script developer were
          to act maliciously or if the script had a vulnerability.
        </p>
        {docsUrl && (
          <>
            <p>
              You can find more information about Zendra API key rules, permission levels, and what data they can access
              on the official Zendra API documentation page:
            </p>
            <p>
              <button
                type="button"
                className="k-tap k-blue"
                style={{ textDecoration: "underline", overflowWrap: "anywhere", minHeight: 44 }}
                // Opens the page outside of the app, so that the dialog with the unfinished script stays visible.
                onClick={() => clientDevice.openUrlExternally(docsUrl)}
              >
                {docsUrl}
              </button>
            </p>
          </>
        )}
      </div>
    </KuvoDialog>
  );
}
