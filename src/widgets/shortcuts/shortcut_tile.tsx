import "./shortcuts.css";
import { mdiHeartPlusOutline } from "@mdi/js";
import { observer } from "mobx-react-lite";
import type { CSSProperties } from "react";
import { the } from "../../config/registry.ts";
import type { Shortcut } from "../../models/shortcuts/shortcut.ts";
import { toCssColor } from "../../utils/stored_color.ts";
import { showToast, toastPalette } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { Icon } from "../common/icon.tsx";
import { useLongPress } from "../common/use_long_press.ts";
import { ShortcutIcon } from "./shortcut_icon.tsx";

const invalidUrlMessage = "This shortcut can't be opened. Edit it so that its URL begins with 'https://'";

interface Props {
  shortcut: Shortcut;
  /** The tile style that the user has chosen: "both", "icon" or "text". */
  tileType: string;
  /** Called with the shortcut's URL, in which the user's own ids have been filled in. */
  onOpen(link: { url: string; shortTap: boolean }): void;
}

/** Tile that opens a shortcut on a tap or long press. */
export const ShortcutTile = observer(({ shortcut, tileType, onOpen }: Props) => {
  const openShortcut = (shortTap: boolean) => {
    const url = the("ShortcutsProvider").getAddress(shortcut);
    // Checks the URL, because shortcuts from backups or shared lists can contain any text there.
    if (/^https?:\/\//i.test(url)) onOpen({ url, shortTap });
    else showToast({ text: invalidUrlMessage, color: toastPalette.orange });
  };
  const longPressHandlers = useLongPress(() => openShortcut(false));
  return (
    <button
      type="button"
      className={`k-tap s-tile ${tileType}`}
      style={{ "--edge": toCssColor(shortcut.color) } as CSSProperties}
      aria-label={`Shortcut to ${shortcut.name}`}
      title={shortcut.name}
      onClick={() => openShortcut(true)}
      {...longPressHandlers}
    >
      {tileType !== "text" && <ShortcutIcon iconUrl={shortcut.iconUrl} color={shortcut.iconColor} />}
      {tileType !== "icon" && <span className="k-clamp">{shortcut.nickname}</span>}
    </button>
  );
});

/** Tile that opens the page on which the user chooses shortcuts. */
export function EditShortcutsTile({ tileType }: { tileType: string }) {
  return (
    <button
      type="button"
      className={`k-tap s-tile edit ${tileType}`}
      aria-label="Open shortcuts menu"
      title="Open shortcuts menu"
      onClick={() => unawaited(the("Navigation").openPage("ShortcutsPage", {}), "shortcuts")}
    >
      <Icon path={mdiHeartPlusOutline} />
    </button>
  );
}
