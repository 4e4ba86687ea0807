/*
 * Draws one search result as a card: name and attack button, faction and company marks, fair-fight
 * figures, ages, online status and the user's note. The card stores nothing itself. It reads the
 * target and the shared page state, and hands taps back to that state, which starts attacks and
 * refreshes. Ages are worked out from epoch seconds against a shared clock, so they move on
 * without new data. Rows and icons whose data is missing are left out or get a placeholder.
 */
import { mdiBriefcase, mdiCircle, mdiNoteOutline, mdiNoteText } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { the } from "../../config/registry.ts";
import type { FFScouterTarget } from "../../models/ffscouter/targets.ts";
import { showDialog } from "../../providers/navigation.ts";
import { getNoteCssColors, type PlayerNote } from "../../providers/notes/player_note.ts";
import { clock } from "../../utils/clock.ts";
import { HtmlParser } from "../../utils/html_parser.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { Icon } from "../../widgets/common/icon.tsx";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { useClockValue } from "../../widgets/common/use_clock_value.ts";
import { CardRow, PlayerCard } from "../../widgets/player_card/player_card.tsx";
import {
  AttackPlayerButton,
  FactionIconWithToast,
  OnlineStatusMark,
  RefreshButton,
} from "../../widgets/player_card/player_card_elements.tsx";
import { ProfileCheckAddButton } from "../../widgets/player_lists/profile_check_add_button.tsx";
import type { FFScouterPageState } from "./ffscouter_page_state.ts";
import {
  formatBattleScoreEstimate,
  formatStatusAge,
  formatTimeAgo,
  getFairFightTone,
  getStatusTextAndTone,
} from "./target_texts.ts";

interface Props {
  state: FFScouterPageState;
  target: FFScouterTarget;
}

/** Shows a player found by the FFScouter search. A tap anywhere on the card starts the attack. */
export const FoundTargetCard = observer(({ state, target }: Props) => {
  const { playerId, fairFight, lastAction, statusState, lastActionStatus } = target;
  // This fallback is for texts and for the buttons' names. The note button gets an empty name
  // instead, so that its label can fall back to the player ID.
  const name = target.name ?? "Unknown";
  const note = the("PlayerNotesController").getNoteForPlayer(String(playerId));
  // Without an ID there is no refresh to look up, so the result is undefined. The value "running"
  // also puts the refresh button into its busy state.
  const refreshResult = playerId === null ? undefined : state.targetRefresher.getStatus(playerId);
  // The status row needs just one of the two statuses, because it has a fallback for the other. A
  // fair fight of 2.5 is shown as 2.50, while null becomes a quiet N/A and skips the tone lookup,
  // which needs a number.
  return (
    <PlayerCard name={name} refreshResult={refreshResult}>
      <div className="f-card">
        <CardRow position="first">
          <span className="f-who">
            <AttackPlayerButton
              name={name}
              playerState={statusState}
              onAttack={(tap) => unawaited(state.startAttackSeriesAt(target, tap), "attack")}
            />
            <span className="k-t11 k-quiet">[{playerId}]</span>
          </span>
          <span className="pc-end pc-tight">
            <FactionIconAndSameCompanyMark target={target} name={name} />
            <span className="pc-level">Lv {target.level ?? "?"}</span>
            <RefreshButton
              name={name}
              isRefreshing={refreshResult === "running"}
              onTap={() => unawaited(state.refreshOneTargetStatus(target), "found target")}
            />
            <NoteButton note={note} playerId={String(playerId)} name={target.name ?? ""} />
            {playerId !== null && (
              <ProfileCheckAddButton
                isOnPlayerCard
                playerId={playerId}
                playerName={name}
                factionId={target.factionId}
              />
            )}
          </span>
        </CardRow>
        <CardRow>
          <span>
            BS: <b className="k-blue">{formatBattleScoreEstimate(target) ?? "N/A"}</b>
          </span>
          <span>
            FF:{" "}
            {fairFight === null ? (
              <b className="k-quiet">N/A</b>
            ) : (
              <b className={`k-${getFairFightTone(fairFight)}`}>{fairFight.toFixed(2)}</b>
            )}
          </span>
          {lastAction !== null && (
            <TimeSinceEvent eventSeconds={lastAction} format={formatTimeAgo} tooltip="Last action" />
          )}
        </CardRow>
        {(statusState ?? lastActionStatus) !== null && <StatusRow target={target} />}
        {note && <NoteRow note={note} />}
      </div>
    </PlayerCard>
  );
});

