import { the } from "../../config/registry.ts";
import { type TabsWipeTimeRange, tabsWipeDays } from "../../models/browser/tabs_wipe_time_range.ts";
import { type WebviewFabAction, webviewFabActions } from "../../models/browser/webview_fab_action.ts";
import { prefs } from "../../services/prefs.ts";
import {
  createChoiceField,
  createCustomField,
  createSettingsHolderClass,
  createStoredField,
  type SettableBooleanFieldName,
} from "../settings_holder.ts";

/** Side of the app on which the browser appears when the window is wide enough for both; "off" for no split screen. */
export type WebViewSplitPosition = "right" | "left" | "off";

const maxFabButtons = 6;
const clampFabButtonCount = (count: number) => Math.min(maxFabButtons, Math.max(2, count));
const tabAgeRanges = Object.keys(tabsWipeDays) as TabsWipeTimeRange[];

const settingFields = {
  /** Whether tabs that haven't been used for some time are removed, checked daily. */
  removeUnusedTabs: createStoredField("kuvo_removeUnusedTabs"),
  removeUnusedTabsIncludesLocked: createStoredField("kuvo_removeUnusedTabsIncludesLocked"),
  removeUnusedTabsRangeDays: createCustomField<TabsWipeTimeRange>(
    "sevenDays",
    async () => {
      const days = await prefs.getRemoveUnusedTabsRangeDays();
      return tabAgeRanges.find((range) => range !== "any" && tabsWipeDays[range] === days) ?? "sevenDays";
    },
    // Stores 7 days for "any age", because 0 days would remove all tabs at each daily check.
    (range) => prefs.setRemoveUnusedTabsRangeDays(tabsWipeDays[range] || 7),
  ),
  /**
   * Whether restored tabs load only when the user opens them, and whether tabs are unloaded after a day without use.
   */
  onlyLoadTabsWhenUsed: createStoredField("kuvo_onlyLoadTabsWhenUsed"),
  /** Whether the browser switches to a new tab when a link opens one. */
  automaticChangeToNewTabFromURL: createStoredField("kuvo_automaticChangeToNewTabFromURL"),

  /** Whether the user has turned on the floating action button ("fab"). */
  fabEnabled: createStoredField("kuvo_webviewFabEnabled"),
  /** Whether the floating button is shown. The user can hide it without turning it off. */
  fabShownNow: createStoredField("kuvo_webviewFabShownNow"),
  /** Direction in which the floating button's actions appear: "center" (upwards), "left" or "right". */
  fabDirection: createStoredField("kuvo_webviewFabDirection"),
  fabSavedPositionXY: createCustomField([100, 100], prefs.getWebviewFabPositionXY, prefs.setWebviewFabPositionXY),
  fabOnlyFullScreen: createStoredField("kuvo_webviewFabOnlyFullScreen"),
  /** Number of actions of the floating button, from 2 to 6. Setting another number has no effect. */
  fabButtonCount: createCustomField(
    4,
    async () => clampFabButtonCount(await prefs.getFabButtonCount()),
    prefs.setFabButtonCount,
  ),
  fabButtonActions: createCustomField<readonly WebviewFabAction[]>(
    webviewFabActions.slice(0, maxFabButtons),
    async () => {
      const actions = await prefs.getFabButtonActions();
      // If fewer actions are stored, the default actions fill the remaining places.
      return [...actions, ...webviewFabActions.slice(actions.length, maxFabButtons)];
    },
    prefs.setFabButtonActions,
  ),
  fabDoubleTapAction: createCustomField<WebviewFabAction>(
    "openTabsMenu",
    prefs.getFabDoubleTapAction,
    prefs.setFabDoubleTapAction,
  ),
  fabTripleTapAction: createCustomField<WebviewFabAction>(
    "closeCurrentTab",
    prefs.getFabTripleTapAction,
    prefs.setFabTripleTapAction,
  ),

  /** Whether web pages in the background keep running. */
  browserDoNotPauseWebview: createStoredField("kuvo_browserDoNotPauseWebviews"),
  dismissKeyboardOnBrowserClose: createStoredField("kuvo_dismissKeyboardOnBrowserClose"),
  splitScreenPosition: createChoiceField<WebViewSplitPosition>(
    "off",
    ["right", "left", "off"],
    prefs.getSplitScreenWebview,
    prefs.setSplitScreenWebview,
  ),
  /** The browser's side when split screen was last on. Still known while `splitScreenPosition` is "off". */
  splitScreenSide: createChoiceField<Exclude<WebViewSplitPosition, "off">>(
    "left",
    ["right", "left"],
    prefs.getSplitScreenSide,
    prefs.setSplitScreenSide,
  ),
  /** Whether the app instead of the browser is shown when the window is too narrow for both. */
  splitScreenRevertsToApp: createStoredField("kuvo_splitScreenRevertsToApp"),

  bottomBarStyleEnabled: createStoredField("kuvo_browserStyleAlternativeEnabled"),
  /** Style of the browser's controls: 1 for a bottom bar, 2 for a dialog. */
  bottomBarStyleType: createStoredField("kuvo_browserStyleAlternativeType"),
  browserBottomBarStylePlaceTabsAtBottom: createStoredField("kuvo_browserBottomBarStylePlaceTabsAtBottom"),
  /** Whether new tabs hide the game's chat. */
  chatRemovalActiveGlobal: createStoredField("kuvo_chatRemovalActive"),
  useTabIcons: createStoredField("kuvo_useTabsIcons"),
  /** Whether the tab strip is hidden. */
  hideTabs: createStoredField("kuvo_hideTabs"),
  /**
   * The app's theme that the game's website has: "light" or "dark", "unsure" after a change that may not have arrived
   * there, empty before the website's first page.
   */
  websiteTheme: createStoredField("kuvo_websiteTheme"),
};

export type BooleanBrowserSettingName = SettableBooleanFieldName<typeof settingFields>;

/** The settings of the in-app browser. Each one is saved when it is set. */
export class BrowserSettings extends createSettingsHolderClass(settingFields) {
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
  showTabStripWithoutSaving() {
    this._setInMemory("hideTabs", false);
  }
}
