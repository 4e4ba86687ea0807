import Slider from "@mui/material/Slider";
import type { ReactNode } from "react";
import type { Range } from "../../models/chaining/range.ts";
import { SwitchRow } from "../common/form.tsx";

export interface Scale {
  min: number;
  max: number;
  step: number;
  /** What the switch sets; else the whole scale. */
  first?: Range;
  show(value: number): string;
  /** The slider's own position of a value and back, where its steps aren't even. */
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

/** Filters a list by a range between two knobs. A scale without length can't be switched on. */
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
        beside={isThere && beside}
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
/** "0m", "6h 15m", "100h" */
export function minutesText(minutes: number): string {
  const whole = Math.round(minutes);
  const [hours, rest] = [Math.floor(whole / 60), whole % 60];
  if (hours < 1) return `${rest}m`;
  return rest === 0 ? `${hours}h` : `${hours}h ${rest}m`;
}

/** Minutes left in hospital: they matter at its beginning, days at its end. */
export const hospitalScale = {
  min: 0,
  max: 1,
  show: minutesText,
  position: (minutes: number) => (minutes / mostMinutes) ** 0.25,
  value: (position: number) => mostMinutes * position ** 4,
};
