import { mdiAirplane, mdiHandcuffs, mdiHospital } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { type CSSProperties, useEffect } from "react";
import { find } from "../../config/registry.ts";
import { padToTwoDigits } from "../../utils/numbers.ts";
import { Icon } from "./icon.tsx";
import { useClockValue } from "./use_clock_value.ts";

const appearanceByStatus = {
  ok: null,
  hospital: { name: "Hospital", icon: mdiHospital, fill: "var(--mui-fill-hospital)" },
  jail: { name: "Jail", icon: mdiHandcuffs, fill: "var(--mui-fill-jail)" },
  travel: { name: "Flight", icon: mdiAirplane, fill: "var(--mui-fill-travelling)" },
};

/**
 * Counts down the user's remaining time in hospital, in jail or in flight, as "1:04:09" or "04:09", in the colour of
 * that state. Stands beside the buttons that open the browser. Hidden when the time is over or the user has turned the
 * counter off.
 */
export const StatusColorCounter = observer(() => {
  const status = find("OwnStatusController");
  const isEnabled = status?.statusColorWidgetEnabled ?? false;
  useEffect(() => (isEnabled ? status?.keepStatusUpdated() : undefined), [status, isEnabled]);
  const statusUntil = isEnabled ? (status?.statusUntil ?? 0) : 0;
  const secondsLeft = useClockValue((now) => Math.max(0, Math.ceil(statusUntil - now / 1000)));
  const appearance = appearanceByStatus[status?.statusColor ?? "ok"];
  if (secondsLeft === 0 || !appearance) return null;
  const hours = Math.floor(secondsLeft / 3600);
  const minutesAndSeconds = `${padToTwoDigits(Math.floor(secondsLeft / 60) % 60)}:${padToTwoDigits(secondsLeft % 60)}`;
  return (
    <span className="k-counter k-stay" style={{ "--state": appearance.fill } as CSSProperties}>
      <Icon path={appearance.icon} accessibleName={appearance.name} />
      <b aria-hidden="true">{appearance.name}</b>
      {hours > 0 ? `${hours}:${minutesAndSeconds}` : minutesAndSeconds}
    </span>
  );
});
