/*
 * Renders the entries of latestChanges in the order of that array, under a title with the version
 * from the platform's config. Nothing here ties the two together, so a new version needs the array
 * edited as well. Each entry is its own React key, so no two may have the same text.
 */
import { mdiNewBox } from "@mdi/js";
import Button from "@mui/material/Button";
import { platform } from "../../platform/platform.ts";
import { KuvoDialog } from "../common/kuvo_dialog.tsx";
import { usePageHandle } from "../common/page_handle.ts";
import { latestChanges } from "./latest_changes.ts";

/** Lists what is new in this version of the app. Opened once after an update. */
export default function LatestChangesDialog() {
  const { close } = usePageHandle();
  return (
    <KuvoDialog
      badge={{ icon: mdiNewBox, color: "var(--blue)" }}
      title={`New in version ${platform().config.version}`}
      onClose={close}
      actions={<Button onClick={() => close()}>Great!</Button>}
    >
      <ul style={{ paddingLeft: 18, margin: 0, display: "grid", gap: 6 }}>
        {latestChanges.map((change) => (
          <li key={change}>{change}</li>
        ))}
      </ul>
    </KuvoDialog>
  );
}
