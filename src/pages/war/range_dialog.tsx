import Button from "@mui/material/Button";
import TextField from "@mui/material/TextField";
import { useState } from "react";
import type { FilterRange } from "../../models/chaining/range.ts";
import { correctTypedText } from "../../widgets/common/correct_typed_text.ts";
import { KuvoDialog } from "../../widgets/common/kuvo_dialog.tsx";
import { createEnterHandler } from "../../widgets/common/on_enter.ts";
import { formatCompact } from "./score_texts.ts";

interface Props {
  label: string;
  range: FilterRange | null;
  max: number;
  onApply(range: FilterRange): void;
  onClose(): void;
}

/** Dialog for typing a filter's minimum and maximum, which a slider can't set exactly. */
export function RangeDialog({ label, range, max, onApply, onClose }: Props) {
  const [boundTexts, setBoundTexts] = useState(() =>
    [range?.start ?? 0, range?.end ?? max].map((bound) => bound.toFixed(0)),
  );
  const applyRange = () => {
    const [start, end] = boundTexts.map((text) => Math.min(max, Number(text))).sort((one, other) => one - other);
    onApply({ start: start!, end: end! });
    onClose();
  };
  const areBoundsComplete = boundTexts.every((text) => text !== "");
  return (
    <KuvoDialog
      isForTyping
      title={`${label} Range`}
      onClose={onClose}
      actions={
        <>
          <Button onClick={onClose}>Cancel</Button>
          <Button disabled={!areBoundsComplete} onClick={applyRange}>
            Apply
          </Button>
        </>
      }
    >
      <p>Enter values between 0 and {formatCompact(max)}</p>
      {["Minimum", `Maximum (max: ${formatCompact(max)})`].map((name, index) => (
        <TextField
          key={name}
          fullWidth
          margin="normal"
          label={name}
          value={boundTexts[index]}
          helperText={Number(boundTexts[index]) >= 1000 ? `= ${formatCompact(Number(boundTexts[index]))}` : " "}
          onChange={({ target }) => {
            const typedDigits = target.value.replace(/\D/g, "").slice(0, max.toFixed(0).length);
            setBoundTexts(boundTexts.with(index, correctTypedText(target, typedDigits)));
          }}
          onKeyDown={createEnterHandler(() => areBoundsComplete && applyRange())}
          slotProps={{ htmlInput: { inputMode: "numeric", autoComplete: "off" } }}
        />
      ))}
    </KuvoDialog>
  );
}
