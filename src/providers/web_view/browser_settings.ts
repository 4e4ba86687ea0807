import { the } from "../../config/registry.ts";
import { type TabsWipeTimeRange, tabsWipeDays } from "../../models/browser/tabs_wipe_time_range.ts";
import { type WebviewFabAction, webviewFabActions } from "../../models/browser/webview_fab_action.ts";
import { prefs } from "../../services/prefs.ts";
import { type BooleanFieldOf, choiceField, createHolderClass, customField, storedField } from "../settings_holder.ts";

/** Side of the app on which the browser appears when the window is wide enough for both. */
export type WebViewSplitPosition = "right" | "left" | "off";

const maxFabButtons = 6;
const clampFabButtonCount = (count: number) => Math.min(maxFabButtons, Math.max(2, count));
const wipeRanges = Object.keys(tabsWipeDays) as TabsWipeTimeRange[];

const settingFields = {
  /** Whether tabs that haven't been used for some time are removed, checked daily. */
  removeUnusedTabs: storedField("kuvo_removeUnusedTabs"),
  removeUnusedTabsIncludesLocked: storedField("kuvo_removeUnusedTabsIncludesLocked"),
  removeUnusedTabsRangeDays: customField<TabsWipeTimeRange>(
    "sevenDays",
    async () => {
      const days = await prefs.getRemoveUnusedTabsRangeDays();
      return wipeRanges.find((range) => range !== "any" && tabsWipeDays[range] === days) ?? "sevenDays";
    },
    // Stores 7 days for "any age", which is stored as 0 days and would remove all tabs at each daily check.
    (range) => prefs.setRemoveUnusedTabsRangeDays(tabsWipeDays[range] || 7),
  ),
  /**
   * Whether restored tabs load only when the user opens them, and whether tabs are unloaded after a day without use.
   */
  onlyLoadTabsWhenUsed: storedField("kuvo_onlyLoadTabsWhenUsed"),
  /** Whether the browser switches to a new tab when a link opens one. */
  automaticChangeToNewTabFromURL: storedField("kuvo_automaticChangeToNewTabFromURL"),

  fabEnabled: storedField("kuvo_webviewFabEnabled"),
  fabShownNow: storedField("kuvo_webviewFabShownNow"),
  /** Direction in which the floating button's actions appear: "center" (upwards), "left" or "right". */
  fabDirection: storedField("kuvo_webviewFabDirection"),
  fabSavedPositionXY: customField([100, 100], prefs.getWebviewFabPositionXY, prefs.setWebviewFabPositionXY),
  fabOnlyFullScreen: storedField("kuvo_webviewFabOnlyFullScreen"),
  /** Number of actions of the floating button, from 2 to 6. Other numbers are ignored. */
  fabButtonCount: customField(
    4,
    async () => clampFabButtonCount(await prefs.getFabButtonCount()),
    prefs.setFabButtonCount,
  ),
  fabButtonActions: customField<readonly WebviewFabAction[]>(
    webviewFabActions.slice(0, maxFabButtons),
    async () => {
      const actions = await prefs.getFabButtonActions();
      // If fewer actions are stored, the default actions fill the remaining places.
      return [...actions, ...webviewFabActions.slice(actions.length, maxFabButtons)];
    },
    prefs.setFabButtonActions,
  ),
  fabDoubleTapAction: customField<WebviewFabAction>(
    "openTabsMenu",
    prefs.getFabDoubleTapAction,
    prefs.setFabDoubleTapAction,
  ),
  fabTripleTapAction: customField<WebviewFabAction>(
    "closeCurrentTab",
    prefs.getFabTripleTapAction,
    prefs.setFabTripleTapAction,
  ),

  /** Whether web pages in the background keep running. */
  browserDoNotPauseWebview: storedField("kuvo_browserDoNotPauseWebviews"),
  dismissKeyboardOnBrowserClose: storedField("kuvo_dismissKeyboardOnBrowserClose"),
  splitScreenPosition: choiceField<WebViewSplitPosition>(
    "off",
    ["right", "left", "off"],
    prefs.getSplitScreenWebview,
    prefs.setSplitScreenWebview,
  ),
  /** The side on which the user last had the browser. */
  splitScreenSide: choiceField<Exclude<WebViewSplitPosition, "off">>(
    "left",
    ["right", "left"],
    prefs.getSplitScreenSide,
    prefs.setSplitScreenSide,
  ),
  /** Whether the app instead of the browser is shown when the window is too narrow for both. */
  splitScreenRevertsToApp: storedField("kuvo_splitScreenRevertsToApp"),

  bottomBarStyleEnabled: storedField("kuvo_browserStyleAlternativeEnabled"),
  /** Style of the browser's controls: 1 for a bottom bar, 2 for a dialog. */
  bottomBarStyleType: storedField("kuvo_browserStyleAlternativeType"),
  browserBottomBarStylePlaceTabsAtBottom: storedField("kuvo_browserBottomBarStylePlaceTabsAtBottom"),
  /** Whether new tabs hide the game's chat. */
  chatRemovalActiveGlobal: storedField("kuvo_chatRemovalActive"),
  useTabIcons: storedField("kuvo_useTabsIcons"),
  /** Whether the tab strip is hidden. */
  hideTabs: storedField("kuvo_hideTabs"),
};

export type BrowserSwitchField = BooleanFieldOf<typeof settingFields>;

/** The settings of the in-app browser. Each one is saved when it is set. */
export class BrowserSettings extends createHolderClass(settingFields) {
  restorePreferences() {
    return this._load();
  }

  override get fabButtonCount() {
    return super.fabButtonCount;
  }
  override set fabButtonCount(count: number) {
    if (count === clampFabButtonCount(count)) this._setAndStore("fabButtonCount", count);
  }

  /** Whether the user wants a button that hides the game's chat. */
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
  /** Shows the tab strip without changing the saved setting. */
  showTabsTemporarily() {
    this._setInMemory("hideTabs", false);
  }
}