/** Marks factions, with the user's own in red, and members of the user's own company, as a warning before an attack. */
const FactionIconAndSameCompanyMark = observer(({ target, name }: { target: FFScouterTarget; name: string }) => {
  const { factionId, factionName, companyId, companyName } = target;
  const companyLabel = HtmlParser.fix(companyName ?? "Company");
  // A faction ID of 0 gets no icon even if a name is present. The Boolean test on the company ID
  // matters when neither player has a company: two empty values would be equal, and the card would
  // wrongly show a colleague.
  return (
    <>
      {factionName && factionId !== 0 && (
        <FactionIconWithToast playerName={name} faction={{ factionId, factionName, position: null }} />
      )}
      {Boolean(companyId) && companyId === the("UserController").companyId && (
        <span title={companyLabel}>
          <Icon path={mdiBriefcase} className="k-red" accessibleName={companyLabel} />
        </span>
      )}
    </>
  );
});

interface TimeSinceEventProps {
  /** Epoch seconds. */
  eventSeconds: number;
  /**
   * Gets whole seconds since the event, not a timestamp. The number is negative if the event lies
   * ahead of the clock.
   */
  format(elapsedSeconds: number): string;
  tooltip: string;
}

function TimeSinceEvent({ eventSeconds, format, tooltip }: TimeSinceEventProps) {
  // The clock gives milliseconds and the event is in seconds, hence the division. At
  // 1,700,000,090,500 ms, an event at 1,700,000,000 s gives format the value 90.
  const elapsedText = useClockValue((now) => format(Math.floor(now / 1000) - eventSeconds));
  return (
    <span className="pc-end k-t11 k-quiet" title={tooltip}>
      {elapsedText}
    </span>
  );
}

function StatusRow({ target }: { target: FFScouterTarget }) {
  // The result is dropped on purpose: the hook is called to tie this row to the clock, so that a
  // countdown in the text keeps moving. Without it, the line below would run just when something
  // else redraws the row.
  useClockValue((now) => getStatusTextAndTone(target, Math.floor(now / 1000))[0]);
  // Works out the pair again because the hook above deals with the text alone, and the tone is
  // needed too.
  const [text, tone] = getStatusTextAndTone(target, clock.getEpochSeconds());
  // The row also appears when just the state is known, so the online status may be null here.
  const presence = target.lastActionStatus ?? "Offline";
  return (
    <CardRow>
      <OnlineStatusMark status={presence}>{presence}</OnlineStatusMark>
      <b className={`k-line k-${tone} f-plight`}>
        <Icon path={mdiCircle} size="s" />
        <span className="k-cut">{text}</span>
      </b>
      {target.statusLastUpdated !== null && (
        <TimeSinceEvent eventSeconds={target.statusLastUpdated} format={formatStatusAge} tooltip="When this was read" />
      )}
    </CardRow>
  );
}

function NoteButton({ note, playerId, name }: { note: PlayerNote | undefined; playerId: string; name: string }) {
  const noteColor = getNoteCssColors(note?.color ?? "")?.text;
  // A note with a known colour uses that colour, a note without one uses the normal text colour,
  // and a player without a note leaves the colour to the button. The icon differs as well, so a
  // note can be recognised without its colour.
  return (
    <IconButton
      icon={note ? mdiNoteText : mdiNoteOutline}
      label={`Notes on ${name || playerId}`}
      color={noteColor ?? (note ? "var(--text)" : undefined)}
      onTap={() => showDialog("PlayerNotesDialog", { playerId, playerName: name })}
    />
  );
}

/**
 * The object and its text are both called note. The nested pattern unpacks the object, so inside
 * this function note is the text.
 */
function NoteRow({ note: { note, color } }: { note: PlayerNote }) {
  const dotColor = getNoteCssColors(color)?.fill;
  return (
    <CardRow>
      {dotColor && <i className="k-dot" style={{ background: dotColor }} />}
      <i className="k-quiet k-cut">{note}</i>
    </CardRow>
  );
}
