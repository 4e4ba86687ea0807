import { mdiAirplane, mdiHandcuffs, mdiHospital } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { type CSSProperties, useEffect } from "react";
import { find } from "../../config/registry.ts";
import { two } from "../../utils/numbers.ts";
import { Icon } from "./icon.tsx";
import { useOnClock } from "./use_now.ts";

const stays = {
  ok: null,
  hospital: { name: "Hospital", icon: mdiHospital, fill: "var(--mui-fill-hospital)" },
  jail: { name: "Jail", icon: mdiHandcuffs, fill: "var(--mui-fill-jail)" },
  travel: { name: "Flight", icon: mdiAirplane, fill: "var(--mui-fill-travelling)" },
};

/**
 * Beside the ways into the browser: how long the player's hospital, jail or flight still lasts, "1:04:09", under an hour
 * "04:09", in the colour of that. Nothing when it is over, or when the player doesn't want it.
 */
export const StatusColorCounter = observer(() => {
  const own = find("OwnStatusController");
  const isWanted = own?.statusColorWidgetEnabled ?? false;
  useEffect(() => (isWanted ? own?.startStatusColorRequests() : undefined), [own, isWanted]);
  const until = isWanted ? (own?.statusUntil ?? 0) : 0;
  const left = useOnClock((now) => Math.max(0, Math.ceil(until - now / 1000)));
  const stay = stays[own?.statusColor ?? "ok"];
  if (left === 0 || !stay) return null;
  const hours = Math.floor(left / 3600);
  const rest = `${two(Math.floor(left / 60) % 60)}:${two(left % 60)}`;
  return (
    <span className="k-counter k-stay" style={{ "--state": stay.fill } as CSSProperties}>
      <Icon path={stay.icon} label={stay.name} />
      <b aria-hidden="true">{stay.name}</b>
      {hours > 0 ? `${hours}:${rest}` : rest}
    </span>
  );
});
