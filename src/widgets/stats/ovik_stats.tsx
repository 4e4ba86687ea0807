import Button from "@mui/material/Button";
import { askOvikEstimate } from "../../providers/strength/ovik_estimate.ts";
import { readTimestamp } from "../../services/time_formatter.ts";
import { formatBigNumbers } from "../../utils/numbers.ts";
import { Loading } from "../common/states.tsx";
import { useAsked } from "./use_asked.ts";

const big = (value: number | null) => (value === null ? "unknown" : formatBigNumbers(value));

/** What the Ovik site estimates. */
export function OvikStats({ playerId }: { playerId: number }) {
  const [answer, again] = useAsked(() => askOvikEstimate(playerId));
  return (
    <section>
      <h2>OVIK STATS ESTIMATE</h2>
      {answer === undefined ? (
        <Loading text="Fetching from OVIK" />
      ) : "error" in answer ? (
        <div className="k-none">
          <b className="k-red" role="alert">
            {answer.error}
          </b>
          <Button onClick={again}>Try again</Button>
        </div>
      ) : (
        <>
          <Row label="Total" value={big(answer.total)} />
          <Row label="Score" value={big(answer.score)} />
          <Row label="Type" value={answer.type ?? "unknown"} />
          <Row label="Skewness" value={String(answer.skewness ?? "unknown")} />
          <Row label="Updated" value={answer.timestamp === null ? "unknown" : readTimestamp(answer.timestamp)} />
        </>
      )}
    </section>
  );
}

const Row = ({ label, value }: { label: string; value: string }) => (
  <p className="st-row">
    <span>{label}:</span>
    <b>{value}</b>
  </p>
);
