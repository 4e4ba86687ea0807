import Menu from "@mui/material/Menu";
import MenuItem from "@mui/material/MenuItem";
import { type ReactNode, useState } from "react";
import { flushSync } from "react-dom";
import { Icon } from "./icon.tsx";
import { IconButton } from "./icon_button.tsx";

export interface MenuAction {
  path?: string;
  label: string;
  /** Small, below the label. */
  more?: ReactNode;
  /** One of several stands for what is so now. */
  isChosen?: boolean;
  run(): void;
}

interface Props {
  path: string;
  label: string;
  actions: readonly MenuAction[];
  small?: boolean;
  size?: "s" | "l";
  word?: boolean | string;
}

/** An icon that opens a menu. */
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
          {actions.map(({ path, label, more, isChosen, run }) => (
            <MenuItem
              key={label}
              selected={isChosen}
              role={isChosen === undefined ? undefined : "menuitemradio"}
              aria-checked={isChosen}
              sx={{ gap: 2, minHeight: 44 }}
              onClick={() => {
                // The focus is back on the button by then, and comes back there from whatever opens.
                flushSync(() => setAnchor(null));
                run();
              }}
            >
              {path && <Icon path={path} />}
              <span>
                {label}
                {more && <span className="k-line k-t12">{more}</span>}
              </span>
            </MenuItem>
          ))}
        </Menu>
      )}
    </>
  );
}
