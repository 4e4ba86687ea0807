/*
 * Draws one bar per award on a canvas with a logarithmic scale and lets the user select a bar by
 * pointer or keyboard. A ResizeObserver supplies the container's size, from which the component
 * derives the chart width shared by the canvas, the grid lines, the hit test and the scrolling.
 * The selected index is the other piece of state: changing it redraws the canvas and replaces the
 * text above the chart. Bars and grid lines take their vertical position from the same function,
 * so they stay aligned.
 */
import "./awards.css";
import { mdiCursorDefaultClickOutline } from "@mdi/js";
import { type KeyboardEvent, type PointerEvent, useEffect, useLayoutEffect, useRef, useState } from "react";
import { formatInteger } from "../../utils/numbers.ts";
import { getRemPixels } from "../../utils/rem.ts";
import { Icon } from "../../widgets/common/icon.tsx";
import { PageFrame } from "../../widgets/common/page_frame.tsx";
import { AboutOvikButton } from "./award_progress.tsx";
import type { AwardGraphBar } from "./awards_state.ts";

/** Returns the width of the axis labels in px, which depends on the text size. */
const getAxisLabelWidth = () => Math.round(3 * getRemPixels());
const barColorsByState = { achieved: "#4caf50", missing: "#b04540", selected: "#ffc107" };
/**
 * Stays free above the highest grid line and below the zero line, so bars end this far from the
 * canvas edge.
 */
const verticalMarginPx = 12;

/**
 * Returns the height of an award's bar: the decimal logarithm of the number of players who have the award. 0 if at most
 * one has it.
 */
const getCirculationLog10 = ({ circulation }: AwardGraphBar) => (circulation > 1 ? Math.log10(circulation) : 0);
/**
 * Rounds up to a whole exponent, so the top grid line is at or above the tallest bar: 2,500
 * players give 3.4, hence 4. The minimum of 1 keeps getGridLineY from dividing by zero, even
 * without entries.
 */
const getMaxAxisExponent = (entries: readonly AwardGraphBar[]) =>
  Math.ceil(Math.max(1, ...entries.map(getCirculationLog10)));
/**
 * Exponent 0 is labelled "0" because circulations of 0 and 1 both have a bar height of 0. Exponent
 * 2 gives "100", 3 gives "1K" and 5 gives "100K".
 */
const formatAxisLabelOfExponent = (power: number) =>
  power === 0 ? "0" : power > 2 ? `${10 ** (power - 3)}K` : String(10 ** power);

interface ChartSize {
  width: number;
  height: number;
}

/** Returns the distance in px between the chart's top and the grid line for 10 to the power of `power`. */
const getGridLineY = (power: number, maxPower: number, height: number) =>
  height - verticalMarginPx - (power / maxPower) * (height - 2 * verticalMarginPx);

/** Draws all bars on a canvas, because hundreds of DOM elements would be slow. */
function drawBars(
  canvas: HTMLCanvasElement,
  entries: readonly AwardGraphBar[],
  { width, height }: ChartSize,
  selectedIndex: number,
) {
  const pixelRatio = window.devicePixelRatio;
  // The bitmap is measured in device pixels, the canvas style in CSS pixels. Assigning the width
  // also clears the canvas and resets its transform, so the scaling below doesn't accumulate over
  // repeated draws.
  canvas.width = Math.round(width * pixelRatio);
  canvas.height = Math.round(height * pixelRatio);
  const context = canvas.getContext("2d");
  if (!context) return;
  context.scale(pixelRatio, pixelRatio);
  const maxPower = getMaxAxisExponent(entries);
  const axisWidth = getAxisLabelWidth();
  const barDistance = (width - axisWidth) / entries.length;
  entries.forEach((entry, index) => {
    context.fillStyle =
      index === selectedIndex
        ? barColorsByState.selected
        : entry.isAchieved
          ? barColorsByState.achieved
          : barColorsByState.missing;
    // With a height of 224, a maximum exponent of 4 and 100 players, the top is 224 - 12 - 2/4 *
    // 200 = 112, which leaves a bar 100 px high.
    const barTop = getGridLineY(getCirculationLog10(entry), maxPower, height);
    // Leaves a gap of 1 px only if bars are more than 3 px apart: a distance of 5 gives a width of
    // 4, while 2.5 stays 2.5.
    context.fillRect(
      axisWidth + index * barDistance,
      barTop,
      Math.max(1, barDistance > 3 ? barDistance - 1 : barDistance),
      height - verticalMarginPx - barTop,
    );
  });
}

