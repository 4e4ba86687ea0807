import { mdiEyeOffOutline, mdiEyeOutline } from "@mdi/js";
import InputAdornment from "@mui/material/InputAdornment";
import TextField from "@mui/material/TextField";
import { type InputHTMLAttributes, useState } from "react";
import { IconButton } from "./icon_button.tsx";
import { noAutoCorrectProps } from "./no_auto_correct.ts";

interface Props {
  label: string;
  value: string;
  /** Error message. Empty without an error. */
  error: string;
  onChange(password: string): void;
  inputAttributes?: InputHTMLAttributes<HTMLInputElement> & { "data-unsaved"?: boolean };
}

/** Password field with a button that shows the typed text. */
export function PasswordField({ label, value, error, onChange, inputAttributes: input }: Props) {
  const [isShown, setIsShown] = useState(false);
  return (
    <TextField
      fullWidth
      label={label}
      type={isShown ? "text" : "password"}
      value={value}
      error={error !== ""}
      helperText={error}
      onChange={(event) => onChange(event.target.value)}
      slotProps={{
        htmlInput: { ...noAutoCorrectProps, ...input },
        input: {
          endAdornment: (
            <InputAdornment position="end">
              <IconButton
                icon={isShown ? mdiEyeOffOutline : mdiEyeOutline}
                label={isShown ? "Hide the password" : "Show the password"}
                onTap={() => setIsShown(!isShown)}
              />
            </InputAdornment>
          ),
        },
      }}
    />
  );
}
