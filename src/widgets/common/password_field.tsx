import { mdiEyeOffOutline, mdiEyeOutline } from "@mdi/js";
import InputAdornment from "@mui/material/InputAdornment";
import TextField from "@mui/material/TextField";
import { type InputHTMLAttributes, useState } from "react";
import { asTyped } from "./as_typed.ts";
import { IconButton } from "./icon_button.tsx";

interface Props {
  label: string;
  value: string;
  /** What is wrong with it; empty: nothing. */
  fault: string;
  onChange(password: string): void;
  input?: InputHTMLAttributes<HTMLInputElement> & { "data-unsent"?: boolean };
}

/** Hidden until the player wants to see what they have typed. */
export function PasswordField({ label, value, fault, onChange, input }: Props) {
  const [isShown, setIsShown] = useState(false);
  return (
    <TextField
      fullWidth
      label={label}
      type={isShown ? "text" : "password"}
      value={value}
      error={fault !== ""}
      helperText={fault}
      onChange={(event) => onChange(event.target.value)}
      slotProps={{
        htmlInput: { ...asTyped, ...input },
        input: {
          endAdornment: (
            <InputAdornment position="end">
              <IconButton
                path={isShown ? mdiEyeOffOutline : mdiEyeOutline}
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
