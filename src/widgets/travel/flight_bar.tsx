import { mdiAirplane, mdiSledding } from "@mdi/js";
import { observer } from "mobx-react-lite";
import type { ComponentProps, CSSProperties } from "react";
import { home } from "../../services/places.ts";
import { isChristmasPeriod } from "../../services/travel/christmas.ts";
import { type Flight, landingOf, partFlown, timeLeft } from "../../services/travel/flights.ts";
import { clock } from "../../utils/clock.ts";
import { FillBar } from "../common/fill_bar.tsx";
import { Icon } from "../common/icon.tsx";
import { LinkButton } from "../common/link_button.tsx";
import { useOnClock } from "../common/use_now.ts";
import "./flight_bar.css";

interface Props extends Pick<ComponentProps<typeof LinkButton>, "launch"> {
  flight: Flight;
}

const FlightWay = observer(({ flight }: Pick<Props, "flight">) => {
  const left = useOnClock((now) => timeLeft(landingOf(flight) - now));
  const part = useOnClock((now) => Math.round(partFlown(flight, now) * 1000) / 1000);
  return (
    <>
      <FillBar part={part} color="#90CAF9" size="l" className="fl-left">
        {left}
      </FillBar>
      <span
        className="fl-plane"
        style={{ "--p": part, opacity: part >= 0.2 && part <= 0.7 ? 0.3 : 1 } as CSSProperties}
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

const classOf = ({ destination }: Flight) => `fl-bar ${destination === home ? "home" : ""}`;

/** How far the player's flight has come, and how long it takes. Home lies at the left. A tap opens the game. */
export const FlightBar = observer(({ flight, launch }: Props) => {
  const left = useOnClock((now) => timeLeft(landingOf(flight) - now));
  return (
    <LinkButton launch={launch} path="" label={`${left} to ${flight.destination}`} className={classOf(flight)}>
      <FlightWay flight={flight} />
    </LinkButton>
  );
});

/** The same within something else that can be tapped. */
export const PlainFlightBar = ({ flight }: Pick<Props, "flight">) => (
  <span className={classOf(flight)}>
    <FlightWay flight={flight} />
  </span>
);
