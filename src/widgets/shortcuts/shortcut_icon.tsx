import { mdiEarth } from "@mdi/js";
import { isFullColorShortcutIcon } from "../../models/shortcuts/shortcut_icon_option.ts";
import { toCssColor } from "../../utils/stored_color.ts";
import { Icon } from "../common/icon.tsx";
import { getShortcutIconSvgPathData } from "./shortcut_icon_paths.ts";

interface Props {
  iconUrl: string;
  /** 32-bit ARGB, or null for the colour of the text around the icon. */
  color?: number | null;
  size?: "s" | "l";
}

/** Icon of a shortcut. The globe is the only icon with colours of its own. */
export function ShortcutIcon({ iconUrl, color = null, size }: Props) {
  if (!isFullColorShortcutIcon(iconUrl)) {
    return (
      <Icon
        path={getShortcutIconSvgPathData(iconUrl)}
        size={size}
        color={color === null ? undefined : toCssColor(color)}
      />
    );
  }
  return (
    <svg viewBox="0 0 24 24" className={`k-icon ${size ?? ""}`} aria-hidden="true">
      <circle cx="12" cy="12" r="9.5" fill="#4caf50" />
      <path d={mdiEarth} fill="#1976d2" />
    </svg>
  );
}
