/*
 * Draws a running flight as a filled bar with an aircraft or sled icon, either as a button that
 * links into the game or as a plain span. Both exported bars wrap the same FlightProgress, which
 * derives its text and fraction from the flight and the clock. They share getClassName, so the
 * direction styling is the same in both.
 */
import { mdiAirplane, mdiSledding } from "@mdi/js";
import { observer } from "mobx-react-lite";
import type { ComponentProps, CSSProperties } from "react";
import { homeCity } from "../../services/player_location.ts";
import { isChristmasPeriod } from "../../services/travel/christmas.ts";
import {
  formatHoursAndMinutes,
  getFlightProgress,
  getLandingMs,
  type LatestFlight,
} from "../../services/travel/flights.ts";
import { clock } from "../../utils/clock.ts";
import { FillBar } from "../common/fill_bar.tsx";
import { GameLinkButton } from "../common/game_link_button.tsx";
import { Icon } from "../common/icon.tsx";
import { useClockValue } from "../common/use_clock_value.ts";
import "./flight_bar.css";

interface FlightBarProps extends Pick<ComponentProps<typeof GameLinkButton>, "openLink"> {
  flight: LatestFlight;
}

const FlightProgress = observer(({ flight }: Pick<FlightBarProps, "flight">) => {
  const timeLeftText = useClockValue((now) => formatHoursAndMinutes(getLandingMs(flight) - now));
  // Rounds to three decimals, so 0.43218 becomes 0.432 and clock values that lie close together
  // give the same number.
  const progress = useClockValue((now) => Math.round(getFlightProgress(flight, now) * 1000) / 1000);
  // The fraction reaches the stylesheet as `--p`. From 0.2 to 0.7, both ends included, the icon is
  // drawn at opacity 0.3, so 0.45 is faint and 0.71 is solid.
  return (
    <>
      <FillBar fraction={progress} color="#90CAF9" size="l" className="fl-left">
        {timeLeftText}
      </FillBar>
      <span
        className="fl-plane"
        style={{ "--p": progress, opacity: progress >= 0.2 && progress <= 0.7 ? 0.3 : 1 } as CSSProperties}
      >
        {isChristmasPeriod(clock.date()) ? (
          <Icon path={mdiSledding} />
        ) : (
          <Icon path={mdiAirplane} className="fl-nose" />
        )}
      </span>
    </>
  );
});

/**
 * A flight to the home city gets "fl-bar home".
 */
const getClassName = ({ destination }: LatestFlight) => `fl-bar ${destination === homeCity ? "home" : ""}`;

/** Shows the progress of a flight and the time left. The home city is at the left end. A tap opens the game. */
export const FlightBarWithGameLink = observer(({ flight, openLink }: FlightBarProps) => {
  // Computed here as well because the button's accessible name needs the time left.
  const timeLeftText = useClockValue((now) => formatHoursAndMinutes(getLandingMs(flight) - now));
  return (
    <GameLinkButton
      openLink={openLink}
      gamePath=""
      accessibleName={`${timeLeftText} to ${flight.destination}`}
      className={getClassName(flight)}
    >
      <FlightProgress flight={flight} />
    </GameLinkButton>
  );
});

/** The progress of a flight without a button of its own, for use inside another button. */
export const FlightBarWithoutLink = ({ flight }: Pick<FlightBarProps, "flight">) => (
  <span className={getClassName(flight)}>
    <FlightProgress flight={flight} />
  </span>
);
