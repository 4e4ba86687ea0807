import { mdiContentCopy, mdiForum } from "@mdi/js";
import Button from "@mui/material/Button";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import type { Pages } from "../../config/pages.ts";
import { find, the } from "../../config/registry.ts";
import type { FFScouterPlayerStats } from "../../models/ffscouter/player_stats.ts";
import { getSpiedTotal } from "../../providers/strength/strength.ts";
import { copyText } from "../../services/copy_text.ts";
import { attackUrl } from "../../services/open_link.ts";
import { clock } from "../../utils/clock.ts";
import { formatBigNumbers, formatCount } from "../../utils/numbers.ts";
import { showToast, toastColors } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { SwitchRow } from "../../widgets/common/form.tsx";
import { Icon } from "../../widgets/common/icon.tsx";
import { KuvoDialog } from "../../widgets/common/kuvo_dialog.tsx";
import { useOpenPage } from "../../widgets/common/open_page.ts";
import { Skeleton } from "../../widgets/common/states.tsx";
import { FFScouterStatsState } from "../../widgets/ffscouter/ffscouter_stats_state.ts";

/** What the player may tell beside the name, by what it is stored as. */
type Told = "estimates" | "spies" | "ffscouter";

/** " (12 days ago)" */
function since(seconds: number | null): string {
  if (!seconds) return "";
  const days = Math.max(0, Math.floor((clock.seconds() - seconds) / 86_400));
  return ` (${days > 30 ? formatCount(Math.floor(days / 30), "month") : formatCount(days, "day")} ago)`;
}

function spiedText(playerId: number, name: string): string {
  const spy = find("SpiesController")?.find(String(playerId), name);
  const total = spy ? getSpiedTotal(spy) : 0;
  return total > 0 ? `Spied: ${formatBigNumbers(total)}${since(spy!.updatedAt)}` : "";
}

function scoreText({ bsEstimate, fairFight, lastUpdated }: FFScouterPlayerStats): string {
  const parts = [
    ...(bsEstimate ? [`BS Est ${formatBigNumbers(bsEstimate)}`] : []),
    ...(fairFight === null ? [] : [`FF ${fairFight.toFixed(2)}`]),
  ];
  return parts.length > 0 ? `FFScouter: ${parts.join(", ")}${since(lastUpdated)}` : "";
}

/** Puts whom to attack into a short text for others. */
const ShareAttackDialog = observer(({ playerId, name, estimate }: Pages["ShareAttackDialog"]) => {
  const { close } = useOpenPage();
  const settings = the("SettingsProvider");
  const [{ outcome }] = useState(() => new FFScouterStatsState(playerId));
  const lines: readonly (readonly [Told, string])[] = [
    ["estimates", estimate === "" || estimate === "unk" ? "" : `Estimated: ${estimate}`],
    ["spies", spiedText(playerId, name)],
    ["ffscouter", outcome.is === "stats" ? scoreText(outcome.stats) : ""],
  ];
  const known = lines.filter(([, text]) => text !== "");
  const { shareAttackOptions: told } = settings;
  const tick = (one: Told, on: boolean) => {
    settings.shareOptions([...told.filter((other) => other !== one), ...(on ? [one] : [])]);
  };
  const message = () => {
    const target = `Target: ${name} [${playerId}]`;
    const chosen = known.filter(([one]) => told.includes(one)).map(([, text]) => text);
    const url = `URL: ${attackUrl(playerId)}`;
    return `${[target, ...chosen, url].join("\n")}\n`;
  };
  const copy = async () => {
    if (await copyText(message(), { text: "Copied to the clipboard!", color: toastColors.green })) close();
  };
  const { factionId } = the("UserController");
  const chat = find("SendbirdController");
  const tell = async () => {
    close();
    if (await chat!.sendMessage(`faction-${factionId}`, message())) {
      showToast({ text: "Sent to your faction's chat!", color: toastColors.green });
    }
  };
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
            onClick={() => unawaited(copy, "copy")}
          >
            Copy
          </Button>
          {chat?.isConfigured && factionId !== 0 && (
            <Button variant="contained" startIcon={<Icon path={mdiForum} />} onClick={() => unawaited(tell, "chat")}>
              Faction chat
            </Button>
          )}
        </>
      }
    >
      {known.length > 0 && <p className="k-help">Select what to include in the message:</p>}
      <p>
        Target: {name} [{playerId}]
      </p>
      {known.map(([one, text]) => (
        <SwitchRow key={one} label={text} value={told.includes(one)} onChange={(on) => tick(one, on)} />
      ))}
      {outcome.is === "loading" && <Skeleton rows={1} />}
      {outcome.is === "error" && (
        <p className="k-t12 k-red">FFScouter details could not be retrieved: {outcome.message}</p>
      )}
      {known.length === 0 && outcome.is !== "loading" && (
        <p className="k-t12 k-red">
          There's no estimated stats, nor spied stats, nor FFScouter stats available. You will only be able to share the
          player name, ID and attack URL.
        </p>
      )}
      {estimate === "" && known.length > 0 && (
        <p className="k-t12 k-orange">
          Estimated stats not yet calculated. Perform a full update on this target to obtain them.
        </p>
      )}
      <p style={{ marginTop: 8 }}>+ Attack URL</p>
    </KuvoDialog>
  );
});
export default ShareAttackDialog;
