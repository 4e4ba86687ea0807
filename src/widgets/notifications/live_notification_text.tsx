import { mdiHome } from "@mdi/js";
import { observer } from "mobx-react-lite";
import type { ShownNotification } from "../../platform/notifications.ts";
import { formatHoursAndMinutes } from "../../services/travel/flights.ts";
import { FillBar } from "../common/fill_bar.tsx";
import { Icon } from "../common/icon.tsx";
import { useClockValue } from "../common/use_clock_value.ts";
import { Flag } from "../travel/flag.tsx";
import { FlightBarWithoutLink } from "../travel/flight_bar.tsx";
import { EarliestReturnAfterFlight } from "../travel/travel_return.tsx";

interface Props {
  body: string;
  /** Start and end of the flight or race in epoch milliseconds. `flight` is set only for flights. */
  flightOrRace: NonNullable<ShownNotification["live"]>;
}

/** Text of a notification about a running flight or race, with a progress bar that is updated live. */
export const LiveNotificationText = observer(({ body, flightOrRace: { from, to, flight } }: Props) => {
  const isInProgress = useClockValue((now) => to !== undefined && now < to);
  if (!isInProgress) return body && <span className="k-words">{body}</span>;
  if (!flight) return <TextWithProgressBar body={body} from={from} to={to!} />;
  return (
    <>
      <span className="k-words">{body}</span>
      <span className="k-line k-live">
        <Icon path={mdiHome} />
        <FlightBarWithoutLink flight={flight} />
        <Flag roundDiameter={32} country={flight.abroad} />
      </span>
      <EarliestReturnAfterFlight flight={flight} />
    </>
  );
});

/** Shows the time until `to`. Without a start time, the progress bar stays empty. */
function TextWithProgressBar({ body, from, to }: { body: string; from?: number; to: number }) {
  const text = useClockValue((now) => formatHoursAndMinutes(to - now + 59_999));
  const progress = useClockValue((now) =>
    from === undefined ? 0 : Math.round((1000 * (now - from)) / (to - from)) / 1000,
  );
  return (
    <>
      <span className="k-words">{body}</span>
      <FillBar fraction={progress} color="#FFB74D" size="l">
        {text}
      </FillBar>
    </>
  );
}
