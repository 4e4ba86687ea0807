/*
 * Shows one of three views, depending on what the request hook returns: a loading message while
 * the value is undefined, an alert with a retry button if it has an `error` property, and
 * otherwise the rows of the estimate. Retrying sets the value back to undefined, so the loading
 * message replaces the alert.
 */
import Button from "@mui/material/Button";
import { fetchOvikEstimate } from "../../providers/strength/ovik_estimate.ts";
import { readTimestamp } from "../../services/time_formatter.ts";
import { formatBigNumbers } from "../../utils/numbers.ts";
import { LoadingMessage } from "../common/status_messages.tsx";
import { useResponseAndRetry } from "./use_request.ts";

/**
 * Only null counts as unknown. A value of 0 is formatted like other numbers.
 */
const formatStat = (value: number | null) => (value === null ? "unknown" : formatBigNumbers(value));

/** Shows a player's battle stats as estimated by the Ovik website. */
export function OvikStats({ playerId }: { playerId: number }) {
  // The hook requests on mount and on `retry`, not when `playerId` changes, so another player
  // needs a newly mounted component.
  const [estimate, retry] = useResponseAndRetry(() => fetchOvikEstimate(playerId));
  // The check for undefined has to come first, because `"error" in undefined` would throw.
  return (
    <section>
      <h2>OVIK STATS ESTIMATE</h2>
      {estimate === undefined ? (
        <LoadingMessage text="Fetching from OVIK" />
      ) : "error" in estimate ? (
        <div className="k-none">
          <b className="k-red" role="alert">
            {estimate.error}
          </b>
          <Button onClick={retry}>Try again</Button>
        </div>
      ) : (
        <>
          <EstimateRow label="Total" value={formatStat(estimate.total)} />
          <EstimateRow label="Score" value={formatStat(estimate.score)} />
          <EstimateRow label="Type" value={estimate.type ?? "unknown"} />
          <EstimateRow label="Skewness" value={String(estimate.skewness ?? "unknown")} />
          <EstimateRow
            label="Updated"
            value={estimate.timestamp === null ? "unknown" : readTimestamp(estimate.timestamp)}
          />
        </>
      )}
    </section>
  );
}

const EstimateRow = ({ label, value }: { label: string; value: string }) => (
  <p className="st-row">
    <span>{label}:</span>
    <b>{value}</b>
  </p>
);
