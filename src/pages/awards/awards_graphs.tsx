import "./awards.css";
import { mdiCursorDefaultClickOutline } from "@mdi/js";
import { type KeyboardEvent, type PointerEvent, useEffect, useLayoutEffect, useRef, useState } from "react";
import { formatInteger } from "../../utils/numbers.ts";
import { getRemPixels } from "../../utils/rem.ts";
import { Icon } from "../../widgets/common/icon.tsx";
import { PageFrame } from "../../widgets/common/page_frame.tsx";
import { OvikInfoButton } from "./award_progress.tsx";
import type { GraphEntry } from "./awards_state.ts";

/** Width of the axis labels, which depends on the text size. */
const getAxisWidth = () => Math.round(3 * getRemPixels());
const barColors = { achieved: "#4caf50", missing: "#b04540", touched: "#ffc107" };
const marginPx = 12;

/** Returns a bar's height as the logarithm of the award's circulation. 0 for awards that at most one player has. */
const getBarHeight = ({ circulation }: GraphEntry) => (circulation > 1 ? Math.log10(circulation) : 0);
const getMaxPower = (entries: readonly GraphEntry[]) => Math.ceil(Math.max(1, ...entries.map(getBarHeight)));
const formatAxisLabel = (power: number) =>
  power === 0 ? "0" : power > 2 ? `${10 ** (power - 3)}K` : String(10 ** power);

interface Size {
  width: number;
  height: number;
}

/** Returns the distance in px between the chart's top and the line for a power of ten. */
const getLineY = (power: number, top: number, height: number) =>
  height - marginPx - (power / top) * (height - 2 * marginPx);

/** Draws all bars on a canvas, because hundreds of DOM elements would be slow. */
function drawBars(
  canvas: HTMLCanvasElement,
  entries: readonly GraphEntry[],
  { width, height }: Size,
  selectedIndex: number,
) {
  const pixelRatio = window.devicePixelRatio;
  canvas.width = Math.round(width * pixelRatio);
  canvas.height = Math.round(height * pixelRatio);
  const context = canvas.getContext("2d");
  if (!context) return;
  context.scale(pixelRatio, pixelRatio);
  const top = getMaxPower(entries);
  const axis = getAxisWidth();
  const step = (width - axis) / entries.length;
  entries.forEach((entry, place) => {
    context.fillStyle =
      place === selectedIndex ? barColors.touched : entry.isAchieved ? barColors.achieved : barColors.missing;
    const at = getLineY(getBarHeight(entry), top, height);
    context.fillRect(axis + place * step, at, Math.max(1, step > 3 ? step - 1 : step), height - marginPx - at);
  });
}

/** Bar chart of how many players have each award. Touching a bar or pressing the arrow keys shows its name. */
export default function AwardsGraphs({ entries }: { entries: readonly GraphEntry[] }) {
  const box = useRef<HTMLDivElement>(null);
  const canvas = useRef<HTMLCanvasElement>(null);
  const [size, setSize] = useState<Size>({ width: 0, height: 0 });
  const [selectedIndex, setSelectedIndex] = useState(-1);
  useEffect(() => {
    const element = box.current!;
    const resizeObserver = new ResizeObserver(() =>
      setSize({ width: element.clientWidth, height: element.clientHeight }),
    );
    resizeObserver.observe(element);
    return () => resizeObserver.disconnect();
  }, []);
  const axis = getAxisWidth();
  const top = getMaxPower(entries);
  // Reserves at least one pixel per award. On narrow screens, the chart scrolls sideways.
  const width = Math.max(size.width, axis + entries.length);
  useLayoutEffect(() => {
    if (canvas.current && size.width > 0)
      drawBars(canvas.current, entries, { width, height: size.height }, selectedIndex);
  }, [entries, width, size, selectedIndex]);
  const selectTouchedBar = ({ nativeEvent: { offsetX } }: PointerEvent) => {
    const place = Math.floor(((offsetX - axis) / (width - axis)) * entries.length);
    setSelectedIndex(entries[place] ? place : -1);
  };
  const onKeyDown = (event: KeyboardEvent) => {
    const last = entries.length - 1;
    const to = { ArrowLeft: selectedIndex - 1, ArrowRight: selectedIndex + 1, Home: 0, End: last }[event.key];
    if (to === undefined) return;
    event.preventDefault();
    const place = Math.min(Math.max(to, 0), last);
    setSelectedIndex(place);
    const chart = box.current!;
    const at = axis + ((width - axis) * place) / entries.length;
    if (at < chart.scrollLeft || at >= chart.scrollLeft + size.width) chart.scrollLeft = at - size.width / 2;
  };
  const entry = entries[selectedIndex];
  const achieved = entries.filter(({ isAchieved }) => isAchieved).length;
  const figures = entry && `Circulation ${formatInteger(entry.circulation)}, rarity ${entry.rarity.toFixed(4)}`;
  const state = entry?.isAchieved ? "ACHIEVED" : "NOT ACHIEVED";
  return (
    <PageFrame
      title="Awards graph"
      actions={<OvikInfoButton />}
      isScrollable={false}
      fixedContent={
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
            key={formatAxisLabel(power)}
            data-label={formatAxisLabel(power)}
            style={{ top: getLineY(power, top, size.height), left: axis, width: width - axis }}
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
          aria-valuenow={selectedIndex + 1}
          aria-valuetext={entry ? `${entry.name}: ${figures}, ${state}` : "No award chosen"}
          onKeyDown={onKeyDown}
          onPointerDown={selectTouchedBar}
          onPointerMove={selectTouchedBar}
        />
      </div>
    </PageFrame>
  );
}
