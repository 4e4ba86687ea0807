import { mdiAirplaneLanding, mdiAirplaneTakeoff, mdiInformationOutline } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import { the } from "../../../config/registry.ts";
import { notificationTypes } from "../../../services/exact_alarms.ts";
import { gameUrl } from "../../../services/open_link.ts";
import { Card } from "../../../widgets/common/card.tsx";
import { Icon } from "../../../widgets/common/icon.tsx";
import { IconButton } from "../../../widgets/common/icon_button.tsx";
import { LinkButton } from "../../../widgets/common/link_button.tsx";
import { useOnClock } from "../../../widgets/common/use_now.ts";
import { Flag } from "../../../widgets/travel/flag.tsx";
import { ForeignStockButton } from "../../../widgets/travel/foreign_stock_button.tsx";
import { TravelReturnWidget } from "../../../widgets/travel/travel_return.tsx";
import { disregard, isDisregarded, ownCrime } from "../organized_crimes.ts";
import { AlertButton } from "./alert_button.tsx";
import type { CardProps } from "./card_props.ts";
import { DisregardCrimeDialog } from "./organized_crime.tsx";
import { TravelWidget } from "./travel_widget.tsx";

/** From then on the landing is all that counts. */
const approachSeconds = 180;
const hourMs = 3_600_000;

/** Where the player flies or is, and what they can do about it. */
export const TravelCard = observer(({ page }: CardProps) => {
  const { profile } = page;
  const { dedicatedTravelCard, colorCodedStatusCard } = the("SettingsProvider");
  if (!dedicatedTravelCard || !profile) return null;
  const state = profile.status?.state;
  const isFlownHome = state === "Hospital" && (profile.travel?.timeLeft ?? 0) > 0;
  if (state !== "Traveling" && !isFlownHome)
    return state === "Abroad" ? <Abroad page={page} /> : <AtHome page={page} />;
  return (
    <Card title="Travel" runs state={colorCodedStatusCard ? "var(--mui-fill-travelling)" : undefined}>
      {isFlownHome && <p className="k-red k-t11">REPATRIATED</p>}
      <TravelWidget page={page} repatriated={isFlownHome} />
      <Foot page={page} />
    </Card>
  );
});

const Foot = observer(({ page }: CardProps) => {
  const { profile, launchBrowser, updateCallback } = page;
  if ((profile?.travel?.timeLeft ?? 0) <= approachSeconds) return <ArrivalButton page={page} />;
  return (
    <div className="k-row p-keys">
      <ForeignStockButton launchBrowser={launchBrowser} updateCallback={updateCallback} />
      <span className="k-line">
        {notificationTypes.map((type) => (
          <AlertButton key={type} event="travel" type={type} />
        ))}
      </span>
    </div>
  );
});

/** Taps and long presses are swapped here: shortly before the landing players want the whole browser at once. */
const ArrivalButton = observer(({ page }: CardProps) => {
  const launch = ({ shortTap }: { shortTap: boolean }) => page.launchBrowser({ url: gameUrl(""), shortTap });
  return (
    <div className="k-row p-keys">
      <LinkButton launch={({ shortTap }) => launch({ shortTap: !shortTap })} path="" className="k-raised p-arrival">
        <Icon path={mdiAirplaneLanding} />
        <span>
          Approaching
          <br />
          {page.profile?.travel?.destination}
        </span>
      </LinkButton>
      <ForeignStockButton launchBrowser={launch} updateCallback={page.updateCallback} />
    </div>
  );
});

const Abroad = observer(({ page }: CardProps) => {
  const { profile, launchBrowser, updateCallback } = page;
  const destination = profile?.travel?.destination ?? "";
  return (
    <Card
      title="Travel"
      single
      actions={
        <>
          <LinkButton launch={launchBrowser} path="" className="k-raised">
            <Flag country={destination} />
            <span>
              Visit
              <br />
              {destination}
            </span>
          </LinkButton>
          <ForeignStockButton launchBrowser={launchBrowser} updateCallback={updateCallback} />
        </>
      }
    >
      {profile?.travel && <TravelReturnWidget flight={profile.travel} />}
    </Card>
  );
});

const AtHome = observer(({ page }: CardProps) => {
  const { launchBrowser, updateCallback } = page;
  return (
    <Card
      title="Travel"
      single
      actions={
        <>
          <LinkButton launch={launchBrowser} path="travelagency.php" label="Open Travel Agency" className="k-raised">
            <Icon path={mdiAirplaneTakeoff} />
            <span>
              Travel
              <br />
              Agency
            </span>
          </LinkButton>
          <ForeignStockButton launchBrowser={launchBrowser} updateCallback={updateCallback} />
        </>
      }
    >
      <CrimeAdvisory page={page} />
    </Card>
  );
});

/** Who flies off now could miss the faction's crime. */
const CrimeAdvisory = observer(({ page }: CardProps) => {
  const advisory = page.answer(ownCrime)?.advisory;
  const [asking, setAsking] = useState(false);
  const isSoon = useOnClock((now) => advisory !== undefined && advisory.ocTime.getTime() - now < 10 * hourMs);
  if (!isSoon || !advisory || isDisregarded(advisory)) return null;
  const { ocTime, ocEventsKnown, ocEventsText, ocStatusText } = advisory;
  if (!ocEventsKnown && !ocStatusText) return null;
  return (
    <div className="k-orange k-t12 k-line">
      {ocEventsKnown ? ocEventsText : ocStatusText}
      {ocEventsKnown && (
        <IconButton
          small
          size="s"
          path={mdiInformationOutline}
          label="About this crime"
          onTap={() => setAsking(true)}
        />
      )}
      {asking && <DisregardCrimeDialog disregardCallback={() => disregard(ocTime)} onClose={() => setAsking(false)} />}
    </div>
  );
});
