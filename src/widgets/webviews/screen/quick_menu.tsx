import { observer } from "mobx-react-lite";
import { type CSSProperties, useLayoutEffect, useRef, useState } from "react";
import { the } from "../../../config/registry.ts";
import { Icon } from "../../common/icon.tsx";
import { useLongPress } from "../../common/use_long_press.ts";

/** One round button of a quick menu. */
export interface MenuItem {
  icon: string;
  label: string;
  run(): void;
  hold?(): void;
  disc?: string;
  glyph?: string;
  glow?: string;
}

/** −1: the browser's own menu, else a tab's place. */
export const menuOwner = (owner: number) => `[data-menu="${owner}"]`;

/** Opens a tab's menu, or closes it; an open menu of another moves here. */
export function toggleMenu(owner: number) {
  const browser = the("WebViewProvider");
  const here = browser.verticalMenuIsOpen && browser.verticalMenuCurrentIndex === owner;
  browser.verticalMenuCurrentIndex = owner;
  if (here) browser.verticalMenuClose();
  else browser.verticalMenuOpen();
}

interface Props {
  owner: number;
  items: MenuItem[];
  /** Where the strip of tabs ends, from below. */
  bottom: number;
}

/** The open quick menu, straight above its tile. */
export const QuickMenu = observer(({ owner, items, bottom }: Props) => {
  const menu = useRef<HTMLDivElement>(null);
  const [left, setLeft] = useState<number | null>(null);

  useLayoutEffect(() => {
    const frame = menu.current?.parentElement?.getBoundingClientRect();
    const tile = document.querySelector(menuOwner(owner))?.getBoundingClientRect();
    if (!frame || !tile) return;
    const middle = tile.left + tile.width / 2 - frame.left;
    setLeft(Math.min(Math.max(middle, 30), frame.width - 30));
    // The lowest item is the nearest to the finger.
    menu.current?.scrollTo(0, menu.current.scrollHeight);
  }, [owner]);

  return (
    <>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the menu's button closes it too */}
      {/* biome-ignore lint/a11y/useKeyWithClickEvents: the menu's button closes it too */}
      <div className="k-menu-cover" style={{ bottom }} onClick={() => the("WebViewProvider").verticalMenuClose()} />
      <div
        ref={menu}
        className="k-menu"
        role="menu"
        style={{ bottom, left: left ?? 0, visibility: left === null ? "hidden" : "visible" }}
      >
        {items.map((item) => (
          <Round key={item.label} item={item} />
        ))}
      </div>
    </>
  );
});

function Round({ item }: { item: MenuItem }) {
  const hold = useLongPress(item.hold);
  const { disc, glyph, glow } = item;
  return (
    <button
      type="button"
      role="menuitem"
      aria-label={item.label}
      title={item.label}
      className="k-tap w-round"
      style={{ "--disc": disc, "--glyph": glyph, "--glow": glow } as CSSProperties}
      onClick={item.run}
      {...hold}
    >
      <Icon path={item.icon} size="l" />
    </button>
  );
}
