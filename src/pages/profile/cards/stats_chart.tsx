/*
 * Draws the recorded battle stats as a line chart, a pie chart or both, and lets the user ask for
 * a new recording. The points come from a query that the page state polls, and the same query
 * function is run again after a successful recording. The pending flag of the recording lives
 * outside the components, so it also blocks a second request if the card is mounted anew. The
 * result is reported in a toast, independently of the reload.
 */
import { mdiAlert, mdiClose, mdiContentCopy, mdiRefresh } from "@mdi/js";
import Button from "@mui/material/Button";
import CircularProgress from "@mui/material/CircularProgress";
import { observer } from "mobx-react-lite";
import type { CSSProperties } from "react";
import { the } from "../../../config/registry.ts";
import { platform } from "../../../platform/platform.ts";
import { copyText } from "../../../services/copy_text.ts";
import { openLink } from "../../../services/open_link.ts";
import { clock } from "../../../utils/clock.ts";
import { toCssColor } from "../../../utils/stored_color.ts";
import { showToast, toastPalette } from "../../../utils/toasts.ts";
import { unawaited } from "../../../utils/unawaited.ts";
import { Icon } from "../../../widgets/common/icon.tsx";
import { IconButton } from "../../../widgets/common/icon_button.tsx";
import { lazyView } from "../../../widgets/common/lazy_view.tsx";
import type { ProfilePageState } from "../profile_page_state.ts";
import { fetchStatsHistoryForCards } from "../stats_chart_download.ts";
import { battleStatLabelsAndColors, getOldDataWarning, getPointsOfLastMonths } from "./stats_history.ts";
import { isStatsRecordingRequestPending, type RecordingResult, recordStatsAndGetResult } from "./stats_record.ts";

// Loads the charts on demand: the chart library is large, and many players never see a chart.
const loadCharts = () => import("./stats_line_and_pie_charts.tsx");
/**
 * The loader returns an object with a `default` member, so the named export is wrapped in one.
 * Both wrappers import the same module, which is evaluated just once, so showing both charts
 * doesn't load the library twice.
 */
const StatsLineChart = lazyView(async () => ({ default: (await loadCharts()).StatsLineChart }));
const StatsPieChart = lazyView(async () => ({ default: (await loadCharts()).StatsPieChart }));

/** Shows the user's battle stats over time and their latest distribution, as recorded by Zendra Stats. */
export const StatsChart = observer(({ page }: { page: ProfilePageState }) => {
  const { zendraStatsChartType, zendraStatsChartShowBoth, zendraStatsChartRange } = the("SettingsProvider");
  // A missing result becomes an empty object, which leads to an empty history. The component then
  // renders nothing, the record button included.
  const { chart, fromCache = false } = page.pollQueryAndGetLastResult(fetchStatsHistoryForCards) ?? {};
  const historyPoints = chart?.data ?? [];
  if (historyPoints.length === 0) return null;
  // Checks the whole history, before the range setting cuts it. `clock.now()` is in milliseconds,
  // while the points' timestamps are in seconds.
  const ageWarning = getOldDataWarning(historyPoints, fromCache, clock.now());
  // The range counts back from the newest point, not from today: with a range of 3 and a newest
  // point 10 days old, the line starts up to 100 days ago. The keys are needed because the charts
  // are rendered as an array, and they let React keep both charts when their order changes.
  const lineChart = <StatsLineChart key="lines" data={getPointsOfLastMonths(historyPoints, zendraStatsChartRange)} />;
  // The `!` holds because an empty history has returned above. The pie takes the last element as
  // the latest, so it relies on a history in ascending time order. The range setting doesn't
  // affect it.
  const pieChart = <StatsPieChart key="shares" point={historyPoints.at(-1)!} />;
  // The order also decides which chart is shown alone, since only the first is rendered when the
  // setting for both is off. Each chart is 200 pixels high, hence the container's 200 or 400.
  const orderedCharts = zendraStatsChartType === "line" ? [lineChart, pieChart] : [pieChart, lineChart];
  return (
    <div className="p-chart" style={{ borderTop: "1px solid var(--line)", marginTop: 8 }}>
      {ageWarning && (
        <p className="k-line k-orange k-t12" style={{ justifyContent: "center", marginTop: 6 }}>
          <Icon path={mdiAlert} size="s" />
          <b>{ageWarning}</b>
        </p>
      )}
      <RecordButtonAndLegend page={page} />
      <div style={{ height: zendraStatsChartShowBoth ? 400 : 200 }}>
        {zendraStatsChartShowBoth ? orderedCharts : orderedCharts[0]}
      </div>
    </div>
  );
});

