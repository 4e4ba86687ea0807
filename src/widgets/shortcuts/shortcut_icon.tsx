import { mdiEarth } from "@mdi/js";
import { isFullColorShortcutIcon } from "../../models/shortcuts/shortcut_icon_option.ts";
import { cssColor } from "../../utils/stored_color.ts";
import { Icon } from "../common/icon.tsx";
import { shortcutDrawing } from "./shortcut_drawings.ts";

interface Props {
  iconUrl: string;
  /** 32-bit ARGB; null: the colour of the text around it. */
  color?: number | null;
  size?: "s" | "l";
}

/** The small picture of a shortcut. The globe is the one with colours of its own. */
export function ShortcutIcon({ iconUrl, color = null, size }: Props) {
  if (!isFullColorShortcutIcon(iconUrl)) {
    return <Icon path={shortcutDrawing(iconUrl)} size={size} color={color === null ? undefined : cssColor(color)} />;
  }
  return (
    <svg viewBox="0 0 24 24" className={`k-icon ${size ?? ""}`} aria-hidden="true">
      <circle cx="12" cy="12" r="9.5" fill="#4caf50" />
      <path d={mdiEarth} fill="#1976d2" />
    </svg>
  );
}
