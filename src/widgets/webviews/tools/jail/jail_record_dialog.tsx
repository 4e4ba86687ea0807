import { mdiAccountEdit } from "@mdi/js";
import Button from "@mui/material/Button";
import TextField from "@mui/material/TextField";
import { useState } from "react";
import { maxJailScore } from "../../../../models/page_tools/jail_model.ts";
import { KuvoDialog } from "../../../common/kuvo_dialog.tsx";
import { createEnterHandler } from "../../../common/on_enter.ts";
import { usePageHandle } from "../../../common/page_handle.ts";

function getScoreError(typed: string, currentMinScore: number): string {
  if (typed === "") return "Cannot be empty!";
  if (!/^\d+$/.test(typed)) return "Invalid value!";
  if (Number(typed) <= currentMinScore) return `Min score is ${currentMinScore}!`;
  return Number(typed) > maxJailScore ? `Max is ${maxJailScore}!` : "";
}

/** Lets the user type a maximum score that is hard to set with the slider. Closes with the score. */
export default function JailRecordDialog({
  currentMinScore,
  currentMaxScore,
}: {
  currentMinScore: number;
  currentMaxScore: number;
}) {
  const { close } = usePageHandle<"JailRecordDialog">();
  const [typed, setTyped] = useState(String(currentMaxScore));
  const [errorMessage, setErrorMessage] = useState("");
  const submitScore = () => {
    const scoreError = getScoreError(typed.trim(), currentMinScore);
    if (scoreError) setErrorMessage(scoreError);
    else close(Number(typed));
  };
  return (
    <KuvoDialog
      isForTyping
      badge={{ icon: mdiAccountEdit }}
      title="Set max score"
      onClose={() => close()}
      actions={
        <>
          <Button onClick={submitScore}>Set</Button>
          <Button onClick={() => close()}>Cancel</Button>
        </>
      }
    >
      <TextField
        fullWidth
        value={typed}
        error={errorMessage !== ""}
        helperText={errorMessage}
        onChange={(event) => {
          setTyped(event.target.value);
          setErrorMessage("");
        }}
        onKeyDown={createEnterHandler(submitScore)}
        slotProps={{ htmlInput: { "aria-label": "Highest score", inputMode: "numeric", maxLength: 6 } }}
      />
    </KuvoDialog>
  );
}
