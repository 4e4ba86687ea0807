import { showDialog } from "../../providers/navigation.ts";
import "./notes.css";
import { mdiCheckBold } from "@mdi/js";
import Button from "@mui/material/Button";
import TextField from "@mui/material/TextField";
import { type CSSProperties, useState } from "react";
import type { Pages } from "../../config/pages.ts";
import { the } from "../../config/registry.ts";
import { cssColorsByNoteColor, type NoteColorCode, noColorCode } from "../../providers/notes/player_note.ts";
import { openDraft } from "../../services/drafts.ts";
import { showToast } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { Icon } from "../common/icon.tsx";
import { KuvoDialog } from "../common/kuvo_dialog.tsx";
import { createEnterHandler } from "../common/on_enter.ts";
import { usePageHandle } from "../common/page_handle.ts";

/** Edits the user's note about a player, and the note's colour. Saving an empty text deletes the note. */
export default function PlayerNotesDialog({ playerId, playerName }: Pages["PlayerNotesDialog"]) {
  const pageHandle = usePageHandle();
  const notes = the("PlayerNotesController");
  const [savedInput] = useState(() => {
    const { note = "", color = noColorCode } = notes.getNoteForPlayer(playerId) ?? {};
    return { text: note, color };
  });
  const [draft] = useState(() => {
    // Another player who signs in gets no draft of this one.
    const id = `note ${the("UserController").playerId} ${playerId}`;
    const name = `Note on ${playerName || `player ${playerId}`}`;
    return openDraft<Partial<typeof savedInput>>(id, name, savedInput.text, ({ text = "" }) => text);
  });
  const [changes, setChanges] = useState(draft.restoredInput ?? {});
  const { text, color } = { ...savedInput, ...changes };
  const updateInput = (change: typeof changes) => {
    const allChanges = { ...changes, ...change };
    setChanges(allChanges);
    draft.save(allChanges);
  };
  const deleteDraftAndClose = () => {
    draft.delete();
    pageHandle.close();
  };

  const saveNote = () => {
    unawaited(notes.setPlayerNote(playerId, text.trim(), color, { playerName: playerName ?? "" }), "player note");
    deleteDraftAndClose();
  };
  const isSaved = text === savedInput.text && color === savedInput.color;
  const closeWithoutSaving = () => {
    deleteDraftAndClose();
    if (isSaved) return;
    const reopenDialog = () => {
      draft.save(changes);
      showDialog("PlayerNotesDialog", { playerId, playerName });
    };
    showToast({ text: "The note wasn't saved", seconds: 6, action: { text: "Go on writing", run: reopenDialog } });
  };

  return (
    <KuvoDialog
      isForTyping
      title={`${playerName || "Player"} [${playerId}]`}
      closesOnOutsideTap={false}
      maxWidth={600}
      onClose={closeWithoutSaving}
    >
      <div className="n-chips">
        {Object.entries(cssColorsByNoteColor).map(([name, { fill }]) => (
          <button
            key={name}
            type="button"
            className="k-tap"
            style={{ "--c": fill } as CSSProperties}
            aria-label={name as NoteColorCode}
            aria-pressed={color === name}
            onClick={() => updateInput({ color: color === name ? noColorCode : name })}
          >
            {color === name && <Icon path={mdiCheckBold} size="l" />}
          </button>
        ))}
      </div>
      <TextField
        label="Insert note"
        fullWidth
        multiline
        minRows={3}
        maxRows={8}
        value={text}
        slotProps={{
          htmlInput: {
            "data-unsaved": isSaved ? false : "always",
            maxLength: 500,
            autoCapitalize: "sentences",
            enterKeyHint: "send",
          },
        }}
        onChange={(event) => updateInput({ text: event.target.value })}
        onKeyDown={(event) => event.shiftKey || createEnterHandler(saveNote)(event)}
      />
      <div className="n-buttons">
        <Button variant="contained" onClick={saveNote}>
          Save
        </Button>
        <Button variant="outlined" onClick={deleteDraftAndClose}>
          Cancel
        </Button>
      </div>
    </KuvoDialog>
  );
}
