import { platform } from "../../src/platform/platform.ts";
import { log } from "../../src/utils/log.ts";
import { fetchAndPersistWidgetData, wasKeyRejectedInLatestRefresh } from "./refresh_widgets.ts";

const refreshTaskUniqueName = "kuvoWidget_background";
const refreshTaskName = "wm_backgroundUpdate";
const refreshIntervalSeconds = 900;
/**
 * When the widgets are refreshed again after each run of the periodic task, in minutes. Together, these refreshes come
 * every three minutes.
 */
const extraRefreshesAfterMinutes = [3, 6, 9, 12];

const isAnyWidgetPlaced = async () => (await platform().widgets.getRecentlyOpenWidgets()).length > 0;

async function cancelAllWidgetBackgroundTasks() {
  const { tasks } = platform();
  await tasks.cancelTask(refreshTaskUniqueName);
  for (const minutes of extraRefreshesAfterMinutes) await tasks.cancelTask(`${refreshTaskUniqueName}_${minutes}`);
}

/**
 * Runs a scheduled task that refreshes the widgets, and ignores all other tasks. The periodic task also schedules the
 * extra refreshes.
 */
export async function widgetBackgroundTaskDispatcher(task: string): Promise<boolean> {
  if (!task.startsWith(refreshTaskName)) return true;
  // Doesn't keep sending a rejected API key. The widgets are refreshed again when the user opens the app or taps
  // "Reload".
  if (wasKeyRejectedInLatestRefresh()) return true;
  // Refreshes the widgets. After the computer has slept, all tasks are due at once and share the first one's result.
  await fetchAndPersistWidgetData(true);
  // Stops the refreshes if no widget is left. One that wasn't open for a day counts as removed.
  if (!(await isAnyWidgetPlaced())) {
    await syncBackgroundRefreshWithWidgetInstallation();
    return true;
  }
  if (task !== refreshTaskName) return true;
  const { tasks } = platform();
  for (const minutes of extraRefreshesAfterMinutes) {
    await tasks.registerOneTimeTask(
      `${refreshTaskUniqueName}_${minutes}`,
      `${refreshTaskName}_${minutes}`,
      minutes * 60,
    );
  }
  return true;
}

/**
 * Starts the regular refreshes if a widget is placed, otherwise stops them. Called when the user opens the app and when
 * a widget is placed or removed.
 */
export async function syncBackgroundRefreshWithWidgetInstallation() {
  const { widgets, tasks } = platform();
  if (await isAnyWidgetPlaced()) {
    await widgets.saveValues({ background_active: true, reloading: true });
    // Starts the periodic task, which runs at once unless it is already scheduled.
    await tasks.registerPeriodicTask(refreshTaskUniqueName, refreshTaskName, refreshIntervalSeconds);
    await fetchAndPersistWidgetData(true);
    await widgets.saveValues({ reloading: false });
  } else if ((await widgets.readValue("background_active")) === true) {
    log("No widgets present but service was active: disabling all background tasks");
    await cancelAllWidgetBackgroundTasks();
    await widgets.saveValues({ background_active: false });
  }
}

/** Handles a tap on the widget's reload link. All other links open the app. */
export async function onWidgetInteractivityCallback(link: string) {
  if (!link.includes("reload_clicked")) return;
  await platform().widgets.saveValues({ reloading: true });
  await fetchAndPersistWidgetData();
}
