/*
 * Draws a stock's quantity over time from its recorded samples. The samples are first reduced to
 * the range to show, and the caption, both axes, the sold-out line and the restock markers are all
 * derived from that same reduced list. Sample times are in seconds and are multiplied by 1000
 * wherever they are formatted as clock times.
 */
import { ChartsReferenceLine } from "@mui/x-charts/ChartsReferenceLine";
import { useDrawingArea } from "@mui/x-charts/hooks";
import { LineChart } from "@mui/x-charts/LineChart";
import { memo } from "react";
import { findRestockSamples, getChartSamples, type StockSample } from "../../services/travel/restocks.ts";
import { formatInteger } from "../../utils/numbers.ts";
import { formatClockTime } from "./time_texts.ts";

/**
 * Expects samples in order of time, as it subtracts the first from the last. Durations are rounded
 * down: 59 minutes give "59m" and 95 minutes give "1h". A single sample spans no time, so it gets
 * a general caption.
 */
function getChartCaption(samples: readonly StockSample[], isCut: boolean): string {
  if (samples.length < 2) return "Chart: recent stock history";
  const minutes = Math.floor((samples.at(-1)!.at - samples[0]!.at) / 60);
  const durationText = minutes < 60 ? `${minutes}m` : `${Math.floor(minutes / 60)}h`;
  return isCut ? `Chart: last ${durationText}` : `Chart: ${durationText} of recent history`;
}

/**
 * Removes a last word that follows a space, if there is one, to keep the axis labels narrow.
 */
const formatAxisTime = (at: number) => formatClockTime(at * 1000).replace(/ \w+$/, "");

/**
 * Time labels at equal distances below the chart. The first and last are aligned to its edges so that they aren't cut
 * off.
 */
function TimeAxisLabels({ from, to }: { from: number; to: number }) {
  // This hook reads the layout from the chart's context, so the component works only as a child of
  // LineChart.
  const { left, top, width, height } = useDrawingArea();
  // If all samples have the same time, one label is enough, since the others would repeat it.
  // Below 280 pixels three labels are used instead of five so that they don't crowd each other.
  const labelPositions = from === to ? [0] : width < 280 ? [0, 0.5, 1] : [0, 0.25, 0.5, 0.75, 1];
  return labelPositions.map((position) => (
    <text
      key={position}
      x={left + width * position}
      y={top + height + 18}
      textAnchor={position === 0 ? "start" : position === 1 ? "end" : "middle"}
      fontSize={11}
      fill="currentColor"
    >
      {formatAxisTime(from + (to - from) * position)}
    </text>
  ));
}

/** Chart of a stock's quantity over time. Sold-out periods are red; dashed lines mark restocks. */
const StockChart = memo(({ samples: all }: { samples: readonly StockSample[] }) => {
  const { samples, isCut } = getChartSamples(all);
  if (samples.length === 0) return null;
  // The minimum of 1 keeps the vertical axis from collapsing to a single value when all samples
  // are sold out. A maximum of 400 gives an axis from -5 to 440.
  const maxQuantity = Math.max(1, ...samples.map(({ quantity }) => quantity));
  const isSoldOutAt = (index: number) => samples[index]?.quantity === 0;
  return (
    <figure className="fs-chart">
      <figcaption>{getChartCaption(samples, isCut)}</figcaption>
      <LineChart
        height={180}
        hideLegend
        skipAnimation
        margin={{ top: 8, right: 4, bottom: 24, left: 0 }}
        grid={{ horizontal: true }}
        series={[
          {
            id: "left",
            data: samples.map(({ quantity }) => quantity),
            label: "items",
            color: "var(--blue)",
            showMark: false,
            curve: "linear",
            // The chart's type allows null values, which are shown as 0.
            valueFormatter: (value) => formatInteger(value ?? 0),
          },
          {
            id: "gone",
            data: samples.map((_, index) => (isSoldOutAt(index) ? 0 : null)),
            color: "var(--red)",
            showMark: false,
            curve: "linear",
            // Omits the second series from the tooltip: the first already shows the quantity.
            valueFormatter: () => null,
          },
        ]}
        xAxis={[
          {
            scaleType: "linear",
            data: samples.map(({ at }) => at),
            min: samples[0]!.at,
            max: samples.at(-1)!.at,
            position: "none",
            valueFormatter: (at: number) => formatClockTime(at * 1000),
          },
        ]}
        yAxis={[
          {
            // Leaves room below zero, so that the red line of sold-out periods isn't cut off.
            min: -maxQuantity / 80,
            max: maxQuantity * 1.1,
            disableLine: true,
            disableTicks: true,
            width: 36,
            tickNumber: 3,
            tickLabelStyle: { fontSize: 11 },
            // Zero gets no label, 500 is written as an integer and 1500 becomes "1.5K".
            valueFormatter: (value: number) =>
              value === 0 ? "" : value >= 1000 ? `${value / 1000}K` : formatInteger(value),
          },
        ]}
      >
        <TimeAxisLabels from={samples[0]!.at} to={samples.at(-1)!.at} />
        {findRestockSamples(samples).map(({ at }) => (
          <ChartsReferenceLine key={at} x={at} lineStyle={{ stroke: "var(--green)", strokeDasharray: "4 4" }} />
        ))}
      </LineChart>
    </figure>
  );
});
/**
 * A default export, because the details load this module through a lazy import.
 */
export default StockChart;
