import { observer } from "mobx-react-lite";
import { useEffect } from "react";
import { find } from "../../config/registry.ts";
import { two } from "../../utils/numbers.ts";
import { useOnClock } from "./use_now.ts";

/**
 * Beside the ways into the browser: how long the player's hospital, jail or flight still lasts, "1:04:09", under an hour
 * "04:09". Nothing when it is over, or when the player doesn't want it.
 */
export const StatusColorCounter = observer(() => {
  const own = find("OwnStatusController");
  const isWanted = own?.statusColorWidgetEnabled ?? false;
  useEffect(() => (isWanted ? own?.startStatusColorRequests() : undefined), [own, isWanted]);
  const until = isWanted ? (own?.statusUntil ?? 0) : 0;
  const left = useOnClock((now) => Math.max(0, Math.ceil(until - now / 1000)));
  if (left === 0) return null;
  const hours = Math.floor(left / 3600);
  const rest = `${two(Math.floor(left / 60) % 60)}:${two(left % 60)}`;
  return <span className="k-counter">{hours > 0 ? `${hours}:${rest}` : rest}</span>;
});
