import Button from "@mui/material/Button";
import type { MouseEvent } from "react";
import { FormRow } from "../../widgets/common/form.tsx";
import { KuvoDialog } from "../../widgets/common/kuvo_dialog.tsx";
import type { ConditionLimitConfig } from "./condition_appearances.ts";
import { SubmitOnBlurLimitField, useLimitField } from "./limit_field.tsx";

interface Props {
  icon: string;
  limitConfig: ConditionLimitConfig;
  value: number;
  onSet(value: number): void;
  onClose(): void;
}

/** Keeps the focus in the field when a button is pressed: leaving the field would save its value, even on "Close". */
const keepFocusInField = (event: MouseEvent) => event.preventDefault();

/** Dialog for the limit of a stakeout condition, e.g. a life percentage. */
export function ConditionLimitDialog({ icon, limitConfig, value, onSet, onClose }: Props) {
  const { fieldStateAndHandlers, submit } = useLimitField(value, { ...limitConfig, emptyError: "Empty!" }, (number) => {
    onSet(number);
    onClose();
  });
  return (
    <KuvoDialog
      name="Set a limit"
      badge={{ icon }}
      onClose={onClose}
      actions={
        <>
          <Button onMouseDown={keepFocusInField} onClick={submit}>
            Set
          </Button>
          <Button onMouseDown={keepFocusInField} onClick={onClose}>
            Close
          </Button>
        </>
      }
    >
      <FormRow label={limitConfig.limitLabelInDialog}>
        <SubmitOnBlurLimitField
          label={limitConfig.limitLabelInDialog}
          unit={limitConfig.unit}
          fieldStateAndHandlers={fieldStateAndHandlers}
        />
      </FormRow>
    </KuvoDialog>
  );
}
