/*
 * Opens a menu below an icon button and launches the chosen page of the game. An item reports
 * whether it was tapped or pressed long, and the menu passes that on to `launchBrowser` together
 * with the page's address.
 */
import {
  mdiBagPersonal,
  mdiCity,
  mdiDumbbell,
  mdiFingerprint,
  mdiHandshake,
  mdiHome,
  mdiNavigationVariantOutline,
} from "@mdi/js";
import Menu from "@mui/material/Menu";
import MenuItem from "@mui/material/MenuItem";
import { useState } from "react";
import { getGameUrl } from "../../services/open_link.ts";
import { Icon } from "../../widgets/common/icon.tsx";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { useLongPress } from "../../widgets/common/use_long_press.ts";
import type { ProfilePageState } from "./profile_page_state.ts";

/**
 * Name, path below the game's address, and icon. The names also serve as React keys and so must be
 * unique. `as const` keeps each entry a tuple, so that its parts have their own types when
 * destructured.
 */
const gamePages = [
  ["City", "city.php", mdiCity],
  ["Trades", "trade.php", mdiHandshake],
  ["Items", "item.php", mdiBagPersonal],
  ["Crimes", "crimes.php#/step=main", mdiFingerprint],
  ["Gym", "gym.php", mdiDumbbell],
  ["Home", "", mdiHome],
] as const;

/** Menu in the app bar with the game's most used pages. */
export function GamePagesMenu({ launchBrowser }: { launchBrowser: ProfilePageState["launchBrowser"] }) {
  // The button's element serves both as the position of the menu and as its open state: null means
  // closed.
  const [menuAnchor, setMenuAnchor] = useState<HTMLElement | null>(null);
  const closeMenu = () => setMenuAnchor(null);
  return (
    <>
      <IconButton
        icon={mdiNavigationVariantOutline}
        label="Pages of the game"
        captionIfRoom="Pages"
        onTap={(event) => setMenuAnchor(event.currentTarget)}
      />
      <Menu
        open={menuAnchor !== null}
        anchorEl={menuAnchor}
        onClose={closeMenu}
        slotProps={{ list: { "aria-label": "Pages of the game" } }}
      >
        {gamePages.map(([name, path, icon]) => (
          <GamePageItem
            key={name}
            name={name}
            icon={icon}
            onOpenPage={(shortTap) => {
              // The menu is closed here because choosing an item doesn't trigger the menu's
              // `onClose`.
              closeMenu();
              launchBrowser({ url: getGameUrl(path), shortTap });
            }}
          />
        ))}
      </Menu>
    </>
  );
}

interface GamePageItemProps {
  name: string;
  icon: string;
  onOpenPage(shortTap: boolean): void;
}

/** A menu item. `Menu` passes further props for keyboard navigation, which must reach `MenuItem`. */
function GamePageItem({ name, icon, onOpenPage, ...menuProps }: GamePageItemProps) {
  // A long press reports false, a click true. In the element below, the order of the spreads
  // matters: `menuProps` come first, so they can't replace this component's own `sx` and handlers.
  const longPressHandlers = useLongPress(() => onOpenPage(false));
  return (
    <MenuItem
      {...menuProps}
      sx={{ gap: 2, "&&": { minHeight: 44, outlineOffset: -2 } }}
      onClick={() => onOpenPage(true)}
      {...longPressHandlers}
    >
      <Icon path={icon} className="k-quiet" />
      {name}
    </MenuItem>
  );
}
