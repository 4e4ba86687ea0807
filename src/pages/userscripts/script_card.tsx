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

interface Look {
  icon: string;
  /** For the app's own example scripts. */
  example?: string;
  color: string;
  label: string;
}

const looks: Record<Exclude<UserScriptUpdateStatus, "updating">, Look> = {
  noRemote: { icon: mdiFileDocumentOutline, color: "var(--quiet)", label: "no updates" },
  localModified: { icon: mdiPencilCircleOutline, example: mdiWeb, color: "var(--orange)", label: "edited" },
  upToDate: { icon: mdiCheckCircleOutline, example: mdiWebCheck, color: "var(--green)", label: "up to date" },
  updateAvailable: {
    icon: mdiArrowUpBoldCircleOutline,
    example: mdiArrowUpBoldHexagonOutline,
    color: "var(--red)",
    label: "update available",
  },
  error: { icon: mdiAlertCircleOutline, color: "var(--red)", label: "update check failed" },
};

interface Props {
  script: UserScriptModel;
  state: UserScriptsPageState;
}

export const ScriptCard = observer(({ script, state }: Props) => {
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
          path={mdiKey}
          color={customApiKey === "" ? "var(--orange)" : "var(--green)"}
          label={customApiKey === "" ? "Uses the app's API key" : "Has its own API key"}
          onTap={() => state.tellKey(script)}
        />
      )}
      <Status script={script} state={state} />
      <IconButton path={mdiPencil} label={`Edit ${name}`} onTap={() => state.edit(script)} />
      <IconButton
        path={mdiDeleteOutline}
        color="var(--red)"
        label={`Remove ${name}`}
        onTap={() => state.open({ is: "remove", script })}
      />
    </section>
  );
});

const Status = observer(({ script, state }: Props) => {
  const { updateStatus, isExample } = script;
  const tell = () => state.tellStatus(script);
  if (updateStatus === "updating") {
    return (
      <button type="button" className="k-tap k-ib" aria-label="Checking for updates" onClick={tell}>
        <CircularProgress size={20} color="inherit" />
      </button>
    );
  }
  const { icon, example = icon, color, label } = looks[updateStatus];
  return <IconButton path={isExample ? example : icon} color={color} label={`Status: ${label}`} onTap={tell} />;
});
