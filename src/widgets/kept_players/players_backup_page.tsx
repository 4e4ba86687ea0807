import "../player_card/player_card.css";
import { mdiContentCopy, mdiDownload, mdiShareVariant } from "@mdi/js";
import Button from "@mui/material/Button";
import TextField from "@mui/material/TextField";
import { observer } from "mobx-react-lite";
import { useEffect, useRef, useState } from "react";
import { find } from "../../config/registry.ts";
import { platform } from "../../platform/platform.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import {
  type PlayerBackup,
  type PlayerListKeyInBackup,
  type PlayerRecordWithNoteCopy,
  parsePlayerBackupsOrEmpty,
  updateNoteCopiesAndCreateBackupText,
} from "../../providers/kept_players/players_backup.ts";
import type { ImportedPlayer, StoredPlayerList } from "../../providers/kept_players/stored_player_list.ts";
import type { RefreshRun } from "../../providers/refresh/player_refresher.ts";
import { copyText } from "../../services/copy_text.ts";
import { createSessionStorageValue } from "../../utils/session_storage_value.ts";
import { showToast, toastPalette } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { FillBar } from "../common/fill_bar.tsx";
import { FormSection } from "../common/form.tsx";
import { Icon } from "../common/icon.tsx";
import { KuvoDialog } from "../common/kuvo_dialog.tsx";
import { PageFrame } from "../common/page_frame.tsx";

interface PlayersBackupPageProps<P extends PlayerRecordWithNoteCopy> {
  list: StoredPlayerList<P>;
  /** Key in the exported text that tells this list's backups from those of other lists. */
  jsonKey: PlayerListKeyInBackup;
  /**
   * Loads the players from the game and adds them to the list. With `replacesAll`, everybody else is removed from the
   * list.
   */
  addPlayersOrReplaceList(players: ImportedPlayer[], replacesAll: boolean): Promise<RefreshRun | ApiError>;
  /** Returns the message for players who couldn't be imported, such as "2 targets failed". */
  formatFailedCount(count: number): string;
  /** Whether the text field is emptied even if some ids were wrong. */
  clearsFieldOnWrongIds?: boolean;
}

/** Passes the list as text to `saveText`, or shows an error if the list is empty. */
async function exportListTo<P extends PlayerRecordWithNoteCopy>(
  { list, jsonKey }: PlayersBackupPageProps<P>,
  saveText: (text: string) => Promise<unknown>,
) {
  await list.whenLoaded;
  if (list.players.length > 0) await saveText(updateNoteCopiesAndCreateBackupText(jsonKey, list));
  else showToast({ text: `No ${list.name} to export!`, color: toastPalette.red });
}

const showSuccessToast = (text: string) => showToast({ text, color: toastPalette.green });

const shareOrSaveList = <P extends PlayerRecordWithNoteCopy>(props: PlayersBackupPageProps<P>) =>
  exportListTo(props, async (text) => {
    const { clientDevice } = platform();
    if ((await clientDevice.shareText(text)) !== "unavailable") return;
    // Saves the text as a file where the browser can't share it, as on most desktops.
    const { name, players } = props.list;
    await clientDevice.saveFile(`zendra_kuvo_${name}.txt`, text, "text/plain");
    showSuccessToast(`${players.length} ${name} saved to a file!`);
  });

const copyList = <P extends PlayerRecordWithNoteCopy>(props: PlayersBackupPageProps<P>) =>
  exportListTo(props, async (text) => {
    const copiedMessage = `${props.list.players.length} ${props.list.name} copied to clipboard!`;
    await copyText(text, { text: copiedMessage, color: toastPalette.green });
  });

/** Whether the backup has a note on a player about whom the user has written one. */
const hasImportedAndOwnNote = ({ id, notes, notesColor }: PlayerBackup) =>
  (notes || notesColor) && find("PlayerNotesController")?.getNoteForPlayer(String(id)) !== undefined;

/** The game's error code for an id that doesn't exist. */
const incorrectIdErrorCode = 6;

interface ImportOutcomeMessage {
  /** The result as a message for the user. */
  message: string;
  tone: "green" | "red" | "";
  /** Whether the import is done, so that the page may empty the field with the imported text. */
  canClearText: boolean;
}

