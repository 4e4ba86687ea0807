import { mdiPencilOutline } from "@mdi/js";
import Button from "@mui/material/Button";
import TextField from "@mui/material/TextField";
import { type FormEvent, useId, useState } from "react";
import { correctTypedText } from "../../widgets/common/correct_typed_text.ts";
import { KuvoDialog } from "../../widgets/common/kuvo_dialog.tsx";
import { getTriggerLevelError } from "./trigger_levels.ts";

interface Props {
  onSet(level: number): void;
  onClose(): void;
  currentValue: number;
  maxValue: number;
  minValue: number;
}

/**
 * Lets the user type the exact energy or nerve level that triggers a notification. The page's slider is less precise.
 */
export function EnergyNerveTriggerDialog({ onSet, onClose, currentValue, maxValue, minValue }: Props) {
  const [text, setText] = useState(String(currentValue));
  const [error, setError] = useState("");
  const formId = useId();
  const submitLevel = (event: FormEvent) => {
    event.preventDefault();
    const newError = getTriggerLevelError(text, minValue, maxValue);
    setError(newError);
    if (newError) return;
    onClose();
    onSet(Number(text));
  };
  return (
    <KuvoDialog
      isForTyping
      title="Set new trigger"
      badge={{ icon: mdiPencilOutline }}
      onClose={onClose}
      actions={
        <>
          <Button type="submit" form={formId}>
            Set
          </Button>
          <Button onClick={onClose}>Cancel</Button>
        </>
      }
    >
      <form id={formId} noValidate onSubmit={submitLevel}>
        <TextField
          fullWidth
          margin="dense"
          value={text}
          error={error !== ""}
          helperText={error}
          autoComplete="off"
          slotProps={{ htmlInput: { inputMode: "numeric", maxLength: 6, "aria-label": "Trigger" } }}
          onChange={({ target }) => setText(correctTypedText(target, target.value.replace(/\D/g, "")))}
        />
      </form>
    </KuvoDialog>
  );
}
