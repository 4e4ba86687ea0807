import TextField from "@mui/material/TextField";
import { maxEncryptionKeyLength } from "../../services/backup/backup_format.ts";
import { noAutoCorrectProps } from "../common/no_auto_correct.ts";
import { createEnterHandler } from "../common/on_enter.ts";

interface Props {
  label: string;
  placeholder?: string;
  value: string;
  onChange(key: string): void;
  onEnter(): void;
}

/**
 * Field for the key of a private backup. The key is always visible, because a backup with a mistyped key can't be
 * restored.
 */
export const BackupKeyField = ({ label, placeholder, value, onChange, onEnter }: Props) => (
  <TextField
    fullWidth
    label={label}
    placeholder={placeholder}
    value={value}
    onChange={(event) => onChange(event.target.value)}
    onKeyDown={createEnterHandler(onEnter)}
    slotProps={{
      inputLabel: { shrink: true },
      htmlInput: { maxLength: maxEncryptionKeyLength, ...noAutoCorrectProps, autoComplete: "off" },
    }}
  />
);
