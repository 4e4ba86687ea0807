import { mdiShareVariant, mdiTable } from "@mdi/js";
import Button from "@mui/material/Button";
import { observer } from "mobx-react-lite";
import { useEffect, useState } from "react";
import { find, the } from "../../config/registry.ts";
import { platform } from "../../platform/platform.ts";
import { canUseFFScouter } from "../../providers/ffscouter/ffscouter_access.ts";
import {
  formatMembersAsTableRows,
  formatMembersAsText,
  getSharedMembers,
  type SharedMember,
} from "../../providers/war/share_stats.ts";
import { shareText } from "../../services/copy_text.ts";
import { formatCsv } from "../../utils/csv.ts";
import { showToast, toastPalette } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { withTimeout } from "../../utils/with_timeout.ts";
import { FormSection } from "../../widgets/common/form.tsx";
import { Icon } from "../../widgets/common/icon.tsx";
import { KuvoDialog } from "../../widgets/common/kuvo_dialog.tsx";
import { usePageHandle } from "../../widgets/common/page_handle.ts";
import { SettingSwitchRow } from "../../widgets/common/setting_switch_row.tsx";

/** Maximum wait for missing battle scores. Scores that arrive later aren't shared. */
const maxBattleScoresWaitMs = 5_000;

const getVisibleOrAllMembers = () =>
  the("WarController").getUnfilteredMembersToShare(the("SettingsProvider").statsShareIncludeHiddenTargets);

/** Shares the members' stats as text, or copies the text if the browser can't share. */
const shareStats = (members: readonly SharedMember[]) =>
  shareText(formatMembersAsText(members, the("SettingsProvider")), {
    text: "Stats copied to clipboard!",
    color: toastPalette.green,
  });

/** Shares the members' stats as a CSV file, or downloads the file if the browser can't share. */
async function shareStatsCsv(members: readonly SharedMember[]) {
  const { clientDevice } = platform();
  const csvFile = [
    "stats.csv",
    formatCsv(formatMembersAsTableRows(members, the("SettingsProvider"))),
    "text/csv",
  ] as const;
  if ((await clientDevice.shareFile(...csvFile, "War targets stats")) === "unavailable")
    await clientDevice.saveFile(...csvFile);
}

/** Returns a tap handler that calls `shareMembers` with the enemy members, or shows a message if there are none. */
const createShareOrWarnHandler = (shareMembers: (members: readonly SharedMember[]) => Promise<void>) => async () => {
  const sharedMembers = getSharedMembers(getVisibleOrAllMembers(), the("SettingsProvider"));
  if (sharedMembers.length === 0)
    showToast({ text: "No visible war targets with stats available.", color: toastPalette.orange });
  else await shareMembers(sharedMembers);
};

/** Shares the known stats of enemy members as text or as a CSV file. */
const ShareStatsDialog = observer(() => {
  const { close } = usePageHandle();
  const [isWaitingForScores, setIsWaitingForScores] = useState(canUseFFScouter);
  useEffect(() => {
    // Loads missing battle scores before the tap: browsers allow sharing only shortly after one.
    const memberIds = the("WarController").members.map(({ memberId }) => memberId);
    const scoresRequest = Promise.resolve(find("FFScouterCacheController")?.ensureFresh(memberIds));
    const scoresWait = withTimeout(scoresRequest, maxBattleScoresWaitMs, new Error("late")).finally(() =>
      setIsWaitingForScores(false),
    );
    unawaited(scoresWait, "battle scores to share");
  }, []);
  return (
    <KuvoDialog title="Share stats" onClose={() => close()} actions={<Button onClick={() => close()}>Close</Button>}>
      <div style={{ display: "grid", gridTemplateColumns: "2fr 3fr", gap: 8, marginBottom: 16 }}>
        <Button
          variant="outlined"
          startIcon={<Icon path={mdiShareVariant} />}
          loading={isWaitingForScores}
          onClick={() => unawaited(createShareOrWarnHandler(shareStats), "share stats")}
        >
          Share
        </Button>
        <Button
          variant="outlined"
          startIcon={<Icon path={mdiTable} />}
          loading={isWaitingForScores}
          onClick={() => unawaited(createShareOrWarnHandler(shareStatsCsv), "share stats")}
        >
          Generate CSV
        </Button>
      </div>
      <FormSection title="OPTIONS">
        <SettingSwitchRow settingName="statsShareIncludeHiddenTargets" label="Include hidden targets" />
        <SettingSwitchRow settingName="statsShareShowOnlyTotals" label="Show only totals" />
        <SettingSwitchRow
          settingName="statsShareShowEstimatesIfNoSpyAvailable"
          label="Show estimates if spied stats are not available"
        />
        <SettingSwitchRow
          settingName="statsShareIncludeTargetsWithNoStatsAvailable"
          label="Include targets with no stats available"
        />
        {canUseFFScouter() && (
          <SettingSwitchRow settingName="statsShareIncludeFFScouterFairFight" label="Share FFScouter fair fight" />
        )}
      </FormSection>
    </KuvoDialog>
  );
});
export default ShareStatsDialog;
