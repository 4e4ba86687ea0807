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
    /** Opens a widget on this device or shows how to add it to another one. */
    PlaceWidgetDialog: { widget: WidgetName };
  }
}

/**
 * Saves the widgets' settings on the host whenever they change. Widgets are separate web pages without access to the
 * app's settings.
 */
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
    unawaited(platform().widgets.saveValues(widgetSettings), "widgets");
  });
}

/**
 * Updates the widgets after an API key change. The host fetches their data with the stored key, so the key has to be
 * saved first.
 */
async function updateWidgetsAfterKeySaved() {
  await the("UserController").whenProfileSaved;
  await platform().widgets.startOrStopUpdates();
}

async function explainFirstWidget() {
  if ((await prefs.getAppwidgetExplanationShown()) || !(await platform().widgets.isAnyWidgetInstalledOrOpen())) return;
  const showExplanation = async () => {
    await the("Navigation").openDialog("AppwidgetExplanationDialog", {});
    await prefs.setAppwidgetExplanationShown();
  };
  DialogQueue.enqueue(showExplanation, "Appwidget Explanation", 3);
}

/** Home-screen widgets: small web pages with the user's status or the current war. */
export const homeWidgetsFeature = {
  pages: {
    AppwidgetExplanationDialog: () => import("./appwidget_explanation_dialog.tsx"),
    PlaceWidgetDialog: () => import("./place_widget_dialog.tsx"),
  },
  async onAppStarted() {
    saveWidgetSettingsOnChange();
    // Refreshes the widgets when the API key changes, since they may still show an error about the old key.
    reaction(
      () => the("UserController").apiKey,
      () => unawaited(updateWidgetsAfterKeySaved, "widgets"),
    );
    await platform().widgets.startOrStopUpdates();
    await explainFirstWidget();
  },
  onAppResumed: () => platform().widgets.startOrStopUpdates(),
  onSignInOrOut: updateWidgetsAfterKeySaved,
} satisfies Feature;
