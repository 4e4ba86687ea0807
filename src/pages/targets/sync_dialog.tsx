import {
  mdiCellphone,
  mdiCloudDownloadOutline,
  mdiDownload,
  mdiInformationOutline,
  mdiLinkVariant,
  mdiSwapHorizontal,
  mdiUpload,
} from "@mdi/js";
import Button from "@mui/material/Button";
import { observer } from "mobx-react-lite";
import { useEffect, useState } from "react";
import { the } from "../../config/registry.ts";
import type { UserList } from "../../models/api_v2/user_responses.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import { fetchGameTargetList, mergeGameList } from "../../providers/targets/game_target_list.ts";
import {
  compareWithOvik,
  fromOvikColor,
  isOvikConfigured,
  isUnchangedSinceSent,
  type SyncRow,
  sendToOvik,
} from "../../providers/targets/ovik_targets.ts";
import { errorText } from "../../utils/log.ts";
import { formatCount } from "../../utils/numbers.ts";
import { showToast, type ToastRequest, toastColors } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { FillBar } from "../../widgets/common/fill_bar.tsx";
import { Icon } from "../../widgets/common/icon.tsx";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { KuvoDialog } from "../../widgets/common/kuvo_dialog.tsx";
import { CardErrorMessage, Loading } from "../../widgets/common/states.tsx";
import { useRequestWithToast } from "../../widgets/common/use_request_with_toast.ts";

/** Result of importing the target list from the game. */
interface GameImportResult {
  count: number;
  /** Error message if the import failed; otherwise empty. */
  problem: string;
}
/** Comparison with the targets on the Ovik site; undefined until the user starts it. */
type Comparison = SyncRow[] | { problem: string } | "asking" | undefined;

/** Syncs the target list with the game's own list and with the Ovik site. */
export const SyncDialog = observer(({ onClose }: { onClose(): void }) => {
  const [comparison, setComparison] = useState<Comparison>();
  const [importResult, setImportResult] = useState<GameImportResult>();
  const compare = async () => {
    const newComparison = await compareWithOvik(the("TargetsProvider").targets);
    // Discards the result if the user has gone back during the request.
    setComparison((before) => before && newComparison);
  };
  const startComparison = () => {
    setComparison("asking");
    unawaited(compare, "Ovik targets");
  };
  const showImportResult = (result: GameImportResult) => {
    setComparison(undefined);
    setImportResult(result);
  };
  const endImport = () => {
    onClose();
    if (importResult?.problem) showToast({ text: "Zendra import failed.", color: toastColors.red });
    else showToast({ text: "Targets imported from Zendra.", color: toastColors.green });
  };
  return (
    <KuvoDialog
      title={
        <span className="k-line">
          <Icon path={mdiSwapHorizontal} />
          Sync targets
        </span>
      }
      dismissible={false}
      onClose={onClose}
      actions={
        importResult ? (
          <Button onClick={endImport}>{importResult.problem ? "Close" : "Done"}</Button>
        ) : (
          <>
            {comparison && comparison !== "asking" && !the("TargetsProvider").list.runningImport && (
              <Button onClick={() => setComparison(undefined)}>Back</Button>
            )}
            <Button onClick={onClose}>Close</Button>
          </>
        )
      }
    >
      {importResult && (
        <section className="t-sync" role="status">
          <b>{importResult.problem ? "Import failed" : "Import complete"}</b>
          <p>{importResult.problem || `Added ${importResult.count} targets from Zendra.`}</p>
        </section>
      )}
      {!importResult && comparison === undefined && (
        <>
          <GameTargetsSection onDone={showImportResult} />
          {isOvikConfigured() && (
            <section className="t-sync">
              <b>OVIK</b>
              <p>Sync with Ovik to import or export notes and colors</p>
              <Button
                fullWidth
                variant="outlined"
                startIcon={<Icon path={mdiSwapHorizontal} />}
                onClick={startComparison}
              >
                Sync with Ovik
              </Button>
            </section>
          )}
        </>
      )}
      {comparison === "asking" && <Loading text="Connecting to Ovik..." />}
      {Array.isArray(comparison) && <OvikSyncSection rows={comparison} refreshComparison={compare} onDone={onClose} />}
      {typeof comparison === "object" && "problem" in comparison && <CardErrorMessage text={comparison.problem} />}
    </KuvoDialog>
  );
});

/** Loads the game's target list and offers to import it. Closing the dialog stops loading. */
function GameTargetsSection({ onDone }: { onDone(imported: GameImportResult): void }) {
  const [count, setCount] = useState(0);
  const [list, setList] = useState<UserList[] | null>();
  useEffect(() => {
    let isMounted = true;
    const loadList = async () => {
      const read = await fetchGameTargetList(setCount, () => isMounted);
      if (isMounted) setList(read);
    };
    unawaited(loadList, "the game's targets");
    return () => {
      isMounted = false;
    };
  }, []);
  const importAll = async () => {
    const replacement = the("TargetsProvider").replaceAll((targets) => mergeGameList(list!, targets));
    onDone({ count: list!.length, problem: await replacement.then(() => "", errorText) });
  };
  const text =
    list === undefined
      ? `Fetched ${count} targets...`
      : list === null
        ? "Unable to fetch the current number of targets"
        : list.length === 0
          ? "No targets found in Zendra"
          : `${list.length} targets found in Zendra`;
  return (
    <section className="t-sync">
      <b>ZENDRA</b>
      <p role="status">{text}</p>
      <Button
        fullWidth
        variant="outlined"
        disabled={!list?.length}
        startIcon={<Icon path={mdiDownload} />}
        onClick={() => unawaited(importAll, "the game's targets")}
      >
        Import from Zendra
      </Button>
    </section>
  );
}

