/*
 * Draws the small parts that a player card is put together from. Facts about the shown player come
 * in as props; the parts that compare them with the user or look up a note ask a controller
 * through `the` and are wrapped in `observer`, so that they redraw when its observable state
 * changes. Ages of readings are worked out against a running clock, while the last action is text
 * from the reading and stands still until the next one.
 */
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
import type { ReactNode } from "react";
import { the } from "../../config/registry.ts";
import type { Job, LastAction, SavedFaction, Status } from "../../models/profile/shared_blocks.ts";
import { noteColorOf } from "../../providers/notes/player_note.ts";
import { lostTo } from "../../services/places.ts";
import { HtmlParser } from "../../utils/html_parser.ts";
import { counted } from "../../utils/numbers.ts";
import { showToast, toastColors } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { Icon } from "../common/icon.tsx";
import { IconButton } from "../common/icon_button.tsx";
import { useLongPress } from "../common/use_long_press.ts";
import { useOnClock } from "../common/use_now.ts";

interface AttackNameProps {
  name: string;
  state: string | null | undefined;
  /**
   * Called only while `lostTo` finds nothing against the state; a tap passes `chainShort`, a long
   * press `chainLong`.
   */
  onAttack(tap: "chainShort" | "chainLong"): void;
}

/** The name, which begins the attack. */
export function AttackName({ name, state, onAttack }: AttackNameProps) {
  const lost = lostTo(state);
  // Tap and long press both come through here, so neither gets past the check: for a lost player a
  // toast replaces the attack.
  const attack = (tap: "chainShort" | "chainLong") =>
    lost
      ? showToast({ text: `This player is ${lost} and cannot be attacked!`, color: toastColors.red, seconds: 5 })
      : onAttack(tap);
  const hold = useLongPress(() => attack("chainLong"));
  // Three cases: a gravestone for "fallen", a gavel for anything else that `lostTo` finds, the
  // target for who can be attacked.
  const icon = lost === "fallen" ? mdiGraveStone : lost ? mdiGavel : mdiTargetAccount;
  return (
    <button type="button" className="k-tap pc-name" onClick={() => attack("chainShort")} {...hold}>
      <Icon path={icon} className="k-red" label="Attack" />
      <span className="k-cut">{name}</span>
    </button>
  );
}

interface FactionMarkProps {
  name: string;
  faction: Pick<SavedFaction, "factionId" | "factionName" | "position">;
}

/** Who has a price on their head; a tap says how much. */
export function BountyMark({ bounty }: { bounty: string | null | undefined }) {
  if (!bounty) return null;
  const text = HtmlParser.fix(bounty);
  const tell = () => showToast({ text, color: toastColors.blue });
  return <IconButton small path={mdiBullseyeArrow} label={text} className="k-orange" onTap={tell} />;
}

/** Lit for the player's own faction; a tap says which it is. */
export const FactionMark = observer(({ name, faction }: FactionMarkProps) => {
  const { factionId, factionName, position } = faction;
  const isOwn = factionId === the("UserController").factionId;
  const role = position ? ` as ${position}` : "";
  // A missing faction name is handled differently in each case: for the own faction the brackets
  // are dropped, for another one its id takes the place of the name.
  const text = isOwn
    ? `${name} belongs to your same faction${factionName ? ` (${factionName})` : ""}${role}`
    : `${name} belongs to faction ${factionName || factionId}${role}`;
  const tell = () =>
    showToast({ text: HtmlParser.fix(text), color: isOwn ? toastColors.green : toastColors.grey, seconds: 5 });
  return (
    <button type="button" className="k-tap k-ib" aria-label={`Faction of ${name}`} onClick={tell}>
      <span className={`pc-faction ${isOwn ? "pc-own" : ""}`}>
        <Icon path={mdiAccountGroup} size="s" />
      </span>
    </button>
  );
});

