import { useOnClock } from "./use_now.ts";

/**
 * A text that changes each second. It stands in a room that only its form decides, all figures being as wide, so that
 * the browser lays out nothing around it anew.
 */
export function TickingText({ read }: { read(now: number): string }) {
  const text = useOnClock(read);
  return (
    <span className="k-ticking" data-room={text.replace(/\d/g, "0")}>
      <span>{text}</span>
    </span>
  );
}
