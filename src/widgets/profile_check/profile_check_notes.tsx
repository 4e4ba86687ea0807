/*
 * Renders a one-line button from the note that the notes controller holds for a player, and leaves
 * the editing to the notes dialog.
 */
import { mdiNoteEditOutline } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { the } from "../../config/registry.ts";
import { showDialog } from "../../providers/navigation.ts";
import { getNoteCssColors } from "../../providers/notes/player_note.ts";
import { Icon } from "../common/icon.tsx";

interface Props {
  playerId: number;
  /** Null until loaded. */
  name: string | null;
}

/** Shows the user's note about a player, or only an icon if there is no text. A tap opens the note for editing. */
export const ProfileCheckNotes = observer(({ playerId, name }: Props) => {
  const id = String(playerId);
  const note = the("PlayerNotesController").getNoteForPlayer(id);
  // A missing note and a note without these fields both end up as empty strings here.
  const { note: text = "", color = "" } = note ?? {};
  const { notesWidgetEnabledProfile, notesWidgetEnabledProfileWhenEmpty } = the("SettingsProvider");
  // The second setting counts only if there is no note at all: a note with a colour but no text
  // still shows.
  if (!notesWidgetEnabledProfile || (!note && !notesWidgetEnabledProfileWhenEmpty)) return null;
  // Until the profile has loaded, the name stored with the note stands in.
  const playerName = name ?? note?.playerName ?? null;
  const editNote = () => showDialog("PlayerNotesDialog", { playerId: id, playerName });
  return (
    <button
      type="button"
      className={`k-tap ck-line ck-note ${getNoteCssColors(color) ? `k-${color}` : "k-quiet"}`}
      aria-label={`Notes on ${playerName ?? "this player"}: ${text}`}
      onClick={editNote}
    >
      <Icon path={mdiNoteEditOutline} size="s" />
      {text && <span className="k-clamp k-grow">{text}</span>}
    </button>
  );
});
