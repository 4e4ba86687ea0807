/*
 * Asks for a maximum score as text and checks it only when the user confirms with the button or
 * Enter. A failed check keeps the dialog open with a message, and a valid score is passed to
 * `close` as a number.
 */
import { mdiAccountEdit } from "@mdi/js";
import Button from "@mui/material/Button";
import TextField from "@mui/material/TextField";
import { useState } from "react";
import { maxScore } from "../../../../models/page_tools/jail_model.ts";
import { KuvoDialog } from "../../../common/kuvo_dialog.tsx";
import { onEnter } from "../../../common/on_enter.ts";
import { useOpenPage } from "../../../common/open_page.ts";

/**
 * Returns the message for the first failed check, or an empty text if the score is valid. The
 * digit check comes before the conversions, as `Number` would also accept "1e5" or "-5".
 * `maxScore` itself is allowed.
 */
function getScoreError(typed: string, least: number): string {
  if (typed === "") return "Cannot be empty!";
  if (!/^\d+$/.test(typed)) return "Invalid value!";
  if (Number(typed) <= least) return `Min score is ${least}!`;
  return Number(typed) > maxScore ? `Max is ${maxScore}!` : "";
}

/** Lets the user type a maximum score that is hard to set with the slider. Closes with the score. */
export default function JailRecordDialog({ least, most }: { least: number; most: number }) {
  const { close } = useOpenPage<"JailRecordDialog">();
  // `most` is only the initial text; a later change of the prop doesn't replace what the user
  // typed.
  const [typed, setTyped] = useState(String(most));
  const [fault, setFault] = useState("");
  const set = () => {
    const found = getScoreError(typed.trim(), least);
    if (found) setFault(found);
    else close(Number(typed));
  };
  return (
    <KuvoDialog
      badge={{ path: mdiAccountEdit }}
      title="Set max score"
      onClose={() => close()}
      actions={
        <>
          <Button onClick={set}>Set</Button>
          <Button onClick={() => close()}>Cancel</Button>
        </>
      }
    >
      <TextField
        autoFocus
        fullWidth
        value={typed}
        error={fault !== ""}
        helperText={fault}
        onChange={(event) => {
          setTyped(event.target.value);
          // The message belongs to the text that was checked, so it goes away with the first edit.
          setFault("");
        }}
        onKeyDown={onEnter(set)}
        slotProps={{ htmlInput: { "aria-label": "Highest score", inputMode: "numeric", maxLength: 6 } }}
      />
    </KuvoDialog>
  );
}
