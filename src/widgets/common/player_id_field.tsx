import TextField from "@mui/material/TextField";
import { useState } from "react";
import { typedId } from "../../utils/player_id.ts";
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

/** What stands in such a field. */
export function useTypedId() {
  const [value, setValue] = useState("");
  const [fault, setFault] = useState("");
  return {
    field: {
      value,
      fault,
      onChange(typed: string) {
        setValue(typed);
        setFault("");
      },
    },
    /** Null: it is no id, and the field says so. */
    read(): string | null {
      const id = typedId(value);
      if (id === null) setFault(value.trim() === "" ? "Cannot be empty!" : `${value} is not a valid ID!`);
      return id;
    },
    /** Once it has been dealt with; what the player typed meanwhile stays. */
    clear: (id: string) => setValue((typed) => (typedId(typed) === id ? "" : typed)),
  };
}
