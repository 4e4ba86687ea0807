import { mdiContentCopy, mdiDownload, mdiShareVariant } from "@mdi/js";
import Button from "@mui/material/Button";
import TextField from "@mui/material/TextField";
import { observer } from "mobx-react-lite";
import { useEffect, useRef, useState } from "react";
import { the } from "../../config/registry.ts";
import { platform } from "../../platform/platform.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import { readBackup, type TargetBackup } from "../../providers/targets/targets_backup.ts";
import { showToast, toastColors } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { FillBar } from "../../widgets/common/fill_bar.tsx";
import { FormSection } from "../../widgets/common/form.tsx";
import { Icon } from "../../widgets/common/icon.tsx";
import { KuvoDialog } from "../../widgets/common/kuvo_dialog.tsx";
import { PageFrame } from "../../widgets/common/page_frame.tsx";

/** Gives the list to whoever takes it, unless there is none. */
async function hand(take: (text: string, count: number) => Promise<unknown>) {
  const targets = the("TargetsProvider");
  await targets.loaded;
  const { length } = targets.targets;
  if (length === 0) showToast({ text: "No targets to export!", color: toastColors.red });
  else await take(targets.exportTargets(), length);
}

async function share(text: string, count: number) {
  const { hand } = platform();
  if ((await hand.shareText(text)) !== "unavailable") return;
  // Most browsers at the desk can't share.
  if (await hand.saveFile("zendra_kuvo_targets.txt", text, "text/plain"))
    showToast({ text: `${count} targets saved to a file!`, color: toastColors.green });
}

async function copy(text: string, count: number) {
  await platform().hand.copy(text);
  showToast({ text: `${count} targets copied to clipboard!`, color: toastColors.green });
}

/** How it went, in words. It goes on when the page is left. */
async function load(backup: TargetBackup[], replacesAll: boolean): Promise<string> {
  const total = backup.length;
  const newcomers = backup.flatMap(({ id, notes, notesColor }) =>
    id === null ? [] : [{ id, notes: notes ?? "", notesColor }],
  );
  const run = await the("TargetsProvider").importTargets(newcomers, replacesAll);
  if (run instanceof ApiError) return `Nothing was imported, your list is as it was: ${run.zendraErrorDetails}`;
  const { updated, isStopped } = run;
  if (isStopped) {
    const kept = replacesAll && the("TargetsProvider").targets.length > 0 ? " Nobody was removed from your list." : "";
    return `Stopped after ${updated} of ${total} targets.${kept}`;
  }
  if (updated === 0)
    return `Import of all ${total} targets failed! Probably repeated or incorrect IDs? Your list is as it was.`;
  const suffix = replacesAll ? "" : " to the existing list";
  const failed = total - updated;
  return failed === 0
    ? `Imported ${updated} new targets${suffix}!`
    : `Imported ${updated} new targets${suffix}, but ${failed} targets failed! Probably repeated or incorrect IDs?`;
}

/** The target list as a text to keep, and back from it. */
const TargetsBackupPage = observer(() => {
  const { importing } = the("TargetsProvider");
  const [text, setText] = useState("");
  const [fault, setFault] = useState("");
  const [outcome, setOutcome] = useState("");
  const [found, setFound] = useState<TargetBackup[]>([]);
  /** Also while the game hasn't answered yet: another text would wait for this one's import and take it for its own. */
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
    const backup = readBackup(text);
    if (backup.length > 0) setFound(backup);
    else showToast({ text: "No targets to import! Is the file structure correct?", color: toastColors.red });
  };
  const begin = (replacesAll: boolean) => () => {
    setFound([]);
    setOutcome("");
    setIsBusy(true);
    unawaited(async () => {
      const outcome = await load(found, replacesAll).finally(() => setIsBusy(false));
      setOutcome(outcome);
      if (!isHere.current) showToast({ text: outcome, seconds: 5 });
    }, "import targets");
  };
  return (
    <PageFrame title="Import & Export">
      <div className="k-form">
        <FormSection title="How to export targets">
          <p>
            In order to export & backup your targets, you can either copy/paste to a text file manually, or share and
            save it at your desired location. In any case, please keep the text original structure.
          </p>
          <div className="t-two">
            <Button
              variant="outlined"
              startIcon={<Icon path={mdiShareVariant} />}
              onClick={() => unawaited(hand(share), "share targets")}
            >
              Export
            </Button>
            <Button
              variant="outlined"
              startIcon={<Icon path={mdiContentCopy} />}
              onClick={() => unawaited(hand(copy), "copy targets")}
            >
              Clipboard
            </Button>
          </div>
        </FormSection>
        <hr />
        <FormSection title="How to import targets">
          <p>
            In order to import targets, please paste here the string that you exported in the past. You can make changes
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
            }}
            slotProps={{ htmlInput: { "aria-label": "Exported data", spellCheck: false, "data-unsent": true } }}
          />
          {importing && (
            <FillBar part={importing.updated / importing.total} color="#81C784" size="l" label="Import">
              {importing.updated}/{importing.total}
            </FillBar>
          )}
          {outcome && (
            <p role="status">
              <b>{outcome}</b>
            </p>
          )}
          <div className="t-two">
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
            {found.length} new targets were found, you can either add them to your current list, or replace everything
            (you'll lose your current targets!).
          </p>
          <p style={{ marginTop: 12 }}>Choose wisely.</p>
        </KuvoDialog>
      )}
    </PageFrame>
  );
});
export default TargetsBackupPage;