/** Only for who works in the player's own company; a tap says as what. */
export const CompanyMark = observer(({ name, job }: { name: string; job: Job | null }) => {
  // The first check also keeps out a missing or 0 company, which could otherwise equal the user's
  // own when they have none.
  if (!job?.companyId || job.companyId !== the("UserController").companyId) return null;
  const text = HtmlParser.fix(`${name} belongs to your same company (${job.companyName}) as ${job.job}`);
  return (
    <button
      type="button"
      className="k-tap k-ib"
      aria-label={`Company of ${name}`}
      onClick={() => showToast({ text, color: toastColors.green, seconds: 5 })}
    >
      <span className="pc-faction pc-colleague">
        <Icon path={mdiBriefcase} size="s" />
      </span>
    </button>
  );
});

const stateColors: Record<string, string> = { red: "#F44336", green: "#4CAF50", blue: "#2196F3" };

/** "Hospital", "Traveling", with the game's colour for it, which its lists don't tell. */
export function StateMark({ status }: { status: Status | null }) {
  // A missing status or a colour that isn't in the table gives undefined, and the state then
  // stands without a dot.
  const color = stateColors[status?.color ?? ""];
  return status?.state ? (
    <span className="k-line pc-state">
      {status.state}
      {color && <i className="k-dot" style={{ background: color }} />}
    </span>
  ) : null;
}

interface FactionNameProps {
  name: string;
  /** As the game writes it, with its entities. */
  factionName: string;
  position: string | null;
  /**
   * Becomes `data-leads`; when it is undefined, React leaves the attribute out, so styles can tell
   * leaders from the rest.
   */
  leads?: "leader" | "coLeader";
}

/** Who leads the faction stands in a whole frame; a tap says what somebody is in it. */
export function FactionName({ name, factionName, position, leads }: FactionNameProps) {
  const text = HtmlParser.fix(factionName);
  const role = position ? ` as ${HtmlParser.fix(position)}` : "";
  const tell = () =>
    showToast({ text: `${name} belongs to faction ${text}${role}`, color: toastColors.grey, seconds: 5 });
  return (
    <button type="button" className="k-tap k-hit pc-faction-name" data-leads={leads} onClick={tell}>
      <span className="k-cut">{text}</span>
    </button>
  );
}

interface RefreshButtonProps {
  name: string;
  isRunning: boolean;
  onTap(): void;
}

/**
 * Disabled while a refresh runs, so that a second tap can't start another; icon and label change
 * together.
 */
export const RefreshButton = ({ name, isRunning, onTap }: RefreshButtonProps) => (
  <IconButton
    path={isRunning ? mdiLoading : mdiRefresh}
    label={isRunning ? `Refreshing ${name}` : `Refresh ${name}`}
    className={isRunning ? "pc-busy" : ""}
    disabled={isRunning}
    onTap={onTap}
  />
);

interface RespectProps {
  respectGain: number;
  fairFight: number;
  userWonOrDefended: boolean;
}

/** What an attack is worth, by the last one. */
export function RespectLine({ respectGain, fairFight, userWonOrDefended }: RespectProps) {
  // 0 has to be caught first: it is a result of its own and leaves fair fight out. Below, -1 means
  // unknown and is drawn as "unk", for each of the two figures by itself.
  if (respectGain === 0) return <span>R: {userWonOrDefended ? <b>0 (def)</b> : <b className="k-red">Lost</b>}</span>;
  return (
    <span style={{ whiteSpace: "nowrap" }}>
      R: {respectGain === -1 ? "unk" : <b>{respectGain.toFixed(2)}</b>} / FF:{" "}
      {fairFight === -1 ? "unk" : <FairFight value={fairFight} text={fairFight.toFixed(2)} />}
    </span>
  );
}

/**
 * The colour goes by the exact value, not by the text: 2.796 is written 2.80 but is still orange,
 * since green begins at 2.8. Orange begins at 2.2.
 */
export const FairFight = ({ value, text }: { value: number; text: string }) => (
  <b className={value < 2.2 ? "k-red" : value < 2.8 ? "k-orange" : "k-green"}>{text}</b>
);

const presence: Record<string, [icon: string, color: string]> = {
  Online: [mdiCircle, "k-green"],
  Idle: [mdiAdjust, "k-orange"],
};