/** Bar chart of how many players have each award. Touching a bar or pressing the arrow keys shows its name. */
export default function AwardsGraphs({ entries }: { entries: readonly AwardGraphBar[] }) {
  const containerRef = useRef<HTMLDivElement>(null);
  const canvasRef = useRef<HTMLCanvasElement>(null);
  const [size, setSize] = useState<ChartSize>({ width: 0, height: 0 });
  // -1 means that no bar is selected. ArrowRight then moves to the first bar.
  const [selectedIndex, setSelectedIndex] = useState(-1);
  useEffect(() => {
    const element = containerRef.current!;
    const resizeObserver = new ResizeObserver(() =>
      setSize({ width: element.clientWidth, height: element.clientHeight }),
    );
    resizeObserver.observe(element);
    return () => resizeObserver.disconnect();
  }, []);
  const axisWidth = getAxisLabelWidth();
  const maxPower = getMaxAxisExponent(entries);
  // Reserves at least one pixel per award. On narrow screens, the chart scrolls sideways.
  const width = Math.max(size.width, axisWidth + entries.length);
  // Draws before the browser paints, so a resized canvas doesn't appear blank first. Waits until
  // the observer has reported a width.
  useLayoutEffect(() => {
    if (canvasRef.current && size.width > 0)
      drawBars(canvasRef.current, entries, { width, height: size.height }, selectedIndex);
  }, [entries, width, size, selectedIndex]);
  // offsetX is relative to the canvas, so it already includes sideways scrolling. With a width of
  // 348, an axis of 48 and 100 entries, 200 gives index 50. Touching the axis labels gives a
  // negative index, which clears the selection.
  const selectTouchedBar = ({ nativeEvent: { offsetX } }: PointerEvent) => {
    const touchedIndex = Math.floor(((offsetX - axisWidth) / (width - axisWidth)) * entries.length);
    setSelectedIndex(entries[touchedIndex] ? touchedIndex : -1);
  };
  const onKeyDown = (event: KeyboardEvent) => {
    const lastIndex = entries.length - 1;
    const requestedIndex = { ArrowLeft: selectedIndex - 1, ArrowRight: selectedIndex + 1, Home: 0, End: lastIndex }[
      event.key
    ];
    // Other keys, such as Tab, keep their normal effect.
    if (requestedIndex === undefined) return;
    event.preventDefault();
    // Keeps the index in range. Without entries, the result is -1, so nothing is selected.
    const newIndex = Math.min(Math.max(requestedIndex, 0), lastIndex);
    setSelectedIndex(newIndex);
    const chartElement = containerRef.current!;
    const barLeft = axisWidth + ((width - axisWidth) * newIndex) / entries.length;
    // Scrolls only if the bar's left edge is out of view, and then centers it: an edge at 900 in a
    // view 400 wide scrolls to 700.
    if (barLeft < chartElement.scrollLeft || barLeft >= chartElement.scrollLeft + size.width)
      chartElement.scrollLeft = barLeft - size.width / 2;
  };
  const selectedEntry = entries[selectedIndex];
  const achievedCount = entries.filter(({ isAchieved }) => isAchieved).length;
  const rarityText =
    selectedEntry &&
    `Circulation ${formatInteger(selectedEntry.circulation)}, rarity ${selectedEntry.awardRarityScore.toFixed(4)}`;
  const achievementText = selectedEntry?.isAchieved ? "ACHIEVED" : "NOT ACHIEVED";
  return (
    <PageFrame
      title="Awards graph"
      appBarButtons={<AboutOvikButton />}
      isScrolledByFrame={false}
      fixedContent={
        <p className="aw-named">
          {selectedEntry ? (
            <>
              <b>{selectedEntry.awardName}</b> {rarityText}{" "}
              <b className={selectedEntry.isAchieved ? "k-green" : "k-red"}>{achievementText}</b>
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
      <div ref={containerRef} className="aw-chart">
        {Array.from({ length: maxPower + 1 }, (_, power) => (
          <i
            key={formatAxisLabelOfExponent(power)}
            data-label={formatAxisLabelOfExponent(power)}
            style={{ top: getGridLineY(power, maxPower, size.height), left: axisWidth, width: width - axisWidth }}
            aria-hidden="true"
          />
        ))}
        <canvas
          ref={canvasRef}
          style={{ width, height: size.height }}
          aria-label={`${entries.length} awards by their circulation, ${achievedCount} of them achieved`}
          role="slider"
          tabIndex={0}
          aria-valuemin={0}
          aria-valuemax={entries.length}
          aria-valuenow={selectedIndex + 1}
          aria-valuetext={
            selectedEntry ? `${selectedEntry.awardName}: ${rarityText}, ${achievementText}` : "No award chosen"
          }
          onKeyDown={onKeyDown}
          onPointerDown={selectTouchedBar}
          onPointerMove={selectTouchedBar}
        />
      </div>
    </PageFrame>
  );
}
