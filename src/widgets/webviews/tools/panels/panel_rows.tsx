import "./panels.css";
import Slider from "@mui/material/Slider";
import Switch from "@mui/material/Switch";
import { type ReactNode, useId } from "react";

interface SwitchProps {
  label: string;
  value: boolean;
  onChange(value: boolean): void;
}

export function PanelSwitch({ label, value, onChange }: SwitchProps) {
  const id = useId();
  return (
    <label className="pp-switch" htmlFor={id}>
      {label}
      <Switch id={id} checked={value} onChange={(_, on) => onChange(on)} />
    </label>
  );
}

interface SliderProps<T extends number | readonly [number, number]> {
  label: string;
  value: T;
  min: number;
  max: number;
  step?: number;
  /** Formats a slider value as text. Default: the number itself. */
  formatValue?(value: number): string;
  /** Shown next to the slider in place of its current values. */
  customValueContent?: ReactNode;
  onChange(value: T): void;
}

/** A slider with one or two knobs, and its current values next to it. */
export function PanelSlider<T extends number | readonly [number, number]>(props: SliderProps<T>) {
  const { label, value, min, max, step = 1, formatValue = String, customValueContent, onChange } = props;
  const [from, to] = typeof value === "number" ? [null, value] : value;
  return (
    <div className="pp-slider">
      <span>{label}</span>
      {from !== null && !customValueContent && <b>{formatValue(from)}</b>}
      <Slider
        value={value as number | number[]}
        min={min}
        max={max}
        step={step}
        getAriaLabel={(end) => (from === null ? label : `${label}: ${end === 0 ? "from" : "to"}`)}
        getAriaValueText={formatValue}
        valueLabelDisplay={customValueContent ? "auto" : "off"}
        valueLabelFormat={formatValue}
        onChange={(_, next) => onChange(next as unknown as T)}
      />
      {customValueContent ?? <b>{formatValue(to)}</b>}
    </div>
  );
}
