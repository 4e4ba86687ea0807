import { observer } from "mobx-react-lite";
import { useNow } from "./use_now.ts";

const two = (value: number) => String(value).padStart(2, "0");

/** How long the player's hospital, jail or flight still lasts: "1:04:09", under an hour "04:09". `until` in ms. */
export const StatusColorCounter = observer(({ until }: { until: number }) => {
  const left = Math.max(0, Math.ceil((until - useNow()) / 1000));
  const hours = Math.floor(left / 3600);
  const rest = `${two(Math.floor(left / 60) % 60)}:${two(left % 60)}`;
  return <span className="k-t11">{hours > 0 ? `${hours}:${rest}` : rest}</span>;
});
