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
import { useEffect, useRef, useState } from "react";
import { the } from "../../config/registry.ts";
import type { UserList } from "../../models/api_v2/user_responses.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import { showDialog } from "../../providers/navigation.ts";
import { fetchGameTargetList, mergeGameTargetList } from "../../providers/targets/game_target_list.ts";
import {
  compareTargetsWithOvik,
  hasOtherTextAtOvik,
  hasOvikAddress,
  type OvikTargetComparisonRow,
  sendTargetsToOvik,
  toNoteColor,
} from "../../providers/targets/ovik_targets.ts";
import { errorText } from "../../utils/log.ts";
import { formatCountWithUnit } from "../../utils/numbers.ts";
import { showToast, type ToastRequest, toastPalette } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { FillBar } from "../../widgets/common/fill_bar.tsx";
import { Icon } from "../../widgets/common/icon.tsx";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { KuvoDialog } from "../../widgets/common/kuvo_dialog.tsx";
import { CardErrorMessage, LoadingMessage } from "../../widgets/common/status_messages.tsx";

/** Result of importing the target list from the game. */
interface GameImportResult {
  importedCount: number;
  /** Error message if the import failed; otherwise empty. */
  errorMessage: string;
}
/** Comparison with the targets on the Ovik site; undefined until the user starts it. */
type OvikComparisonState = OvikTargetComparisonRow[] | { problem: string } | "loading" | undefined;

