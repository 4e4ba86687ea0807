import { observer } from "mobx-react-lite";
import { useRef } from "react";
import { the } from "../../../config/registry.ts";
import { allowedIconIds, allowedIcons } from "../../../models/profile/allowed_icons.ts";
import type { OwnProfileExtended } from "../../../models/profile/own_profile_extended.ts";
import type { IconKey } from "../../../models/profile/zendra_icons.ts";
import { getGameUrl } from "../../../services/open_link.ts";
import { HtmlParser } from "../../../utils/html_parser.ts";
import { showToast, toastPalette } from "../../../utils/toasts.ts";
import { useLongPress } from "../../../widgets/common/use_long_press.ts";
import { StatusIcon } from "../../../widgets/profile/status_icon.tsx";
import type { CardProps } from "./card_props.ts";

/** Maximum time between the two taps of a double tap. */
const maxDoubleTapMs = 300;

/** Decodes a caption from the game, and removes zero days and hours from its duration: " 0 days, 0 hours, ". */
const formatIconCaption = (text: string): string =>
  HtmlParser.fix(text).replaceAll(" 0 days, 0 hours, ", " ").replaceAll(" 0 days, ", " ");

export function getIconPageUrl(id: IconKey, playerId: number | null): string {
  const { url } = allowedIcons[id];
  return getGameUrl(id === "icon13" ? `${url}${playerId}` : url);
}

/**
 * Returns the user's status icons that aren't hidden by the settings, in the order of `allowedIcons`. The "Low life"
 * icon (12) counts only up to a quarter of the maximum life, and "Hospital" (15) only in hospital, as the icons may be
 * older than the status.
 */
function getVisibleIconIds({ icons, life, status }: OwnProfileExtended, hiddenIds: readonly string[]): IconKey[] {
  const isLifeLow = (life?.current ?? 0) <= (life?.maximum ?? 0) / 4;
  return allowedIconIds.filter(
    (id) =>
      icons?.[id] != null &&
      !hiddenIds.includes(id) &&
      (id !== "icon12" || isLifeLow) &&
      (id !== "icon15" || status?.state === "Hospital"),
  );
}

/** Shows the game's status icons. A tap shows an icon's caption; a double tap or a long press opens its page. */
export const StatusIconsWrap = observer(({ page }: CardProps) => {
  const { profile, launchBrowser } = page;
  const { iconsFiltered } = the("SettingsProvider");
  if (!profile) return null;
  return (
    <div className="p-icons">
      {getVisibleIconIds(profile, iconsFiltered).map((id) => (
        <StatusIconButton
          key={id}
          id={id}
          caption={formatIconCaption(profile.icons?.[id] ?? "")}
          onOpenPage={(shortTap) => launchBrowser({ url: getIconPageUrl(id, profile.playerId), shortTap })}
        />
      ))}
    </div>
  );
});

interface StatusIconProps {
  id: IconKey;
  caption: string;
  onOpenPage(shortTap: boolean): void;
}

function StatusIconButton({ id, caption, onOpenPage }: StatusIconProps) {
  const lastTapAtRef = useRef(0);
  const longPressHandlers = useLongPress(() => onOpenPage(false));
  const onTap = (at: number) => {
    const isDoubleTap = at - lastTapAtRef.current < maxDoubleTapMs;
    lastTapAtRef.current = isDoubleTap ? 0 : at;
    if (isDoubleTap) onOpenPage(true);
    else showToast({ text: caption, color: toastPalette.blue, seconds: 5 });
  };
  return (
    <button
      type="button"
      className="k-tap"
      aria-label={caption}
      title={caption}
      onClick={(event) => onTap(event.timeStamp)}
      {...longPressHandlers}
    >
      <StatusIcon id={id} />
    </button>
  );
}
