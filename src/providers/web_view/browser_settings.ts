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
  removeUnusedTabs: row("kuvo_removeUnusedTabs", "removeUnusedTabs"),
  removeUnusedTabsIncludesLocked: row("kuvo_removeUnusedTabsIncludesLocked", "removeUnusedTabsIncludesLocked"),
  removeUnusedTabsRangeDays: own<TabsWipeTimeRange, "removeUnusedTabsRangeDays">(
    "sevenDays",
    async () => {
      const days = await prefs.getRemoveUnusedTabsRangeDays();
      return ranges.find((range) => range !== "any" && tabsWipeDays[range] === days) ?? "sevenDays";
    },
    // "Any age" would empty the browser every day.
    (range) => prefs.setRemoveUnusedTabsRangeDays(tabsWipeDays[range] || 7),
    "removeUnusedTabsRangeDays",
  ),
  /** Restored tabs start asleep, and tabs unused for a day fall asleep. */
  onlyLoadTabsWhenUsed: row("kuvo_onlyLoadTabsWhenUsed", "onlyLoadTabsWhenUsed"),
  /** A link that was opened in a new tab comes to the front. */
  automaticChangeToNewTabFromURL: row("kuvo_automaticChangeToNewTabFromURL", "automaticChangeToNewTabFromURL"),

  fabEnabled: row("kuvo_webviewFabEnabled", "fabEnabled"),
  fabShownNow: row("kuvo_webviewFabShownNow", "fabShownNow"),
  /** Where the floating button's actions unfold: "center" (upwards), "left" or "right". */
  fabDirection: row("kuvo_webviewFabDirection", "fabDirection"),
  fabSavedPositionXY: own(
    [100, 100],
    prefs.getWebviewFabPositionXY,
    prefs.setWebviewFabPositionXY,
    "fabSavedPositionXY",
  ),
  fabOnlyFullScreen: row("kuvo_webviewFabOnlyFullScreen", "fabOnlyFullScreen"),
  /** How many actions the button offers: 2 to 6, other numbers are ignored. */
  fabButtonCount: own(
    4,
    async () => clampCount(await prefs.getFabButtonCount()),
    prefs.setFabButtonCount,
    "fabButtonCount",
  ),
  fabButtonActions: own<readonly WebviewFabAction[], "fabButtonActions">(
    webviewFabActions.slice(0, mostFabButtons),
    async () => {
      const actions = await prefs.getFabButtonActions();
      // A shorter list leaves the slots behind it as they are at first.
      return [...actions, ...webviewFabActions.slice(actions.length, mostFabButtons)];
    },
    prefs.setFabButtonActions,
    "fabButtonActions",
  ),
  fabDoubleTapAction: own<WebviewFabAction, "fabDoubleTapAction">(
    "openTabsMenu",
    prefs.getFabDoubleTapAction,
    prefs.setFabDoubleTapAction,
    "fabDoubleTapAction",
  ),
  fabTripleTapAction: own<WebviewFabAction, "fabTripleTapAction">(
    "closeCurrentTab",
    prefs.getFabTripleTapAction,
    prefs.setFabTripleTapAction,
    "fabTripleTapAction",
  ),

  /** No page is ever paused. */
  browserDoNotPauseWebview: row("kuvo_browserDoNotPauseWebviews", "browserDoNotPauseWebview"),
  dismissKeyboardOnBrowserClose: row("kuvo_dismissKeyboardOnBrowserClose", "dismissKeyboardOnBrowserClose"),
  splitScreenPosition: choice<WebViewSplitPosition, "splitScreenPosition">(
    "off",
    ["right", "left", "off"],
    prefs.getSplitScreenWebview,
    prefs.setSplitScreenWebview,
    "splitScreenPosition",
  ),
  /** The side that the player last had it on. */
  splitScreenSide: choice<Exclude<WebViewSplitPosition, "off">, "splitScreenSide">(
    "left",
    ["right", "left"],
    prefs.getSplitScreenSide,
    prefs.setSplitScreenSide,
    "splitScreenSide",
  ),
  /** Without room for both, the app stays in front. */
  splitScreenRevertsToApp: row("kuvo_splitScreenRevertsToApp", "splitScreenRevertsToApp"),

  bottomBarStyleEnabled: row("kuvo_browserStyleAlternativeEnabled", "bottomBarStyleEnabled"),
  /** 1: a bottom bar; 2: a dialog. */
  bottomBarStyleType: row("kuvo_browserStyleAlternativeType", "bottomBarStyleType"),
  browserBottomBarStylePlaceTabsAtBottom: row(
    "kuvo_browserBottomBarStylePlaceTabsAtBottom",
    "browserBottomBarStylePlaceTabsAtBottom",
  ),
  /** New tabs hide the game's chat. */
  chatRemovalActiveGlobal: row("kuvo_chatRemovalActive", "chatRemovalActiveGlobal"),
  useTabIcons: row("kuvo_useTabsIcons", "useTabIcons"),
  /** The tab strip is hidden. */
  hideTabs: row("kuvo_hideTabs", "hideTabs"),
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
}
