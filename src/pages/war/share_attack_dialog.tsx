/*
 * Builds a short text about an attack target and lets the user copy it or send it to the faction
 * chat. Each optional detail is formatted into one line, or into an empty string when nothing is
 * known, and the non-empty lines feed both the switches and the message. The choice of lines is
 * kept in the settings, so it carries over to the next target. FFScouter stats load while the
 * dialog is open, and their line appears once they arrive.
 */
import { mdiContentCopy, mdiForum } from "@mdi/js";
import Button from "@mui/material/Button";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import type { Pages } from "../../config/pages.ts";
import { find, the } from "../../config/registry.ts";
import type { FFScouterPlayerStats } from "../../models/ffscouter/player_stats.ts";
import { getSpiedTotal } from "../../providers/strength/strength.ts";
import { copyText } from "../../services/copy_text.ts";
import { getAttackUrl } from "../../services/open_link.ts";
import { clock } from "../../utils/clock.ts";
import { formatBigNumbers, formatCountWithUnit } from "../../utils/numbers.ts";
import { showToast, toastPalette } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { SwitchRow } from "../../widgets/common/form.tsx";
import { Icon } from "../../widgets/common/icon.tsx";
import { KuvoDialog } from "../../widgets/common/kuvo_dialog.tsx";
import { usePageHandle } from "../../widgets/common/page_handle.ts";
import { LoadingSkeleton } from "../../widgets/common/status_messages.tsx";
import { FFScouterStatsState } from "../../widgets/ffscouter/ffscouter_stats_state.ts";

/** Optional details in the shared text, as named in the stored setting. */
type OptionalDetailName = "estimates" | "spies" | "ffscouter";

/** Formats the age of data from epoch seconds, e.g. " (12 days ago)". Returns "" if the time is unknown. */
function formatDataAge(epochSeconds: number | null): string {
  // Zero counts as unknown too, not just null.
  if (!epochSeconds) return "";
  // The lower limit of 0 keeps a time slightly ahead of the local clock from giving a negative
  // age.
  const days = Math.max(0, Math.floor((clock.getEpochSeconds() - epochSeconds) / 86_400));
  // Months are blocks of 30 days, rounded down, and start at day 31: an age of 30 days is still
  // given in days, while 31 to 59 days give 1 month.
  return ` (${days > 30 ? formatCountWithUnit(Math.floor(days / 30), "month") : formatCountWithUnit(days, "day")} ago)`;
}

/**
 * Returns an empty string if the spies controller isn't registered, no spy is found or the total
 * isn't positive, which hides both the switch and the line.
 */
function formatSpiedTotal(playerId: number, name: string): string {
  const spy = find("SpiesController")?.findSpy(String(playerId), name);
  const spiedTotal = spy ? getSpiedTotal(spy) : 0;
  // The non-null assertion holds because the total stays 0 without a spy.
  return spiedTotal > 0 ? `Spied: ${formatBigNumbers(spiedTotal)}${formatDataAge(spy!.updatedAt)}` : "";
}

/**
 * Joins whichever of the two values exist, e.g. "BS Est 2.4B, FF 3.10", and returns an empty
 * string if neither does.
 */
function formatFFScouterStats({ bsEstimate, fairFight, lastUpdated }: FFScouterPlayerStats): string {
  // An estimate of 0 is dropped like null, but a fair fight of 0 is kept, since only null means
  // unknown there.
  const statTexts = [
    ...(bsEstimate ? [`BS Est ${formatBigNumbers(bsEstimate)}`] : []),
    ...(fairFight === null ? [] : [`FF ${fairFight.toFixed(2)}`]),
  ];
  return statTexts.length > 0 ? `FFScouter: ${statTexts.join(", ")}${formatDataAge(lastUpdated)}` : "";
}

