import Button from "@mui/material/Button";
import { KuvoDialog } from "../common/kuvo_dialog.tsx";
import { usePageHandle } from "../common/page_handle.ts";

const problemTexts = {
  load: {
    title: "Issue Loading Scripts",
    text: "We encountered a problem loading your user scripts. To protect your data, please restart the app so that we can try again.\n\nIf this happens repeatedly, please go to 'Settings > Advanced Browser Settings > Manage Scripts' to reset them, or alternatively import a local or cloud backup if you have one.",
  },
  locked: {
    title: "⚠️ Error restoring scripts",
    text: "There was a problem loading your scripts. To protect your data, changes will not be saved.\n\nIf this problem persists, you can reset your scripts to fix it (warning: this will delete all your scripts) or try importing a backup from Settings.",
  },
};

/** Shown when the stored userscripts can't be read. Closes with the result "reset" if the user wants to delete them. */
export default function UserScriptsLoadErrorDialog({ problemKind }: { problemKind: keyof typeof problemTexts }) {
  const { close } = usePageHandle<"UserScriptsLoadErrorDialog">();
  const { title, text } = problemTexts[problemKind];
  const actions =
    problemKind === "load" ? (
      <Button onClick={() => close()}>OK</Button>
    ) : (
      <>
        <Button color="error" onClick={() => close("reset")}>
          Reset Scripts
        </Button>
        <Button color="success" onClick={() => close()}>
          Understood
        </Button>
      </>
    );
  return (
    <KuvoDialog title={title} onClose={() => close()} actions={actions}>
      <p style={{ whiteSpace: "pre-line" }}>{text}</p>
    </KuvoDialog>
  );
}
