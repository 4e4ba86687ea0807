/*
 * Draws one userscript as a row with a switch, its name and buttons for its API key, update
 * status, editing and removal. The row keeps no state of its own; both components are MobX
 * observers that redraw when observable fields they read change. The switch acts on the shared
 * `UserScriptsProvider`, while the buttons call the page state, which handles toasts and dialogs.
 */
import {
  mdiAlertCircleOutline,
  mdiArrowUpBoldCircleOutline,
  mdiArrowUpBoldHexagonOutline,
  mdiCheckCircleOutline,
  mdiDeleteOutline,
  mdiFileDocumentOutline,
  mdiKey,
  mdiPencil,
  mdiPencilCircleOutline,
  mdiWeb,
  mdiWebCheck,
} from "@mdi/js";
import CircularProgress from "@mui/material/CircularProgress";
import Switch from "@mui/material/Switch";
import { observer } from "mobx-react-lite";
import { the } from "../../config/registry.ts";
import type { UserScriptModel, UserScriptUpdateStatus } from "../../providers/userscripts/user_script_model.ts";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import type { UserScriptsPageState } from "./user_scripts_page_state.ts";

interface UpdateStatusAppearance {
  icon: string;
  /** Icon for the app's own example scripts, if different. */
  iconForExampleScripts?: string;
  color: string;
  /**
   * Completes the button label after "Status: ", hence the lower case.
   */
  label: string;
}

/**
 * `updating` is left out because it is drawn as a spinner. The `Record` type forces a decision on
 * any status added later: the code won't compile until it has an entry here or is excluded too.
 */
const updateStatusAppearances: Record<Exclude<UserScriptUpdateStatus, "updating">, UpdateStatusAppearance> = {
  noRemote: { icon: mdiFileDocumentOutline, color: "var(--quiet)", label: "no updates" },
  localModified: {
    icon: mdiPencilCircleOutline,
    iconForExampleScripts: mdiWeb,
    color: "var(--orange)",
    label: "edited",
  },
  upToDate: {
    icon: mdiCheckCircleOutline,
    iconForExampleScripts: mdiWebCheck,
    color: "var(--green)",
    label: "up to date",
  },
  updateAvailable: {
    icon: mdiArrowUpBoldCircleOutline,
    iconForExampleScripts: mdiArrowUpBoldHexagonOutline,
    color: "var(--red)",
    label: "update available",
  },
  error: { icon: mdiAlertCircleOutline, color: "var(--red)", label: "update check failed" },
};

interface ScriptCardProps {
  script: UserScriptModel;
  state: UserScriptsPageState;
}

/**
 * The switch is controlled, so it shows the model's `enabled` and moves only once that has
 * changed. The key button appears only with a `customApiKeyCandidate`. The bin button merely opens
 * the `remove` dialog; nothing is deleted before the user confirms there.
 */
export const ScriptCard = observer(({ script, state }: ScriptCardProps) => {
  const { name, enabled, customApiKey, customApiKeyCandidate } = script;
  return (
    <section className="k-card u-script">
      <Switch
        color="success"
        checked={enabled}
        onChange={(_, on) => the("UserScriptsProvider").changeUserScriptEnabled(script, on)}
        slotProps={{ input: { "aria-label": name } }}
      />
      <span className="k-grow">{name}</span>
      {customApiKeyCandidate && (
        <IconButton
          icon={mdiKey}
          color={customApiKey === "" ? "var(--orange)" : "var(--green)"}
          label={customApiKey === "" ? "Uses the app's API key" : "Has its own API key"}
          onTap={() => state.showApiKeySourceToast(script)}
        />
      )}
      <ShowUpdateStatusButton script={script} state={state} />
      <IconButton icon={mdiPencil} label={`Edit ${name}`} onTap={() => state.openEditDialog(script)} />
      <IconButton
        icon={mdiDeleteOutline}
        color="var(--red)"
        label={`Remove ${name}`}
        onTap={() => state.setOpenedDialog({ is: "remove", script })}
      />
    </section>
  );
});

/**
 * Being an observer of its own, it can redraw for a new `updateStatus` without the whole card,
 * which doesn't read that field.
 */
const ShowUpdateStatusButton = observer(({ script, state }: ScriptCardProps) => {
  const { updateStatus, isExample } = script;
  const showStatus = () => state.showStatusOrOfferUpdate(script);
  // Has to come before the table lookup, which has no entry for `updating`. The spinner can still
  // be tapped, with the same handler as the icons.
  if (updateStatus === "updating") {
    return (
      <button type="button" className="k-tap k-ib" aria-label="Checking for updates" onClick={showStatus}>
        <CircularProgress size={20} color="inherit" />
      </button>
    );
  }
  // Entries without an example icon fall back to `icon`, which must therefore be destructured
  // first. An example script that is `upToDate` gets `mdiWebCheck`; one with `error` gets
  // `mdiAlertCircleOutline` like any other script.
  const { icon, iconForExampleScripts = icon, color, label } = updateStatusAppearances[updateStatus];
  return (
    <IconButton
      icon={isExample ? iconForExampleScripts : icon}
      color={color}
      label={`Status: ${label}`}
      onTap={showStatus}
    />
  );
});
