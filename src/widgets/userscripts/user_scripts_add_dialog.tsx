/*
 * Lets the user write or edit a userscript, or fetch one from a URL, and then save it. A single
 * UserScriptsAddDialogState holds the inputs, errors, selected tab and fetched script; the forms
 * read from it and change it through its methods. The text form saves with saveTypedScript. The
 * URL form saves with saveFetchedScript, which is enabled only once a fetched script is present.
 * Questions and explanations are opened by setting the state's overlay, which
 * DialogAboveScriptEditor renders on top.
 */
import "./user_scripts.css";
import { mdiArrowLeft, mdiCodeTags, mdiInformationOutline } from "@mdi/js";
import Button from "@mui/material/Button";
import Dialog from "@mui/material/Dialog";
import TextField from "@mui/material/TextField";
import ToggleButton from "@mui/material/ToggleButton";
import ToggleButtonGroup from "@mui/material/ToggleButtonGroup";
import { observer } from "mobx-react-lite";
import { useEffect, useState } from "react";
import type { Pages } from "../../config/pages.ts";
import { getLayoutPartAttribute } from "../../utils/layout_parts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { FormRow } from "../common/form.tsx";
import { Icon } from "../common/icon.tsx";
import { IconButton } from "../common/icon_button.tsx";
import { noAutoCorrectProps } from "../common/no_auto_correct.ts";
import { createEnterHandler } from "../common/on_enter.ts";
import { usePageHandle } from "../common/page_handle.ts";
import { CardErrorMessage, LoadingMessage } from "../common/status_messages.tsx";
import { CodeEditor } from "./code_editor.tsx";
import { DialogAboveScriptEditor } from "./script_overlay_dialogs.tsx";
import { UserScriptsAddDialogState } from "./user_scripts_add_dialog_state.ts";

/** Dialog to add a userscript, as text or from a URL, or to edit one. */
const UserScriptsAddDialog = observer(({ script, url }: Pages["UserScriptsAddDialog"]) => {
  const { close } = usePageHandle();
  // The initialiser runs once per mount, so later changes of the script or url props don't reach
  // the state and typed input survives re-renders. The arrow calls close without arguments,
  // whatever the state passes.
  const [state] = useState(() => new UserScriptsAddDialogState({ script, url, close: () => close() }));
  // Phones may end a hidden page without any further event, so hiding is the last dependable
  // moment to keep unsaved input.
  useEffect(() => {
    // The event also fires when the page becomes visible again, hence the check of
    // document.hidden.
    const saveDraftWhenHidden = () => document.hidden && state.saveInputAsDraft();
    document.addEventListener("visibilitychange", saveDraftWhenHidden);
    // Must receive the same function object that was added, or the listener would outlive the
    // dialog and keep saving drafts from an old state.
    return () => document.removeEventListener("visibilitychange", saveDraftWhenHidden);
  }, [state]);
  // Replaces the margin and size limits that Material UI gives a dialog's paper. At a container
  // width of 400px the paper is 370px wide, and from 990px on it stays at 960px. Without
  // `maxHeight: "none"` the default limit would cap the height set here.
  const paperStyle = {
    m: 0,
    width: "calc(100% - 30px)",
    maxWidth: 960,
    height: "calc(100% - 40px)",
    maxHeight: "none",
  };
  // Escape or a tap on the backdrop goes back one step: from the URL form to the text form, and
  // from there to requestClose. Cancel calls requestClose from either form.
  return (
    <Dialog
      open
      onClose={() => (state.selectedTab === "remote" ? state.selectTab("manual") : state.requestClose())}
      slotProps={{ paper: { "aria-label": state.script ? "Edit existing script" : "Add new script", sx: paperStyle } }}
    >
      <ScriptTextForm state={state} />
      {state.selectedTab === "remote" && <ScriptUrlForm state={state} />}
      <DialogAboveScriptEditor state={state} />
    </Dialog>
  );
});
export default UserScriptsAddDialog;

interface DialogStateProps {
  state: UserScriptsAddDialogState;
}

/** Form for the script's text. Stays mounted while the other side is shown, to keep the editor's undo history. */
const ScriptTextForm = observer(({ state }: DialogStateProps) => (
  <div
    className="u-add"
    hidden={state.selectedTab !== "manual"}
    data-unsaved={state.hasUnsavedInput ? "always" : false}
  >
    <h2 className="k-line u-title u-option">
      <Icon path={mdiCodeTags} />
      {state.script ? "Edit existing script" : "Add new script"}
    </h2>
    <TextField
      className="u-option"
      label="Script name"
      fullWidth
      value={state.name}
      error={state.errors.name !== undefined}
      helperText={state.errors.name}
      slotProps={{ htmlInput: { maxLength: 100, autoComplete: "off" } }}
      onChange={(event) => state.setTextField("name", event.target.value)}
    />
    <div className="u-option">
      <FormRow label="Remote load/update">
        <Button onClick={() => state.selectTab("remote")}>Configure</Button>
      </FormRow>
      <FormRow label="Injection time">
        <ToggleButtonGroup
          exclusive
          aria-label="Injection time"
          value={state.time}
          onChange={(_, time) => time && state.setTime(time)}
        >
          <ToggleButton value="start">START</ToggleButton>
          <ToggleButton value="end">END</ToggleButton>
        </ToggleButtonGroup>
      </FormRow>
    </div>
    <div className="u-source">
      <CodeEditor
        label="Paste source code"
        initialText={state.source}
        onChange={(text) => state.setTextField("source", text)}
      />
      {state.errors.source && (
        <p className="u-fault" role="alert">
          {state.errors.source}
        </p>
      )}
    </div>
    <MissingLibrariesAndFunctionsWarning state={state} />
    <div className="u-actions" {...getLayoutPartAttribute("uncoveredButtons")}>
      <CustomApiKeyButton state={state} />
      <Button variant="contained" onClick={() => unawaited(state.saveTypedScript(), "save script")}>
        {state.submitLabel}
      </Button>
      <Button onClick={state.requestClose}>Cancel</Button>
    </div>
  </div>
));