/** Imports the players of a backup. The import continues if the user leaves the page. */
async function importBackupPlayers<P extends PlayerRecordWithNoteCopy>(
  { list, addPlayersOrReplaceList, formatFailedCount, clearsFieldOnWrongIds = false }: PlayersBackupPageProps<P>,
  backup: PlayerBackup[],
  replacesAll: boolean,
): Promise<ImportOutcomeMessage> {
  const totalCount = backup.length;
  const importedPlayers = backup.flatMap(({ id, notes, notesColor }) =>
    id === null ? [] : [{ id, notes: notes ?? "", notesColor }],
  );
  const importRun = await addPlayersOrReplaceList(importedPlayers, replacesAll);
  const createFailureOutcome = (error: ApiError | null, message: string): ImportOutcomeMessage => ({
    message,
    tone: "red",
    canClearText: error === null && clearsFieldOnWrongIds,
  });
  const createNothingImportedOutcome = (error: ApiError) =>
    createFailureOutcome(error, `Nothing was imported, your list is as it was: ${error.zendraErrorDetails}`);
  if (importRun instanceof ApiError) return createNothingImportedOutcome(importRun);
  const { updatedCount, isStopped, lastError } = importRun;
  if (isStopped) {
    const keptPlayersNote = replacesAll && list.players.length > 0 ? " Nobody was removed from your list." : "";
    return {
      message: `Stopped after ${updatedCount} of ${totalCount} ${list.name}.${keptPlayersNote}`,
      tone: "",
      canClearText: false,
    };
  }
  // The last error, unless it says that an id is incorrect. After other errors, such as a lost connection, the same ids
  // may succeed later.
  const retryableError = lastError?.errorId === incorrectIdErrorCode ? null : lastError;
  if (updatedCount === 0) {
    const failureMessage = `Import of all ${totalCount} ${list.name} failed! Probably repeated or incorrect IDs? Your list is as it was.`;
    return retryableError ? createNothingImportedOutcome(retryableError) : createFailureOutcome(null, failureMessage);
  }
  const suffix = replacesAll ? "" : " to the existing list";
  const failedCount = totalCount - updatedCount;
  const successMessage = `Imported ${updatedCount} new ${list.name}${suffix}`;
  if (failedCount === 0) return { message: `${successMessage}!`, tone: "green", canClearText: true };
  const errorDetails = retryableError
    ? `: ${retryableError.zendraErrorDetails}`
    : "! Probably repeated or incorrect IDs?";
  return createFailureOutcome(
    retryableError,
    `${successMessage}, but ${formatFailedCount(failedCount)}${errorDetails}`,
  );
}

