import { mdiTabRemove } from "@mdi/js";
import Button from "@mui/material/Button";
import { useState } from "react";
import { the } from "../../../config/registry.ts";
import { type TabsWipeTimeRange, tabsWipeOptions } from "../../../models/browser/tabs_wipe_time_range.ts";
import { SelectRow, SwitchRow } from "../../common/form.tsx";
import { KuvoDialog } from "../../common/kuvo_dialog.tsx";
import { usePageHandle } from "../../common/page_handle.ts";

/** Closes the tabs that haven't been used for a chosen time; locked tabs only on request, the main tab never. */
export default function TabsWipeDialog() {
  const { close } = usePageHandle();
  const [includesLockedTabs, setIncludesLockedTabs] = useState(false);
  const [range, setRange] = useState<TabsWipeTimeRange>("any");
  const wipeTabs = () => {
    the("WebViewProvider").wipeTabs(includesLockedTabs, range);
    close();
  };
  return (
    <KuvoDialog
      badge={{ icon: mdiTabRemove }}
      title="Wipe Tabs"
      closesOnOutsideTap={false}
      onClose={() => close()}
      actions={
        <>
          <Button color="error" onClick={wipeTabs}>
            Wipe!
          </Button>
          <Button onClick={() => close()}>Close</Button>
        </>
      }
    >
      <SwitchRow label="Include locked tabs" value={includesLockedTabs} onChange={setIncludesLockedTabs} />
      <SelectRow<TabsWipeTimeRange> label="Inactive for" value={range} options={tabsWipeOptions} onChange={setRange} />
    </KuvoDialog>
  );
}
