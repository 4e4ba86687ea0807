import type { ReactNode } from "react";
import { gameUrl, openTapped, type TappedLink } from "../../services/open_link.ts";
import { useLongPress } from "./use_long_press.ts";

interface Props {
  /** For who has more to do then than to open it. */
  launch?(link: TappedLink): void;
  /** Of the game's website. */
  path: string;
  label?: string;
  className?: string;
  children: ReactNode;
}

/** Opens a page of the game: a tap as a short one, a long press as a long one. */
export function LinkButton({ launch = openTapped, path, label, className = "", children }: Props) {
  const open = (shortTap: boolean) => launch({ url: gameUrl(path), shortTap });
  const hold = useLongPress(() => open(false));
  return (
    <button type="button" className={`k-tap ${className}`} aria-label={label} onClick={() => open(true)} {...hold}>
      {children}
    </button>
  );
}
