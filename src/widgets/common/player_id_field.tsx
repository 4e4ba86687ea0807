import CircularProgress from "@mui/material/CircularProgress";
import InputAdornment from "@mui/material/InputAdornment";
import TextField from "@mui/material/TextField";
import { type RefObject, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { parsePlayerIdOrNull } from "../../utils/player_id.ts";
import { showToast, type ToastRequest, toastPalette } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { createEnterHandler } from "./on_enter.ts";

interface Props {
  label: string;
  value: string;
  /** Error message, or an empty string. Disappears as soon as the user changes the text. */
  error: string;
  /** Whether ids are being added, which the field shows by a spinner. */
  isAdding: boolean;
  maxLength?: number;
  inputRef: RefObject<HTMLInputElement | null>;
  onChange(value: string): void;
  onEnter(): void;
  onFocus(): void;
}

/** Field for the id of a player or faction. See `usePlayerIdField`. */
export const PlayerIdField = ({
  label,
  value,
  error,
  isAdding,
  maxLength = 10,
  inputRef,
  onChange,
  onEnter,
  onFocus,
}: Props) => (
  <TextField
    fullWidth
    label={label}
    value={value}
    error={error !== ""}
    helperText={error}
    inputRef={inputRef}
    onChange={(event) => onChange(event.target.value)}
    onKeyDown={createEnterHandler(onEnter)}
    onFocus={onFocus}
    slotProps={{
      htmlInput: { inputMode: "numeric", maxLength, autoComplete: "off" },
      input: {
        endAdornment: isAdding && (
          <InputAdornment position="end">
            <CircularProgress size={20} aria-label="Adding" />
          </InputAdornment>
        ),
      },
    }}
  />
);

/** Returns an error message if a typed text is no id, or "" if it is one. */
export function getIdErrorOrEmpty(text: string): string {
  if (text.trim() === "") return "Cannot be empty!";
  return parsePlayerIdOrNull(text) === null ? `${text} is not a valid ID!` : "";
}

/**
 * Returns the props of a `PlayerIdField`, and a function for its "Add" button, which returns whether the text was
 * accepted. `addIdAndGetToast` adds an id and returns a toast with the result, which is green if it was added.
 * `getErrorOrEmpty` returns why the typed text can't be submitted, or "" if it can; `addingCount` is the number of ids
 * that are being added.
 *
 * The field is emptied at once, so that the user can submit the next id while earlier ones are still being added, also
 * after the dialog has closed. A refused id returns to the field, unless the user has typed on.
 */
export function usePlayerIdField(
  addIdAndGetToast: (id: string) => Promise<ToastRequest>,
  getErrorOrEmpty: (text: string, addingCount: number) => string = getIdErrorOrEmpty,
) {
  const [value, setValue] = useState("");
  const [error, setError] = useState("");
  const [addingCount, setAddingCount] = useState(0);
  const inputRef = useRef<HTMLInputElement>(null);

  /** The last text that the field or the game has refused. */
  const refusedText = useRef("");
  /** Selects a refused text in the focused field, so that the next id replaces it if the user types on. */
  const selectRefusedText = () => {
    const field = inputRef.current;
    if (field === document.activeElement && field?.value === refusedText.current) field.select();
  };
  const addId = async (id: string) => {
    setAddingCount((count) => count + 1);
    const toast = await addIdAndGetToast(id).finally(() => setAddingCount((count) => count - 1));
    const isAdded = toast.color === toastPalette.green;
    // Names a refused id, as several ids may be under way.
    showToast(isAdded || toast.text.includes(id) ? toast : { title: `${id}: `, ...toast });
    if (isAdded || inputRef.current?.value) return;
    flushSync(() => setValue(id));
    refusedText.current = id;
    selectRefusedText();
  };
  const submitId = (): boolean => {
    // Ignores the second tap of a double tap, which finds the field empty.
    if (value === "" && addingCount > 0) return false;
    const newError = getErrorOrEmpty(value, addingCount);
    setError(newError);
    if (newError !== "") {
      refusedText.current = value;
      selectRefusedText();
      return false;
    }
    setValue("");
    unawaited(addId(parsePlayerIdOrNull(value)!), "add id");
    return true;
  };
  const onChange = (text: string) => {
    setValue(text);
    setError("");
  };
  const isAdding = addingCount > 0;
  const fieldProps = { value, error, isAdding, inputRef, onChange, onEnter: submitId, onFocus: selectRefusedText };
  return { fieldProps, submitId };
}