/**
 * Adds the site's targets and takes over its notes. Where the site has no note, the player's own note and its color stay.
 * Continues when the dialog is closed.
 */
async function importFromOvik(rows: readonly SyncRow[]): Promise<ToastRequest> {
  const notes = the("PlayerNotesController");
  const hasNoteToImport = ({ id, ovik }: SyncRow) =>
    ovik !== null && (ovik.note !== "" || (ovik.color !== 0 && !notes.getNoteForPlayer(id)));
  const fresh = rows.flatMap((row) => {
    const { id, ovik, local } = row;
    if (!ovik || local) return [];
    return [{ id: Number(id), notes: ovik.note, notesColor: hasNoteToImport(row) ? fromOvikColor(ovik.color) : "" }];
  });
  const run = await the("TargetsProvider").importTargets(fresh);
  if (run instanceof ApiError) {
    const text = `There was an error importing from Ovik.\n\n${run.zendraErrorDetails}`;
    return { text, color: toastColors.red, seconds: 5 };
  }
  if (run.isStopped)
    return { text: `Cancelled after ${run.doneCount} of ${run.totalCount} targets`, color: toastColors.grey };
  const others = rows.filter((row) => row.local && hasNoteToImport(row));
  await notes.setPlayerNotes(
    others.flatMap((row) => {
      const { id, name, ovik } = row;
      if (!ovik || isUnchangedSinceSent(row)) return [];
      return [{ playerId: id, note: ovik.note, color: fromOvikColor(ovik.color), playerName: name }];
    }),
  );
  const text = `Imported ${formatCount(run.updatedCount, "target")} and the notes of ${formatCount(others.length, "other")} from Ovik${run.failedCount > 0 ? `, ${run.failedCount} failed` : ""}`;
  return { text, color: run.failedCount > 0 ? toastColors.orange : toastColors.green, seconds: 5 };
}

interface OvikSyncProps {
  rows: SyncRow[];
  refreshComparison(): Promise<void>;
  onDone(): void;
}

const OvikSyncSection = observer(({ rows, refreshComparison, onDone }: OvikSyncProps) => {
  const { runningImport } = the("TargetsProvider").list;
  const [isSending, setIsSending] = useState(false);
  const [isLoading, run] = useRequestWithToast();
  if (runningImport) {
    return (
      <section className="t-sync" role="status">
        <p>{runningImport.isPaused ? "Waiting for the game..." : "Importing targets from Ovik"}</p>
        <FillBar fraction={runningImport.doneCount / runningImport.totalCount} color="#4CAF50" size="l">
          {runningImport.doneCount}/{runningImport.totalCount}
        </FillBar>
        <Button fullWidth variant="outlined" onClick={runningImport.stop}>
          Cancel import
        </Button>
      </section>
    );
  }
  const countRows = (where: (row: SyncRow) => unknown) => rows.filter(where).length;
  const inBothCount = countRows(({ ovik, local }) => ovik && local);
  const counts = [
    [mdiCloudDownloadOutline, countRows(({ local }) => !local), "only in Ovik"],
    [mdiLinkVariant, inBothCount, "in both"],
    [mdiCellphone, countRows(({ ovik }) => !ovik), "only in Zendra Kuvo"],
  ] as const;
  const importTargets = async () => {
    if (await run(() => importFromOvik(rows))) onDone();
  };
  const exportTargets = async () => {
    setIsSending(true);
    const { success, text } = await sendToOvik(rows);
    showToast({ text, color: success ? toastColors.green : toastColors.red, seconds: 5 });
    // Loads the site's data again. Otherwise an import would restore the notes from before this export.
    await refreshComparison();
    setIsSending(false);
  };
  return (
    <section className="t-sync">
      <div className="k-line">
        <span className="k-grow">
          <b>Targets distribution</b>
          <p>Review what is in Ovik vs local before syncing.</p>
        </span>
        <IconButton
          path={mdiInformationOutline}
          label="Show which targets are where"
          onTap={() => unawaited(the("Navigation").openDialog("OvikTargetsDistribution", { rows }), "Ovik targets")}
        />
      </div>
      {counts.map(([icon, count, where]) => (
        <div key={where} className="k-line t-count">
          <Icon path={icon} />
          <b>{count}</b>
          {where}
        </div>
      ))}
      <Button
        fullWidth
        variant="outlined"
        loading={isLoading}
        disabled={isSending || rows.every(({ ovik }) => !ovik)}
        startIcon={<Icon path={mdiDownload} />}
        onClick={() => unawaited(importTargets, "import from Ovik")}
      >
        Import from Ovik
      </Button>
      <Button
        fullWidth
        variant="outlined"
        disabled={isSending || rows.every(({ local }) => !local)}
        startIcon={<Icon path={mdiUpload} />}
        onClick={() => unawaited(exportTargets, "export to Ovik")}
      >
        {isSending ? "Exporting..." : "Export to Ovik"}
      </Button>
    </section>
  );
});
