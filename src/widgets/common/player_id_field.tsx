import TextField from "@mui/material/TextField";
import { useState } from "react";
import { parsePlayerIdOrNull } from "../../utils/player_id.ts";
import { createEnterHandler } from "./on_enter.ts";

interface Props {
  label: string;
  value: string;
  /** Error message, or an empty string. Disappears as soon as the user changes the text. */
  error: string;
  onChange(value: string): void;
  onEnter(): void;
}

/** Field for the id of a player. Enter selects the id, so that the user can type the next one while this one is added. */
export const PlayerIdField = ({ label, value, error, onChange, onEnter }: Props) => (
  <TextField
    fullWidth
    label={label}
    value={value}
    error={error !== ""}
    helperText={error}
    onChange={(event) => onChange(event.target.value)}
    onKeyDown={(event) =>
      createEnterHandler(() => {
        (event.target as HTMLInputElement).select();
        onEnter();
      })(event)
    }
    slotProps={{ htmlInput: { inputMode: "numeric", maxLength: 10 } }}
  />
);

/** Returns the state of a `PlayerIdField`. */
export function usePlayerIdField() {
  const [value, setValue] = useState("");
  const [error, setError] = useState("");
  return {
    fieldProps: {
      value,
      error,
      onChange(typed: string) {
        setValue(typed);
        setError("");
      },
    },
    /** Returns the typed id. If it isn't valid, shows an error message and returns null. */
    readValidId(): string | null {
      const id = parsePlayerIdOrNull(value);
      if (id === null) setError(value.trim() === "" ? "Cannot be empty!" : `${value} is not a valid ID!`);
      return id;
    },
    /** Empties the field after this id was handled. Keeps the text if the user has typed another id meanwhile. */
    clearHandledId: (id: string) => setValue((typed) => (parsePlayerIdOrNull(typed) === id ? "" : typed)),
  };
}
