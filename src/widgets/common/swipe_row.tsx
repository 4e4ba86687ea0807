import "./swipe_row.css";
import type { ReactNode } from "react";
import { Icon } from "./icon.tsx";

interface Action {
  path: string;
  label: string;
  /** Fills the pane. */
  color: string;
  run(): void;
}

interface Props {
  action: Action;
  children: ReactNode;
}

/** A card that gives way to a finger and shows what else can be done with it. A mouse finds that at the card's end. */
export function SwipeRow({ action: { path, label, color, run }, children }: Props) {
  return (
    <div className="k-swipe">
      <div>{children}</div>
      <button type="button" className="k-tap" style={{ background: color }} onClick={run}>
        <Icon path={path} />
        {label}
      </button>
    </div>
  );
}
