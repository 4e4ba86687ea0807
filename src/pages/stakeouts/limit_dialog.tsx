import Button from "@mui/material/Button";
import type { MouseEvent } from "react";
import { FormRow } from "../../widgets/common/form.tsx";
import { KuvoDialog } from "../../widgets/common/kuvo_dialog.tsx";
import type { StakeoutLimit } from "./kind_looks.ts";
import { LimitField, useLimitField } from "./limit_field.tsx";

interface Props {
  icon: string;
  limit: StakeoutLimit;
  value: number;
  onSet(value: number): void;
  onClose(): void;
}

/** A tap on a button isn't one beside the field: that would store what the player may not want. */
const keepFocus = (event: MouseEvent) => event.preventDefault();

/** From which value on somebody's state is news. */
export function LimitDialog({ icon, limit, value, onSet, onClose }: Props) {
  const { field, submit } = useLimitField(value, { ...limit, emptyError: "Empty!" }, (number) => {
    onSet(number);
    onClose();
  });
  return (
    <KuvoDialog
      name="Set a limit"
      badge={{ path: icon }}
      onClose={onClose}
      actions={
        <>
          <Button onMouseDown={keepFocus} onClick={submit}>
            Set
          </Button>
          <Button onMouseDown={keepFocus} onClick={onClose}>
            Close
          </Button>
        </>
      }
    >
      <FormRow label={limit.title}>
        <LimitField label={limit.title} unit={limit.unit} field={field} />
      </FormRow>
    </KuvoDialog>
  );
}
