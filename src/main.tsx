import "./utils/polyfills.ts";
import "@fontsource-variable/sofia-sans/wght.css";
import "@fontsource-variable/sofia-sans/wght-italic.css";
import "./widgets/common/kuvo.css";
import { createRoot } from "react-dom/client";
import { type RegisteringAllPages, registerFeatures, startControllers } from "./config/features.ts";
import { find, registerAndInitInstance, the } from "./config/registry.ts";
import * as features from "./features.ts";
import { MyApp } from "./my_app.tsx";
import { createBrowserDevice } from "./platform/browser_device.ts";
import { BrowserNotifications } from "./platform/browser_notifications.ts";
import { logErrorToCrashlytics, reportUncaughtErrors } from "./platform/crash_reports.ts";
import { HostConnection, isConnectedState } from "./platform/host_connection.ts";
import { receiveOpenedOrDroppedFiles } from "./platform/opened_files.ts";
import { setPlatform } from "./platform/platform.ts";
import { followWatcherState } from "./providers/chain/follow_watcher_state.ts";
import { setUpChannelsAndPush, startNotificationsAndAlarms } from "./providers/notifications/start_notifications.ts";
import { drainFcmInbox } from "./services/background_push.ts";
import { showStoredOutcomeAndGetSuccess } from "./services/backup/import_outcome.ts";
import { prefs } from "./services/prefs.ts";
import { takeIsAutomaticReload, takePageToReopen, takeSavedToasts } from "./services/reload_client.ts";
import { restoreTextsToCopy } from "./services/texts_to_copy.ts";
import { keepUnsavedSettings, mergeUnsavedSettings } from "./services/unsaved_settings.ts";
import { clearTabStorageOfOtherGame, getConnectionToken, getTabId, takeLinkToOpen } from "./sign_in.ts";
import { runStartUpSteps } from "./start_up.ts";
import { installAccidentalKeyFilter } from "./utils/accidental_keys.ts";
import { installAccidentalTapFilter } from "./utils/accidental_taps.ts";
import { type BackRequestDetails, startHandlingBackNavigation } from "./utils/back_gesture.ts";
import { taskTicker } from "./utils/clock.ts";
import { importAppFile, preloadFiles, reloadMissingStyles, setHostConnected } from "./utils/load_app_files.ts";
import { errorText, log } from "./utils/log.ts";
import { preventMiddleClickPasteElsewhere } from "./utils/middle_click_paste.ts";
import { startTaskTickerWorker } from "./utils/start_ticker.ts";
import { setToastRenderer, showToast, type ToastRequest } from "./utils/toasts.ts";
import { unawaited } from "./utils/unawaited.ts";
import { startTrackingTypedText } from "./utils/unsaved_fields.ts";
import { ConnectionProblemNotice } from "./widgets/common/connection_notice.tsx";
import { ErrorBoundary } from "./widgets/common/error_boundary.tsx";
import { FullScreenError } from "./widgets/common/error_views.tsx";

/**
 * Delay before the remaining files are preloaded, so that the first page and the user's first actions load without
 * competition.
 */
const preloadDelayMs = 3000;

const appReactRoot = createRoot(document.getElementById("app")!);

