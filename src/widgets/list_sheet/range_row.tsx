import Slider from "@mui/material/Slider";
import type { ReactNode } from "react";
import type { Range } from "../../models/chaining/range.ts";
import { SwitchRow } from "../common/form.tsx";

export interface RangeScale {
  min: number;
  max: number;
  step: number;
  /** The range after the filter is switched on. Absent: the whole scale. */
  initialRange?: Range;
  format(value: number): string;
  /** Convert a value into a slider position and back, for scales with uneven steps. */
  toPosition?(value: number): number;
  toValue?(position: number): number;
}

interface Props {
  label: string;
  help?: string;
  /** Small buttons after the label. */
  labelButtons?: ReactNode;
  scale: RangeScale;
  range: Range | null;
  onChange(range: Range | null): void;
}

const returnUnchanged = (value: number) => value;

/** Filters a list by a range, which the user sets with two slider knobs. Disabled if the scale has no length. */
export function RangeRow({ label, help, labelButtons, scale, range, onChange }: Props) {
  const { min, max, step, format, toPosition = returnUnchanged, toValue = returnUnchanged, initialRange } = scale;
  const isScaleAdjustable = min < max;
  const toSliderPosition = (value: number) => Math.min(max, Math.max(min, toPosition(value)));
  const [from, to] = range ? [toSliderPosition(range.start), toSliderPosition(range.end)] : [min, max];
  const formatPosition = (position: number) => format(toValue(position));
  return (
    <div className="ls-range">
      <SwitchRow
        label={<span className={isScaleAdjustable ? "" : "k-quiet"}>{label}</span>}
        help={help}
        labelButtons={isScaleAdjustable && labelButtons}
        disabled={!isScaleAdjustable}
        value={isScaleAdjustable && range !== null}
        onChange={(on) => onChange(on ? (initialRange ?? { start: min, end: max }) : null)}
      />
      {isScaleAdjustable && range && (
        <>
          <p className="ls-ends">
            <span>{formatPosition(from)}</span>
            <span>{formatPosition(to)}</span>
          </p>
          <span className="ls-slider">
            <Slider
              value={[from, to]}
              min={min}
              max={max}
              step={step}
              getAriaLabel={(knob) => `${label}: ${knob === 0 ? "from" : "to"}`}
              getAriaValueText={formatPosition}
              onChange={(_, next) => {
                const [start, end] = next as number[];
                onChange({ start: toValue(start!), end: toValue(end!) });
              }}
            />
          </span>
        </>
      )}
    </div>
  );
}

const maxHospitalMinutes = 6000;
/** Formats minutes as "0m", "6h 15m" or "100h". */
export function formatMinutes(minutes: number): string {
  const totalMinutes = Math.round(minutes);
  const [hours, restMinutes] = [Math.floor(totalMinutes / 60), totalMinutes % 60];
  if (hours < 1) return `${restMinutes}m`;
  return restMinutes === 0 ? `${hours}h` : `${hours}h ${restMinutes}m`;
}

const minutesToPosition = (minutes: number) => (minutes / maxHospitalMinutes) ** 0.25;
const positionToMinutes = (position: number) => maxHospitalMinutes * position ** 4;

/** Scale for the minutes left in hospital, with small steps for short times and large steps for long ones. */
export const hospitalMinutesScale = {
  min: 0,
  max: 1,
  format: formatMinutes,
  toPosition: minutesToPosition,
  toValue: positionToMinutes,
};
