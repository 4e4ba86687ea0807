/*
 * Lets the user type a new limit for one condition and hands the number to the caller. The limit
 * config supplies the maximum, unit and texts, so the same dialog serves percentages and hours.
 * Both the "Set" button and the field's own submit on Enter or blur go through submitNumber, which
 * leads to the callback that saves and closes.
 */
import Button from "@mui/material/Button";
import { FormRow } from "../../widgets/common/form.tsx";
import { keepFocus } from "../../widgets/common/keep_focus.ts";
import { KuvoDialog } from "../../widgets/common/kuvo_dialog.tsx";
import { useNumberField } from "../../widgets/common/number_field.tsx";
import type { ConditionLimitConfig } from "./condition_appearances.ts";
import { LimitField } from "./limit_field.tsx";

interface Props {
  icon: string;
  limitConfig: ConditionLimitConfig;
  value: number;
  onSet(value: number): void;
  onClose(): void;
}

/**
 * Rules shared by both limits. They are merged with the limit config, which brings the maximum and
 * the messages for numbers that are too high or too low.
 */
const limitErrors = { min: 1, emptyError: "Empty!", invalidError: "Not a number!" };

/** Dialog for the limit of a stakeout condition, e.g. a life percentage. */
export function ConditionLimitDialog({ icon, limitConfig, value, onSet, onClose }: Props) {
  // Saving comes first and closing second, in one callback, so a submit that doesn't reach it
  // leaves the dialog open.
  const limitField = useNumberField(value, { ...limitConfig, ...limitErrors }, (number) => {
    onSet(number);
    onClose();
  });
  return (
    <KuvoDialog
      isForTyping
      name="Set a limit"
      badge={{ icon }}
      onClose={onClose}
      actions={
        <>
          {/* Both buttons keep the focus: leaving the field would save its value, even on "Close". */}
          <Button onMouseDown={keepFocus} onClick={limitField.submitNumber}>
            Set
          </Button>
          <Button onMouseDown={keepFocus} onClick={onClose}>
            Close
          </Button>
        </>
      }
    >
      <FormRow label={limitConfig.limitLabelInDialog}>
        <LimitField label={limitConfig.limitLabelInDialog} unit={limitConfig.unit} limitField={limitField} />
      </FormRow>
    </KuvoDialog>
  );
}
