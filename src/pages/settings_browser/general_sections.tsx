/*
 * Builds the general and the download sections of the browser settings. Most rows write straight
 * to a provider, but three choices go through functions here: the browser style, which is spread
 * over two stored fields, the refresh method, which two providers must learn of, and the arrows,
 * which may bring up a notice. The general section picks its rows by the current style, so it must
 * be built again after the style changes.
 */
import { the } from "../../config/registry.ts";
import type { BrowserRefreshSetting } from "../../models/browser/browser_refresh_setting.ts";
import { analytics } from "../../services/analytics.ts";
import { showToast, toastPalette } from "../../utils/toasts.ts";
import { SelectRow } from "../../widgets/common/form.tsx";
import type { SearchableRow, SearchableSection } from "../../widgets/settings/searchable_rows.tsx";
import { createBrowserSettingSwitchRow, createSettingSwitchRow } from "../../widgets/settings/setting_rows.tsx";

/**
 * The single choice shown to the user, standing for a flag and a type number in WebViewProvider.
 * getChosenBrowserStyle and changeBrowserStyle translate in opposite directions and must be kept
 * in agreement.
 */
type BrowserStyleName = "default" | "bottom_bar" | "dialog";

function getChosenBrowserStyle(): BrowserStyleName {
  const { bottomBarStyleEnabled, bottomBarStyleType } = the("WebViewProvider");
  // The flag comes first, because the type keeps its last value while the flag is off. A type of 2
  // with the flag off is still "default".
  if (!bottomBarStyleEnabled) return "default";
  // Only 2 means the dialog; any other type number is treated as the bottom bar.
  return bottomBarStyleType === 2 ? "dialog" : "bottom_bar";
}

function changeBrowserStyle(browserStyle: BrowserStyleName) {
  const browser = the("WebViewProvider");
  analytics.setUserProperty("browser_style", browserStyle);
  browser.bottomBarStyleEnabled = browserStyle !== "default";
  // "dialog" stores 2 and "bottom_bar" stores 1, which getChosenBrowserStyle reads back as the
  // same names. For "default" the type is left alone, as the flag already decides.
  if (browserStyle !== "default") browser.bottomBarStyleType = browserStyle === "dialog" ? 2 : 1;
}

function changeRefreshMethod(refreshMethod: BrowserRefreshSetting) {
  // The settings get the choice and the browser's provider is told as well; leaving out either
  // call would let the two disagree.
  the("SettingsProvider").changeBrowserRefreshMethod(refreshMethod);
  the("WebViewProvider").updatePullToRefresh(refreshMethod);
}

/** Window width in px from which the navigation arrows always fit beside the page title. */
const minWidthWhereArrowsFitPx = 500;

function changeArrowVisibility(arrowVisibility: string) {
  the("SettingsProvider").browserShowNavArrowsAppbar = arrowVisibility;
  // The notice is only for "narrow", shown to the user as "Always", in a window below the limit:
  // at 499 px it appears, at 500 px it doesn't. The choice has been saved by then in either case.
  if (arrowVisibility !== "narrow" || window.innerWidth >= minWidthWhereArrowsFitPx) return;
  showToast({
    text: `Please note that your current screen configuration (${Math.round(window.innerWidth)} DPI) might not be wide enough to display the navigation arrows in all circumstances (e.g. when other icons are present, such as when chaining).\n\nRemember you can always swipe left or right in the page title to navigate.`,
    color: toastPalette.blue,
    seconds: 15,
  });
}

/** Settings for the browser's appearance and basic behaviour. */
export function createGeneralSection(): SearchableSection {
  const settings = the("SettingsProvider");
  // Read once, so that the select row and the two rows that depend on the style agree within one
  // build.
  const browserStyle = getChosenBrowserStyle();
  // A row that doesn't suit the style becomes `false` and keeps its place in the list until the
  // end. The default style has the arrows row, the other two have the tabs row.
  const rows: (SearchableRow | false)[] = [
    {
      label: "Browser style",
      view: (
        <SelectRow<BrowserStyleName>
          label="Browser style"
          value={browserStyle}
          options={[
            ["default", "Default"],
            ["bottom_bar", "Bottom bar"],
            ["dialog", "Dialog"],
          ]}
          onChange={changeBrowserStyle}
          help="There are three browser styles available, all sharing the same functionality. Please have a look at the Tips section for more information, or try them for yourself!"
        />
      ),
    },
    browserStyle !== "default" &&
      createBrowserSettingSwitchRow(
        "browserBottomBarStylePlaceTabsAtBottom",
        "Tabs below navigation bar",
        'If enabled, browser tabs will be placed at the very bottom of the browser window (below the "close" button and navigation controls)',
      ),
    createSettingSwitchRow("loadBarBrowser", "Show load bar"),
    createSettingSwitchRow(
      "restoreScrollAfterReload",
      "Restore scroll on reload",
      "When reloading a page, the browser will return to the same scroll position it was at before the reload",
    ),
    {
      label: "Refresh method",
      view: (
        <SelectRow<BrowserRefreshSetting>
          label="Refresh method"
          value={settings.browserRefreshMethod}
          options={[
            ["icon", "Icon"],
            ["pull", "Pull to refresh"],
            ["both", "Both"],
          ]}
          onChange={changeRefreshMethod}
          help="The browser has pull to refresh functionality. However, you can get an extra refresh icon if it's useful for certain situations (e.g. jail or hospital)"
        />
      ),
    },
    browserStyle === "default" && {
      label: "Show navigation arrows",
      view: (
        <SelectRow
          label="Show navigation arrows"
          value={settings.browserShowNavArrowsAppbar}
          options={[
            ["off", "Off"],
            ["narrow", "Always"],
            ["wide", "Wide screen"],
          ]}
          onChange={changeArrowVisibility}
          help="When using the default browser style, forward and backward navigation arrows will be shown by default when using a wide enough screen. You can disable them or make them also visible on narrower screens (bear in mind that this might interfere with the space available for page title)"
        />
      ),
    },
    createBrowserSettingSwitchRow(
      "dismissKeyboardOnBrowserClose",
      "Dismiss keyboard on close",
      "Automatically dismiss the keyboard when the browser is sent to the background",
    ),
  ];
  // Takes out the `false` entries, which are not rows and must not reach the caller.
  return { title: "GENERAL", rows: rows.filter((row) => row !== false) };
}

/** Setting for files downloaded from web pages. */
export function createDownloadsSection(): SearchableSection {
  const settings = the("SettingsProvider");
  const row = {
    label: "Download action",
    view: (
      <SelectRow
        label="Download action"
        value={settings.downloadActionShare ? "share" : "save"}
        options={[
          ["share", "Share"],
          ["save", "Save"],
        ]}
        onChange={(action) => {
          // The setting is a boolean behind two named options: "share" stores true and "save"
          // stores false.
          settings.downloadActionShare = action === "share";
        }}
        help={`"Share" lets you choose for each file where it goes, such as to another app; where that isn't possible, the file is saved. "Save" puts it into your downloads at once.`}
      />
    ),
  };
  return { title: "DOWNLOADS", rows: [row] };
}
