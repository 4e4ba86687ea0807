/*
 * Lists what is known about one flight as pairs of label and value. The rows are prepared first,
 * and the markup then skips each one whose value is falsy, so unknown details leave no empty row.
 * The flight comes in as a prop, and nothing is fetched here.
 */
import Button from "@mui/material/Button";
import { Fragment } from "react";
import { estimatedArrival, type FFScouterFlight } from "../../models/ffscouter/responses.ts";
import { formatClockTime, getTimeParts } from "../../services/time_formatter.ts";
import { KuvoDialog } from "../common/kuvo_dialog.tsx";
import { usePageHandle } from "../common/page_handle.ts";
import "./ffscouter.css";

/**
 * Flight times are in seconds but Date takes milliseconds, so 3600 becomes 3,600,000. Null gives
 * an empty text.
 */
const formatGameTime = (seconds: number | null) =>
  seconds === null ? "" : formatClockTime(getTimeParts(new Date(seconds * 1000), "zendraTime"), "h24");

/** Shows when a player's flight will probably land and what else FFScouter knows about it. */
export default function FFScouterFlightDialog({ flight }: { flight: FFScouterFlight }) {
  const { close } = usePageHandle();
  const { earliestArrivalTime: earliest, latestArrivalTime: latest } = flight;
  // A window needs two known ends in the right order. If both are the same moment, the row is left
  // out, since the landing time already says it.
  const hasArrivalWindow = earliest !== null && latest !== null && earliest < latest;
  const flightDetails = [
    ["Landing", `~${formatGameTime(estimatedArrival(flight))} ZCT`],
    ["Window", hasArrivalWindow && `${formatGameTime(earliest)} - ${formatGameTime(latest)} ZCT`],
    ["Status", flight.statusDescription],
    ["Method", flight.travelMethod],
    ["Travel book", flight.bookLikelyBeingUsed && "Likely in use"],
  ] as const;
  return (
    <KuvoDialog onClose={close} title="FFScouter flight" actions={<Button onClick={() => close()}>Close</Button>}>
      <dl className="k-facts-list">
        {flightDetails.map(
          ([label, value]) =>
            value && (
              <Fragment key={label}>
                <dt>
                  <b>{label}</b>
                </dt>
                <dd>{value}</dd>
              </Fragment>
            ),
        )}
      </dl>
    </KuvoDialog>
  );
}
