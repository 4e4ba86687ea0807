import { observer } from "mobx-react-lite";
import { type CSSProperties, type KeyboardEvent, useEffect, useLayoutEffect, useRef, useState } from "react";
import { the } from "../../../config/registry.ts";
import { getLayoutPartAttribute } from "../../../utils/layout_parts.ts";
import { Icon } from "../../common/icon.tsx";
import { useLongPress } from "../../common/use_long_press.ts";

/** One round button of a menu in the tab bar. */
export interface MenuItem {
  icon: string;
  label: string;
  onTap(): void;
  onLongPress?(): void;
  backgroundColor?: string;
  iconColor?: string;
  glowColor?: string;
}

/** The selector of the button that opens a menu. `menuTabIndex`: the tab's index, or −1 for the quick menu. */
const getMenuToggleButtonSelector = (menuTabIndex: number) => `[data-menu="${menuTabIndex}"]`;

/** Opens or closes the menu of a tab or the quick menu. `menuTabIndex`: the tab's index, or −1 for the quick menu. */
export function toggleMenu(menuTabIndex: number) {
  const browser = the("WebViewProvider");
  const isMenuOpen = browser.verticalMenuIsOpen && browser.verticalMenuCurrentIndex === menuTabIndex;
  browser.verticalMenuCurrentIndex = menuTabIndex;
  if (isMenuOpen) browser.verticalMenuClose();
  else browser.verticalMenuOpen();
}

interface Props {
  /** Index of the tab whose menu is open; −1 for the quick menu. */
  menuTabIndex: number;
  items: MenuItem[];
  /** Distance of the tab bar's top from the bottom of the browser, in pixels. */
  bottom: number;
}

const minEdgeDistance = 4;
const roundMenuButtonRadius = 20;

/** An open menu above its button. The labels are on the side with more room. */
export const TabBarMenu = observer(({ menuTabIndex, items, bottom }: Props) => {
  const menuRef = useRef<HTMLDivElement>(null);
  const [position, setPosition] = useState<CSSProperties | null>(null);
  const close = () => the("WebViewProvider").verticalMenuClose();

  useLayoutEffect(() => {
    const frameRect = menuRef.current?.parentElement?.getBoundingClientRect();
    const buttonRect = document.querySelector(getMenuToggleButtonSelector(menuTabIndex))?.getBoundingClientRect();
    if (!frameRect || !buttonRect) return;
    const buttonCenter = buttonRect.left + buttonRect.width / 2 - frameRect.left;
    const getEdgeDistance = (centerDistance: number) =>
      Math.max(centerDistance - roundMenuButtonRadius, minEdgeDistance);
    setPosition(
      buttonCenter < frameRect.width / 2
        ? { left: getEdgeDistance(buttonCenter) }
        : { right: getEdgeDistance(frameRect.width - buttonCenter) },
    );
  }, [menuTabIndex]);

  // Returns the focus when the menu closes, also before an item opens a dialog: to the menu's button, or after a click
  // to the web page, which kept the keyboard.
  useLayoutEffect(() => {
    const menuElement = menuRef.current;
    const webPageInput = document.activeElement?.closest(".k-picture") && document.activeElement;
    return () => {
      if (!menuElement?.contains(document.activeElement)) return;
      const elementToFocus = webPageInput || document.querySelector(getMenuToggleButtonSelector(menuTabIndex));
      if (elementToFocus instanceof HTMLElement) elementToFocus.focus({ preventScroll: true });
    };
  }, [menuTabIndex]);

  useEffect(() => {
    if (!position) return;
    // Scrolls to the lowest item, which is the nearest to the finger.
    menuRef.current?.scrollTo(0, menuRef.current.scrollHeight);
    menuRef.current?.focus({ preventScroll: true });
  }, [position]);

  const onKeyDown = (event: KeyboardEvent) => {
    const itemElements = [...(menuRef.current?.children ?? [])] as HTMLElement[];
    const focusedIndex = itemElements.indexOf(document.activeElement as HTMLElement);
    if (event.key === "ArrowUp") itemElements.at(focusedIndex < 0 ? -1 : focusedIndex - 1)?.focus();
    else if (event.key === "ArrowDown") itemElements[(focusedIndex + 1) % itemElements.length]?.focus();
    else if (event.key === "Escape" || event.key === "Tab") close();
    else return;
    event.preventDefault();
    event.stopPropagation();
  };

  return (
    <>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the menu's button closes it too */}
      {/* biome-ignore lint/a11y/useKeyWithClickEvents: the menu's button closes it too */}
      <div className="w-dim k-menu-cover" style={{ bottom }} onClick={close} />
      <div
        ref={menuRef}
        className={`k-menu ${position?.right === undefined ? "" : "left"}`}
        {...getLayoutPartAttribute("uncoveredButtons")}
        role="menu"
        aria-label={menuTabIndex < 0 ? "Quick menu" : "Tab"}
        tabIndex={-1}
        style={{ bottom, maxHeight: `calc(100% - ${bottom}px)`, ...(position ?? { visibility: "hidden" }) }}
        onKeyDown={onKeyDown}
      >
        {items.map((item) => (
          <MenuItemButton key={item.label} item={item} />
        ))}
      </div>
    </>
  );
});

function MenuItemButton({ item }: { item: MenuItem }) {
  const longPressHandlers = useLongPress(item.onLongPress);
  const { backgroundColor, iconColor, glowColor } = item;
  return (
    <button type="button" role="menuitem" className="k-tap" onClick={item.onTap} {...longPressHandlers}>
      <span
        className="w-round"
        style={{ "--disc": backgroundColor, "--glyph": iconColor, "--glow": glowColor } as CSSProperties}
      >
        <Icon path={item.icon} size="l" />
      </span>
      <span className="w-word">{item.label}</span>
    </button>
  );
}
