import { observer } from "mobx-react-lite";
import { useRef } from "react";
import { the } from "../../../config/registry.ts";
import { allowedIconIds, allowedIcons } from "../../../models/profile/allowed_icons.ts";
import type { OwnProfileExtended } from "../../../models/profile/own_profile_extended.ts";
import type { IconKey } from "../../../models/profile/zendra_icons.ts";
import { getGameUrl } from "../../../services/open_link.ts";
import { HtmlParser } from "../../../utils/html_parser.ts";
import { showToast, toastColors } from "../../../utils/toasts.ts";
import { useLongPress } from "../../../widgets/common/use_long_press.ts";
import { StatusIcon } from "../../../widgets/profile/status_icon.tsx";
import type { CardProps } from "./card_props.ts";

/** Maximum time between the two taps of a double tap. */
const maxDoubleTapMs = 300;

/** Removes zero units from durations in the game's caption: " 0 days, 0 hours, ". */
const formatIconCaption = (text: string): string =>
  HtmlParser.fix(text).replaceAll(" 0 days, 0 hours, ", " ").replaceAll(" 0 days, ", " ");

export function getIconPageUrl(id: IconKey, playerId: number | null): string {
  const { url } = allowedIcons[id];
  return getGameUrl(id === "icon13" ? `${url}${playerId}` : url);
}

/** Returns the icons to show, in the order of `allowedIcons`. */
function getVisibleIconIds({ icons, life }: OwnProfileExtended, hiddenIds: readonly string[]): IconKey[] {
  const isLifeLow = (life?.current ?? 0) <= (life?.maximum ?? 0) / 4;
  return allowedIconIds.filter(
    (id) => icons?.[id] != null && !hiddenIds.includes(id) && (id !== "icon12" || isLifeLow),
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
          onOpen={(shortTap) => launchBrowser({ url: getIconPageUrl(id, profile.playerId), shortTap })}
        />
      ))}
    </div>
  );
});

interface StatusIconProps {
  id: IconKey;
  caption: string;
  onOpen(shortTap: boolean): void;
}

function StatusIconButton({ id, caption, onOpen }: StatusIconProps) {
  const lastTap = useRef(0);
  const longPressHandlers = useLongPress(() => onOpen(false));
  const onTap = (at: number) => {
    const isDoubleTap = at - lastTap.current < maxDoubleTapMs;
    lastTap.current = isDoubleTap ? 0 : at;
    if (isDoubleTap) onOpen(true);
    else showToast({ text: caption, color: toastColors.blue, seconds: 5 });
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
