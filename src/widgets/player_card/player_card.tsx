import "./player_card.css";
import type { ReactNode } from "react";
import type { PlayerRefreshStatus } from "../../providers/refresh/player_refresher.ts";

interface Props {
  name: string;
  /** Result of a refresh that has just ended. Colours the card's frame. */
  refreshResult?: PlayerRefreshStatus;
  isPinned?: boolean;
  /** Whether the player is a target of panic mode. */
  isPanicTarget?: boolean;
  /** The lines of the card, each a `CardRow`. */
  children: ReactNode;
}

/** Card of another player, for any list of players. */
export function PlayerCard({ name, refreshResult, isPinned, isPanicTarget, children }: Props) {
  return (
    <article
      className={["pc", isPinned && "pc-pinned", isPanicTarget && "pc-panic"].filter(Boolean).join(" ")}
      data-mark={refreshResult}
      aria-label={name}
    >
      <div>{children}</div>
    </article>
  );
}

/** A line of a `PlayerCard`. The first line has the player's name and the buttons, the last line has the notes. */
export function CardRow({ position = "", children }: { position?: "" | "first" | "last"; children: ReactNode }) {
  return <div className={`pc-row ${position && `pc-${position}`}`}>{children}</div>;
}
