import { observer } from "mobx-react-lite";
import { find, the } from "../../config/registry.ts";
import { formatClockTime, getTimeParts, TimeFormatter } from "../../services/time_formatter.ts";
import { TickingText } from "./ticking_text.tsx";
import { useClockValue } from "./use_clock_value.ts";

interface Props {
  /** The large form for the header of the drawer. Otherwise a small one in two lines for an app bar. */
  isLarge?: boolean;
}

/**
 * Shows the game's time, called ZCT, which is UTC. The clock is coloured during a game event, if the setting for that
 * is on.
 */
export const ZctClock = observer(({ isLarge }: Props) => {
  const settings = the("SettingsProvider");
  const { currentTimeFormat, showSecondsInClock, showDateInClock, zctClockHighlightsEvents } = settings;
  const gameEvent = useClockValue(
    (now) => (zctClockHighlightsEvents && find("GameCalendar")?.getEventTitleAt(now)) || undefined,
  );
  const date = useClockValue((now) => {
    if (showDateInClock === "off") return "";
    const formatter = new TimeFormatter(new Date(now), currentTimeFormat, "zendraTime");
    return (showDateInClock === "monthfirst" ? formatter.formatMonthDay : formatter.formatDayMonth).toUpperCase();
  });
  const time = (
    <TickingText
      getText={(now) =>
        formatClockTime(getTimeParts(new Date(now), "zendraTime"), currentTimeFormat, showSecondsInClock)
      }
    />
  );
  // Uses a lighter orange in app bars, because the light theme's orange isn't readable there.
  const style = gameEvent ? { color: isLarge ? "var(--orange)" : "#ffd699" } : undefined;
  if (isLarge) {
    return (
      <p
        style={{
          // Lets the date wrap to a second line with large text.
          display: "flex",
          flexWrap: "wrap",
          alignItems: "baseline",
          columnGap: 8,
          // Limits large text to the width beside the bell.
          fontSize: "min(1.875rem, 44px)",
          fontWeight: 600,
          lineHeight: 1.1,
          margin: "8px 0 10px",
          ...style,
        }}
        title={gameEvent}
      >
        {time}{" "}
        <span className="k-t12 k-quiet" style={{ fontWeight: 600, whiteSpace: "nowrap" }}>
          {["ZCT", date].filter(Boolean).join(" · ")}
        </span>
      </p>
    );
  }
  return (
    <span className="k-sunk" style={style} title={gameEvent ?? "Game time"}>
      {time}
      {date && (
        <>
          <br />
          <span className="k-t11">{date}</span>
        </>
      )}
    </span>
  );
});
