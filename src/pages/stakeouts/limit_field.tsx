import InputAdornment from "@mui/material/InputAdornment";
import TextField from "@mui/material/TextField";
import { useState } from "react";
import { createEnterHandler } from "../../widgets/common/on_enter.ts";

interface LimitRules {
  max: number;
  tooHighError: string;
  tooLowError: string;
  emptyError: string;
}

/** State of a number field. Submitting passes a valid number to `saveValue`; otherwise the field shows an error. */
export function useLimitField(
  initialValue: number,
  { max, tooHighError, tooLowError, emptyError }: LimitRules,
  saveValue: (value: number) => void,
) {
  const [text, setText] = useState(String(initialValue));
  const [savedText, setSavedText] = useState(text);
  const [error, setError] = useState("");
  const submitValue = () => {
    const number = Number(text);
    const newError = text === "" ? emptyError : number > max ? tooHighError : number < 1 ? tooLowError : "";
    setError(newError);
    if (newError !== "") return;
    saveValue(number);
    setSavedText(text);
  };
  const changeText = (typedText: string) => {
    setText(typedText.replace(/\D/g, ""));
    setError("");
  };
  return {
    fieldStateAndHandlers: {
      text,
      error,
      isUnsaved: text !== savedText,
      maxLength: String(max).length,
      change: changeText,
      submit: submitValue,
    },
    submit: submitValue,
  };
}

interface Props {
  label: string;
  unit?: string;
  fieldStateAndHandlers: ReturnType<typeof useLimitField>["fieldStateAndHandlers"];
}

/** Number field that submits on Enter and when it loses the focus. */
export const SubmitOnBlurLimitField = ({
  label,
  unit,
  fieldStateAndHandlers: { text, error, isUnsaved, maxLength, change, submit },
}: Props) => (
  <TextField
    value={text}
    error={error !== ""}
    helperText={error}
    onChange={({ target }) => change(target.value)}
    onBlur={submit}
    onKeyDown={createEnterHandler(submit)}
    sx={{ width: 150 }}
    slotProps={{
      htmlInput: {
        "aria-label": label,
        "data-unsent": isUnsaved,
        inputMode: "numeric",
        maxLength,
        autoComplete: "off",
        style: { textAlign: "center", fontWeight: 700 },
      },
      input: { endAdornment: unit && <InputAdornment position="end">{unit}</InputAdornment> },
    }}
  />
);
