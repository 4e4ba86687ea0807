import Button from "@mui/material/Button";
import { useState } from "react";
import type { FilterRange } from "../../models/chaining/range.ts";
import { formatInteger } from "../../utils/numbers.ts";
import { readTypedNumber } from "../../utils/typed_numbers.ts";
import { KuvoDialog } from "../../widgets/common/kuvo_dialog.tsx";
import { NumberField } from "../../widgets/common/number_field.tsx";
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
  const [boundTexts, setBoundTexts] = useState(() => [range?.start ?? 0, range?.end ?? max].map(formatInteger));
  const bounds = boundTexts.map((text) => readTypedNumber(text, { emptyError: "" }));
  const areBoundsValid = bounds.every(({ value }) => value !== null);
  const applyRange = () => {
    const [start, end] = bounds.map(({ value }) => Math.min(max, value!)).sort((one, other) => one - other);
    onApply({ start: start!, end: end! });
    onClose();
  };
  return (
    <KuvoDialog
      isForTyping
      title={`${label} Range`}
      onClose={onClose}
      actions={
        <>
          <Button onClick={onClose}>Cancel</Button>
          <Button disabled={!areBoundsValid} onClick={applyRange}>
            Apply
          </Button>
        </>
      }
    >
      <p>Enter values between 0 and {formatCompact(max)}</p>
      {["Minimum", `Maximum (max: ${formatCompact(max)})`].map((name, index) => {
        const { value, error } = bounds[index]!;
        return (
          <NumberField
            key={name}
            fullWidth
            margin="normal"
            label={name}
            text={boundTexts[index]!}
            error={error}
            helperText={value !== null && value >= 1000 ? `= ${formatCompact(value)}` : " "}
            onTextChange={(text) => setBoundTexts(boundTexts.with(index, text))}
            onEnter={() => areBoundsValid && applyRange()}
          />
        );
      })}
    </KuvoDialog>
  );
}
