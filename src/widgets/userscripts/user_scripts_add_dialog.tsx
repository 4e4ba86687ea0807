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
import { layoutPart } from "../../utils/layout_parts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { asTyped } from "../common/as_typed.ts";
import { FormRow } from "../common/form.tsx";
import { Icon } from "../common/icon.tsx";
import { IconButton } from "../common/icon_button.tsx";
import { onEnter } from "../common/on_enter.ts";
import { useOpenPage } from "../common/open_page.ts";
import { CardProblem, Loading } from "../common/states.tsx";
import { CodeEditor } from "./code_editor.tsx";
import { ScriptQuestion } from "./script_questions.tsx";
import { UserScriptsAddDialogState } from "./user_scripts_add_dialog_state.ts";

/** Adds a script, by its text or from an address, or changes one. */
const UserScriptsAddDialog = observer(({ script, url }: Pages["UserScriptsAddDialog"]) => {
  const { close } = useOpenPage();
  const [state] = useState(() => new UserScriptsAddDialogState({ script, url, close: () => close() }));
  useEffect(() => {
    const keep = () => document.hidden && state.keepDraft();
    document.addEventListener("visibilitychange", keep);
    return () => document.removeEventListener("visibilitychange", keep);
  }, [state]);
  const paper = { m: 0, width: "calc(100% - 30px)", maxWidth: 960, height: "calc(100% - 40px)", maxHeight: "none" };
  return (
    <Dialog
      open
      onClose={() => (state.side === "remote" ? state.turnTo("manual") : state.leave())}
      slotProps={{ paper: { "aria-label": state.script ? "Edit existing script" : "Add new script", sx: paper } }}
    >
      <ManualSide state={state} />
      {state.side === "remote" && <RemoteSide state={state} />}
      <ScriptQuestion state={state} />
    </Dialog>
  );
});
export default UserScriptsAddDialog;

interface Props {
  state: UserScriptsAddDialogState;
}

/** It stays while the other side is shown, with its undo steps. */
const ManualSide = observer(({ state }: Props) => (
  <div className="u-add" hidden={state.side !== "manual"}>
    <h2 className="k-line u-title u-option">
      <Icon path={mdiCodeTags} />
      {state.script ? "Edit existing script" : "Add new script"}
    </h2>
    <TextField
      className="u-option"
      label="Script name"
      fullWidth
      value={state.name}
      error={state.faults.name !== undefined}
      helperText={state.faults.name}
      slotProps={{ htmlInput: { maxLength: 100, autoComplete: "off" } }}
      onChange={(event) => state.type("name", event.target.value)}
    />
    <div className="u-option">
      <FormRow label="Remote load/update">
        <Button onClick={() => state.turnTo("remote")}>Configure</Button>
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
      <CodeEditor label="Paste source code" text={state.source} onChange={(text) => state.type("source", text)} />
      {state.faults.source && (
        <p className="u-fault" role="alert">
          {state.faults.source}
        </p>
      )}
    </div>
    <MissingLibraries state={state} />
    <div className="u-actions" {...layoutPart("uncoveredButtons")}>
      <KeyButton state={state} />
      <Button variant="contained" onClick={() => unawaited(state.save(), "save script")}>
        {state.doneLabel}
      </Button>
      <Button onClick={state.leave}>Cancel</Button>
    </div>
  </div>
));

const RemoteSide = observer(({ state }: Props) => (
  <div className="u-add">
    <h2 className="k-line u-title">
      <IconButton path={mdiArrowLeft} label="Back to the script" onTap={() => state.turnTo("manual")} />
      {state.script ? "Remote script update" : "Remote script load"}
    </h2>
    <TextField
      label="Remote URL"
      fullWidth
      multiline
      maxRows={2}
      value={state.url}
      error={state.faults.url !== undefined}
      helperText={state.faults.url}
      slotProps={{
        htmlInput: { inputMode: "url", autoComplete: "off", ...asTyped },
      }}
      onChange={(event) => state.type("url", event.target.value.replace(/\s*\n\s*/g, ""))}
      onKeyDown={onEnter(() => unawaited(state.fetch(), "fetch script"))}
    />
    <div className="u-actions" {...layoutPart("uncoveredButtons")}>
      <Button disabled={state.isFetching} onClick={() => unawaited(state.fetch(), "fetch script")}>
        {state.script ? "Check for Update" : "Fetch"}
      </Button>
      <Button disabled={state.url === ""} onClick={state.clear}>
        Clear
      </Button>
    </div>
    <div className="u-source">
      <RemoteSource state={state} />
    </div>
    <MissingLibraries state={state} />
    <div className="u-actions" {...layoutPart("uncoveredButtons")}>
      <KeyButton state={state} />
      <Button
        variant="contained"
        disabled={!state.fetched || state.isFetching}
        onClick={() => unawaited(state.load(), "load script")}
      >
        {state.doneLabel}
      </Button>
      <Button onClick={state.leave}>Cancel</Button>
    </div>
  </div>
));

const RemoteSource = observer(({ state: { isFetching, fetched } }: Props) => {
  if (isFetching) {
    return (
      <div className="u-blank">
        <Loading text="Fetching script..." />
      </div>
    );
  }
  return fetched ? (
    <CodeEditor label="Remote source" text={fetched.source} />
  ) : (
    <div className="u-blank k-quiet">Remote source</div>
  );
});

/** Says why a script that asks for libraries may fail. */
const MissingLibraries = observer(({ state: { missingLibraries } }: Props) => {
  if (missingLibraries.length === 0) return null;
  const names = missingLibraries.join(", ");
  return (
    <div className="u-option" style={{ overflowWrap: "anywhere" }}>
      <CardProblem text={`This script may not work: it needs libraries that the app doesn't load (${names}).`} />
    </div>
  );
});

/** Only for scripts that want a game key. */
const KeyButton = observer(({ state }: Props) => {
  if (!state.usesApiKey) return null;
  const isSet = state.customApiKey !== "";
  const fill = isSet ? "#4CAF50" : "#FFC107";
  return (
    <span className="k-line u-key" style={{ gap: 0 }}>
      <Button
        sx={{ color: "#000", bgcolor: fill, "&:hover": { bgcolor: fill } }}
        onClick={() => state.ask({ is: "key" })}
      >
        {isSet ? "Edit API Key" : "Set API Key"}
      </Button>
      <IconButton
        path={mdiInformationOutline}
        label="About custom API keys"
        onTap={() => state.ask({ is: "aboutKeys" })}
      />
    </span>
  );
});
