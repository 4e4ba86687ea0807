import Slider from "@mui/material/Slider";
import type { ReactNode } from "react";
import type { FilterRange } from "../../models/chaining/range.ts";
import { SwitchRow } from "../common/form.tsx";

export interface RangeScale {
  /** Ends and step of the slider. A position is the value itself, unless `toPosition` converts between them. */
  minPosition: number;
  maxPosition: number;
  positionStep: number;
  /** The range, in values, after the filter is switched on. Absent: the whole slider. Required with `toPosition`. */
  rangeWhenSwitchedOn?: FilterRange;
  format(value: number): string;
  /** Convert a value into a slider position and back, for scales with uneven steps. */
  toPosition?(value: number): number;
  toValue?(position: number): number;
}

interface Props {
  label: string;
  help?: string;
  /** Small buttons after the label. */
  buttonsAfterLabel?: ReactNode;
  scale: RangeScale;
  /** The values that pass the filter. Null: the filter is off. */
  range: FilterRange | null;
  onChange(range: FilterRange | null): void;
}

const returnUnchanged = (value: number) => value;

/** Switch for a filter by a range, and the slider that sets the range. Disabled if the scale has no length. */
export function SwitchableRangeRow({ label, help, buttonsAfterLabel, scale, range, onChange }: Props) {
  const {
    minPosition,
    maxPosition,
    positionStep,
    format,
    toPosition = returnUnchanged,
    toValue = returnUnchanged,
    rangeWhenSwitchedOn,
  } = scale;
  const isScaleAdjustable = minPosition < maxPosition;
  const toSliderPosition = (value: number) => Math.min(maxPosition, Math.max(minPosition, toPosition(value)));
  const [from, to] = range ? [toSliderPosition(range.start), toSliderPosition(range.end)] : [minPosition, maxPosition];
  const formatPosition = (position: number) => format(toValue(position));
  return (
    <div className="ls-range">
      <SwitchRow
        label={<span className={isScaleAdjustable ? "" : "k-quiet"}>{label}</span>}
        help={help}
        buttonsAfterLabel={isScaleAdjustable && buttonsAfterLabel}
        disabled={!isScaleAdjustable}
        value={isScaleAdjustable && range !== null}
        onChange={(on) => onChange(on ? (rangeWhenSwitchedOn ?? { start: minPosition, end: maxPosition }) : null)}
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
              min={minPosition}
              max={maxPosition}
              step={positionStep}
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
  minPosition: 0,
  maxPosition: 1,
  format: formatMinutes,
  toPosition: minutesToPosition,
  toValue: positionToMinutes,
};
