import {
  mdiAccountGroup,
  mdiAdjust,
  mdiBriefcase,
  mdiBullseyeArrow,
  mdiCircle,
  mdiGavel,
  mdiGraveStone,
  mdiLoading,
  mdiMinusCircle,
  mdiNoteEditOutline,
  mdiRefresh,
  mdiTargetAccount,
} from "@mdi/js";
import { observer } from "mobx-react-lite";
import { type ReactNode, useRef } from "react";
import { the } from "../../config/registry.ts";
import type { Job, LastAction, SavedPlayerFaction, Status } from "../../models/profile/shared_blocks.ts";
import { showDialog } from "../../providers/navigation.ts";
import { getNoteCssColors } from "../../providers/notes/player_note.ts";
import { getNeverAttackableReason } from "../../services/player_location.ts";
import { HtmlParser } from "../../utils/html_parser.ts";
import { expectCardToLeave } from "../../utils/moved_items.ts";
import { formatCountWithUnit } from "../../utils/numbers.ts";
import { showToast, toastPalette } from "../../utils/toasts.ts";
import { Icon } from "../common/icon.tsx";
import { IconButton } from "../common/icon_button.tsx";
import { useClockValue } from "../common/use_clock_value.ts";
import { useLongPress } from "../common/use_long_press.ts";

interface AttackPlayerProps {
  name: string;
  playerState: string | null | undefined;
  onAttack(tap: "chainShort" | "chainLong"): void;
}

/** Button with a player's name that starts an attack on them, or says why they can never be attacked. */
export function AttackPlayerButton({ name, playerState, onAttack }: AttackPlayerProps) {
  const button = useRef<HTMLButtonElement>(null);
  const unattackableReason = getNeverAttackableReason(playerState);
  const attackOrExplain = (tap: "chainShort" | "chainLong") => {
    if (unattackableReason) {
      const text = `This player is ${unattackableReason} and cannot be attacked!`;
      return void showToast({ text, color: toastPalette.red, seconds: 5 });
    }
    expectCardToLeave(button.current!);
    onAttack(tap);
  };
  const longPressHandlers = useLongPress(() => attackOrExplain("chainLong"));
  const icon = unattackableReason === "fallen" ? mdiGraveStone : unattackableReason ? mdiGavel : mdiTargetAccount;
  return (
    <button
      ref={button}
      type="button"
      className="k-tap pc-name"
      onClick={() => attackOrExplain("chainShort")}
      {...longPressHandlers}
    >
      <Icon path={icon} className="k-red" accessibleName="Attack" />
      <span className="k-cut">{name}</span>
    </button>
  );
}

interface FactionIconWithToastProps {
  playerName: string;
  faction: Pick<SavedPlayerFaction, "factionId" | "factionName" | "position">;
}

/** Icon for players with a bounty. A tap shows how much it is. */
export function BountyMark({ bounty }: { bounty: string | null | undefined }) {
  if (!bounty) return null;
  const text = HtmlParser.fix(bounty);
  const showAmount = () => showToast({ text, color: toastPalette.blue });
  return <IconButton isSmall icon={mdiBullseyeArrow} label={text} className="k-orange" onTap={showAmount} />;
}

/** Faction icon of a player, highlighted if it is the user's own faction. A tap shows the faction's name. */
export const FactionIconWithToast = observer(({ playerName, faction }: FactionIconWithToastProps) => {
  const { factionId, factionName, position } = faction;
  const isUserFaction = factionId === the("UserController").factionId;
  const role = position ? ` as ${position}` : "";
  const text = isUserFaction
    ? `${playerName} belongs to your same faction${factionName ? ` (${factionName})` : ""}${role}`
    : `${playerName} belongs to faction ${factionName || factionId}${role}`;
  const showFactionToast = () =>
    showToast({
      text: HtmlParser.fix(text),
      color: isUserFaction ? toastPalette.green : toastPalette.grey,
      seconds: 5,
    });
  return (
    <button type="button" className="k-tap k-ib" aria-label={`Faction of ${playerName}`} onClick={showFactionToast}>
      <span className={`pc-faction ${isUserFaction ? "pc-own" : ""}`}>
        <Icon path={mdiAccountGroup} size="s" />
      </span>
    </button>
  );
});

