import type { ReactNode } from "react";
import { the } from "../../../config/registry.ts";
import "./timeline.css";

interface RowProps {
  time: string;
  /** Still unseen. */
  fresh: boolean;
  icon: ReactNode;
  children: ReactNode;
}

/** Something that happened, on the line that joins it to what happened before. */
export function TimelineRow({ time, fresh, icon, children }: RowProps) {
  return (
    <li className={fresh ? "k-fresh" : undefined}>
      <time>{time}</time>
      <span className="k-stop">{icon}</span>
      {children}
    </li>
  );
}

export function Timeline({ children, end }: { children: ReactNode; end: string }) {
  return (
    <>
      <ol className="k-timeline">{children}</ol>
      <p className="k-t12" style={{ textAlign: "center", marginTop: 4 }}>
        <i>({end})</i>
      </p>
    </>
  );
}

/** How long before the last reading of the game something was. */
export function occurrenceTimeFormatted(seconds: number, serverTime: Date): string {
  const minutes = Math.trunc((serverTime.getTime() / 1000 - seconds) / 60);
  const hours = Math.trunc(minutes / 60);
  if (minutes < 1) return "Seconds ago";
  if (hours < 1) return minutes === 1 ? "1 min ago" : `${minutes} mins ago`;
  if (hours < 24) return hours === 1 ? "1 hr ago" : `${hours} hrs ago`;
  return `${Math.trunc(hours / 24)} days ago`;
}

/** A colour that only helps: players can switch such colours off. */
export const textTone = (tone: "green" | "red"): string | undefined =>
  the("ThemeProvider").accesibilityNoTextColors ? undefined : `k-${tone}`;

/** The line of a folded card: calm without news, loud with some. */
export function News({ count, text }: { count: number; text: string }) {
  return <p className={textTone(count > 0 ? "red" : "green")}>{count > 0 ? <b>{text}</b> : text}</p>;
}