/** Whether somebody is online, and what there is to say of it. */
export function PresenceMark({ status, children }: { status: string; children: ReactNode }) {
  const [icon, color] = presence[status] ?? [mdiMinusCircle, "k-quiet"];
  return (
    <span className={`pc-small ${color}`}>
      <Icon path={icon} label={status} />
      {children}
    </span>
  );
}

/** "5 m" of "5 minutes ago" */
const briefly = (age: string) => age.replace(/ (\w)\w* ago$/, " $1");

interface LastActionProps {
  lastAction: LastAction | null;
  isBrief?: boolean;
  /** "Action:" */
  label?: string;
}

/** When somebody last did anything, as of the last reading. Briefly, who is online has only their sign. */
export function LastActionMark({ lastAction, isBrief, label }: LastActionProps) {
  if (!lastAction) return null;
  const { status } = lastAction;
  const relative = lastAction.relative ?? "";
  // Only the long form uses this: "5 minutes ago" becomes "5 minutes". The brief form hands the
  // untouched text to `briefly`, or for Online yields `false`, which React draws as nothing.
  const age = relative === "0 minutes ago" ? "now" : relative.replaceAll(" ago", "");
  return (
    <PresenceMark status={status ?? ""}>
      {label} {isBrief ? status !== "Online" && briefly(relative) : age}
    </PresenceMark>
  );
}

const oldMinutes = 120;

/** "now", "5 minutes ago", "2 hours ago" */
function ageText(minutes: number): string {
  // Also catches a negative age, when the reading's time is ahead of this clock.
  if (minutes < 1) return "now";
  if (minutes < 60) return `${counted(minutes, "minute")} ago`;
  // Rounded down at both steps: 119 minutes are 1 hour, 1439 are 23 hours, 1440 are 24 hours and
  // so 1 day.
  const hours = Math.floor(minutes / 60);
  return `${hours < 24 ? counted(hours, "hour") : counted(Math.floor(hours / 24), "day")} ago`;
}

/**
 * Whole minutes from milliseconds: 119,999 are still 1. It calls a hook, so components have to
 * call it unconditionally on every render.
 */
const useMinutesSince = (at: Date) => useOnClock((now) => Math.floor((now - at.getTime()) / 60_000));

/** How old the card's figures are, where they may well be. */
export const PlainAge = ({ at }: { at: Date }) => (
  <span className="pc-small k-quiet" title="When this was read">
    {ageText(useMinutesSince(at))}
  </span>
);

/** How old the card's figures are. */
export function ReadingAge({ at, isBrief }: { at: Date; isBrief?: boolean }) {
  const minutes = useMinutesSince(at);
  // Exactly 120 minutes still count as fresh; from 121 on the age turns orange and italic.
  const isOld = minutes > oldMinutes;
  const age = isBrief ? briefly(ageText(minutes)) : ageText(minutes);
  return (
    <span className={`pc-small ${isOld ? "k-orange" : "k-quiet"}`} title="When this was read">
      <Icon path={mdiRefresh} label="Updated" />
      {isOld ? <i>{age}</i> : age}
    </span>
  );
}

/** What the player noted; a tap changes it. */
export const NoteLine = observer(({ playerId, name }: { playerId: number; name: string }) => {
  // Without a saved note both are empty strings, so the line is still there to tap and add one.
  const { note = "", color = "" } = the("PlayerNotesController").getNoteForPlayer(String(playerId)) ?? {};
  // Only a colour that `noteColorOf` accepts becomes a class name; otherwise icon and text get no
  // tone.
  const tone = noteColorOf(color) ? `k-${color}` : "";
  // The id goes as a string, the form in which notes are looked up. The dialog's answer isn't used
  // here; what this line shows is read from the controller.
  const edit = () =>
    unawaited(the("Navigation").ask("PlayerNotesDialog", { playerId: String(playerId), playerName: name }), "note");
  return (
    <button
      type="button"
      className="k-tap pc-row pc-last k-grow"
      aria-label={`Notes on ${name}: ${note}`}
      onClick={edit}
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