/** Icon for players who work in the user's own company. A tap shows their job. */
export const SameCompanyMark = observer(({ name, job }: { name: string; job: Job | null }) => {
  if (!job?.companyId || job.companyId !== the("UserController").companyId) return null;
  const text = HtmlParser.fix(`${name} belongs to your same company (${job.companyName}) as ${job.job}`);
  return (
    <button
      type="button"
      className="k-tap k-ib"
      aria-label={`Company of ${name}`}
      onClick={() => showToast({ text, color: toastPalette.green, seconds: 5 })}
    >
      <span className="pc-faction pc-colleague">
        <Icon path={mdiBriefcase} size="s" />
      </span>
    </button>
  );
});

const cssColorsByGameColor: Record<string, string> = { red: "#F44336", green: "#4CAF50", blue: "#2196F3" };

/**
 * A player's status, such as "Hospital" or "Traveling", with a dot in the game's colour for it. Some of the game's
 * lists have no colours; the dot is then missing.
 */
export function PlayerStatusLabel({ status }: { status: Status | null }) {
  const color = cssColorsByGameColor[status?.color ?? ""];
  return status?.state ? (
    <span className="k-line pc-state">
      {status.state}
      {color && <i className="k-dot" style={{ background: color }} />}
    </span>
  ) : null;
}

interface FactionNameWithToastProps {
  playerName: string;
  /** As sent by the game, with HTML entities. */
  factionName: string;
  position: string | null;
  leaderRole?: "leader" | "coLeader";
}

/**
 * Button with the name of a player's faction. Leaders and co-leaders have a solid frame. A tap shows the player's
 * position in the faction.
 */
export function FactionNameWithToast({ playerName, factionName, position, leaderRole }: FactionNameWithToastProps) {
  const text = HtmlParser.fix(factionName);
  const role = position ? ` as ${HtmlParser.fix(position)}` : "";
  const showFactionToast = () =>
    showToast({ text: `${playerName} belongs to faction ${text}${role}`, color: toastPalette.grey, seconds: 5 });
  return (
    <button type="button" className="k-tap k-hit pc-faction-name" data-leads={leaderRole} onClick={showFactionToast}>
      <span className="k-cut">{text}</span>
    </button>
  );
}

interface RefreshButtonProps {
  name: string;
  isRefreshing: boolean;
  onTap(): void;
}

export const RefreshButton = ({ name, isRefreshing, onTap }: RefreshButtonProps) => (
  <IconButton
    icon={isRefreshing ? mdiLoading : mdiRefresh}
    label={isRefreshing ? `Refreshing ${name}` : `Refresh ${name}`}
    className={isRefreshing ? "pc-busy" : ""}
    disabled={isRefreshing}
    onTap={onTap}
  />
);

interface LastRespectGainAndFairFightProps {
  respectGain: number;
  fairFight: number;
  userWonOrDefended: boolean;
}

/** Shows how much respect the last attack on a player brought, and its "fair fight" factor. -1 means unknown. */
export function LastRespectGainAndFairFight({
  respectGain,
  fairFight,
  userWonOrDefended,
}: LastRespectGainAndFairFightProps) {
  if (respectGain === 0) return <span>R: {userWonOrDefended ? <b>0 (def)</b> : <b className="k-red">Lost</b>}</span>;
  return (
    <span style={{ whiteSpace: "nowrap" }}>
      R: {respectGain === -1 ? "unk" : <b>{respectGain.toFixed(2)}</b>} / FF:{" "}
      {fairFight === -1 ? "unk" : <FairFightValue value={fairFight} text={fairFight.toFixed(2)} />}
    </span>
  );
}

export const FairFightValue = ({ value, text }: { value: number; text: string }) => (
  <b className={value < 2.2 ? "k-red" : value < 2.8 ? "k-orange" : "k-green"}>{text}</b>
);

