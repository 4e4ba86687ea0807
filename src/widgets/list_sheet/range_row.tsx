import Slider from "@mui/material/Slider";
import type { ReactNode } from "react";
import type { Range } from "../../models/chaining/range.ts";
import { SwitchRow } from "../common/form.tsx";

export interface Scale {
  min: number;
  max: number;
  step: number;
  /** The range after the filter is switched on. Absent: the whole scale. */
  first?: Range;
  show(value: number): string;
  /** Convert a value into a slider position and back, for scales with uneven steps. */
  position?(value: number): number;
  value?(position: number): number;
}

interface Props {
  label: string;
  help?: string;
  /** Small buttons after the label. */
  beside?: ReactNode;
  scale: Scale;
  range: Range | null;
  onChange(range: Range | null): void;
}

const same = (value: number) => value;

/** Filters a list by a range, which the user sets with two slider knobs. Disabled if the scale has no length. */
export function RangeRow({ label, help, beside, scale, range, onChange }: Props) {
  const { min, max, step, show, position = same, value = same, first } = scale;
  const isThere = min < max;
  const onScale = (one: number) => Math.min(max, Math.max(min, position(one)));
  const [from, to] = range ? [onScale(range.start), onScale(range.end)] : [min, max];
  const shown = (at: number) => show(value(at));
  return (
    <div className="ls-range">
      <SwitchRow
        label={<span className={isThere ? "" : "k-quiet"}>{label}</span>}
        help={help}
        labelButtons={isThere && beside}
        disabled={!isThere}
        value={isThere && range !== null}
        onChange={(on) => onChange(on ? (first ?? { start: min, end: max }) : null)}
      />
      {isThere && range && (
        <>
          <p className="ls-ends">
            <span>{shown(from)}</span>
            <span>{shown(to)}</span>
          </p>
          <span className="ls-slider">
            <Slider
              value={[from, to]}
              min={min}
              max={max}
              step={step}
              getAriaLabel={(knob) => `${label}: ${knob === 0 ? "from" : "to"}`}
              getAriaValueText={shown}
              onChange={(_, next) => {
                const [start, end] = next as number[];
                onChange({ start: value(start!), end: value(end!) });
              }}
            />
          </span>
        </>
      )}
    </div>
  );
}

const mostMinutes = 6000;
/** Formats minutes as "0m", "6h 15m" or "100h". */
export function minutesText(minutes: number): string {
  const whole = Math.round(minutes);
  const [hours, rest] = [Math.floor(whole / 60), whole % 60];
  if (hours < 1) return `${rest}m`;
  return rest === 0 ? `${hours}h` : `${hours}h ${rest}m`;
}

/** Scale for the minutes left in hospital, with small steps for short times and large steps for long ones. */
export const hospitalScale = {
  min: 0,
  max: 1,
  show: minutesText,
  position: (minutes: number) => (minutes / mostMinutes) ** 0.25,
  value: (position: number) => mostMinutes * position ** 4,
};
