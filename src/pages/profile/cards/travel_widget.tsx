import { mdiAirplane, mdiSledding } from "@mdi/js";
import { observer } from "mobx-react-lite";
import type { CSSProperties } from "react";
import { the } from "../../../config/registry.ts";
import type { Travel } from "../../../models/profile/shared_blocks.ts";
import { isChristmasPeriod } from "../../../services/travel/christmas.ts";
import { clock } from "../../../utils/clock.ts";
import { two } from "../../../utils/numbers.ts";
import { FillBar } from "../../../widgets/common/fill_bar.tsx";
import { Icon } from "../../../widgets/common/icon.tsx";
import { useOnClock } from "../../../widgets/common/use_now.ts";
import { Flag, flownFrom } from "../../../widgets/travel/flag.tsx";
import { TravelReturnWidget } from "../../../widgets/travel/travel_return.tsx";
import { AlertButton } from "./alert_button.tsx";
import type { CardProps } from "./card_props.ts";
import { LinkButton } from "./link_button.tsx";

/** "02h 07m"; the game may still report a flight whose time is up. */
export function timeLeft(ms: number): string {
  const minutes = Math.max(0, Math.floor(ms / 60_000));
  return `${two(Math.floor(minutes / 60))}h ${two(minutes % 60)}m`;
}

function flown({ timeLeft, timestamp, departed }: Travel): number {
  const lasts = (timestamp ?? 0) - (departed ?? 0);
  return lasts > 0 ? Math.min(1, Math.max(0, 1 - (timeLeft ?? 0) / lasts)) : 1;
}

/** The flight on its way; nothing for a player on the ground. */
export const TravelWidget = observer(({ page, repatriated = false }: CardProps & { repatriated?: boolean }) => {
  const { profile, launchBrowser } = page;
  const { dedicatedTravelCard } = the("SettingsProvider");
  const arrival = (profile?.travel?.timestamp ?? 0) * 1000;
  const left = useOnClock((now) => timeLeft(arrival - now));
  const travel = profile?.travel;
  if (!travel || (profile.status?.state !== "Traveling" && !repatriated)) return null;
  const destination = travel.destination ?? "";
  const isHomeward = destination === "Zendra";
  const part = flown(travel);
  return (
    <div className="p-flight-block">
      <div className="k-row">
        <LinkButton
          launch={launchBrowser}
          path=""
          label={`${left} to ${destination}`}
          className={`p-flight ${isHomeward ? "home" : ""}`}
        >
          <FillBar part={part} color="#90CAF9" size="l" className="p-left">
            {left}
          </FillBar>
          <span
            className="p-plane"
            style={{ "--p": part, opacity: part >= 0.2 && part <= 0.7 ? 0.3 : 1 } as CSSProperties}
          >
            {isChristmasPeriod(clock.date()) ? (
              <Icon path={mdiSledding} />
            ) : (
              <Icon path={mdiAirplane} className="p-nose" />
            )}
          </span>
        </LinkButton>
        <Flag ball={32} country={isHomeward ? flownFrom(profile.status?.description ?? "") : destination} />
        {!dedicatedTravelCard && !repatriated && (
          <span className="k-end">
            <AlertButton event="travel" />
          </span>
        )}
      </div>
      <p className="p-arriving">
        Arriving in {destination} at {page.timeText(new Date(arrival))}
      </p>
      <TravelReturnWidget destination={destination} baseTime={arrival} />
    </div>
  );
});
