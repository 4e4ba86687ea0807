import "./awards.css";
import { mdiCursorDefaultClickOutline } from "@mdi/js";
import { type KeyboardEvent, type PointerEvent, useEffect, useLayoutEffect, useRef, useState } from "react";
import { grouped } from "../../utils/numbers.ts";
import { pixelsInRem } from "../../utils/rem.ts";
import { Icon } from "../../widgets/common/icon.tsx";
import { PageFrame } from "../../widgets/common/page_frame.tsx";
import { OvikMark } from "./award_progress.tsx";
import type { GraphEntry } from "./awards_state.ts";

/** As wide as its figures in the player's text size. */
const axisWidth = () => Math.round(3 * pixelsInRem());
const colors = { achieved: "#4caf50", missing: "#b04540", touched: "#ffc107" };
const margin = 12;

/** Of a value that has no logarithm there is no bar. */
const heightOf = ({ circulation }: GraphEntry) => (circulation > 1 ? Math.log10(circulation) : 0);
const topOf = (entries: readonly GraphEntry[]) => Math.ceil(Math.max(1, ...entries.map(heightOf)));
const labelOf = (power: number) => (power === 0 ? "0" : power > 2 ? `${10 ** (power - 3)}K` : String(10 ** power));

interface Size {
  width: number;
  height: number;
}

/** Where a power of ten stands below the chart's upper edge. */
const placeOf = (power: number, top: number, height: number) => height - margin - (power / top) * (height - 2 * margin);

/** All bars at once: there are hundreds, and none is a node of its own. */
function draw(canvas: HTMLCanvasElement, entries: readonly GraphEntry[], { width, height }: Size, touched: number) {
  const dots = window.devicePixelRatio;
  canvas.width = Math.round(width * dots);
  canvas.height = Math.round(height * dots);
  const pen = canvas.getContext("2d");
  if (!pen) return;
  pen.scale(dots, dots);
  const top = topOf(entries);
  const axis = axisWidth();
  const step = (width - axis) / entries.length;
  entries.forEach((entry, place) => {
    pen.fillStyle = place === touched ? colors.touched : entry.isAchieved ? colors.achieved : colors.missing;
    const at = placeOf(heightOf(entry), top, height);
    pen.fillRect(axis + place * step, at, Math.max(1, step > 3 ? step - 1 : step), height - margin - at);
  });
}

/** How rare awards are, and which of them the player has. A touch or the arrow keys name a bar. */
export default function AwardsGraphs({ entries }: { entries: readonly GraphEntry[] }) {
  const box = useRef<HTMLDivElement>(null);
  const canvas = useRef<HTMLCanvasElement>(null);
  const [size, setSize] = useState<Size>({ width: 0, height: 0 });
  const [touched, setTouched] = useState(-1);
  useEffect(() => {
    const element = box.current!;
    const watch = new ResizeObserver(() => setSize({ width: element.clientWidth, height: element.clientHeight }));
    watch.observe(element);
    return () => watch.disconnect();
  }, []);
  const axis = axisWidth();
  const top = topOf(entries);
  // Each award has a pixel at least; on a narrow screen the chart is moved sideways.
  const width = Math.max(size.width, axis + entries.length);
  useLayoutEffect(() => {
    if (canvas.current && size.width > 0) draw(canvas.current, entries, { width, height: size.height }, touched);
  }, [entries, width, size, touched]);
  const touch = ({ nativeEvent: { offsetX } }: PointerEvent) => {
    const place = Math.floor(((offsetX - axis) / (width - axis)) * entries.length);
    setTouched(entries[place] ? place : -1);
  };
  const step = (event: KeyboardEvent) => {
    const last = entries.length - 1;
    const to = { ArrowLeft: touched - 1, ArrowRight: touched + 1, Home: 0, End: last }[event.key];
    if (to === undefined) return;
    event.preventDefault();
    const place = Math.min(Math.max(to, 0), last);
    setTouched(place);
    const chart = box.current!;
    const at = axis + ((width - axis) * place) / entries.length;
    if (at < chart.scrollLeft || at >= chart.scrollLeft + size.width) chart.scrollLeft = at - size.width / 2;
  };
  const entry = entries[touched];
  const achieved = entries.filter(({ isAchieved }) => isAchieved).length;
  const figures = entry && `Circulation ${grouped(entry.circulation)}, rarity ${entry.rarity.toFixed(4)}`;
  const state = entry?.isAchieved ? "ACHIEVED" : "NOT ACHIEVED";
  return (
    <PageFrame
      title="Awards graph"
      actions={<OvikMark />}
      scrolls={false}
      fixed={
        <p className="aw-named">
          {entry ? (
            <>
              <b>{entry.name}</b> {figures} <b className={entry.isAchieved ? "k-green" : "k-red"}>{state}</b>
            </>
          ) : (
            <>
              <Icon path={mdiCursorDefaultClickOutline} />
              <span className="k-grow">How many players have each award. Touch a bar to see its name.</span>
            </>
          )}
        </p>
      }
    >
      <div ref={box} className="aw-chart">
        {Array.from({ length: top + 1 }, (_, power) => (
          <i
            key={labelOf(power)}
            data-label={labelOf(power)}
            style={{ top: placeOf(power, top, size.height), left: axis, width: width - axis }}
            aria-hidden="true"
          />
        ))}
        <canvas
          ref={canvas}
          style={{ width, height: size.height }}
          aria-label={`${entries.length} awards by their circulation, ${achieved} of them achieved`}
          role="slider"
          tabIndex={0}
          aria-valuemin={0}
          aria-valuemax={entries.length}
          aria-valuenow={touched + 1}
          aria-valuetext={entry ? `${entry.name}: ${figures}, ${state}` : "No award chosen"}
          onKeyDown={step}
          onPointerDown={touch}
          onPointerMove={touch}
        />
      </div>
    </PageFrame>
  );
}
