import InputAdornment from "@mui/material/InputAdornment";
import TextField, { type TextFieldProps } from "@mui/material/TextField";
import { type InputHTMLAttributes, useRef, useState } from "react";
import { formatInteger } from "../../utils/numbers.ts";
import { parseTypedInteger, readTypedNumber, type TypedNumberRules } from "../../utils/typed_numbers.ts";
import { addThousandsSeparators, useCorrectedText } from "./correct_typed_text.ts";
import { createEnterHandler } from "./on_enter.ts";

type Props = Pick<
  TextFieldProps,
  "disabled" | "fullWidth" | "helperText" | "label" | "margin" | "onBlur" | "onFocus" | "placeholder" | "sx"
> & {
  text: string;
  /** Error message, shown in place of the help text. Empty without an error. */
  error?: string;
  onTextChange(text: string): void;
  onEnter?(): void;
  /** Unit behind the number, e.g. "%". */
  unit?: string;
  inputAttributes?: InputHTMLAttributes<HTMLInputElement> & { "data-unsaved"?: boolean };
};

/**
 * Field for a whole number. Adds thousands separators while the user types, so that they see how the app reads the text.
 * Leaves any other text as it is. Has no maximum length, as it would cut a pasted number with separators.
 */
export const NumberField = ({
  text,
  error = "",
  helperText,
  onTextChange,
  onEnter,
  unit,
  inputAttributes,
  ...textFieldProps
}: Props) => {
  const correctedTextProps = useCorrectedText(text, (field, inputEvent) => {
    // Ignores the field's own separators, which are in the wrong places after each edit. A comma that the user has typed
    // or pasted may be a decimal point, so the text stays as it is until three digits follow the comma.
    const isCommaFromUser = inputEvent?.data?.includes(",") || (text !== "" && parseTypedInteger(text) === null);
    const number = isCommaFromUser ? field.value : field.value.replaceAll(",", "");
    const newText = parseTypedInteger(number) === null ? field.value : addThousandsSeparators(field);
    onTextChange(newText);
    return newText;
  });
  return (
    <TextField
      {...textFieldProps}
      {...correctedTextProps}
      error={error !== ""}
      helperText={error || helperText}
      onKeyDown={onEnter && createEnterHandler(onEnter)}
      slotProps={{
        htmlInput: { inputMode: "numeric", autoComplete: "off", ...inputAttributes },
        input: { endAdornment: unit && <InputAdornment position="end">{unit}</InputAdornment> },
        inputLabel: textFieldProps.placeholder ? { shrink: true } : undefined,
      }}
    />
  );
};

/** Returns the props of a `NumberField`, and a function that passes its number to `onSubmit` or shows an error. */
export function useNumberField(initialValue: number, rules: TypedNumberRules, onSubmit: (value: number) => void) {
  const [text, setText] = useState(() => formatInteger(initialValue));
  const [submittedText, setSubmittedText] = useState(text);
  const [error, setError] = useState("");
  const submitNumber = () => {
    const { value, error: newError } = readTypedNumber(text, rules);
    setError(newError);
    if (value === null) return;
    setSubmittedText(text);
    onSubmit(value);
  };
  const onTextChange = (typedText: string) => {
    setText(typedText);
    setError("");
  };
  return {
    fieldProps: { text, error, onTextChange, onEnter: submitNumber },
    isUnsaved: text !== submittedText,
    submitNumber,
  };
}

/**
 * Returns the props of a `NumberField` for a setting. Each valid number is saved at once. While the text isn't valid, the
 * number from before the edit applies: the user may have typed the first digits of another one.
 */
export function useSavedNumberField(savedValue: number, rules: TypedNumberRules, saveValue: (value: number) => void) {
  /** Null: the field shows the saved number. */
  const [typedText, setTypedText] = useState<string | null>(null);
  const valueBeforeEdit = useRef(savedValue);
  const text = typedText ?? formatInteger(savedValue);
  const { error } = readTypedNumber(text, rules);
  return {
    text,
    error,
    onFocus() {
      valueBeforeEdit.current = savedValue;
    },
    onTextChange(newText: string) {
      setTypedText(newText);
      saveValue(readTypedNumber(newText, rules).value ?? valueBeforeEdit.current);
    },
    onBlur() {
      // Keeps a text with an error. If the error disappeared now, the rows below would move under the finger.
      if (error === "") setTypedText(null);
    },
  };
}
