import { platform } from "../../src/platform/platform.ts";
import { log } from "../../src/utils/log.ts";
import { fetchAndPersistWidgetData } from "./refresh.ts";

const uniqueName = "kuvoWidget_background";
const taskName = "wm_backgroundUpdate";
const everySeconds = 900;
/** Minutes after each run of the periodic task: together they refresh the widgets every three. */
const between = [3, 6, 9, 12];

const isAnyPlaced = async () => (await platform().widgets.placed()).length > 0;

async function cancelAllWidgetBackgroundTasks() {
  const { tasks } = platform();
  await tasks.cancel(uniqueName);
  for (const minutes of between) await tasks.cancel(`${uniqueName}_${minutes}`);
}

/** Does what the schedule has for the widgets. False: the task failed. */
export async function widgetBackgroundTaskDispatcher(task: string): Promise<boolean> {
  if (!task.startsWith(taskName)) return true;
  // After a sleep of the machine all of them are due at once.
  await fetchAndPersistWidgetData(true);
  // The last one may have been removed or forgotten, also meanwhile.
  if (!(await isAnyPlaced())) {
    await syncBackgroundRefreshWithWidgetInstallation();
    return true;
  }
  if (task !== taskName) return true;
  const { tasks } = platform();
  for (const minutes of between) {
    await tasks.registerOnce(`${uniqueName}_${minutes}`, `${taskName}_${minutes}`, minutes * 60);
  }
  return true;
}

/** The player has come to the app, or has placed or removed a widget. */
export async function syncBackgroundRefreshWithWidgetInstallation() {
  const { widgets, tasks } = platform();
  if (await isAnyPlaced()) {
    await widgets.save({ background_active: true, reloading: true });
    // Runs at once, unless it is planned already.
    await tasks.registerPeriodic(uniqueName, taskName, everySeconds);
    await fetchAndPersistWidgetData(true);
    await widgets.save({ reloading: false });
  } else if ((await widgets.read("background_active")) === true) {
    log("No widgets present but service was active: disabling all background tasks");
    await cancelAllWidgetBackgroundTasks();
    await widgets.save({ background_active: false });
  }
}

/** A widget's own link was tapped. All others open the app. */
export async function onWidgetInteractivityCallback(link: string) {
  if (!link.includes("reload_clicked")) return;
  await platform().widgets.save({ reloading: true });
  await fetchAndPersistWidgetData();
}
