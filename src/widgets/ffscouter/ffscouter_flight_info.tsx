import { mdiInformationOutline } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import { find } from "../../config/registry.ts";
import { estimatedArrival, type FFScouterFlight } from "../../models/ffscouter/responses.ts";
import { showDialog } from "../../providers/navigation.ts";
import { clock } from "../../utils/clock.ts";
import { IconButton } from "../common/icon_button.tsx";
import { LoadingSkeleton } from "../common/status_messages.tsx";
import { useClockValue } from "../common/use_clock_value.ts";
import { useFFScouterPlayerOrFactionData } from "./use_ffscouter_data.ts";

/** A player's status, as the card has just loaded it. Each refresh of the card brings a new object. */
interface PlayerStatus {
  state: string | null;
  description: string | null;
}

/**
 * Shows how long a player's flight will still take. Hidden if the player isn't flying or the flight is unknown. The key
 * resets the view for a flight to another country.
 */
export const FFScouterFlightInfo = ({ playerId, status }: { playerId: number; status: PlayerStatus | null }) =>
  status?.state === "Traveling" && <FlightTimeLeft key={status.description} playerId={playerId} status={status} />;

const FlightTimeLeft = observer(({ playerId, status }: { playerId: number; status: PlayerStatus }) => {
  const [statusOfFlight, setStatusOfFlight] = useState(status);
  const { isLoading, data } = useFFScouterPlayerOrFactionData(
    find("FFScouterFlightsController")?.playerFlightsCache,
    playerId,
    statusOfFlight,
  );
  if (isLoading) {
    return (
      <span style={{ width: 40 }}>
        <LoadingSkeleton rows={1} />
      </span>
    );
  }
  const flight = data?.current;
  const arrival = flight && estimatedArrival(flight);
  // A player who still flies after the expected landing may have left again for the same country.
  if (status !== statusOfFlight && (!arrival || arrival <= clock.getEpochSeconds())) setStatusOfFlight(status);
  return flight && arrival ? <FlightCountdown flight={flight} arrival={arrival} /> : null;
});

function formatTimeLeft(seconds: number): string {
  const minutes = Math.floor(seconds / 60);
  if (seconds < 1) return "now";
  if (minutes < 1) return "<1m";
  return minutes < 60 ? `${minutes}m` : `${Math.floor(minutes / 60)}h ${minutes % 60}m`;
}

function FlightCountdown({ flight, arrival }: { flight: FFScouterFlight; arrival: number }) {
  const timeLeftText = useClockValue((now) => formatTimeLeft(arrival - Math.floor(now / 1000)));
  return (
    <span className="k-line k-blue" style={{ gap: 4, whiteSpace: "nowrap" }}>
      <b className="k-t11">{timeLeftText}</b>
      <IconButton
        isSmall
        iconSize="s"
        icon={mdiInformationOutline}
        label="When do they land?"
        className="k-blue"
        onTap={() => showDialog("FFScouterFlightDialog", { flight })}
      />
    </span>
  );
}