/** Syncs the target list with the game's own list and with the Ovik site. */
export const TargetsSyncDialog = observer(({ onClose }: { onClose(): void }) => {
  const [comparison, setComparison] = useState<OvikComparisonState>();
  const [importResult, setImportResult] = useState<GameImportResult>();
  const compareTargets = async () => {
    const newComparison = await compareTargetsWithOvik(the("TargetsProvider").targets);
    // Discards the result if the user has gone back during the request.
    setComparison((previousComparison) => previousComparison && newComparison);
  };
  const startComparison = () => {
    setComparison("loading");
    unawaited(compareTargets, "Ovik targets");
  };
  const showImportResult = (newResult: GameImportResult) => {
    setComparison(undefined);
    setImportResult(newResult);
  };
  const endImport = () => {
    onClose();
    if (importResult?.errorMessage) showToast({ text: "Zendra import failed.", color: toastPalette.red });
    else showToast({ text: "Targets imported from Zendra.", color: toastPalette.green });
  };
  return (
    <KuvoDialog
      title={
        <span className="k-line">
          <Icon path={mdiSwapHorizontal} />
          Sync targets
        </span>
      }
      closesOnOutsideTap={false}
      onClose={onClose}
      actions={
        importResult ? (
          <Button onClick={endImport}>{importResult.errorMessage ? "Close" : "Done"}</Button>
        ) : (
          <>
            {comparison && comparison !== "loading" && !the("TargetsProvider").targetList.runningImportProgress && (
              <Button onClick={() => setComparison(undefined)}>Back</Button>
            )}
            <Button onClick={onClose}>Close</Button>
          </>
        )
      }
    >
      {importResult && (
        <section className="t-sync" role="status">
          <b>{importResult.errorMessage ? "Import failed" : "Import complete"}</b>
          <p>{importResult.errorMessage || `Added ${importResult.importedCount} targets from Zendra.`}</p>
        </section>
      )}
      {!importResult && comparison === undefined && (
        <>
          <GameTargetsSection onDone={showImportResult} />
          {hasOvikAddress() && (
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
      {comparison === "loading" && <LoadingMessage text="Connecting to Ovik..." />}
      {Array.isArray(comparison) && (
        <OvikSyncSection localAndOvikTargetRows={comparison} refreshComparison={compareTargets} onDone={onClose} />
      )}
      {typeof comparison === "object" && "problem" in comparison && <CardErrorMessage text={comparison.problem} />}
    </KuvoDialog>
  );
});

/** Loads the game's target list and offers to import it. Closing the dialog stops loading. */
function GameTargetsSection({ onDone }: { onDone(importResult: GameImportResult): void }) {
  const [fetchedCount, setFetchedCount] = useState(0);
  const [gameTargets, setGameTargets] = useState<UserList[] | null>();
  useEffect(() => {
    let isMounted = true;
    const loadList = async () => {
      const fetchedTargets = await fetchGameTargetList(setFetchedCount, () => isMounted);
      if (isMounted) setGameTargets(fetchedTargets);
    };
    unawaited(loadList, "the game's targets");
    return () => {
      isMounted = false;
    };
  }, []);
  const importAll = async () => {
    const replaceRequest = the("TargetsProvider").changeAndSortTargets((targets) =>
      mergeGameTargetList(gameTargets!, targets),
    );
    onDone({ importedCount: gameTargets!.length, errorMessage: await replaceRequest.then(() => "", errorText) });
  };
  const text =
    gameTargets === undefined
      ? `Fetched ${fetchedCount} targets...`
      : gameTargets === null
        ? "Unable to fetch the current number of targets"
        : gameTargets.length === 0
          ? "No targets found in Zendra"
          : `${gameTargets.length} targets found in Zendra`;
  return (
    <section className="t-sync">
      <b>ZENDRA</b>
      <p role="status">{text}</p>
      <Button
        fullWidth
        variant="outlined"
        disabled={!gameTargets?.length}
        startIcon={<Icon path={mdiDownload} />}
        onClick={() => unawaited(importAll, "the game's targets")}
      >
        Import from Zendra
      </Button>
    </section>
  );
}

/**
 * Adds the site's targets, and its notes on players about whom the user has none. With `replacesNotes`, other texts at
 * Ovik replace the user's own. Continues when the dialog is closed.
 */
async function importOvikTargetsAndNotes(
  rows: readonly OvikTargetComparisonRow[],
  replacesNotes: boolean,
): Promise<ToastRequest> {
  const newTargets = rows.flatMap(({ id, ovikNote, localNote }) =>
    ovikNote && !localNote
      ? [{ id: Number(id), notes: ovikNote.note, notesColor: toNoteColor(ovikNote.ovikColor) }]
      : [],
  );
  const importRun = await the("TargetsProvider").importTargets(newTargets);
  if (importRun instanceof ApiError) {
    const text = `There was an error importing from Ovik.\n\n${importRun.zendraErrorDetails}`;
    return { text, color: toastPalette.red, seconds: 5 };
  }
  if (importRun.isStopped)
    return {
      text: `Cancelled after ${importRun.processedCount} of ${importRun.totalCount} targets`,
      color: toastPalette.grey,
    };
  // Keeps texts that the user has changed during the import, which may take minutes.
  const replaceableTexts = new Map(
    rows.flatMap((row) => (replacesNotes && hasOtherTextAtOvik(row) ? [[row.id, row.localNote!.note]] : [])),
  );
  const addedNoteCount = await the("PlayerNotesController").addMissingNotes(
    rows.flatMap(({ id, name, ovikNote, localNote }) =>
      ovikNote && localNote
        ? [{ playerId: id, note: ovikNote.note, color: toNoteColor(ovikNote.ovikColor), playerName: name }]
        : [],
    ),
    replaceableTexts,
  );
  const text = `Imported ${formatCountWithUnit(importRun.updatedCount, "target")} and the notes of ${formatCountWithUnit(addedNoteCount, "other")} from Ovik${importRun.failedCount > 0 ? `, ${importRun.failedCount} failed` : ""}`;
  return { text, color: importRun.failedCount > 0 ? toastPalette.orange : toastPalette.green, seconds: 5 };
}

interface OvikSyncProps {
  localAndOvikTargetRows: OvikTargetComparisonRow[];
  refreshComparison(): Promise<void>;
  onDone(): void;
}

const OvikSyncSection = observer(({ localAndOvikTargetRows, refreshComparison, onDone }: OvikSyncProps) => {
  const { runningImportProgress } = the("TargetsProvider").targetList;
  const [isExporting, setIsExporting] = useState(false);
  const [isImporting, setIsImporting] = useState(false);
  const [isAskingForNotes, setIsAskingForNotes] = useState(false);
  const isMounted = useRef(true);
  useEffect(
    () => () => {
      isMounted.current = false;
    },
    [],
  );
  if (runningImportProgress) {
    return (
      <section className="t-sync" role="status">
        <p>{runningImportProgress.isHoldingBackRequests ? "Waiting for the game..." : "Importing targets from Ovik"}</p>
        <FillBar
          fraction={runningImportProgress.processedCount / runningImportProgress.totalCount}
          color="#4CAF50"
          size="l"
        >
          {runningImportProgress.processedCount}/{runningImportProgress.totalCount}
        </FillBar>
        <Button fullWidth variant="outlined" onClick={runningImportProgress.stop}>
          Cancel import
        </Button>
      </section>
    );
  }
  const countRows = (matchesRow: (row: OvikTargetComparisonRow) => unknown) =>
    localAndOvikTargetRows.filter(matchesRow).length;
  const inBothCount = countRows(({ ovikNote, localNote }) => ovikNote && localNote);
  const targetCounts = [
    [mdiCloudDownloadOutline, countRows(({ localNote }) => !localNote), "only in Ovik"],
    [mdiLinkVariant, inBothCount, "in both"],
    [mdiCellphone, countRows(({ ovikNote }) => !ovikNote), "only in Zendra Kuvo"],
  ] as const;
  const otherTextRows = localAndOvikTargetRows.filter(hasOtherTextAtOvik);
  const importTargets = async (replacesNotes: boolean) => {
    setIsAskingForNotes(false);
    setIsImporting(true);
    try {
      const resultToast = await importOvikTargetsAndNotes(localAndOvikTargetRows, replacesNotes);
      showToast(resultToast);
      if (!isMounted.current) return;
      if (resultToast.color === toastPalette.green) onDone();
      // After a failure, the dialog stays open, so that the user can try again. Compares the lists again, as an export
      // would otherwise send the notes from before the import.
      else await refreshComparison();
    } finally {
      setIsImporting(false);
    }
  };
  const exportTargets = async () => {
    setIsExporting(true);
    const { success, text } = await sendTargetsToOvik(localAndOvikTargetRows);
    showToast({ text, color: success ? toastPalette.green : toastPalette.red, seconds: 5 });
    // Loads the site's data again. Otherwise an import would restore notes that the user deleted before this export.
    await refreshComparison();
    setIsExporting(false);
  };
  return (
    <section className="t-sync">
      <div className="k-line">
        <span className="k-grow">
          <b>Targets distribution</b>
          <p>Review what is in Ovik vs local before syncing.</p>
        </span>
        <IconButton
          icon={mdiInformationOutline}
          label="Show which targets are where"
          onTap={() => showDialog("OvikTargetsDistribution", { localAndOvikTargetRows })}
        />
      </div>
      {targetCounts.map(([icon, count, location]) => (
        <div key={location} className="k-line t-count">
          <Icon path={icon} />
          <b>{count}</b>
          {location}
        </div>
      ))}
      <Button
        fullWidth
        variant="outlined"
        loading={isImporting}
        disabled={isExporting || localAndOvikTargetRows.every(({ ovikNote }) => !ovikNote)}
        startIcon={<Icon path={mdiDownload} />}
        onClick={() =>
          otherTextRows.length > 0 ? setIsAskingForNotes(true) : unawaited(importTargets(false), "import from Ovik")
        }
      >
        Import from Ovik
      </Button>
      <Button
        fullWidth
        variant="outlined"
        disabled={isExporting || isImporting || localAndOvikTargetRows.every(({ localNote }) => !localNote)}
        startIcon={<Icon path={mdiUpload} />}
        onClick={() => unawaited(exportTargets, "export to Ovik")}
      >
        {isExporting ? "Exporting..." : "Export to Ovik"}
      </Button>
      {isAskingForNotes && (
        <KuvoDialog
          title="Different notes"
          onClose={() => setIsAskingForNotes(false)}
          actions={
            <>
              <Button color="error" onClick={() => unawaited(importTargets(true), "import from Ovik")}>
                Use Ovik's
              </Button>
              <Button onClick={() => unawaited(importTargets(false), "import from Ovik")}>Keep mine</Button>
            </>
          }
        >
          <p>Ovik has other notes than you about these players:</p>
          {otherTextRows.map(({ id, name, ovikNote, localNote }) => (
            <p key={id} style={{ marginTop: 12, overflowWrap: "anywhere" }}>
              <b>{name}</b>: {ovikNote?.note}
              <br />
              <span className="k-quiet">Yours: {localNote?.note}</span>
            </p>
          ))}
        </KuvoDialog>
      )}
    </section>
  );
});
