import type { ReactNode } from "react";
import { getGameUrl, openTappedLink, type TappedLink } from "../../services/open_link.ts";
import { useLongPress } from "./use_long_press.ts";

interface Props {
  /** Replaces `openTappedLink` for callers that do more than open the page. */
  openLink?(link: TappedLink): void;
  /** Path on the game's website. */
  gamePath: string;
  accessibleName?: string;
  className?: string;
  children: ReactNode;
}

/**
 * Button that opens a page of the game's website. A long press may open it in another way than a tap, depending on the
 * settings.
 */
export function GameLinkButton({
  openLink = openTappedLink,
  gamePath,
  accessibleName,
  className = "",
  children,
}: Props) {
  const openPath = (shortTap: boolean) => openLink({ url: getGameUrl(gamePath), shortTap });
  const longPressHandlers = useLongPress(() => openPath(false));
  return (
    <button
      type="button"
      className={`k-tap ${className}`}
      aria-label={accessibleName}
      onClick={() => openPath(true)}
      {...longPressHandlers}
    >
      {children}
    </button>
  );
}
