import { mdiNoteEditOutline } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { the } from "../../config/registry.ts";
import { showDialog } from "../../providers/navigation.ts";
import { getNoteCssColors } from "../../providers/notes/player_note.ts";
import { Icon } from "../common/icon.tsx";

/** Shows the user's note about a player. A tap opens it for editing. */
export const ProfileCheckNotes = observer(({ playerId, name }: { playerId: number; name: string }) => {
  const id = String(playerId);
  const note = the("PlayerNotesController").getNoteForPlayer(id);
  const { notesWidgetEnabledProfile, notesWidgetEnabledProfileWhenEmpty } = the("SettingsProvider");
  if (!notesWidgetEnabledProfile || (!note && !notesWidgetEnabledProfileWhenEmpty)) return null;
  const editNote = () => showDialog("PlayerNotesDialog", { playerId: id, playerName: name });
  return (
    <button
      type="button"
      className={`k-tap ck-line ck-note ${getNoteCssColors(note?.color ?? "") ? `k-${note?.color}` : "k-quiet"}`}
      aria-label={`Notes on ${name}: ${note?.note ?? ""}`}
      onClick={editNote}
    >
      <Icon path={mdiNoteEditOutline} size="s" />
      <span className="k-clamp">{note?.note}</span>
    </button>
  );
});
