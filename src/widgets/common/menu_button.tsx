import Menu from "@mui/material/Menu";
import MenuItem from "@mui/material/MenuItem";
import { type ReactNode, useState } from "react";
import { flushSync } from "react-dom";
import { Icon } from "./icon.tsx";
import { IconButton } from "./icon_button.tsx";

export interface MenuAction {
  icon?: string;
  label: string;
  /** Small text below the label. */
  details?: ReactNode;
  /** Only for menus in which the user chooses one of several options: whether this is the current one. */
  isChosen?: boolean;
  run(): void;
}

interface Props {
  icon: string;
  label: string;
  actions: readonly MenuAction[];
  isSmall?: boolean;
  iconSize?: "s" | "l";
  captionIfRoom?: boolean | string;
}

/** An icon button that opens a menu. */
export function MenuButton({ actions, ...button }: Props) {
  const [anchor, setAnchor] = useState<HTMLElement | null>(null);
  return (
    <>
      <IconButton {...button} onTap={(event) => setAnchor(event.currentTarget)} />
      {anchor && (
        <Menu
          open
          anchorEl={anchor}
          onClose={() => setAnchor(null)}
          slotProps={{ list: { "aria-label": button.label } }}
        >
          {actions.map(({ icon, label, details, isChosen, run }) => (
            <MenuItem
              key={label}
              selected={isChosen}
              role={isChosen === undefined ? undefined : "menuitemradio"}
              aria-checked={isChosen}
              sx={{ gap: 2, minHeight: 44 }}
              onClick={() => {
                // Closes the menu first, which returns the focus to the button. A dialog opened by `run` can then give
                // the focus back to that button.
                flushSync(() => setAnchor(null));
                run();
              }}
            >
              {icon && <Icon path={icon} />}
              <span>
                {label}
                {details && <span className="k-line k-t12">{details}</span>}
              </span>
            </MenuItem>
          ))}
        </Menu>
      )}
    </>
  );
}
