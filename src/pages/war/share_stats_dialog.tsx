import { mdiShareVariant, mdiTable } from "@mdi/js";
import Button from "@mui/material/Button";
import { observer } from "mobx-react-lite";
import { useEffect } from "react";
import { find, the } from "../../config/registry.ts";
import { platform } from "../../platform/platform.ts";
import { mayAskFFScouter } from "../../providers/ffscouter/access.ts";
import type { AppSwitchField } from "../../providers/settings_provider.ts";
import { statsTable, statsText } from "../../providers/war/share_stats.ts";
import { writeCsv } from "../../utils/csv.ts";
import { showToast, toastColors } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { FormSection, SwitchRow } from "../../widgets/common/form.tsx";
import { Icon } from "../../widgets/common/icon.tsx";
import { KuvoDialog } from "../../widgets/common/kuvo_dialog.tsx";
import { useOpenPage } from "../../widgets/common/open_page.ts";

const members = () => the("WarController").toShare(the("SettingsProvider").statsShareIncludeHiddenTargets);

async function shareText() {
  const { hand } = platform();
  const text = statsText(members(), the("SettingsProvider"));
  if ((await hand.shareText(text)) !== "unavailable") return;
  await hand.copy(text);
  showToast({ text: "Stats copied to clipboard!", color: toastColors.green });
}

async function shareTable() {
  const { hand } = platform();
  const file = ["stats.csv", writeCsv(statsTable(members(), the("SettingsProvider"))), "text/csv"] as const;
  if ((await hand.shareFile(...file)) === "unavailable") await hand.saveFile(...file);
}

const Choice = observer(({ field, label }: { field: AppSwitchField; label: string }) => {
  const settings = the("SettingsProvider");
  return <SwitchRow label={label} value={settings[field]} onChange={(on) => settings.turn(field, on)} />;
});

/** What is known of the enemy's strength, for the player's faction mates. */
const ShareStatsDialog = observer(() => {
  const { close } = useOpenPage();
  useEffect(() => {
    // Browsers let a page share only soon after a tap: what is still to be asked can't wait for it.
    const ids = members().map(({ member }) => member.memberId);
    unawaited(async () => find("FFScouterCacheController")?.ensureFresh(ids), "battle scores to share");
  }, []);
  return (
    <KuvoDialog title="Share stats" onClose={() => close()} actions={<Button onClick={() => close()}>Close</Button>}>
      <div className="k-form">
        <Button
          variant="outlined"
          startIcon={<Icon path={mdiShareVariant} />}
          onClick={() => unawaited(shareText, "share stats")}
        >
          Share
        </Button>
        <Button
          variant="outlined"
          startIcon={<Icon path={mdiTable} />}
          onClick={() => unawaited(shareTable, "share stats")}
        >
          Generate CSV
        </Button>
        <FormSection title="OPTIONS">
          <Choice field="statsShareIncludeHiddenTargets" label="Include hidden targets" />
          <Choice field="statsShareShowOnlyTotals" label="Show only totals" />
          <Choice
            field="statsShareShowEstimatesIfNoSpyAvailable"
            label="Show estimates if spied stats are not available"
          />
          <Choice
            field="statsShareIncludeTargetsWithNoStatsAvailable"
            label="Include targets with no stats available"
          />
          {mayAskFFScouter() && (
            <Choice field="statsShareIncludeFFScouterFairFight" label="Share FFScouter fair fight" />
          )}
        </FormSection>
      </div>
    </KuvoDialog>
  );
});
export default ShareStatsDialog;
