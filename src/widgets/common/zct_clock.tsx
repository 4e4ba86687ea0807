import { observer } from "mobx-react-lite";
import { find, the } from "../../config/registry.ts";
import { clockText, partsOf, TimeFormatter } from "../../services/time_formatter.ts";
import { TickingText } from "./ticking_text.tsx";
import { useOnClock } from "./use_now.ts";

interface Props {
  /** The large form of the drawer's head; else two small lines for a bar. */
  large?: boolean;
}

/** The game's clock, ZCT, which is UTC. A running game event colours it. */
export const ZctClock = observer(({ large }: Props) => {
  const settings = the("SettingsProvider");
  const { currentTimeFormat, showSecondsInClock, showDateInClock, zctClockHighlightsEvents } = settings;
  const event = useOnClock((now) => (zctClockHighlightsEvents && find("GameCalendar")?.eventAt(now)) || undefined);
  const date = useOnClock((now) => {
    if (showDateInClock === "off") return "";
    const texts = new TimeFormatter(new Date(now), currentTimeFormat, "zendraTime");
    return (showDateInClock === "monthfirst" ? texts.formatMonthDay : texts.formatDayMonth).toUpperCase();
  });
  const time = (
    <TickingText
      read={(now) => clockText(partsOf(new Date(now), "zendraTime"), currentTimeFormat, showSecondsInClock)}
    />
  );
  // The light theme's orange can't be read on its bar.
  const style = event ? { color: large ? "var(--orange)" : "#ffd699" } : undefined;
  if (large) {
    return (
      <p
        style={{
          // In large text the date stands below, close to the time.
          display: "flex",
          flexWrap: "wrap",
          alignItems: "baseline",
          columnGap: 8,
          fontSize: "1.875rem",
          fontWeight: 600,
          lineHeight: 1.1,
          margin: "8px 0 10px",
          ...style,
        }}
        title={event}
      >
        {time}{" "}
        <span className="k-t12 k-quiet" style={{ fontWeight: 600, whiteSpace: "nowrap" }}>
          {["ZCT", date].filter(Boolean).join(" · ")}
        </span>
      </p>
    );
  }
  return (
    <span className="k-sunk" style={style} title={event ?? "Game time"}>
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
