import TextField from "@mui/material/TextField";
import { mostKeyLetters } from "../../services/backup/backup_format.ts";
import { asTyped } from "../common/as_typed.ts";

interface Props {
  label: string;
  hint?: string;
  value: string;
  onChange(key: string): void;
  onEnter(): void;
  autoFocus?: boolean;
}

/** The key of a private backup: in sight, as nobody can bring back a mistyped one. */
export const KeyField = ({ label, hint, value, onChange, onEnter, autoFocus }: Props) => (
  <TextField
    fullWidth
    autoFocus={autoFocus}
    label={label}
    placeholder={hint}
    value={value}
    onChange={(event) => onChange(event.target.value)}
    onKeyDown={(event) => event.key === "Enter" && onEnter()}
    slotProps={{
      inputLabel: { shrink: true },
      htmlInput: { maxLength: mostKeyLetters, ...asTyped, autoComplete: "off" },
    }}
  />
);
