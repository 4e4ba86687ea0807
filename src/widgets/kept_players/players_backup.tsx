import "../player_card/player_card.css";
import { mdiContentCopy, mdiDownload, mdiShareVariant } from "@mdi/js";
import Button from "@mui/material/Button";
import TextField from "@mui/material/TextField";
import { observer } from "mobx-react-lite";
import { useEffect, useRef, useState } from "react";
import { platform } from "../../platform/platform.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import type { ImportedPlayer, KeptPlayers } from "../../providers/kept_players/kept_players.ts";
import {
  type BackupKey,
  exportPlayers,
  type PlayerBackup,
  type PlayerWithNoteBackup,
  readBackup,
} from "../../providers/kept_players/players_backup.ts";
import type { RefreshRun } from "../../providers/refresh/paced_refresh.ts";
import { copyText } from "../../services/copy_text.ts";
import { createTabValue } from "../../utils/tab_value.ts";
import { showToast, toastColors } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { FillBar } from "../common/fill_bar.tsx";
import { FormSection } from "../common/form.tsx";
import { Icon } from "../common/icon.tsx";
import { KuvoDialog } from "../common/kuvo_dialog.tsx";
import { PageFrame } from "../common/page_frame.tsx";

interface Props<P extends PlayerWithNoteBackup> {
  list: KeptPlayers<P>;
  /** Key in the exported text that tells this list's backups from those of other lists. */
  backupKey: BackupKey;
  /**
   * Loads the players from the game and adds them to the list. With `replacesAll`, everybody else is removed from the
   * list.
   */
  importAll(newcomers: ImportedPlayer[], replacesAll: boolean): Promise<RefreshRun | ApiError>;
  /** Returns the message for players who couldn't be imported, such as "2 targets failed". */
  tellFailed(count: number): string;
  /** Whether the text field is emptied even if some ids were wrong. */
  dropsWrongIds?: boolean;
}

/** Passes the exported list to `take`, or shows an error if the list is empty. */
async function give<P extends PlayerWithNoteBackup>(
  { list, backupKey }: Props<P>,
  take: (text: string) => Promise<unknown>,
) {
  await list.loaded;
  if (list.players.length > 0) await take(exportPlayers(backupKey, list));
  else showToast({ text: `No ${list.name} to export!`, color: toastColors.red });
}

const told = (text: string) => showToast({ text, color: toastColors.green });

const share = <P extends PlayerWithNoteBackup>(props: Props<P>) =>
  give(props, async (text) => {
    const { hand } = platform();
    if ((await hand.shareText(text)) !== "unavailable") return;
    // Most desktop browsers can't share a text, so it is saved as a file.
    const { name, players } = props.list;
    await hand.saveFile(`zendra_kuvo_${name}.txt`, text, "text/plain");
    told(`${players.length} ${name} saved to a file!`);
  });

const copy = <P extends PlayerWithNoteBackup>(props: Props<P>) =>
  give(props, async (text) => {
    const said = `${props.list.players.length} ${props.list.name} copied to clipboard!`;
    await copyText(text, { text: said, color: toastColors.green });
  });

/** The game's error code for an id that doesn't exist. */
const incorrectId = 6;

interface Outcome {
  /** The result as a message for the user. */
  says: string;
  tone: "green" | "red" | "";
  /** Whether the imported text can be removed from its field. */
  isDone: boolean;
}

/** Imports the players of a backup. The import continues if the user leaves the page. */
async function load<P extends PlayerWithNoteBackup>(
  { list, importAll, tellFailed, dropsWrongIds = false }: Props<P>,
  backup: PlayerBackup[],
  replacesAll: boolean,
): Promise<Outcome> {
  const total = backup.length;
  const newcomers = backup.flatMap(({ id, notes, notesColor }) =>
    id === null ? [] : [{ id, notes: notes ?? "", notesColor }],
  );
  const run = await importAll(newcomers, replacesAll);
  const failedBy = (error: ApiError | null, says: string): Outcome => ({
    says,
    tone: "red",
    isDone: error === null && dropsWrongIds,
  });
  const nothing = (error: ApiError) =>
    failedBy(error, `Nothing was imported, your list is as it was: ${error.zendraErrorDetails}`);
  if (run instanceof ApiError) return nothing(run);
  const { updatedCount, isStopped, lastError } = run;
  if (isStopped) {
    const kept = replacesAll && list.players.length > 0 ? " Nobody was removed from your list." : "";
    return { says: `Stopped after ${updatedCount} of ${total} ${list.name}.${kept}`, tone: "", isDone: false };
  }
  // The ids are only called incorrect if the game says so. After a connection error they may be right.
  const reason = lastError?.errorId === incorrectId ? null : lastError;
  if (updatedCount === 0) {
    const says = `Import of all ${total} ${list.name} failed! Probably repeated or incorrect IDs? Your list is as it was.`;
    return reason ? nothing(reason) : failedBy(null, says);
  }
  const suffix = replacesAll ? "" : " to the existing list";
  const failed = total - updatedCount;
  const imported = `Imported ${updatedCount} new ${list.name}${suffix}`;
  if (failed === 0) return { says: `${imported}!`, tone: "green", isDone: true };
  const why = reason ? `: ${reason.zendraErrorDetails}` : "! Probably repeated or incorrect IDs?";
  return failedBy(reason, `${imported}, but ${tellFailed(failed)}${why}`);
}

