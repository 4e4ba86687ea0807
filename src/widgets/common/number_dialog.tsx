import Button from "@mui/material/Button";
import type { TypedNumberRules } from "../../utils/typed_numbers.ts";
import { KuvoDialog } from "./kuvo_dialog.tsx";
import { NumberField, useNumberField } from "./number_field.tsx";

interface Props {
  title: string;
  icon: string;
  fieldName: string;
  initialValue: number;
  rules: TypedNumberRules;
  /** Must also close the dialog. */
  onSet(value: number): void;
  onClose(): void;
}

/** Lets the user type a whole number that is hard to set with a slider. */
export function NumberDialog({ title, icon, fieldName, initialValue, rules, onSet, onClose }: Props) {
  const { fieldProps, submitNumber } = useNumberField(initialValue, rules, onSet);
  return (
    <KuvoDialog
      isForTyping
      badge={{ icon }}
      title={title}
      onClose={onClose}
      actions={
        <>
          <Button onClick={submitNumber}>Set</Button>
          <Button onClick={onClose}>Cancel</Button>
        </>
      }
    >
      <NumberField fullWidth margin="dense" inputAttributes={{ "aria-label": fieldName }} {...fieldProps} />
    </KuvoDialog>
  );
}
