import { mdiAirplane, mdiCity, mdiEarth } from "@mdi/js";
import type { Status } from "../../models/profile/shared_blocks.ts";
import { countryCheck, getTravelDirection, home, isAtLocation } from "../../services/places.ts";
import { flownFrom } from "../../services/travel/flights.ts";
import { showToast, toastColors } from "../../utils/toasts.ts";
import { Icon } from "../common/icon.tsx";
import { Flag, hasFlag } from "../travel/flag.tsx";

/** The plane flies off to the left and comes home to the right. */
const turns = { returning: 0, outbound: 270, none: 90 };

/** Where somebody is or flies to, unless that is the home city; a tap says it in the game's words. */
export function PlaceMark({ status }: { status: Status | null }) {
  if (!status?.description) return null;
  const { description, state, color } = status;
  const place = countryCheck(description, state);
  if (color !== "blue" && state !== "Traveling" && state !== "Abroad" && place === home) return null;
  const country = place === home ? flownFrom(description) : place;
  const isThere = isAtLocation(description);
  return (
    <button
      type="button"
      className="k-tap k-hit k-blue"
      style={{ gap: 3 }}
      aria-label={description}
      title={description}
      onClick={() => showToast({ text: description, color: toastColors.blue, seconds: 5 })}
    >
      <span style={isThere ? undefined : { rotate: `${turns[getTravelDirection(description)]}deg` }}>
        <Icon path={isThere ? mdiCity : mdiAirplane} size="s" />
      </span>
      {hasFlag(country) ? <Flag country={country} width={16} /> : <Icon path={mdiEarth} size="s" />}
    </button>
  );
}
