/*
 * Draws the strip of tabs and buttons at the bottom of the browser, and above it the menu that is
 * open. The provider holds which menu that is, as one index: a tab's place in the list, or −1 for
 * the quick menu. Buttons change this state through toggleMenu, and the bar, as an observer,
 * renders again with the matching items. Taps, repeated taps and long presses on the same button
 * can have different effects.
 */
import { mdiClose, mdiDotsHorizontal, mdiDotsHorizontalCircleOutline, mdiPlusCircle, mdiRefresh } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { the } from "../../../config/registry.ts";
import type { TabDetails } from "../../../providers/web_view/tab_details.ts";
import { Icon } from "../../common/icon.tsx";
import { StatusColorCounter } from "../../common/status_color_counter.tsx";
import { useLongPress } from "../../common/use_long_press.ts";
import { tabBarHeight } from "./bar_heights.ts";
import {
  createMainTabMenuItems,
  createQuickMenuItems,
  createTabMenuItems,
  exitFullScreen,
  openNewTab,
  openShortcuts,
} from "./menu_items.ts";
import { TabBarMenu, toggleMenu } from "./tab_bar_menu.tsx";
import { getTabLabel, TabTileContent } from "./tab_tile.tsx";
import { TabsList } from "./tabs_list.tsx";
import { useTapCounter } from "./use_tap_counter.ts";

/**
 * The bar with the tabs and the browser's buttons. `bottom`: its distance from the bottom of the browser, in pixels.
 */
export const TabBar = observer(({ bottom }: { bottom: number }) => {
  const browser = the("WebViewProvider");
  const { fullScreenExtraReloadButton, fullScreenExtraCloseButton } = the("SettingsProvider");
  const mainTab = browser.tabList[0];
  // The rest of the bar relies on a main tab at index 0, so nothing is drawn until the list has
  // one.
  if (!mainTab) return null;
  const isFullScreen = browser.currentUiMode === "fullScreen";
  // The menu starts where the strip ends: with a bottom of 38, it stands at 38 + 40 = 78 pixels. A
  // click on the strip closes the menu only if it misses the buttons, as these decide for
  // themselves.
  return (
    <>
      {browser.verticalMenuIsOpen && <TabMenuOrQuickMenu bottom={bottom + tabBarHeight} />}
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the menu's button closes it too */}
      {/* biome-ignore lint/a11y/useKeyWithClickEvents: the menu's button closes it too */}
      <div
        className="k-strip"
        data-tour="tabs"
        style={{ bottom }}
        onClick={({ target }) => !(target as Element).closest("button") && browser.verticalMenuClose()}
      >
        <MainTab tab={mainTab} />
        <TabsList />
        <QuickMenuButton isFullScreen={isFullScreen} />
        {isFullScreen && fullScreenExtraReloadButton && (
          <FullScreenExtraButton icon={mdiRefresh} label="Reload" onTap={() => browser.reloadFromOutside()} />
        )}
        {isFullScreen && fullScreenExtraCloseButton && (
          <FullScreenExtraButton
            icon={mdiClose}
            label="Close browser"
            onTap={() => browser.closeWebViewFromOutside()}
          />
        )}
        <NewTabButton />
      </div>
    </>
  );
});

/** The menu that is open now: of a tab, or the quick menu. */
const TabMenuOrQuickMenu = observer(({ bottom }: { bottom: number }) => {
  const browser = the("WebViewProvider");
  const menuTabIndex = browser.verticalMenuCurrentIndex;
  const tab = browser.tabList[menuTabIndex];
  // Index 0 gives the main tab's menu and other existing tabs get the normal one. For −1 the
  // lookup finds no tab, which selects the quick menu; an index beyond the end of the list would
  // do the same.
  const items =
    menuTabIndex === 0 && tab
      ? createMainTabMenuItems(tab)
      : tab
        ? createTabMenuItems(tab, menuTabIndex)
        : createQuickMenuItems();
  return <TabBarMenu menuTabIndex={menuTabIndex} items={items} bottom={bottom} />;
});

const MainTab = observer(({ tab }: { tab: TabDetails }) => {
  const browser = the("WebViewProvider");
  const isCurrent = browser.currentTab === 0;
  const title = tab.pageTitle || tab.url;
  const onTap = useTapCounter((taps) => {
    // A single tap on the main tab while another tab is current only switches to it. Its menu
    // needs a second tap, or a tap while it is already current.
    if (taps > 1 || isCurrent) {
      toggleMenu(0);
      return;
    }
    // The open menu may belong to another tab, so it is closed before the switch.
    browser.verticalMenuClose();
    browser.activateTab(0);
  });
  // data-menu must equal the index given to toggleMenu: the menu finds this button by it to set
  // its position and to return the focus.
  return (
    <button
      type="button"
      className={`k-tap k-tile ${isCurrent ? "on" : ""}`}
      aria-label={getTabLabel(tab, `Main tab: ${title}`)}
      title={title}
      aria-pressed={isCurrent}
      data-menu={0}
      onClick={onTap}
    >
      <TabTileContent tab={tab} />
    </button>
  );
});

function QuickMenuButton({ isFullScreen }: { isFullScreen: boolean }) {
  const onTap = useTapCounter((taps) => {
    // Exactly two taps open the shortcuts, and openShortcuts closes the menu if an earlier tap
    // opened it. Other counts toggle the menu.
    if (taps === 2) openShortcuts();
    else toggleMenu(-1);
  });
  // In full screen a long press is a quick way out; in window mode it does the same as a tap.
  const longPressHandlers = useLongPress(isFullScreen ? exitFullScreen : () => toggleMenu(-1));
  return (
    <button
      type="button"
      className="k-tap k-face k-counted"
      aria-label="Quick menu"
      data-menu={-1}
      data-tour="quick-menu"
      onClick={onTap}
      {...longPressHandlers}
    >
      <Icon
        path={isFullScreen ? mdiDotsHorizontalCircleOutline : mdiDotsHorizontal}
        color={isFullScreen ? "#ef6c00" : undefined}
      />
      <StatusColorCounter />
    </button>
  );
}

function FullScreenExtraButton({ icon, label, onTap }: { icon: string; label: string; onTap(): void }) {
  return (
    <button
      type="button"
      className="k-tap k-tile"
      aria-label={label}
      onClick={() => {
        // The strip's click handler ignores buttons, so an open menu has to be closed here.
        the("WebViewProvider").verticalMenuClose();
        onTap();
      }}
    >
      <Icon path={icon} />
    </button>
  );
}

function NewTabButton() {
  const browser = the("WebViewProvider");
  // A long press switches the tabs between icons and their other look, while a tap opens a new
  // tab.
  const longPressHandlers = useLongPress(() => {
    browser.useTabIcons = !browser.useTabIcons;
    browser.verticalMenuClose();
  });
  return (
    <button
      type="button"
      className="k-tap k-tile"
      aria-label="New tab"
      data-tour="new-tab"
      onClick={openNewTab}
      {...longPressHandlers}
    >
      <Icon path={mdiPlusCircle} />
    </button>
  );
}