/**
 * Mounted only while the remote tab is selected, which loses no input because the URL and the
 * fetched script live in the state. The field is multiline so that long addresses wrap, but line
 * breaks are removed together with the spaces around them: "ab", a space, a line break and "cd"
 * become "abcd". Saving is disabled during a fetch, even if an earlier result is still there.
 */
const ScriptUrlForm = observer(({ state }: DialogStateProps) => (
  <div className="u-add">
    <h2 className="k-line u-title">
      <IconButton icon={mdiArrowLeft} label="Back to the script" onTap={() => state.selectTab("manual")} />
      {state.script ? "Remote script update" : "Remote script load"}
    </h2>
    <TextField
      label="Remote URL"
      fullWidth
      multiline
      maxRows={2}
      value={state.url}
      error={state.errors.url !== undefined}
      helperText={state.errors.url}
      slotProps={{
        htmlInput: { inputMode: "url", autoComplete: "off", ...noAutoCorrectProps },
      }}
      onChange={(event) => state.setTextField("url", event.target.value.replace(/\s*\n\s*/g, ""))}
      onKeyDown={createEnterHandler(() => unawaited(state.fetchScript(), "fetch script"))}
    />
    <div className="u-actions" {...getLayoutPartAttribute("uncoveredButtons")}>
      <Button disabled={state.isFetching} onClick={() => unawaited(state.fetchScript(), "fetch script")}>
        {state.script ? "Check for Update" : "Fetch"}
      </Button>
      <Button disabled={state.url === ""} onClick={state.clearUrlAndFetchedScript}>
        Clear
      </Button>
    </div>
    <div className="u-source">
      <FetchedScriptSourceView state={state} />
    </div>
    <MissingLibrariesAndFunctionsWarning state={state} />
    <div className="u-actions" {...getLayoutPartAttribute("uncoveredButtons")}>
      <CustomApiKeyButton state={state} />
      <Button
        variant="contained"
        disabled={!state.fetchedScript || state.isFetching}
        onClick={() => unawaited(state.saveFetchedScript(), "load script")}
      >
        {state.submitLabel}
      </Button>
      <Button onClick={state.requestClose}>Cancel</Button>
    </div>
  </div>
));

const FetchedScriptSourceView = observer(({ state: { isFetching, fetchedScript } }: DialogStateProps) => {
  // Checked before fetchedScript, so an earlier result is hidden during a new fetch. This also
  // unmounts its CodeEditor, which ignores later changes of initialText; the next result then
  // appears in a fresh editor instead of leaving the old text on screen.
  if (isFetching) {
    return (
      <div className="u-blank">
        <LoadingMessage text="Fetching script..." />
      </div>
    );
  }
  // Without onChange the editor is read-only, so fetched source can be inspected here but not
  // altered.
  return fetchedScript ? (
    <CodeEditor label="Remote source" initialText={fetchedScript.source} />
  ) : (
    <div className="u-blank k-quiet">Remote source</div>
  );
});

/** Warns that a script needs libraries that the app doesn't load, or functions that the app doesn't offer. */
const MissingLibrariesAndFunctionsWarning = observer(
  ({ state: { unsupportedLibraries, missingFunctions } }: DialogStateProps) => {
    // Returns a list with one entry or none, so that spreading it below simply skips an empty
    // need. The names ["a", "b"] with the text "libraries" give ["libraries (a, b)"].
    const formatNeed = (names: string[], text: string) => (names.length > 0 ? [`${text} (${names.join(", ")})`] : []);
    const needs = [
      ...formatNeed(unsupportedLibraries, "libraries that the app doesn't load"),
      ...formatNeed(missingFunctions, "functions that the app doesn't have"),
    ];
    // Without this return, a script that lacks nothing would still get a warning, with an empty
    // list of needs.
    if (needs.length === 0) return null;
    return (
      <div className="u-option" style={{ overflowWrap: "anywhere" }}>
        <CardErrorMessage text={`This script may not work: it needs ${needs.join(" and ")}.`} />
      </div>
    );
  },
);

/** Button for a custom API key. Only shown for scripts that use an API key. */
const CustomApiKeyButton = observer(({ state }: DialogStateProps) => {
  // Hides the information button as well, since both concern only the key.
  if (!state.usesApiKey) return null;
  // An empty string stands for no custom key and decides both the label and the colour.
  const hasCustomKey = state.customApiKey !== "";
  const buttonColor = hasCustomKey ? "#4CAF50" : "#FFC107";
  // The background is repeated for hover because Material UI would otherwise change it there. Both
  // buttons only set the overlay; the dialogs themselves are rendered by DialogAboveScriptEditor,
  // which watches the same state.
  return (
    <span className="k-line u-key" style={{ gap: 0 }}>
      <Button
        sx={{ color: "#000", bgcolor: buttonColor, "&:hover": { bgcolor: buttonColor } }}
        onClick={() => state.setOverlayDialog({ is: "key" })}
      >
        {hasCustomKey ? "Edit API Key" : "Set API Key"}
      </Button>
      <IconButton
        icon={mdiInformationOutline}
        label="About custom API keys"
        onTap={() => state.setOverlayDialog({ is: "aboutKeys" })}
      />
    </span>
  );
});