const onlineAndIdleAppearances: Record<string, [icon: string, color: string]> = {
  Online: [mdiCircle, "k-green"],
  Idle: [mdiAdjust, "k-orange"],
};

/** Icon for a player's online status, followed by a text. */
export function OnlineStatusMark({ status, children }: { status: string; children: ReactNode }) {
  const [icon, color] = onlineAndIdleAppearances[status] ?? [mdiMinusCircle, "k-quiet"];
  return (
    <span className={`pc-small ${color}`}>
      <Icon path={icon} className={color} accessibleName={status} />
      {children}
    </span>
  );
}

/** Shortens "5 minutes ago" to "5 m". */
const shortenTimeAgo = (age: string) => age.replace(/ (\w)\w* ago$/, " $1");

interface LastActionProps {
  lastAction: LastAction | null;
  isBrief?: boolean;
  /** Text before the time, such as "Action:". */
  textBeforeAge?: string;
}

/**
 * Shows how long a player's last action was ago when their data was loaded. The brief form has no text for online
 * players.
 */
export function LastActionAgeAndStatus({ lastAction, isBrief, textBeforeAge }: LastActionProps) {
  if (!lastAction) return null;
  const { status } = lastAction;
  const relative = lastAction.relative ?? "";
  const age = relative === "0 minutes ago" ? "now" : relative.replaceAll(" ago", "");
  return (
    <OnlineStatusMark status={status ?? ""}>
      {textBeforeAge} {isBrief ? status !== "Online" && shortenTimeAgo(relative) : age}
    </OnlineStatusMark>
  );
}

const minStaleMinutes = 120;

/** Returns e.g. "now", "5 minutes ago" or "2 hours ago". */
function formatMinutesAsTimeAgo(minutes: number): string {
  if (minutes < 1) return "now";
  if (minutes < 60) return `${formatCountWithUnit(minutes, "minute")} ago`;
  const hours = Math.floor(minutes / 60);
  return `${hours < 24 ? formatCountWithUnit(hours, "hour") : formatCountWithUnit(Math.floor(hours / 24), "day")} ago`;
}

const useMinutesSince = (at: Date) => useClockValue((now) => Math.floor((now - at.getTime()) / 60_000));

/** Shows the age of a card's data in grey, for lists in which old data is normal. */
export const GreyDataAge = ({ at }: { at: Date }) => (
  <span className="pc-small k-quiet" title="When this was read">
    {formatMinutesAsTimeAgo(useMinutesSince(at))}
  </span>
);

/** Shows the age of a card's data, highlighted after two hours. */
export function DataAge({ at, isBrief }: { at: Date; isBrief?: boolean }) {
  const minutes = useMinutesSince(at);
  const isStale = minutes > minStaleMinutes;
  const age = isBrief ? shortenTimeAgo(formatMinutesAsTimeAgo(minutes)) : formatMinutesAsTimeAgo(minutes);
  return (
    <span className={`pc-small ${isStale ? "k-orange" : "k-quiet"}`} title="When this was read">
      <Icon path={mdiRefresh} accessibleName="Updated" />
      {isStale ? <i>{age}</i> : age}
    </span>
  );
}

/** Shows the user's note on a player. A tap opens the note for editing. */
export const NoteTextButton = observer(({ playerId, name }: { playerId: number; name: string }) => {
  const { note = "", color = "" } = the("PlayerNotesController").getNoteForPlayer(String(playerId)) ?? {};
  const tone = getNoteCssColors(color) ? `k-${color}` : "";
  const editNote = () => showDialog("PlayerNotesDialog", { playerId: String(playerId), playerName: name });
  return (
    <button
      type="button"
      className="k-tap pc-row pc-last k-grow"
      aria-label={`Notes on ${name}: ${note}`}
      onClick={editNote}
    >
      <span className={`k-hit ${tone}`}>
        <Icon path={mdiNoteEditOutline} />
      </span>
      <span className="k-cut">
        Notes: <span className={tone}>{note}</span>
      </span>
    </button>
  );
});