/** Page to export a list of players as text, and to import such a text. */
export const PlayersBackup = observer(<P extends PlayerWithNoteBackup>(props: Props<P>) => {
  const { list, backupKey } = props;
  const { runningImport: importing, name } = list;
  // The text is stored until it has been imported, because phones may unload the app in the background.
  const draft = createTabValue<string>(`kuvo_importText_${name}`);
  const [text, setText] = useState(() => (importing ? "" : (draft.get() ?? "")));
  const [fault, setFault] = useState("");
  const [outcome, setOutcome] = useState<Outcome | null>(null);
  const [found, setFound] = useState<PlayerBackup[]>([]);
  /**
   * Blocks the "Import" button until the import has ended, also before the game's first response. A second text would
   * otherwise get the result of the first one's import.
   */
  const [isBusy, setIsBusy] = useState(false);
  const isHere = useRef(true);
  useEffect(() => {
    isHere.current = true;
    return () => {
      isHere.current = false;
    };
  }, []);
  const check = () => {
    if (text.trim() === "") {
      setFault("Cannot be empty!");
      return;
    }
    const backup = readBackup(backupKey, text);
    if (backup.length > 0) setFound(backup);
    else showToast({ text: `No ${name} to import! Is the file structure correct?`, color: toastColors.red });
  };
  const begin = (replacesAll: boolean) => () => {
    setFound([]);
    setOutcome(null);
    setIsBusy(true);
    unawaited(async () => {
      const ended = await load(props, found, replacesAll).finally(() => setIsBusy(false));
      const { says, tone, isDone } = ended;
      setOutcome(ended);
      // Keeps the text if the user has changed it meanwhile.
      if (isDone) {
        setText((now) => (now === text ? "" : now));
        if (draft.get() === text) draft.set(null);
      }
      if (!isHere.current) showToast({ text: says, color: toastColors[tone || "grey"], seconds: 5 });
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
              onClick={() => unawaited(share(props), `share ${name}`)}
            >
              Export
            </Button>
            <Button
              variant="outlined"
              startIcon={<Icon path={mdiContentCopy} />}
              onClick={() => unawaited(copy(props), `copy ${name}`)}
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
            error={fault !== ""}
            helperText={fault}
            onChange={(event) => {
              setText(event.target.value);
              setFault("");
              draft.set(event.target.value || null);
            }}
            slotProps={{ htmlInput: { "aria-label": "Exported data", spellCheck: false, "data-unsent": true } }}
          />
          {importing && (
            <FillBar fraction={importing.updatedCount / importing.totalCount} color="#81C784" size="l" label="Import">
              {importing.updatedCount}/{importing.totalCount}
            </FillBar>
          )}
          {outcome && (
            <p role="status">
              <b className={outcome.tone && `k-${outcome.tone}`}>{outcome.says}</b>
            </p>
          )}
          <div className="pc-two">
            {importing ? (
              <Button variant="outlined" onClick={importing.stop}>
                Cancel import
              </Button>
            ) : (
              <Button variant="outlined" loading={isBusy} startIcon={<Icon path={mdiDownload} />} onClick={check}>
                Import
              </Button>
            )}
          </div>
        </FormSection>
      </div>
      {found.length > 0 && (
        <KuvoDialog
          title="How would you like to import?"
          dismissible={false}
          onClose={() => setFound([])}
          actions={
            <>
              <Button onClick={() => setFound([])}>Cancel import</Button>
              <Button onClick={begin(false)}>Add</Button>
              <Button color="error" onClick={begin(true)}>
                Replace
              </Button>
            </>
          }
        >
          <p>
            {found.length} new {name} were found, you can either add them to your current list, or replace everything
            (you'll lose your current {name}!).
          </p>
          <p style={{ marginTop: 12 }}>Choose wisely.</p>
        </KuvoDialog>
      )}
    </PageFrame>
  );
});
