import { logErrorToCrashlytics } from "./platform/crash_reports.ts";
import { platform } from "./platform/platform.ts";
import { ConnectivityHandler } from "./providers/connectivity_handler.ts";
import { isAppTheme } from "./providers/theme_provider.ts";
import { prefs } from "./services/prefs.ts";
import { inTime } from "./utils/in_time.ts";
import { errorText, log } from "./utils/log.ts";
import { runFlags } from "./utils/run_flags.ts";
import { unawaited } from "./utils/unawaited.ts";

/** What later subsystems add to the start; a missing one is skipped. */
export interface StartUpParts {
  drainPushInbox?(): Promise<void>;
  /** True when the host has restored a backup for this start. */
  importBackup?(): Promise<boolean>;
  /** Registers the long-lived controllers, each with `register`, in their order. */
  registerControllers(): void;
  setUpNotifications?(): Promise<void>;
}

// No step may hold the first screen back for a network longer than this.
const longestMs = 3000;

/** Runs one step; its failure is logged and reported, and the start goes on. */
async function guarded(subject: string, step: () => Promise<void> | void, reported = true) {
  try {
    await inTime(Promise.resolve(step()), longestMs, new Error("took too long"));
  } catch (error) {
    log(`Error initializing ${subject}: ${errorText(error)}`);
    if (!reported) return;
    const title = subject.charAt(0).toUpperCase() + subject.slice(1);
    logErrorToCrashlytics(
      `Error initializing ${subject}`,
      `${title} initialization failed: ${errorText(error)}`,
      error instanceof Error ? error.stack : undefined,
    );
  }
}

/** Asks now; whoever takes the answer later also gets the failure. */
function early<T>(ask: () => Promise<T>): () => Promise<T> {
  const answer = ask();
  answer.catch(() => undefined);
  return () => answer;
}

/** Brings the app's services up in their fixed order. It always ends, with whatever did start. */
export async function startUp(parts: StartUpParts): Promise<void> {
  // On their way while the first steps run: a phone's line takes its time for each.
  const inbox = early(async () => parts.drainPushInbox?.());
  const device = early(() => platform().device.info());
  const cloud = early(() => platform().cloud.init());
  const backup = early(async () => parts.importBackup?.());
  await guarded("push inbox", inbox);
  // The first screen needs neither these copies nor the channels.
  void guarded("background settings", () => prefs.syncBackgroundPrefs());
  await guarded("app compilation", initializeAppCompilation);
  await guarded("platform specifics", async () => {
    runFlags.androidApiLevel = (await device()).apiLevel;
    log(`Android SDK Version: ${runFlags.androidApiLevel}`);
  });
  await guarded("backup and theme", async () => {
    runFlags.justImportedFromLocalBackup = (await backup()) ?? false;
    await syncDeviceTheme();
  });
  await guarded(
    "Firebase",
    async () => {
      await cloud();
      runFlags.cloudServicesReady = true;
    },
    false,
  );
  await guarded("controllers", parts.registerControllers);
  void guarded("notifications", async () => parts.setUpNotifications?.());
  await guarded("audio and connectivity", async () => {
    const handler = ConnectivityHandler.instance;
    handler.isEnabled = await prefs.getKuvoConnectivityCheckRC();
    if (handler.isEnabled) unawaited(handler.initialize(), "connectivity");
  });
}

async function initializeAppCompilation() {
  const running = platform().config.buildNumber;
  const stored = await prefs.getAppCompilation();
  if (stored === running) return;
  if (stored === "") {
    runFlags.firstRunThisInstall = true;
    log(`📜 First app run, saved compilation: ${running}`);
  } else {
    runFlags.appUpdatedThisRun = true;
    log(`📜 App updated: ${stored} → ${running}`);
  }
  await prefs.setAppCompilation();
}

/** Stores the theme that fits the device, before the first screen reads it. */
async function syncDeviceTheme() {
  try {
    if (!(await prefs.getSyncDeviceTheme())) return;
    const theme = platform().hand.brightness() === "dark" ? await prefs.getDarkThemeToSync() : "light";
    if (isAppTheme(theme)) await prefs.setAppTheme(theme);
  } catch (error) {
    log(`Error initializing Prefs for theme sync: ${errorText(error)}`);
  }
}
