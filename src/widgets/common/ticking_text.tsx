import { useClockValue } from "./use_clock_value.ts";

/**
 * A text that changes every second, such as a countdown. It reserves a width that depends only on its number of digits,
 * so that the browser doesn't lay out the page again each second.
 */
export function TickingText({ getText }: { getText(now: number): string }) {
  const text = useClockValue(getText);
  return (
    <span className="k-ticking" data-room={text.replace(/\d/g, "0")}>
      <span>{text}</span>
    </span>
  );
}
