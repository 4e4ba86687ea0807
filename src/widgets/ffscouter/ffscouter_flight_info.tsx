import { mdiInformationOutline } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { find } from "../../config/registry.ts";
import { estimatedArrival, type FFScouterFlight } from "../../models/ffscouter/responses.ts";
import { showDialog } from "../../providers/navigation.ts";
import { IconButton } from "../common/icon_button.tsx";
import { LoadingSkeleton } from "../common/status_messages.tsx";
import { useClockValue } from "../common/use_clock_value.ts";
import { useFFScouterPlayerOrFactionData } from "./use_ffscouter_data.ts";

interface Props {
  playerId: number;
  /** The player's status, as the card has just loaded it. */
  status: { state: string | null; description: string | null } | null;
}

/**
 * Shows how long a player's flight will still take. Hidden if the player isn't flying or the flight is unknown. The key
 * resets the view for a new flight, since the player may have landed and left again since the last refresh.
 */
export const FFScouterFlightInfo = ({ playerId, status }: Props) =>
  status?.state === "Traveling" && <FlightTimeLeft key={status.description} playerId={playerId} />;

const FlightTimeLeft = observer(({ playerId }: { playerId: number }) => {
  const { isLoading, data } = useFFScouterPlayerOrFactionData(
    find("FFScouterFlightsController")?.playerFlightsCache,
    playerId,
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
