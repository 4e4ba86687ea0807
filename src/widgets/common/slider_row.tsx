import Slider from "@mui/material/Slider";
import { FormRow } from "./form.tsx";

interface Props<T extends number | number[]> {
  label: string;
  /** What it governs, where the label alone doesn't tell: for those who don't see the row above. */
  name?: string;
  help?: string;
  inner?: boolean;
  value: T;
  min: number;
  max: number;
  step: number;
  /** The value in words, beside the label. */
  shown: string;
  /** The same for each knob while it is moved; without it none is shown. */
  hint?(value: number): string;
  onChange(value: T): void;
}

/** A row with a slider, or with a range between two knobs. */
export function SliderRow<T extends number | number[]>(props: Props<T>) {
  const { label, name = label, help, inner, value, min, max, step, shown, hint, onChange } = props;
  return (
    <FormRow label={label} help={help} inner={inner}>
      <span className="k-t12">{shown}</span>
      <Slider
        style={{ width: "45%", margin: "0 10px" }}
        value={value}
        min={min}
        max={max}
        step={step}
        aria-label={name}
        getAriaValueText={() => shown}
        valueLabelDisplay={hint ? "auto" : "off"}
        valueLabelFormat={
          hint && ((at) => <span style={{ whiteSpace: "pre-line", textAlign: "center" }}>{hint(at)}</span>)
        }
        onChange={(_, next) => onChange(next as T)}
      />
    </FormRow>
  );
}