/** Shows the charts' legend, and a button that records the user's current stats and reloads the charts. */
const RecordButtonAndLegend = observer(({ page }: { page: ProfilePageState }) => {
  // Reading the observable during rendering makes the observer redraw when a request starts or
  // ends, which disables the button and swaps its icon for a spinner.
  const isRequestRunning = isStatsRecordingRequestPending();
  const recordAndReport = async () => {
    const recordingResult = await recordStatsAndGetResult();
    // Null means that another request was running or that the player has changed. Neither has a
    // result to report, so there is no toast and no reload.
    if (!recordingResult) return;
    showRecordingResult(recordingResult);
    // Runs after the toast is shown, so the report doesn't wait for the download. A failed
    // recording adds no point, so it leaves the charts alone.
    if (recordingResult.isRecorded) await page.runCardQuery(fetchStatsHistoryForCards, { ignoreLastResult: true });
  };
  return (
    <div className="k-line k-t11" style={{ justifyContent: "center", flexWrap: "wrap", gap: "0 12px" }}>
      <button
        type="button"
        className="k-tap k-line"
        style={{ minHeight: 44, gap: 4, marginRight: 8, fontWeight: 700 }}
        aria-label="Record my stats now"
        disabled={isRequestRunning}
        onClick={() => unawaited(recordAndReport(), "stats")}
      >
        STATS
        {isRequestRunning ? <CircularProgress size="1rem" color="inherit" /> : <Icon path={mdiRefresh} size="s" />}
      </button>
      {battleStatLabelsAndColors.map(({ label, color }) => (
        <span key={label} className="k-line" style={{ gap: 4 }}>
          <i style={{ width: 8, height: 8, borderRadius: 4, background: color }} />
          {label}
        </span>
      ))}
    </div>
  );
});

/** Shows the result of recording the stats in a toast that stays until the user closes it. */
function showRecordingResult(recordingResult: RecordingResult) {
  // `closeToast` is still unassigned while this call's arguments are evaluated. The arrow function
  // reads it only on a later tap; passing `closeToast` directly would throw a ReferenceError.
  const closeToast = showToast({
    text: recordingResult.message,
    seconds: null,
    elementInsteadOfText: <RecordingResultToast {...recordingResult} onClose={() => closeToast()} />,
  });
}

/**
 * A failure gets only the close button, while a success also offers the site and a copy of the
 * message.
 */
function RecordingResultToast({ isRecorded, message, onClose }: RecordingResult & { onClose(): void }) {
  const copyMessage = async () => {
    // Closes the toast only if `copyText` reports success. Otherwise the message stays on screen
    // for another try.
    if (await copyText(message, { text: "Copied to clipboard!", color: toastPalette.green, seconds: 2 })) onClose();
  };
  // Closes the toast first, because it has no time limit and would still be there when the user
  // comes back.
  const openZendraStatsSite = () => {
    onClose();
    openLink(`${platform().config.serviceUrls.zendrastats}/`);
  };
  const color = toCssColor(isRecorded ? toastPalette.green : toastPalette.red);
  return (
    <div className="k-toast" role="status" style={{ "--c": color, cursor: "auto" } as CSSProperties}>
      <b>Stats update report</b>
      <p>{message}</p>
      <div className="k-line" style={{ justifyContent: "flex-end" }}>
        {isRecorded && (
          <>
            <Button variant="outlined" color="inherit" onClick={openZendraStatsSite}>
              Open Zendra Stats
            </Button>
            <span className="k-grow" />
            <IconButton icon={mdiContentCopy} label="Copy" onTap={() => unawaited(copyMessage(), "copy")} />
          </>
        )}
        <IconButton icon={mdiClose} label="Close" onTap={onClose} />
      </div>
    </div>
  );
}
