/*
 * Shows the highlight words kept in SettingsProvider and lets the user add or remove them. The
 * typed text and its error live in component state, while the list is read from the settings, and
 * each edit hands a whole new list to changeHighlightWordList. Submitting the form, tapping the
 * plus icon and closing with "Got it" all pass through validateWord before a word is stored; the
 * dialog's own onClose leaves typed text unadded.
 */
import { mdiDeleteOutline, mdiPlusCircleOutline } from "@mdi/js";
import Button from "@mui/material/Button";
import TextField from "@mui/material/TextField";
import { observer } from "mobx-react-lite";
import { type FormEvent, useState } from "react";
import { the } from "../../config/registry.ts";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { KuvoDialog } from "../../widgets/common/kuvo_dialog.tsx";
import { usePageHandle } from "../../widgets/common/page_handle.ts";

/** Edits the words that highlight a message in the game's chat. */
const ChatHighlightAddWordsDialog = observer(() => {
  const { close } = usePageHandle();
  const settings = the("SettingsProvider");
  const highlightWords = settings.highlightWordList;
  const [text, setText] = useState("");
  const [error, setError] = useState("");

  const validateWord = (typedText: string) => {
    // Compares in trimmed lower case: " Cat " becomes "cat" and is refused if "cat" is listed. The
    // returned text is the error to show, and an empty string means the word is valid.
    const normalizedWord = typedText.trim().toLowerCase();
    if (normalizedWord === "") return "Please enter a valid word";
    return highlightWords.includes(normalizedWord) ? "Word already added" : "";
  };
  // Checks nothing itself, so callers must run validateWord first. Outer spaces stay in the stored
  // word.
  const addTypedWord = () => settings.changeHighlightWordList([...highlightWords, text.toLowerCase()]);
  const addWord = (event: FormEvent) => {
    // Without this, submitting the form would make the browser load a page.
    event.preventDefault();
    const newError = validateWord(text);
    setError(newError);
    // A refused word stays in the field, so the user can correct it.
    if (newError !== "") return;
    addTypedWord();
    setText("");
  };
  /** Also adds a valid word that is still in the text field. */
  const addWordAndClose = () => {
    // An empty or duplicate word is dropped without a message, since the dialog closes either way.
    if (validateWord(text) === "") addTypedWord();
    close();
  };

  return (
    <KuvoDialog
      isForTyping
      title="Select words to highlight"
      onClose={close}
      actions={<Button onClick={addWordAndClose}>Got it</Button>}
    >
      <p className="k-help">
        Your username will be highlighted by default, so you do not need to add it here. Keep in mind that the
        highlights are a simple substring check - if you add 'cat', it would match 'catastrophe'.
      </p>
      <form onSubmit={addWord} className="k-line" style={{ alignItems: "start" }}>
        <TextField
          fullWidth
          value={text}
          placeholder="Enter a word to highlight"
          error={error !== ""}
          helperText={error}
          onChange={(event) => {
            setText(event.target.value);
            // Takes the value from the event because `text` keeps its old value until the next
            // render.
            setError(validateWord(event.target.value));
          }}
          slotProps={{
            htmlInput: {
              "aria-label": "Word",
              maxLength: 30,
              autoComplete: "off",
              autoCapitalize: "off",
              autoCorrect: "off",
            },
          }}
        />
        <IconButton icon={mdiPlusCircleOutline} label="Add" disabled={validateWord(text) !== ""} onTap={addWord} />
      </form>
      {[...new Set(highlightWords)].map((word) => (
        <div key={word} className="k-opt" style={{ whiteSpace: "pre-wrap", overflowWrap: "anywhere" }}>
          <span>{word}</span>
          <IconButton
            icon={mdiDeleteOutline}
            label={`Remove ${word}`}
            className="k-red"
            onTap={() => settings.changeHighlightWordList(highlightWords.filter((otherWord) => otherWord !== word))}
          />
        </div>
      ))}
    </KuvoDialog>
  );
});

export default ChatHighlightAddWordsDialog;
