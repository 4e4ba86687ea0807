import { mdiAirplane, mdiCity, mdiEarth } from "@mdi/js";
import type { Status } from "../../models/profile/shared_blocks.ts";
import { countryCheck, getTravelDirection, homeCity, isAtLocation } from "../../services/player_location.ts";
import { getReturnFlightOrigin } from "../../services/travel/flights.ts";
import { showToast, toastPalette } from "../../utils/toasts.ts";
import { Icon } from "../common/icon.tsx";
import { Flag, hasFlag } from "../travel/flag.tsx";

/**
 * Rotation of the plane icon in degrees. Unrotated it points to the upper right: planes fly home to the right and away
 * to the left.
 */
const planeRotations = { returning: 0, outbound: 270, none: 90 };

/**
 * Shows where a player is or where they fly, with a flag. Hidden for players in the home city. A tap shows the game's
 * own description.
 */
export function AbroadOrFlyingMark({ status }: { status: Status | null }) {
  if (!status?.description) return null;
  const { description, state, color } = status;
  const location = countryCheck(description, state);
  if (color !== "blue" && state !== "Traveling" && state !== "Abroad" && location === homeCity) return null;
  const country = location === homeCity ? getReturnFlightOrigin(description) : location;
  const hasArrived = isAtLocation(description);
  return (
    <button
      type="button"
      className="k-tap k-hit k-blue"
      style={{ gap: 3 }}
      aria-label={description}
      title={description}
      onClick={() => showToast({ text: description, color: toastPalette.blue, seconds: 5 })}
    >
      <span style={hasArrived ? undefined : { rotate: `${planeRotations[getTravelDirection(description)]}deg` }}>
        <Icon path={hasArrived ? mdiCity : mdiAirplane} size="s" />
      </span>
      {hasFlag(country) ? <Flag country={country} width={16} /> : <Icon path={mdiEarth} size="s" />}
    </button>
  );
}
