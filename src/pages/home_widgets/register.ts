import { autorun, reaction } from "mobx";
import type { Feature } from "../../config/features.ts";
import { the } from "../../config/registry.ts";
import type { WidgetName } from "../../platform/home_widgets.ts";
import { platform } from "../../platform/platform.ts";
import { DialogQueue } from "../../services/dialog_queue.ts";
import { prefs } from "../../services/prefs.ts";
import { unawaited } from "../../utils/unawaited.ts";

declare module "../../config/pages.ts" {
  interface Pages {
    AppwidgetExplanationDialog: object;
    /** How the player gets a widget on this device or another one. */
    PlaceWidgetDialog: { widget: WidgetName };
  }
}

/** Widgets are drawn by pages of their own, which hear from the host alone how the player likes them. */
function saveWidgetSettingsOnChange() {
  const settings = the("SettingsProvider");
  autorun(() => {
    const widgetSettings = {
      darkMode: settings.appwidgetDarkMode,
      removeShortcutsOneRowLayout: settings.appwidgetRemoveShortcutsOneRowLayout,
      money_enabled: settings.appwidgetMoneyEnabled,
      cooldown_tap_opens_browser: settings.appwidgetCooldownTapOpenBrowser,
      racing_tap_opens_browser: settings.appwidgetRacingTapOpenBrowser,
    };
    unawaited(platform().widgets.save(widgetSettings), "widgets");
  });
}

/** The host asks the game with the key that is stored. */
async function syncWidgetsWithKey() {
  await the("UserController").profileSaved;
  await platform().widgets.sync();
}

async function explainFirstWidget() {
  if ((await prefs.getAppwidgetExplanationShown()) || !(await platform().widgets.isInstalled())) return;
  const show = async () => {
    await the("Navigation").openDialog("AppwidgetExplanationDialog", {});
    await prefs.setAppwidgetExplanationShown();
  };
  DialogQueue.enqueue(show, "Appwidget Explanation", 3);
}

/** The widgets on the player's home screen. */
export const homeWidgets: Feature = {
  pages: {
    AppwidgetExplanationDialog: () => import("./appwidget_explanation_dialog.tsx"),
    PlaceWidgetDialog: () => import("./place_widget_dialog.tsx"),
  },
  async onStarted() {
    saveWidgetSettingsOnChange();
    // The widgets may say what the game has against a key until the same player enters another.
    reaction(
      () => the("UserController").apiKey,
      () => unawaited(syncWidgetsWithKey, "widgets"),
    );
    await platform().widgets.sync();
    await explainFirstWidget();
  },
  onResumed: () => platform().widgets.sync(),
  onPlayerChanged: syncWidgetsWithKey,
};
