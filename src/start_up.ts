import { logErrorToCrashlytics } from "./platform/crash_reports.ts";
import { platform } from "./platform/platform.ts";
import { ConnectivityHandler } from "./providers/connectivity_handler.ts";
import { isAppTheme } from "./providers/theme_provider.ts";
import { prefs } from "./services/prefs.ts";
import { currentRunInfo } from "./utils/current_run_info.ts";
import { errorText, log } from "./utils/log.ts";
import { unawaited } from "./utils/unawaited.ts";
import { withTimeout } from "./utils/with_timeout.ts";

/** Steps that other parts of the app add to the start-up. Missing steps are skipped. */
export interface InjectedStartUpSteps {
  /** Handles the pushes that arrived while the app was closed. */
  drainPushInbox?(): Promise<void>;
  /** Tells the user if the host has just restored a backup of the settings, and returns whether it has. */
  showImportOutcomeAndGetSuccess?(): Promise<boolean>;
  /** Registers the controllers, each with `registerAndInitInstance`, in their start order. */
  registerControllers(): void;
  setUpNotifications?(): Promise<void>;
}

// Maximum time for each step, so that a slow network can't block the first page.
const maxStepMs = 3000;

/** Runs one step of the start-up. An error is logged and reported, and the start continues. */
async function tryStepWithTimeout(subject: string, step: () => Promise<void> | void, isReported = true) {
  try {
    await withTimeout(Promise.resolve(step()), maxStepMs, new Error("took too long"));
  } catch (error) {
    log(`Error initializing ${subject}: ${errorText(error)}`);
    if (!isReported) return;
    const capitalizedSubject = subject.charAt(0).toUpperCase() + subject.slice(1);
    logErrorToCrashlytics(
      `Error initializing ${subject}`,
      `${capitalizedSubject} initialization failed: ${errorText(error)}`,
      error instanceof Error ? error.stack : undefined,
    );
  }
}

/** Starts a request now. Returns a function that resolves to the result or rejects if the request has failed. */
function sendNowAndAwaitLater<T>(sendRequest: () => Promise<T>): () => Promise<T> {
  const pendingRequest = sendRequest();
  pendingRequest.catch(() => undefined);
  return () => pendingRequest;
}

/** Starts the app's services in a fixed order. Always completes, even if some services fail. */
export async function runStartUpSteps(steps: InjectedStartUpSteps): Promise<void> {
  // Sends these requests early, because each one takes long on a slow mobile connection.
  const drainInbox = sendNowAndAwaitLater(async () => steps.drainPushInbox?.());
  const getSimulatedPhone = sendNowAndAwaitLater(() => platform().hostComputer.getSimulatedPhone());
  const initCloud = platform().config.hasCloud && sendNowAndAwaitLater(() => platform().cloud.init());
  const showImportOutcome = sendNowAndAwaitLater(async () => steps.showImportOutcomeAndGetSuccess?.());
  await tryStepWithTimeout("push inbox", drainInbox);
  // Copies the settings for background work without waiting, because the first page needs neither these copies nor the
  // notification channels.
  void tryStepWithTimeout("background settings", () => prefs.syncBackgroundPrefs());
  await tryStepWithTimeout("app compilation", initializeAppCompilation);
  await tryStepWithTimeout("platform specifics", async () => {
    currentRunInfo.androidApiLevel = (await getSimulatedPhone()).apiLevel;
    log(`Android SDK Version: ${currentRunInfo.androidApiLevel}`);
  });
  await tryStepWithTimeout("backup and theme", async () => {
    currentRunInfo.justImportedFromLocalBackup = (await showImportOutcome()) ?? false;
    await applyDeviceThemeIfWanted();
  });
  await tryStepWithTimeout(
    "Firebase",
    async () => {
      if (!initCloud) return;
      await initCloud();
      currentRunInfo.cloudServicesReady = true;
    },
    false,
  );
  await tryStepWithTimeout("controllers", steps.registerControllers);
  void tryStepWithTimeout("notifications", async () => steps.setUpNotifications?.());
  await tryStepWithTimeout("audio and connectivity", async () => {
    const handler = ConnectivityHandler.instance;
    handler.isEnabled = await prefs.getKuvoConnectivityCheckRC();
    if (handler.isEnabled) unawaited(handler.initialize(), "connectivity");
  });
}

/** Notes in `currentRunInfo` if this is the first run, or the first after an update, and stores the build number. */
async function initializeAppCompilation() {
  const runningBuild = platform().config.buildNumber;
  const storedBuild = await prefs.getAppCompilation();
  if (storedBuild === runningBuild) return;
  if (storedBuild === "") {
    currentRunInfo.firstRunThisInstall = true;
    log(`📜 First app run, saved compilation: ${runningBuild}`);
  } else {
    currentRunInfo.appUpdatedThisRun = true;
    log(`📜 App updated: ${storedBuild} → ${runningBuild}`);
  }
  await prefs.setAppCompilation();
}

/**
 * If the user wants the app to follow the device's light or dark mode: stores the matching theme, before the first page
 * reads that setting.
 */
async function applyDeviceThemeIfWanted() {
  try {
    if (!(await prefs.getSyncDeviceTheme())) return;
    const newTheme = platform().clientDevice.getColorScheme() === "dark" ? await prefs.getDarkThemeToSync() : "light";
    if (isAppTheme(newTheme)) await prefs.setAppTheme(newTheme);
  } catch (error) {
    log(`Error initializing Prefs for theme sync: ${errorText(error)}`);
  }
}
