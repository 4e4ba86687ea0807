import { the } from "../../config/registry.ts";
import { type TabsWipeTimeRange, tabsWipeDays } from "../../models/browser/tabs_wipe_time_range.ts";
import { type WebviewFabAction, webviewFabActions } from "../../models/browser/webview_fab_action.ts";
import { prefs } from "../../services/prefs.ts";
import { choice, holderOf, own, row, type SwitchOf } from "../settings_holder.ts";

/** On which side of the app the browser stands when there is room for both. */
export type WebViewSplitPosition = "right" | "left" | "off";

const mostFabButtons = 6;
const clampCount = (count: number) => Math.min(mostFabButtons, Math.max(2, count));
const ranges = Object.keys(tabsWipeDays) as TabsWipeTimeRange[];

const rows = {
  /** Tabs that weren't used for so long are removed daily. */
  removeUnusedTabs: row("kuvo_removeUnusedTabs"),
  removeUnusedTabsIncludesLocked: row("kuvo_removeUnusedTabsIncludesLocked"),
  removeUnusedTabsRangeDays: own<TabsWipeTimeRange>(
    "sevenDays",
    async () => {
      const days = await prefs.getRemoveUnusedTabsRangeDays();
      return ranges.find((range) => range !== "any" && tabsWipeDays[range] === days) ?? "sevenDays";
    },
    // "Any age" would empty the browser every day.
    (range) => prefs.setRemoveUnusedTabsRangeDays(tabsWipeDays[range] || 7),
  ),
  /** Restored tabs start asleep, and tabs unused for a day fall asleep. */
  onlyLoadTabsWhenUsed: row("kuvo_onlyLoadTabsWhenUsed"),
  /** A link that was opened in a new tab comes to the front. */
  automaticChangeToNewTabFromURL: row("kuvo_automaticChangeToNewTabFromURL"),

  fabEnabled: row("kuvo_webviewFabEnabled"),
  fabShownNow: row("kuvo_webviewFabShownNow"),
  /** Where the floating button's actions unfold: "center" (upwards), "left" or "right". */
  fabDirection: row("kuvo_webviewFabDirection"),
  fabSavedPositionXY: own([100, 100], prefs.getWebviewFabPositionXY, prefs.setWebviewFabPositionXY),
  fabOnlyFullScreen: row("kuvo_webviewFabOnlyFullScreen"),
  /** How many actions the button offers: 2 to 6, other numbers are ignored. */
  fabButtonCount: own(4, async () => clampCount(await prefs.getFabButtonCount()), prefs.setFabButtonCount),
  fabButtonActions: own<readonly WebviewFabAction[]>(
    webviewFabActions.slice(0, mostFabButtons),
    async () => {
      const actions = await prefs.getFabButtonActions();
      // A shorter list leaves the slots behind it as they are at first.
      return [...actions, ...webviewFabActions.slice(actions.length, mostFabButtons)];
    },
    prefs.setFabButtonActions,
  ),
  fabDoubleTapAction: own<WebviewFabAction>("openTabsMenu", prefs.getFabDoubleTapAction, prefs.setFabDoubleTapAction),
  fabTripleTapAction: own<WebviewFabAction>(
    "closeCurrentTab",
    prefs.getFabTripleTapAction,
    prefs.setFabTripleTapAction,
  ),

  /** No page is ever paused. */
  browserDoNotPauseWebview: row("kuvo_browserDoNotPauseWebviews"),
  dismissKeyboardOnBrowserClose: row("kuvo_dismissKeyboardOnBrowserClose"),
  splitScreenPosition: choice<WebViewSplitPosition>(
    "off",
    ["right", "left", "off"],
    prefs.getSplitScreenWebview,
    prefs.setSplitScreenWebview,
  ),
  /** The side that the player last had it on. */
  splitScreenSide: choice<Exclude<WebViewSplitPosition, "off">>(
    "left",
    ["right", "left"],
    prefs.getSplitScreenSide,
    prefs.setSplitScreenSide,
  ),
  /** Without room for both, the app stays in front. */
  splitScreenRevertsToApp: row("kuvo_splitScreenRevertsToApp"),

  bottomBarStyleEnabled: row("kuvo_browserStyleAlternativeEnabled"),
  /** 1: a bottom bar; 2: a dialog. */
  bottomBarStyleType: row("kuvo_browserStyleAlternativeType"),
  browserBottomBarStylePlaceTabsAtBottom: row("kuvo_browserBottomBarStylePlaceTabsAtBottom"),
  /** New tabs hide the game's chat. */
  chatRemovalActiveGlobal: row("kuvo_chatRemovalActive"),
  useTabIcons: row("kuvo_useTabsIcons"),
  /** The tab strip is hidden. */
  hideTabs: row("kuvo_hideTabs"),
};

export type BrowserSwitchField = SwitchOf<typeof rows>;

/** The browser's settings. Setting one stores it; nobody waits for that. */
export class BrowserSettings extends holderOf(rows) {
  restorePreferences() {
    return this._load();
  }

  override get fabButtonCount() {
    return super.fabButtonCount;
  }
  override set fabButtonCount(count: number) {
    if (count === clampCount(count)) this._keep("fabButtonCount", count);
  }

  /** The player wants the button that hides the chat. */
  get chatRemovalEnabledGlobal(): boolean {
    return the("SettingsProvider").chatRemoveEnabled;
  }

  updateFabButtonAction(slot: number, action: WebviewFabAction) {
    if (slot < 0 || slot >= this.fabButtonActions.length) return;
    this.fabButtonActions = this.fabButtonActions.with(slot, action);
  }

  toggleHideTabs() {
    this.hideTabs = !this.hideTabs;
  }
  /** Until the app starts anew, or the player hides them again. */
  showTabsForNow() {
    this._hold("hideTabs", false);
  }
}
