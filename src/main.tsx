import "./utils/polyfills.ts";
import "@fontsource-variable/sofia-sans/wght.css";
import "@fontsource-variable/sofia-sans/wght-italic.css";
import "./widgets/common/kuvo.css";
import { createRoot } from "react-dom/client";
import { type RegisteringAllPages, registerFeatures, startControllers } from "./config/features.ts";
import { find, findCreatedInstance, registerAndInitInstance, the } from "./config/registry.ts";
import * as features from "./features.ts";
import { MyApp } from "./my_app.tsx";
import { createBrowserDevice } from "./platform/browser_device.ts";
import { BrowserNotifications } from "./platform/browser_notifications.ts";
import { logErrorToCrashlytics, reportUncaughtErrors } from "./platform/crash_reports.ts";
import { HostConnection, isConnectedState } from "./platform/host_connection.ts";
import { receiveOpenedOrDroppedFiles } from "./platform/opened_files.ts";
import { setPlatform } from "./platform/platform.ts";
import { restoreAndPersistWatcher } from "./providers/chain/resume_chain_watcher.ts";
import { setUpChannelsAndPush, startNotificationsAndAlarms } from "./providers/notifications/start_notifications.ts";
import { drainFcmInbox } from "./services/background_push.ts";
import { showStoredOutcomeAndGetSuccess } from "./services/backup/import_outcome.ts";
import { takePageToReopen, takeSavedToasts } from "./services/reload_client.ts";
import { clearTabStorageOfOtherGame, getConnectionToken, getTabId, isReload, takeQuickActionName } from "./sign_in.ts";
import { runStartUpSteps } from "./start_up.ts";
import { installAccidentalTapFilter } from "./utils/accidental_taps.ts";
import { type BackRequestDetails, startHandlingBackNavigation } from "./utils/back_gesture.ts";
import { importAppFile, preloadFiles, reloadMissingStyles, setHostConnected } from "./utils/load_app_files.ts";
import { errorText, log } from "./utils/log.ts";
import { startTaskTickerWorker } from "./utils/start_ticker.ts";
import { setToastRenderer, showToast, type ToastRequest } from "./utils/toasts.ts";
import { unawaited } from "./utils/unawaited.ts";
import { startTrackingTypedText } from "./utils/unsubmitted_fields.ts";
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
  const hostConnection = new HostConnection({
    webSocketUrl: `${location.protocol === "https:" ? "wss" : "ws"}://${location.host}/link`,
    fetchAccessToken: getConnectionToken,
    tabId: getTabId(),
    hasUserJustOpenedClient: !isReload(),
    clientDevice: createBrowserDevice(),
  });
  hostConnection.stateStream.listenWithCurrentValue((state) => setHostConnected(isConnectedState(state)));
  const deviceNotices = new BrowserNotifications();
  // Creates a separate React root, so that connection problems are shown even if the app fails.
  createRoot(document.body.appendChild(document.createElement("div"))).render(
    <ConnectionProblemNotice connection={hostConnection} />,
  );
  const onVisibilityChange = () =>
    document.visibilityState === "visible"
      ? hostConnection.checkOrReconnectOnReturn()
      : hostConnection.reportClientHidden();
  document.addEventListener("visibilitychange", onVisibilityChange);
  if (document.visibilityState === "hidden") onVisibilityChange();
  for (const eventType of ["pointerdown", "pointermove", "wheel", "keydown"]) {
    window.addEventListener(eventType, () => hostConnection.checkConnectionAndReportUse(), {
      capture: true,
      passive: true,
    });
  }
  // Makes this browser take over from another one that shows the app, after the user has tapped an alert here.
  const followTap = async () => {
    if (hostConnection.stateStream.value === "elsewhere" && (await deviceNotices.hasPendingTap()))
      hostConnection.takeOver();
  };
  hostConnection.stateStream.listenWithCurrentValue(() => unawaited(followTap, "tapped notification"));
  navigator.serviceWorker?.addEventListener("message", followTap);
  window.addEventListener("online", () => hostConnection.checkOrReconnect());
  window.addEventListener("beforeunload", (event) => {
    // Whether changes of alerts would be lost. They reach the cloud only through the host.
    const hasUnsavedAlert =
      hostConnection.stateStream.value === "lost" && findCreatedInstance("FirestoreHelper")?.hasUnconfirmedChanges;
    if (hostConnection.hasUnsavedOfflineChanges || hasUnsavedAlert) event.preventDefault();
  });

  const connectedPlatform = await hostConnection.connectAndGetPlatform();
  clearTabStorageOfOtherGame(connectedPlatform.config.usesLocalGame);
  setPlatform(connectedPlatform);
  registerAndInitInstance("HostConnection", hostConnection);
  startTaskTickerWorker();
  setToastRenderer(drawToast);
  takeSavedToasts().forEach(showToast);

  registerFeatures(Object.values(features satisfies RegisteringAllPages<typeof features>));
  startNotificationsAndAlarms(deviceNotices);
  const drawerPageState = the("DrawerPageState");
  drawerPageState.locationBeforeReload = takePageToReopen();
  const { notificationAndLinkRouter } = drawerPageState;
  notificationAndLinkRouter.startListening();
  receiveOpenedOrDroppedFiles(notificationAndLinkRouter.openFileInImportDialog);
  const quickAction = takeQuickActionName();
  if (quickAction !== null) unawaited(notificationAndLinkRouter.openLinkOrQuickAction(quickAction), "quick action");
  await runStartUpSteps({
    drainPushInbox: drainFcmInbox,
    showImportOutcomeAndGetSuccess: showStoredOutcomeAndGetSuccess,
    setUpNotifications: setUpChannelsAndPush,
    registerControllers: startControllers,
  });
  unawaited(restoreAndPersistWatcher, "chain watcher");
  unawaited(drawerPageState.preloadStartSection(), "first section");
  startHandlingBackNavigation(onBack);
  installAccidentalTapFilter();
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
