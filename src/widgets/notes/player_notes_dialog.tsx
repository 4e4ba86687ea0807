import { showDialog } from "../../providers/navigation.ts";
import "./notes.css";
import { mdiCheckBold } from "@mdi/js";
import Button from "@mui/material/Button";
import TextField from "@mui/material/TextField";
import { type CSSProperties, useState } from "react";
import type { Pages } from "../../config/pages.ts";
import { the } from "../../config/registry.ts";
import { cssColorsByNoteColor, type NoteColorCode, noColorCode } from "../../providers/notes/player_note.ts";
import { createSessionStorageValue } from "../../utils/session_storage_value.ts";
import { showToast } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { Icon } from "../common/icon.tsx";
import { KuvoDialog } from "../common/kuvo_dialog.tsx";
import { createEnterHandler } from "../common/on_enter.ts";
import { usePageHandle } from "../common/page_handle.ts";

type NoteDraft = NonNullable<Pages["PlayerNotesDialog"]["draft"]>;

/** The unsaved note, stored in the browser tab: phones may unload the app while the user looks something up. */
const noteDraftSessionStorage = createSessionStorageValue<NoteDraft & { playerId: string }>("kuvo_noteDraft");
const getStoredDraft = (playerId: string) => {
  const draft = noteDraftSessionStorage.get();
  return draft?.playerId === playerId ? draft : undefined;
};

/** Edits the user's note about a player, and the note's colour. Saving an empty text deletes the note. */
export default function PlayerNotesDialog({ playerId, playerName, draft }: Pages["PlayerNotesDialog"]) {
  const pageHandle = usePageHandle();
  const notes = the("PlayerNotesController");
  const [savedNote] = useState(() => notes.getNoteForPlayer(playerId));
  const [{ text, color }, setDraft] = useState<NoteDraft>(
    () => draft ?? getStoredDraft(playerId) ?? { text: savedNote?.note ?? "", color: savedNote?.color ?? noColorCode },
  );
  const updateStoredDraft = (typed: NoteDraft) => noteDraftSessionStorage.set({ ...typed, playerId });
  const updateDraft = (typed: NoteDraft) => {
    setDraft(typed);
    updateStoredDraft(typed);
  };
  const discardDraftAndClose = () => {
    if (getStoredDraft(playerId)) noteDraftSessionStorage.set(null);
    pageHandle.close();
  };

  const saveNote = () => {
    unawaited(notes.setPlayerNote(playerId, text.trim(), color, { playerName: playerName ?? "" }), "player note");
    discardDraftAndClose();
  };
  const isSaved = text === (savedNote?.note ?? "") && color === (savedNote?.color ?? noColorCode);
  const closeWithoutSaving = () => {
    discardDraftAndClose();
    if (isSaved) return;
    const reopenDialog = () => {
      updateStoredDraft({ text, color });
      showDialog("PlayerNotesDialog", { playerId, playerName, draft: { text, color } });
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
            onClick={() => updateDraft({ text, color: color === name ? noColorCode : name })}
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
            "data-unsent": isSaved ? false : "always",
            maxLength: 500,
            autoCapitalize: "sentences",
            enterKeyHint: "send",
          },
        }}
        onChange={(event) => updateDraft({ text: event.target.value, color })}
        onKeyDown={(event) => event.shiftKey || createEnterHandler(saveNote)(event)}
      />
      <div className="n-buttons">
        <Button variant="contained" onClick={saveNote}>
          Save
        </Button>
        <Button variant="outlined" onClick={discardDraftAndClose}>
          Cancel
        </Button>
      </div>
    </KuvoDialog>
  );
}