/** Shares an attack target as text, with a link to the attack page. */
const ShareAttackDialog = observer(({ targetId, targetName, estimate }: Pages["ShareAttackDialog"]) => {
  const { close } = usePageHandle();
  const settings = the("SettingsProvider");
  // The initializer creates one loader per mounted dialog. Its state is read again on each render,
  // so the observer can follow the change from loading to stats or error.
  const [{ statsOrLoadState }] = useState(() => new FFScouterStatsState(targetId));
  // The order here is the order of the switches and of the lines in the message, whatever order
  // the options are stored in.
  const optionalLines: readonly (readonly [OptionalDetailName, string])[] = [
    ["estimates", estimate === "" || estimate === "unk" ? "" : `Estimated: ${estimate}`],
    ["spies", formatSpiedTotal(targetId, targetName)],
    ["ffscouter", statsOrLoadState.is === "stats" ? formatFFScouterStats(statsOrLoadState.stats) : ""],
  ];
  const availableLines = optionalLines.filter(([, text]) => text !== "");
  const { shareAttackOptions } = settings;
  // Removes the option before adding it again, so switching it on twice can't store a duplicate.
  const setOption = (shareOption: OptionalDetailName, on: boolean) => {
    settings.shareOptions([
      ...shareAttackOptions.filter((other) => other !== shareOption),
      ...(on ? [shareOption] : []),
    ]);
  };
  // Uses only chosen lines that are also available, so a stored option without data adds nothing.
  // The target and URL lines are always present, and the text ends with a line break.
  const createMessage = () => {
    const targetLine = `Target: ${targetName} [${targetId}]`;
    const chosenLines = availableLines
      .filter(([shareOption]) => shareAttackOptions.includes(shareOption))
      .map(([, text]) => text);
    const urlLine = `URL: ${getAttackUrl(targetId)}`;
    return `${[targetLine, ...chosenLines, urlLine].join("\n")}\n`;
  };
  // Closes the dialog only if copying succeeded; otherwise it stays open so that the user can try
  // again.
  const copyMessage = async () => {
    if (await copyText(createMessage(), { text: "Copied to the clipboard!", color: toastPalette.green })) close();
  };
  const { factionId } = the("UserController");
  const factionChat = find("SendbirdController");
  // Closes the dialog before sending, so the toast is the sign of success. The non-null assertion
  // relies on the button being rendered only when the chat controller exists and is configured.
  const sendToFactionChat = async () => {
    close();
    if (await factionChat!.sendMessage(`faction-${factionId}`, createMessage())) {
      showToast({ text: "Sent to your faction's chat!", color: toastPalette.green });
    }
  };
  // The warning that no stats exist waits until loading has ended, since an FFScouter line may
  // still arrive. An empty estimate means not yet calculated and gets its own hint, while "unk"
  // just leaves out the line.
  return (
    <KuvoDialog
      title="Share attack details"
      onClose={close}
      actions={
        <>
          <Button onClick={() => close()}>Cancel</Button>
          <Button
            variant="contained"
            startIcon={<Icon path={mdiContentCopy} />}
            onClick={() => unawaited(copyMessage, "copy")}
          >
            Copy
          </Button>
          {factionChat?.isConfigured && factionId !== 0 && (
            <Button
              variant="contained"
              startIcon={<Icon path={mdiForum} />}
              onClick={() => unawaited(sendToFactionChat, "chat")}
            >
              Faction chat
            </Button>
          )}
        </>
      }
    >
      {availableLines.length > 0 && <p className="k-help">Select what to include in the message:</p>}
      <p>
        Target: {targetName} [{targetId}]
      </p>
      {availableLines.map(([shareOption, text]) => (
        <SwitchRow
          key={shareOption}
          label={text}
          value={shareAttackOptions.includes(shareOption)}
          onChange={(on) => setOption(shareOption, on)}
        />
      ))}
      {statsOrLoadState.is === "loading" && <LoadingSkeleton rows={1} />}
      {statsOrLoadState.is === "error" && (
        <p className="k-t12 k-red">FFScouter details could not be retrieved: {statsOrLoadState.message}</p>
      )}
      {availableLines.length === 0 && statsOrLoadState.is !== "loading" && (
        <p className="k-t12 k-red">
          There's no estimated stats, nor spied stats, nor FFScouter stats available. You will only be able to share the
          player name, ID and attack URL.
        </p>
      )}
      {estimate === "" && availableLines.length > 0 && (
        <p className="k-t12 k-orange">
          Estimated stats not yet calculated. Perform a full update on this target to obtain them.
        </p>
      )}
      <p style={{ marginTop: 8 }}>+ Attack URL</p>
    </KuvoDialog>
  );
});
export default ShareAttackDialog;
