import "./utils/older_browsers.ts";
import "@fontsource-variable/sofia-sans/wght.css";
import "@fontsource-variable/sofia-sans/wght-italic.css";
import "./widgets/common/kuvo.css";
import { createRoot } from "react-dom/client";
import { addFeatures, startControllers } from "./config/features.ts";
import { find, findMade, register, the } from "./config/registry.ts";
import * as features from "./features.ts";
import { MyApp } from "./my_app.tsx";
import { createBrowserHand } from "./platform/browser_hand.ts";
import { BrowserNotices } from "./platform/browser_notices.ts";
import { logErrorToCrashlytics, reportUncaught } from "./platform/crash_reports.ts";
import { listenForFiles } from "./platform/opened_files.ts";
import { PageLink } from "./platform/page_link.ts";
import { setPlatform } from "./platform/platform.ts";
import { keepWatch } from "./providers/chain/kept_watch.ts";
import { listenForAlerts, setUpNotifications } from "./providers/notifications/start_notifications.ts";
import { drainFcmInbox } from "./services/background_push.ts";
import { tellImport } from "./services/backup/import_outcome.ts";
import { takePlace, takeUnreadToasts } from "./services/load_anew.ts";
import { startUp } from "./start_up.ts";
import { type Back, listenToBack } from "./utils/back_gesture.ts";
import { ignoreHastyTaps } from "./utils/hasty_taps.ts";
import { bringStyles, fetchAhead, loadFile } from "./utils/load_file.ts";
import { errorText, log } from "./utils/log.ts";
import { startTicking } from "./utils/ticking.ts";
import { setToaster, showToast, type ToastRequest } from "./utils/toasts.ts";
import { unawaited } from "./utils/unawaited.ts";
import { askForToken, isReload, tabId, takeQuickAction } from "./way_in.ts";
import { FaultCover } from "./widgets/common/faults.tsx";
import { Guard } from "./widgets/common/guard.tsx";
import { LinkNotice } from "./widgets/common/link_notice.tsx";

/** The first picture and what the player does next go first. */
const fetchAheadAfterMs = 3000;

const app = createRoot(document.getElementById("app")!);

async function main() {
  reportUncaught();
  bringStyles();
  const deviceNotices = new BrowserNotices();
  const link = new PageLink({
    url: `${location.protocol === "https:" ? "wss" : "ws"}://${location.host}/link`,
    askForToken,
    tab: tabId(),
    opened: !isReload(),
    hand: createBrowserHand(),
  });
  // A root of its own: it has its say whatever happens to the app.
  createRoot(document.body.appendChild(document.createElement("div"))).render(<LinkNotice link={link} />);
  const look = () => (document.visibilityState === "visible" ? link.cameToFront() : link.leftFront());
  document.addEventListener("visibilitychange", look);
  if (document.visibilityState === "hidden") look();
  for (const deed of ["pointerdown", "pointermove", "wheel", "keydown"]) {
    window.addEventListener(deed, () => link.used(), { capture: true, passive: true });
  }
  // Whoever taps an alert wants the app where they are.
  const followTap = async () => {
    if (link.state.value === "elsewhere" && (await deviceNotices.isTapped())) link.takeOver();
  };
  link.state.listen(() => unawaited(followTap, "tapped notification"));
  navigator.serviceWorker?.addEventListener("message", followTap);
  window.addEventListener("online", () => link.hurry());
  window.addEventListener("beforeunload", (event) => {
    // Alerts reach the cloud by the host only.
    const holdsAlert = link.state.value === "lost" && findMade("FirestoreHelper")?.isChanging;
    if (link.isHolding || holdsAlert) event.preventDefault();
  });

  setPlatform(await link.connect());
  register("PageLink", link);
  startTicking();
  setToaster(drawToast);
  takeUnreadToasts().forEach(showToast);

  addFeatures(Object.values(features));
  listenForAlerts(deviceNotices);
  const shell = the("DrawerPageState");
  shell.lastPlace = takePlace();
  const { entries } = shell;
  entries.listen();
  listenForFiles(entries.openFile);
  const asked = takeQuickAction();
  if (asked !== null) unawaited(entries.openLink(asked), "quick action");
  await startUp({
    drainPushInbox: drainFcmInbox,
    importBackup: tellImport,
    setUpNotifications,
    registerControllers: startControllers,
  });
  unawaited(keepWatch, "chain watcher");
  unawaited(shell.fetchStart(), "first section");
  listenToBack(onBack);
  ignoreHastyTaps();
  app.render(
    <Guard name="app" fallback={({ error }) => <FaultCover error={error} />}>
      <MyApp />
    </Guard>,
  );
  setTimeout(fetchAhead, fetchAheadAfterMs);
}

/** The toasts' code loads beside the first picture. */
function drawToast(request: ToastRequest): () => void {
  const drawn = loadFile(() => import("./widgets/common/toasts.tsx")).then(({ drawToast }) => drawToast(request));
  return () =>
    unawaited(
      drawn.then((close) => close()),
      "toast",
    );
}

/** The rules of "back" once no dialog is open. */
function onBack({ place, byKey }: Back): boolean {
  const settings = the("SettingsProvider");
  const browser = find("WebViewProvider");
  // Side by side, the open page that the player is in is what "back" means, and the game's page keeps what they typed.
  // Escape never reaches over to it.
  const isInApp = byKey ? !place?.closest("#browser-side") : place?.closest("#app-side [data-page]");
  const isBeside = browser?.webViewSplitActive && isInApp;
  if (browser?.browserShowInForeground && !isBeside) {
    if (browser.currentPage?.closeFind?.()) return true;
    if (browser.verticalMenuIsOpen) browser.verticalMenuClose();
    // Without the tab strip nothing else on the screen leads out of full screen.
    else if (browser.currentUiMode === "fullScreen" && !settings.useTabsFullBrowser) browser.setCurrentUiMode("window");
    else browser.tryGoBack();
    return true;
  }
  const atSection = the("Navigation").currentRouteHasDrawer;
  if (atSection && settings.onBackButtonAppExit === "exit") return false;
  if (atSection) settings.openDrawerRequests.add("back");
  else settings.goBackRequests.add(true);
  return true;
}

main().catch((error) => {
  log(`start: ${errorText(error)}`);
  logErrorToCrashlytics("KUVO Crash at start", error);
  app.render(<FaultCover error={error} />);
});
