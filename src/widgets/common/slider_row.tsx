import Slider from "@mui/material/Slider";
import { FormRow } from "./form.tsx";

interface Props<T extends number | number[]> {
  label: string;
  /** Name for screen readers, if the label is only clear together with the row above. */
  accessibleName?: string;
  help?: string;
  isIndented?: boolean;
  value: T;
  min: number;
  max: number;
  step: number;
  /** The value as text, shown beside the label. */
  valueText: string;
  /** Returns the text above a knob while the user moves it. Absent: no text. */
  getKnobText?(value: number): string;
  onChange(value: T): void;
}

/** A form row with a slider. An array as value makes a range with two knobs, which can't pass each other. */
export function SliderRow<T extends number | number[]>(props: Props<T>) {
  const {
    label,
    accessibleName = label,
    help,
    isIndented,
    value,
    min,
    max,
    step,
    valueText,
    getKnobText,
    onChange,
  } = props;
  return (
    <FormRow label={label} help={help} isIndented={isIndented}>
      <span className="k-t12">{valueText}</span>
      <Slider
        style={{ width: "45%", margin: "0 10px" }}
        value={value}
        min={min}
        max={max}
        step={step}
        disableSwap
        aria-label={accessibleName}
        getAriaValueText={() => valueText}
        valueLabelDisplay={getKnobText ? "auto" : "off"}
        valueLabelFormat={
          getKnobText &&
          ((knobValue) => <span style={{ whiteSpace: "pre-line", textAlign: "center" }}>{getKnobText(knobValue)}</span>)
        }
        onChange={(_, next) => onChange(next as T)}
      />
    </FormRow>
  );
}
