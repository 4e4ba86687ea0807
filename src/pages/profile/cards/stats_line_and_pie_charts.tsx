/*
 * Draws the stats history with MUI X: a line for each battle stat, and a pie for a single point.
 * Both charts build their series from `battleStatLabelsAndColors`, which keeps their order and
 * colours equal to the legend's. Both are memoized by timestamps instead of object identity, so a
 * reloaded copy of the same history causes no redraw. A change to the stats alone, with equal
 * times and length, doesn't count as a new history.
 */
import { LineChart } from "@mui/x-charts/LineChart";
import { PieChart } from "@mui/x-charts/PieChart";
import { memo } from "react";
import type { Datum } from "../../../models/profile/stats_chart_model.ts";
import { getTimeParts } from "../../../services/time_formatter.ts";
import { clock } from "../../../utils/clock.ts";
import { formatBigNumbers, formatInteger } from "../../../utils/numbers.ts";
import { battleStatLabelsAndColors, getStatPercentages } from "./stats_history.ts";

/**
 * Whether two histories have the same length and the same first and last time. The dashboard reloads the saved history
 * each minute, and only a changed one is redrawn.
 */
const hasSameTimeRange = (a: readonly Datum[], b: readonly Datum[]) =>
  a.length === b.length && a[0]?.timestamp === b[0]?.timestamp && a.at(-1)?.timestamp === b.at(-1)?.timestamp;

function formatPointDate(point: Datum | undefined, withYear: boolean): string {
  // Covers an index without a point as well as a time that is null or 0.
  if (!point?.timestamp) return "";
  const date = new Date(point.timestamp * 1000);
  const year = date.getFullYear();
  const { day, month } = getTimeParts(date, "localTime");
  if (withYear) return `${day} ${month} ${year}`;
  // Axis labels have little room, so they omit the current year and shorten others: 2023 becomes
  // '23.
  return year === clock.date().getFullYear() ? `${day} ${month}` : `${day} ${month} '${String(year).slice(-2)}`;
}

export const StatsLineChart = memo(
  ({ data }: { data: readonly Datum[] }) => {
    // Finds the largest single stat, not the largest total, because the lines aren't stacked. The
    // y axis ends 10 percent above it: a maximum of 500 gives an axis up to 550.
    const maxValue = Math.max(
      ...data.flatMap((point) => battleStatLabelsAndColors.map(({ stat }) => point[stat] ?? 0)),
    );
    const sumStats = (point: Datum | undefined) =>
      battleStatLabelsAndColors.reduce((sum, { stat }) => sum + (point?.[stat] ?? 0), 0);
    return (
      <LineChart
        height={200}
        hideLegend
        margin={{ top: 8, right: 8, bottom: 0, left: 0 }}
        grid={{ horizontal: true }}
        series={battleStatLabelsAndColors.map(({ stat, label, color }) => ({
          data: data.map((point) => point[stat]),
          label,
          color,
          showMark: false,
          curve: "linear" as const,
          connectNulls: true,
          // Absent stats stay null in the series, so `connectNulls` bridges the gap where a 0
          // would pull the line down. The tooltip then shows no number for them.
          valueFormatter: (value: number | null) => (value === null ? "" : formatInteger(value)),
        }))}
        xAxis={[
          {
            scaleType: "point",
            data: data.map((_, pointIndex) => pointIndex),
            height: 56,
            tickLabelStyle: { angle: -40, textAnchor: "end", fontSize: 11 },
            // Limits the labels to about seven: 30 points give a step of 5 and labels at 5, 10,
            // 15, 20 and 25. Up to seven points give a step of 1. The first point gets no label.
            tickInterval: (_, pointIndex) => pointIndex > 0 && pointIndex % Math.ceil(data.length / 7) === 0,
            // The axis values are indexes, so the points stand at equal distances however much
            // time lies between them. The date is looked up only here.
            valueFormatter: (pointIndex: number, { location }) =>
              location === "tooltip"
                ? `${formatPointDate(data[pointIndex], true)}, total ${formatInteger(sumStats(data[pointIndex]))}`
                : formatPointDate(data[pointIndex], false),
          },
        ]}
        yAxis={[
          {
            max: maxValue * 1.1,
            width: 50,
            tickNumber: 5,
            tickLabelStyle: { fontSize: 11 },
            valueFormatter: (value: number) => (value === 0 ? "" : formatBigNumbers(value)),
          },
        ]}
      />
    );
  },
  (a, b) => hasSameTimeRange(a.data, b.data),
);

/**
 * Wraps each point in a history of one element to reuse the comparison, so the pie is redrawn when
 * the point's timestamp changes.
 */
export const StatsPieChart = memo(
  ({ point }: { point: Datum }) => {
    const percentages = getStatPercentages(point);
    return (
      <PieChart
        height={200}
        hideLegend
        series={[
          {
            data: battleStatLabelsAndColors.map(({ stat, label, color }, statIndex) => ({
              id: statIndex,
              value: point[stat] ?? 0,
              label,
              color,
            })),
            // `id` is the stat's index from the data above and so finds its percentage, as
            // `getStatPercentages` keeps the same order.
            arcLabel: ({ id }) => `${percentages[Number(id)]}%`,
            arcLabelMinAngle: 15,
            valueFormatter: ({ value }) => formatInteger(value),
          },
        ]}
        sx={{ "& text": { fill: "#000", fontWeight: 600 } }}
      />
    );
  },
  (a, b) => hasSameTimeRange([a.point], [b.point]),
);