async function startClient() {
  reportUncaughtErrors();
  reloadMissingStyles();
  startTrackingTypedText();
  const clientDevice = createBrowserDevice();
  const hostConnection = new HostConnection({
    webSocketUrl: `${location.protocol === "https:" ? "wss" : "ws"}://${location.host}/link`,
    fetchAccessToken: getConnectionToken,
    tabId: getTabId(),
    hasUserJustOpenedClient: !takeIsAutomaticReload(),
    clientDevice,
    keepUnsavedSettings,
  });
  hostConnection.stateStream.listenWithCurrentValue((state) => setHostConnected(isConnectedState(state)));
  const deviceNotices = new BrowserNotifications();
  // Creates a separate React root, so that connection problems are shown even if the app fails.
  createRoot(document.body.appendChild(document.createElement("div"))).render(
    <ConnectionProblemNotice connection={hostConnection} />,
  );
  const onVisibilityChange = () =>
    document.hidden ? hostConnection.handleClientHidden() : hostConnection.handleClientShown();
  document.addEventListener("visibilitychange", onVisibilityChange);
  if (document.hidden) onVisibilityChange();
  for (const eventType of ["pointerdown", "pointermove", "wheel", "keydown"]) {
    window.addEventListener(eventType, () => hostConnection.handleUserInput(), {
      capture: true,
      passive: true,
    });
  }
  // Brings the app back to a visible page when the user clicks anywhere in it, or taps a notification on this device.
  window.addEventListener("click", () => hostConnection.takeOver());
  navigator.serviceWorker?.addEventListener("message", () => hostConnection.takeOver());
  window.addEventListener("online", () => hostConnection.checkOrReconnect());

  const connectedPlatform = await hostConnection.connectAndGetPlatform();
  clearTabStorageOfOtherGame(connectedPlatform.config.usesLocalGame);
  setPlatform(connectedPlatform);
  await prefs
    .getLastPlayerId()
    .then(restoreTextsToCopy)
    .catch((error) => log(`Texts to copy: ${errorText(error)}`));
  await mergeUnsavedSettings().catch((error) => log(`Unsaved settings: ${errorText(error)}`));
  registerAndInitInstance("HostConnection", hostConnection);
  const tickerWorker = startTaskTickerWorker();
  // Ends all regular work except alarms when the user continues in another client. This one reloads before it becomes
  // active again.
  hostConnection.stateStream.listenWithCurrentValue((state) => {
    if (state === "elsewhere") taskTicker.isClientWaiting = true;
    if (state === "signedOut") tickerWorker.terminate();
  });
  setToastRenderer(drawToast);
  takeSavedToasts().forEach(showToast);

  registerFeatures(Object.values(features satisfies RegisteringAllPages<typeof features>));
  startNotificationsAndAlarms(deviceNotices);
  const drawerPageState = the("DrawerPageState");
  drawerPageState.locationBeforeReload = takePageToReopen();
  const { notificationAndLinkRouter } = drawerPageState;
  notificationAndLinkRouter.startListening();
  receiveOpenedOrDroppedFiles(notificationAndLinkRouter.openFileInImportDialog);
  const link = takeLinkToOpen();
  if (link !== null) unawaited(notificationAndLinkRouter.openLinkOrQuickAction(link), "link from outside");
  await runStartUpSteps({
    drainPushInbox: drainFcmInbox,
    showImportOutcomeAndGetSuccess: showStoredOutcomeAndGetSuccess,
    setUpNotifications: setUpChannelsAndPush,
    registerControllers: startControllers,
  });
  unawaited(followWatcherState(), "chain watcher");
  unawaited(drawerPageState.preloadStartSection(), "first section");
  startHandlingBackNavigation(onBack);
  installAccidentalTapFilter();
  installAccidentalKeyFilter();
  preventMiddleClickPasteElsewhere();
  appReactRoot.render(
    <ErrorBoundary nameInLog="app" renderFallback={({ error }) => <FullScreenError error={error} />}>
      <MyApp />
    </ErrorBoundary>,
  );
  setTimeout(preloadFiles, preloadDelayMs);
}

/** Shows a toast, and returns a function that closes it. The code for toasts loads in parallel with the first page. */
function drawToast(request: ToastRequest): () => void {
  const toastShown = importAppFile(() => import("./widgets/common/toasts.tsx")).then(({ addToast }) =>
    addToast(request),
  );
  return () =>
    unawaited(
      toastShown.then((close) => close()),
      "toast",
    );
}

/** Handles "back" when no dialog is open. Returns false if the browser may leave the app. */
function onBack({ lastTouchedOrFocusedElement, isFromEscapeKey }: BackRequestDetails): boolean {
  const settings = the("SettingsProvider");
  const browser = find("WebViewProvider");
  // Whether "back" applies to the app. With app and browser side by side, "back" applies to the side that the user
  // touched last, so that texts typed in the game stay. Escape in the app never affects the browser.
  const isInApp = isFromEscapeKey
    ? !lastTouchedOrFocusedElement?.closest("#browser-side")
    : lastTouchedOrFocusedElement?.closest("#app-side [data-page]");
  const isBesideBrowser = browser?.webViewSplitActive && isInApp;
  if (browser?.browserShowInForeground && !isBesideBrowser) {
    // Never leaves the web page after Escape, as a text that the user has typed there would be lost.
    if (!browser.closeFindBarMenuOrFullScreen() && !isFromEscapeKey) browser.tryGoBack();
    return true;
  }
  const atSection = the("Navigation").currentRouteHasDrawer;
  // The recovery screen covers the section and its menu.
  if (atSection && the("AuthRecovery").recoveryScreen) return true;
  if (atSection && settings.onBackButtonAppExit === "exit") return false;
  if (atSection) settings.openDrawerRequests.emitInMicrotask("back");
  else settings.goBackRequests.emitInMicrotask(true);
  return true;
}

startClient().catch((error) => {
  log(`start: ${errorText(error)}`);
  logErrorToCrashlytics("KUVO Crash at start", error);
  appReactRoot.render(<FullScreenError error={error} />);
});
