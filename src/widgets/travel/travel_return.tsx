import { observer } from "mobx-react-lite";
import { the } from "../../config/registry.ts";
import { TimeFormatter } from "../../services/time_formatter.ts";
import { TravelTimes } from "../../services/travel/travel_times.ts";

interface Props {
  destination: string;
  /** From when the way back counts, in milliseconds since the epoch. */
  baseTime: number;
}

/** When the player could be home again at the earliest. */
export const TravelReturnWidget = observer(({ destination, baseTime }: Props) => {
  const { travelTicket, currentTimeFormat, currentTimeZone } = the("SettingsProvider");
  if (destination === "Zendra") return null;
  const minutes = TravelTimes.travelTimeMinutesOneWay(travelTicket, { countryName: destination });
  const time = new TimeFormatter(new Date(baseTime + minutes * 60_000), currentTimeFormat, currentTimeZone);
  return <p className="k-quiet k-t12">(earliest return ~{time.formatHour})</p>;
});