/** Page to export a list of players as text, and to import such a text. */
export const PlayersBackupPage = observer(<P extends PlayerRecordWithNoteCopy>(props: PlayersBackupPageProps<P>) => {
  const { list, jsonKey } = props;
  const { runningImportProgress, name } = list;
  // Stores the text until it has been imported, because phones may unload the app in the background.
  const importTextStorage = createSessionStorageValue<string>(`kuvo_importText_${name}`);
  const [text, setText] = useState(() => (runningImportProgress ? "" : (importTextStorage.get() ?? "")));
  const [error, setError] = useState("");
  const [outcome, setOutcome] = useState<ImportOutcomeMessage | null>(null);
  const [foundPlayers, setFoundPlayers] = useState<PlayerBackup[]>([]);
  /**
   * Blocks the "Import" button until the import has ended, also before the game's first response. A second text would
   * otherwise get the result of the first one's import.
   */
  const [isBusy, setIsBusy] = useState(false);
  const isMounted = useRef(true);
  useEffect(() => {
    isMounted.current = true;
    return () => {
      isMounted.current = false;
    };
  }, []);
  const findPlayersInText = () => {
    if (text.trim() === "") {
      setError("Cannot be empty!");
      return;
    }
    const backup = parsePlayerBackupsOrEmpty(jsonKey, text);
    if (backup.length > 0) setFoundPlayers(backup);
    else showToast({ text: `No ${name} to import! Is the file structure correct?`, color: toastPalette.red });
  };
  const startImport = (replacesAll: boolean) => () => {
    setFoundPlayers([]);
    setOutcome(null);
    setIsBusy(true);
    unawaited(async () => {
      const importOutcome = await importBackupPlayers(props, foundPlayers, replacesAll).finally(() => setIsBusy(false));
      const { message, tone, canClearText } = importOutcome;
      setOutcome(importOutcome);
      // Keeps the text if the user has changed it meanwhile.
      if (canClearText) {
        setText((current) => (current === text ? "" : current));
        if (importTextStorage.get() === text) importTextStorage.set(null);
      }
      if (!isMounted.current) showToast({ text: message, color: toastPalette[tone || "grey"], seconds: 5 });
    }, `import ${name}`);
  };
  return (
    <PageFrame title="Import & Export">
      <div className="k-form">
        <FormSection title={`How to export ${name}`}>
          <p>
            In order to export & backup your {name}, you can either copy/paste to a text file manually, or share and
            save it at your desired location. In any case, please keep the text original structure.
          </p>
          <div className="pc-two">
            <Button
              variant="outlined"
              startIcon={<Icon path={mdiShareVariant} />}
              onClick={() => unawaited(shareOrSaveList(props), `share ${name}`)}
            >
              Export
            </Button>
            <Button
              variant="outlined"
              startIcon={<Icon path={mdiContentCopy} />}
              onClick={() => unawaited(copyList(props), `copy ${name}`)}
            >
              Clipboard
            </Button>
          </div>
        </FormSection>
        <hr />
        <FormSection title={`How to import ${name}`}>
          <p>
            In order to import {name}, please paste here the string that you exported in the past. You can make changes
            outside of Zendra Kuvo, but ensure that the main structure is kept!
          </p>
          <TextField
            multiline
            fullWidth
            maxRows={6}
            minRows={3}
            sx={{ my: 2 }}
            placeholder="Paste here previously exported data"
            value={text}
            error={error !== ""}
            helperText={error}
            onChange={(event) => {
              setText(event.target.value);
              setError("");
              importTextStorage.set(event.target.value || null);
            }}
            slotProps={{ htmlInput: { "aria-label": "Exported data", spellCheck: false, "data-unsaved": true } }}
          />
          {runningImportProgress && (
            <FillBar
              fraction={runningImportProgress.updatedCount / runningImportProgress.totalCount}
              color="#81C784"
              size="l"
              accessibleName="Import"
            >
              {runningImportProgress.updatedCount}/{runningImportProgress.totalCount}
            </FillBar>
          )}
          {outcome && (
            <p role="status">
              <b className={outcome.tone && `k-${outcome.tone}`}>{outcome.message}</b>
            </p>
          )}
          <div className="pc-two">
            {runningImportProgress ? (
              <Button variant="outlined" onClick={runningImportProgress.stop}>
                Cancel import
              </Button>
            ) : (
              <Button
                variant="outlined"
                loading={isBusy}
                startIcon={<Icon path={mdiDownload} />}
                onClick={findPlayersInText}
              >
                Import
              </Button>
            )}
          </div>
        </FormSection>
      </div>
      {foundPlayers.length > 0 && (
        <KuvoDialog
          title="How would you like to import?"
          closesOnOutsideTap={false}
          onClose={() => setFoundPlayers([])}
          actions={
            <>
              <Button onClick={() => setFoundPlayers([])}>Cancel import</Button>
              <Button onClick={startImport(false)}>Add</Button>
              <Button color="error" onClick={startImport(true)}>
                Replace
              </Button>
            </>
          }
        >
          <p>
            {foundPlayers.length} new {name} were found, you can either add them to your current list, or replace
            everything (you'll lose your current {name}!).
          </p>
          <p style={{ marginTop: 12 }}>Choose wisely.</p>
          {foundPlayers.some(hasImportedAndOwnNote) && (
            <p style={{ marginTop: 12 }}>Your own notes stay. Imported notes are only added where you have none.</p>
          )}
        </KuvoDialog>
      )}
    </PageFrame>
  );
});
