import { showDialog } from "../../providers/navigation.ts";
import "./notes.css";
import {
  mdiAccount,
  mdiAccountArrowRight,
  mdiArrowDown,
  mdiArrowUp,
  mdiClockOutline,
  mdiDelete,
  mdiMagnify,
  mdiNoteTextOutline,
  mdiPalette,
} from "@mdi/js";
import Button from "@mui/material/Button";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import { Virtuoso } from "react-virtuoso";
import { the } from "../../config/registry.ts";
import { getNoteCssColors, getPlayerDisplayName, type PlayerNote } from "../../providers/notes/player_note.ts";
import { getGameUrl, openLink } from "../../services/open_link.ts";
import { getTimeParts } from "../../services/time_formatter.ts";
import { showToast } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { Icon } from "../common/icon.tsx";
import { IconButton } from "../common/icon_button.tsx";
import { ListDialog } from "../common/list_dialog.tsx";
import { usePageHandle } from "../common/page_handle.ts";
import { SearchField } from "../common/search_field.tsx";
import { EmptyMessage } from "../common/status_messages.tsx";
import { CardMenuForMouse, SwipeCard } from "../common/swipe_card.tsx";
import { StatsLine } from "../stats/stats_line.tsx";
import { type NoteSortCriterion, NotesListState } from "./notes_list_state.ts";

const sortLabelsAndIcons: Record<NoteSortCriterion, [text: string, icon: string]> = {
  name: ["Name", mdiAccount],
  date: ["Date", mdiClockOutline],
  color: ["Color", mdiPalette],
};

/** Lists all notes that the user has written about players. */
const PlayerNotesListDialog = observer(() => {
  const { close } = usePageHandle();
  const [listState] = useState(() => new NotesListState());
  const { sortedNotesOfMatchingPlayers, query, sortCriterion, isAscending } = listState;
  return (
    <ListDialog title="Player Notes" onClose={() => close()} actions={<Button onClick={() => close()}>Close</Button>}>
      <SearchField placeholder="Search by name or ID..." value={query} onChange={listState.setQuery} />
      <div className="n-sorts">
        {Object.entries(sortLabelsAndIcons).map(([name, [text, icon]]) => (
          <button
            key={name}
            type="button"
            className="k-tap"
            aria-pressed={sortCriterion === name}
            onClick={() => listState.sortOrReverseAndSave(name as NoteSortCriterion)}
          >
            <Icon path={icon} size="s" />
            {text}
            {sortCriterion === name && (
              <Icon
                path={isAscending ? mdiArrowUp : mdiArrowDown}
                size="s"
                accessibleName={isAscending ? "ascending" : "descending"}
              />
            )}
          </button>
        ))}
      </div>
      <div className="k-grow">
        {sortedNotesOfMatchingPlayers.length === 0 ? (
          <EmptyMessage
            icon={query === "" ? mdiNoteTextOutline : mdiMagnify}
            text={query === "" ? "No notes available" : "No notes found"}
          />
        ) : (
          <Virtuoso
            data={sortedNotesOfMatchingPlayers}
            computeItemKey={(_, note) => note.playerId}
            itemContent={(_, note) => <NoteCard note={note} close={close} />}
          />
        )}
      </div>
    </ListDialog>
  );
});
export default PlayerNotesListDialog;

function formatNoteDate(date: Date): string {
  const { day, month } = getTimeParts(date, "localTime");
  return `${day} ${month} ${String(date.getFullYear()).slice(2)}`;
}

function removeNoteWithUndo(note: PlayerNote) {
  const notes = the("PlayerNotesController");
  unawaited(notes.removePlayerNote(note.playerId), "remove note");
  const undoRemoval = () => unawaited(notes.restoreNote(note), "bring note back");
  showToast({ text: "Note deleted", seconds: 6, action: { text: "Undo", run: undoRemoval } });
}

function NoteCard({ note, close }: { note: PlayerNote; close(): void }) {
  const { playerId, playerName, note: text, color, updatedAt } = note;
  const editNote = () => showDialog("PlayerNotesDialog", { playerId, playerName });
  const openProfile = () => {
    openLink(getGameUrl(`profiles.php?XID=${playerId}`));
    close();
  };
  const cardActions = [{ icon: mdiDelete, label: "Delete", color: "#C62828", run: () => removeNoteWithUndo(note) }];
  return (
    <div className="n-slot">
      <SwipeCard name={getPlayerDisplayName(note)} endActions={cardActions}>
        <section className="k-card n-card">
          <button type="button" className="k-tap" onClick={editNote}>
            <span className="k-line">
              <i className="k-dot" style={{ background: getNoteCssColors(color)?.fill ?? "#9E9E9E" }} />
              <b className="k-cut">{getPlayerDisplayName(note)}</b>
              <span className="k-t12 k-quiet">[{playerId}]</span>
              <span className="k-t12 k-quiet k-end">{formatNoteDate(updatedAt)}</span>
            </span>
            <span className="k-clamp n-text">{text || <i className="k-quiet">blank</i>}</span>
          </button>
          <p className="k-line">
            <StatsLine player={{ playerId: Number(playerId), playerName }} />
            <span className="k-line k-end" style={{ gap: 0 }}>
              <CardMenuForMouse name={getPlayerDisplayName(note)} actions={cardActions} />
              <IconButton icon={mdiAccountArrowRight} label="Open profile" onTap={openProfile} />
            </span>
          </p>
        </section>
      </SwipeCard>
    </div>
  );
}
