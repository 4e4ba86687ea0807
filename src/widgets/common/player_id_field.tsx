import TextField from "@mui/material/TextField";
import { onEnter } from "./on_enter.ts";

interface Props {
  label: string;
  value: string;
  /** What is wrong with it; it goes as soon as the player types on. */
  fault: string;
  focused?: boolean;
  onChange(value: string): void;
  onSubmit(): void;
}

/** Where the player types another player's id. */
export const PlayerIdField = ({ label, value, fault, focused, onChange, onSubmit }: Props) => (
  <TextField
    autoFocus={focused}
    fullWidth
    label={label}
    value={value}
    error={fault !== ""}
    helperText={fault}
    onChange={(event) => onChange(event.target.value)}
    onKeyDown={onEnter(onSubmit)}
    slotProps={{ htmlInput: { inputMode: "numeric", maxLength: 10 } }}
  />
);
