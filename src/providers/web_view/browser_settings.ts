import { observable, runInAction } from "mobx";
import { the } from "../../config/registry.ts";
import { type TabsWipeTimeRange, tabsWipeDays } from "../../models/browser/tabs_wipe_time_range.ts";
import type { WebviewFabAction } from "../../models/browser/webview_fab_action.ts";
import { plainAccess, prefs } from "../../utils/prefs.ts";
import { unawaited } from "../../utils/unawaited.ts";

/** On which side of the app the browser stands when there is room for both. */
export type WebViewSplitPosition = "right" | "left" | "off";

/** The settings with their values before they are read. */
class Values {
  /** Tabs that weren't used for so long are removed daily. */
  removeUnusedTabs = true;
  removeUnusedTabsIncludesLocked = false;
  removeUnusedTabsRangeDays: TabsWipeTimeRange = "sevenDays";
  /** Restored tabs start asleep, and tabs unused for a day fall asleep. */
  onlyLoadTabsWhenUsed = true;
  /** A link that was opened in a new tab comes to the front. */
  automaticChangeToNewTabFromURL = true;

  fabEnabled = false;
  fabShownNow = true;
  /** Where the floating button's actions unfold: "center" (upwards), "left" or "right". */
  fabDirection = "center";
  fabSavedPositionXY: number[] = [100, 100];
  fabOnlyFullScreen = false;
  /** How many actions the button offers: 2 to 6, other numbers are ignored. */
  fabButtonCount = 4;
  fabButtonActions: WebviewFabAction[] = [];
  fabDoubleTapAction: WebviewFabAction = "openTabsMenu";
  fabTripleTapAction: WebviewFabAction = "closeCurrentTab";

  /** No page is ever paused. */
  browserDoNotPauseWebview = false;
  dismissKeyboardOnBrowserClose = true;
  splitScreenPosition: WebViewSplitPosition = "off";
  /** Without room for both, the app stays in front. */
  splitScreenRevertsToApp = true;

  bottomBarStyleEnabled = false;
  /** 1: a bottom bar; 2: a dialog. */
  bottomBarStyleType = 1;
  browserBottomBarStylePlaceTabsAtBottom = false;
  /** New tabs hide the game's chat. */
  chatRemovalActiveGlobal = false;
  useTabIcons = true;
  /** The tab strip is hidden. */
  hideTabs = false;
}

const clampCount = (count: number) => Math.min(6, Math.max(2, count));

const stored: { [F in keyof Values]: { read(): Promise<Values[F]>; write(value: Values[F]): Promise<void> } } = {
  removeUnusedTabs: plainAccess("kuvo_removeUnusedTabs"),
  removeUnusedTabsIncludesLocked: plainAccess("kuvo_removeUnusedTabsIncludesLocked"),
  removeUnusedTabsRangeDays: {
    async read() {
      const days = await prefs.getRemoveUnusedTabsRangeDays();
      const ranges = Object.keys(tabsWipeDays) as TabsWipeTimeRange[];
      return ranges.find((range) => range !== "any" && tabsWipeDays[range] === days) ?? "sevenDays";
    },
    // "Any age" would empty the browser every day.
    write: (range) => prefs.setRemoveUnusedTabsRangeDays(tabsWipeDays[range] || 7),
  },
  onlyLoadTabsWhenUsed: plainAccess("kuvo_onlyLoadTabsWhenUsed"),
  automaticChangeToNewTabFromURL: plainAccess("kuvo_automaticChangeToNewTabFromURL"),
  fabEnabled: plainAccess("kuvo_webviewFabEnabled"),
  fabShownNow: plainAccess("kuvo_webviewFabShownNow"),
  fabDirection: plainAccess("kuvo_webviewFabDirection"),
  fabSavedPositionXY: { read: prefs.getWebviewFabPositionXY, write: prefs.setWebviewFabPositionXY },
  fabOnlyFullScreen: plainAccess("kuvo_webviewFabOnlyFullScreen"),
  fabButtonCount: { read: async () => clampCount(await prefs.getFabButtonCount()), write: prefs.setFabButtonCount },
  fabButtonActions: { read: prefs.getFabButtonActions, write: prefs.setFabButtonActions },
  fabDoubleTapAction: { read: prefs.getFabDoubleTapAction, write: prefs.setFabDoubleTapAction },
  fabTripleTapAction: { read: prefs.getFabTripleTapAction, write: prefs.setFabTripleTapAction },
  browserDoNotPauseWebview: plainAccess("kuvo_browserDoNotPauseWebviews"),
  dismissKeyboardOnBrowserClose: plainAccess("kuvo_dismissKeyboardOnBrowserClose"),
  splitScreenPosition: {
    async read() {
      const side = await prefs.getSplitScreenWebview();
      return side === "left" || side === "right" ? side : "off";
    },
    write: prefs.setSplitScreenWebview,
  },
  splitScreenRevertsToApp: plainAccess("kuvo_splitScreenRevertsToApp"),
  bottomBarStyleEnabled: plainAccess("kuvo_browserStyleAlternativeEnabled"),
  bottomBarStyleType: plainAccess("kuvo_browserStyleAlternativeType"),
  browserBottomBarStylePlaceTabsAtBottom: plainAccess("kuvo_browserBottomBarStylePlaceTabsAtBottom"),
  chatRemovalActiveGlobal: plainAccess("kuvo_chatRemovalActive"),
  useTabIcons: plainAccess("kuvo_useTabsIcons"),
  hideTabs: plainAccess("kuvo_hideTabs"),
};

type Field = keyof Values;

class Holder {
  protected readonly _values: Values = observable({ ...new Values() }, {}, { deep: false });

  /** Sets it for this run only. */
  protected _hold<F extends Field>(field: F, value: Values[F]) {
    runInAction(() => {
      this._values[field] = value;
    });
  }

  async restorePreferences() {
    const read = await Promise.all(
      Object.entries(stored).map(async ([field, { read }]) => [field, await read()] as const),
    );
    runInAction(() => Object.assign(this._values, Object.fromEntries(read)));
  }
}

for (const field of Object.keys(stored) as Field[]) {
  Object.defineProperty(Holder.prototype, field, {
    get(this: Holder) {
      return this._values[field];
    },
    set(this: Holder, value: never) {
      if (field === "fabButtonCount" && value !== clampCount(value)) return;
      this._hold(field, value);
      unawaited((stored[field].write as (value: unknown) => Promise<void>)(value), field);
    },
  });
}

/** The browser's settings. Setting one stores it; nobody waits for that. */
export class BrowserSettings extends (Holder as new () => Holder & Values) {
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
