import { prefs } from "../services/prefs.ts";
import { clock } from "../utils/clock.ts";
import { errorText, log } from "../utils/log.ts";
import { unawaited } from "../utils/unawaited.ts";

interface TaskDetails {
  callback: () => Promise<unknown>;
  minHoursBetweenRuns: number;
}

const logName = "Periodic Execution Controller";
const hourMs = 3_600_000;

/**
 * Runs named maintenance tasks: once when they are registered, then at most once a day, when the app returns to the
 * foreground.
 */
export class PeriodicExecutionController {
  private readonly _tasks = new Map<string, TaskDetails>();

  /** Registers a task and runs it at once. A task with the same name is only replaced with `overwrite`. */
  async registerTask(name: string, callback: () => Promise<unknown>, overwrite = false) {
    // Doesn't wait for the cancellation: if the caller cancelled the task during that wait, the code below would
    // register it again.
    if (overwrite && this._tasks.has(name)) unawaited(this.cancelTask(name), name);
    if (this._tasks.has(name)) {
      log(`Task with name "${name}" already exists`, logName);
      return;
    }
    this._tasks.set(name, { callback, minHoursBetweenRuns: 24 });
    try {
      await callback();
      await prefs.setLastExecutionTime(name, clock.now());
    } catch (error) {
      log(errorText(error), logName);
    }
  }

  async cancelTask(name: string) {
    if (!this._tasks.delete(name)) {
      log(`Task "${name}" is not registered`, logName);
      return;
    }
    try {
      await prefs.removeLastExecutionTime();
    } catch (error) {
      log(errorText(error), logName);
    }
  }

  async checkAndExecuteTasks() {
    for (const [name, task] of [...this._tasks]) {
      if (clock.getMsSince(await prefs.getLastExecutionTime(name)) < task.minHoursBetweenRuns * hourMs) continue;
      await task.callback();
      await prefs.setLastExecutionTime(name, clock.now());
    }
  }
}
