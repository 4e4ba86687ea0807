import { mdiDelete } from "@mdi/js";
import Button from "@mui/material/Button";
import TextField from "@mui/material/TextField";
import { useState } from "react";
import { the } from "../../../config/registry.ts";
import type { TabDetails } from "../../../providers/web_view/tab_details.ts";
import { SwitchRow } from "../../common/form.tsx";
import { IconButton } from "../../common/icon_button.tsx";
import { KuvoDialog } from "../../common/kuvo_dialog.tsx";
import { createEnterHandler } from "../../common/on_enter.ts";
import { usePageHandle } from "../../common/page_handle.ts";

/** Edits a tab's custom name and where that name is shown. */
export default function EditTabDialog({ tab }: { tab: TabDetails }) {
  const { close } = usePageHandle();
  const [name, setName] = useState(tab.customName);
  const [isInTitle, setIsInTitle] = useState(tab.customNameInTitle);
  const [isInTab, setIsInTab] = useState(tab.customNameInTab);
  const saveTabName = (...changed: [string, boolean, boolean]) => {
    the("WebViewProvider").setTabCustomName(tab, ...changed);
    close();
  };
  return (
    <KuvoDialog
      isForTyping
      title="Custom tab name"
      onClose={() => close()}
      actions={
        <>
          <Button onClick={() => saveTabName("", false, true)}>Clear</Button>
          <Button variant="contained" onClick={() => saveTabName(name, isInTitle, isInTab)}>
            Save
          </Button>
        </>
      }
    >
      <div className="k-line" style={{ marginBottom: 20 }}>
        <TextField
          label="Tab name"
          fullWidth
          margin="dense"
          value={name}
          slotProps={{ htmlInput: { maxLength: 15 } }}
          onChange={(event) => setName(event.target.value)}
          onKeyDown={createEnterHandler(() => saveTabName(name, isInTitle, isInTab))}
        />
        <IconButton icon={mdiDelete} label="Empty the field" onTap={() => setName("")} />
      </div>
      <SwitchRow label="Show in page title" value={isInTitle} onChange={setIsInTitle} />
      <SwitchRow label="Show in tab" value={isInTab} onChange={setIsInTab} />
    </KuvoDialog>
  );
}
