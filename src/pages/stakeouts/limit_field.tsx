import InputAdornment from "@mui/material/InputAdornment";
import TextField from "@mui/material/TextField";
import { useState } from "react";
import { onEnter } from "../../widgets/common/on_enter.ts";

interface Bounds {
  most: number;
  tooMuch: string;
  tooLittle: string;
  empty: string;
}

/** A number being typed. It is stored once the player is done with it, and the field says why it can't be. */
export function useLimitField(
  value: number,
  { most, tooMuch, tooLittle, empty }: Bounds,
  store: (value: number) => void,
) {
  const [text, setText] = useState(String(value));
  const [fault, setFault] = useState("");
  const submit = () => {
    const number = Number(text);
    const found = text === "" ? empty : number > most ? tooMuch : number < 1 ? tooLittle : "";
    setFault(found);
    if (found === "") store(number);
  };
  const change = (typed: string) => {
    setText(typed.replace(/\D/g, ""));
    setFault("");
  };
  return { field: { text, fault, length: String(most).length, change, submit }, submit };
}

interface Props {
  label: string;
  unit?: string;
  field: ReturnType<typeof useLimitField>["field"];
}

/** A tap beside it ends the typing, too. */
export const LimitField = ({ label, unit, field: { text, fault, length, change, submit } }: Props) => (
  <TextField
    value={text}
    error={fault !== ""}
    helperText={fault}
    onChange={({ target }) => change(target.value)}
    onBlur={submit}
    onKeyDown={onEnter(submit)}
    sx={{ width: 150 }}
    slotProps={{
      htmlInput: {
        "aria-label": label,
        inputMode: "numeric",
        maxLength: length,
        autoComplete: "off",
        style: { textAlign: "center", fontWeight: 700 },
      },
      input: { endAdornment: unit && <InputAdornment position="end">{unit}</InputAdornment> },
    }}
  />
);
