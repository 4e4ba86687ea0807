import { mdiTabRemove } from "@mdi/js";
import Button from "@mui/material/Button";
import { useState } from "react";
import { the } from "../../../config/registry.ts";
import type { TabsWipeTimeRange } from "../../../models/browser/tabs_wipe_time_range.ts";
import { SelectRow, SwitchRow } from "../../common/form.tsx";
import { KuvoDialog } from "../../common/kuvo_dialog.tsx";
import { useOpenPage } from "../../common/open_page.ts";

const ranges: [TabsWipeTimeRange, string][] = [
  ["any", "Any"],
  ["oneDay", "1 day"],
  ["twoDays", "2 days"],
  ["threeDays", "3 days"],
  ["fiveDays", "5 days"],
  ["sevenDays", "7 days"],
  ["fifteenDays", "15 days"],
  ["oneMonth", "1 month"],
];

export default function TabsWipeDialog() {
  const { close } = useOpenPage();
  const [locked, setLocked] = useState(false);
  const [range, setRange] = useState<TabsWipeTimeRange>("any");
  const wipe = () => {
    the("WebViewProvider").wipeTabs(locked, range);
    close();
  };
  return (
    <KuvoDialog
      badge={{ path: mdiTabRemove }}
      title="Wipe Tabs"
      dismissible={false}
      onClose={() => close()}
      actions={
        <>
          <Button color="error" onClick={wipe}>
            Wipe!
          </Button>
          <Button onClick={() => close()}>Close</Button>
        </>
      }
    >
      <SwitchRow label="Include locked tabs" value={locked} onChange={setLocked} />
      <SelectRow<TabsWipeTimeRange> label="Inactive for" value={range} options={ranges} onChange={setRange} />
    </KuvoDialog>
  );
}
