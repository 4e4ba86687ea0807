import "./player_card.css";
import { mdiDotsVertical } from "@mdi/js";
import Menu from "@mui/material/Menu";
import MenuItem from "@mui/material/MenuItem";
import { type MouseEvent, type ReactNode, useState } from "react";
import { Icon } from "../common/icon.tsx";
import { IconButton } from "../common/icon_button.tsx";

export interface CardAction {
  path: string;
  label: string;
  /** Fills the pane. */
  color: string;
  run(): void;
}

interface Props {
  /** Comes from the left, the other from the right. */
  start: CardAction;
  end?: CardAction;
  children: ReactNode;
}

/** A card that a finger pushes aside. Mouse and keyboard have a `CardMenu` with the same actions. */
export function SwipeCard({ start, end, children }: Props) {
  return (
    <div className="pc-swipe pc-from-left">
      <div className="pc-swipe">
        <div>{children}</div>
        {end && <Pane action={end} />}
      </div>
      <Pane action={start} />
    </div>
  );
}

function Pane({ action: { path, label, color, run } }: { action: CardAction }) {
  const act = (event: MouseEvent<HTMLButtonElement>) => {
    event.currentTarget.parentElement?.scrollTo({ left: 0, behavior: "smooth" });
    run();
  };
  return (
    <button type="button" tabIndex={-1} className="k-tap pc-pane" style={{ background: color }} onClick={act}>
      <Icon path={path} size="l" />
      {label}
    </button>
  );
}

/** What can be done with the card, where there is no finger to swipe with. */
export function CardMenu({ name, actions }: { name: string; actions: CardAction[] }) {
  const [anchor, setAnchor] = useState<HTMLElement | null>(null);
  return (
    <span className="pc-more">
      <IconButton
        small
        size="s"
        path={mdiDotsVertical}
        label={`More for ${name}`}
        onTap={(event) => setAnchor(event.currentTarget)}
      />
      {anchor && (
        <Menu open anchorEl={anchor} onClose={() => setAnchor(null)}>
          {actions.map(({ path, label, run }) => (
            <MenuItem
              key={label}
              sx={{ gap: 2, minHeight: 44 }}
              onClick={() => {
                setAnchor(null);
                run();
              }}
            >
              <Icon path={path} />
              {label}
            </MenuItem>
          ))}
        </Menu>
      )}
    </span>
  );
}
