/*
 * Connects a tab's web view to the app functions that its web pages can call. `addPageHandlers`
 * fetches the shared providers by name and hands them, with the tab's controller, to one
 * `WebviewHandlers` call after another. What a handler needs from the app goes in as an argument,
 * either as an object or as a function to call later.
 */
import { the } from "../../../config/registry.ts";
import { platform } from "../../../platform/platform.ts";
import type { WebViewController } from "../../../providers/web_view/web_view_controller.ts";
import { assessExactAlarmsPermissionsAndroid } from "../../../services/exact_alarms.ts";
import { log } from "../../../utils/log.ts";
import { WebviewHandlers } from "../handlers/webview_handlers.ts";

function exitFullScreen() {
  const browser = the("WebViewProvider");
  log(`[_exitFullScreenFromJS] Current mode: ${browser.currentUiMode}`);
  // Changes nothing in any other mode, so a web page can ask for this repeatedly.
  if (browser.currentUiMode === "fullScreen") browser.setCurrentUiMode("window");
}

/** Registers the app's functions that web pages and userscripts can call. */
export function addPageHandlers(tabUid: string, controller: WebViewController) {
  const settings = the("SettingsProvider");
  // Wrapped in a function so that registering the handlers doesn't start the assessment.
  const assessPermissions = () => assessExactAlarmsPermissionsAndroid(settings);
  WebviewHandlers.addTabStateHandler(tabUid, the("WebViewProvider"), controller);
  WebviewHandlers.addZendraKuvoCheckHandler(controller);
  WebviewHandlers.addCopyToClipboardHandler(controller);
  WebviewHandlers.addPageReloadHandler(controller);
  WebviewHandlers.addThemeChangeHandler(settings, the("ThemeProvider"), controller);
  WebviewHandlers.addNotificationHandlers(assessPermissions, platform().notifications, controller);
  WebviewHandlers.addLoadoutChangeHandler(controller);
  WebviewHandlers.addScriptApiHandlers(controller);
  WebviewHandlers.addToastHandler(controller);
  WebviewHandlers.addLaunchIntentHandler(controller);
  WebviewHandlers.addExitFullScreenHandler(exitFullScreen, controller);
  WebviewHandlers.addShareFileHandler(controller);
}
