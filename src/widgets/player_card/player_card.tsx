import "./player_card.css";
import type { ReactNode } from "react";
import type { RefreshMark } from "../../providers/refresh/paced_refresh.ts";

interface Props {
  name: string;
  /** How a refresh went that has just ended. */
  mark?: RefreshMark;
  isPinned?: boolean;
  /** Panic mode attacks them. */
  isPanic?: boolean;
  /** `CardRow`s. */
  children: ReactNode;
}

/** Another player, in any list of players. */
export function PlayerCard({ name, mark, isPinned, isPanic, children }: Props) {
  return (
    <article
      className={["pc", isPinned && "pc-pinned", isPanic && "pc-panic"].filter(Boolean).join(" ")}
      data-mark={mark}
      aria-label={name}
    >
      <div>{children}</div>
    </article>
  );
}

/** The first has the name and what answers, the last the notes. */
export function CardRow({ place = "", children }: { place?: "" | "first" | "last"; children: ReactNode }) {
  return <div className={`pc-row ${place && `pc-${place}`}`}>{children}</div>;
}
