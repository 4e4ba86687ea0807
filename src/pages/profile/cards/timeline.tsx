import type { ReactNode } from "react";
import { the } from "../../../config/registry.ts";
import "./timeline.css";

interface EventOrMessageRowProps {
  timeText: string;
  /** Whether the entry is unread. */
  isUnread: boolean;
  icon: ReactNode;
  children: ReactNode;
}

/** An entry of the timeline: time, icon and content. */
export function EventOrMessageRow({ timeText, isUnread, icon, children }: EventOrMessageRowProps) {
  return (
    <li className={isUnread ? "k-fresh" : undefined}>
      <time>{timeText}</time>
      <span className="k-stop">{icon}</span>
      {children}
    </li>
  );
}

export function EventsOrMessagesTimeline({ children, footerText }: { children: ReactNode; footerText: string }) {
  return (
    <>
      <ol className="k-timeline">{children}</ol>
      <p className="k-t12" style={{ textAlign: "center", marginTop: 4 }}>
        <i>({footerText})</i>
      </p>
    </>
  );
}

/**
 * Formats how long ago `seconds` (Unix time) was: "2 hrs ago". Counts back from `serverTime`, the time of the last
 * response.
 */
export function occurrenceTimeFormatted(seconds: number, serverTime: Date): string {
  const minutes = Math.trunc((serverTime.getTime() / 1000 - seconds) / 60);
  const hours = Math.trunc(minutes / 60);
  if (minutes < 1) return "Seconds ago";
  if (hours < 1) return minutes === 1 ? "1 min ago" : `${minutes} mins ago`;
  if (hours < 24) return hours === 1 ? "1 hr ago" : `${hours} hrs ago`;
  return `${Math.trunc(hours / 24)} days ago`;
}

/** Returns the class for coloured text, or undefined if the user has switched off text colours. */
export const getTextColorClassIfEnabled = (tone: "green" | "red"): string | undefined =>
  the("ThemeProvider").accesibilityNoTextColors ? undefined : `k-${tone}`;

/** Summary line of a collapsed card; bold and red if `count` is above 0. */
export function CollapsedSummary({ count, text }: { count: number; text: string }) {
  return <p className={getTextColorClassIfEnabled(count > 0 ? "red" : "green")}>{count > 0 ? <b>{text}</b> : text}</p>;
}
