/*
 * Keeps named tasks as entries in the host's schedule and runs them when they are due. Registering
 * only stores an entry. The schedule later calls the handler, which plans the next run of a
 * periodic task and then starts the work in the background. How a run ends is only logged.
 */
import type { BackgroundTasks } from "../../src/platform/background.ts";
import { clock } from "../../src/utils/clock.ts";
import { log } from "../../src/utils/log.ts";
import { unawaited } from "../../src/utils/unawaited.ts";
import type { HostContext } from "../context.ts";
import { getBackgroundWorkContext } from "./background_work.ts";
import { getSchedule } from "./schedule.ts";

interface StoredTask {
  uniqueName: string;
  taskName: string;
  /** Missing: the task runs once. */
  everySeconds?: number;
  input: Record<string, string>;
}

/** Runs named tasks with or without a client, also after a restart. */
export function createTaskService(context: HostContext): BackgroundTasks {
  const schedule = getSchedule(context);
  // The schedule expects a time in ms: a delay of 90 seconds is due 90,000 ms from now.
  const scheduleTask = (task: StoredTask, seconds: number) =>
    schedule.setEntry("task", task.uniqueName, clock.now() + seconds * 1000, task);

  async function runTask({ taskName, input }: StoredTask) {
    const hasSucceeded = await getBackgroundWorkContext(context).runDueTaskInHost?.(taskName, input);
    // Only false means that the handler failed. Undefined also results if no `runDueTaskInHost` is
    // set.
    if (!hasSucceeded) log(`The task ${taskName} ${hasSucceeded === false ? "failed" : "has no handler"}`, "host");
  }
  const runDueTask = async (task: StoredTask) => {
    // Schedules the next run of a periodic task. After a long sleep, the task runs once, not once for each missed time.
    if (task.everySeconds !== undefined) await scheduleTask({ ...task }, task.everySeconds);
    // Isn't awaited, so that a slow task doesn't hold up the schedule's handler.
    unawaited(runTask(task), task.taskName);
  };
  schedule.setHandler("task", runDueTask, {
    getMaxPlanAheadMs: ({ everySeconds = Number.POSITIVE_INFINITY }) => everySeconds * 1000,
  });

  return {
    async registerPeriodicTask(uniqueName, taskName, everySeconds) {
      const existingTask = (await schedule.getWaitingEntriesOfKind<StoredTask>("task")).find(
        ({ name }) => name === uniqueName,
      );
      // Registering with the same interval keeps the waiting entry, and so its due time. A new
      // task or another interval is due at once.
      if (existingTask?.what.everySeconds === everySeconds) return;
      await scheduleTask({ uniqueName, taskName, everySeconds, input: {} }, 0);
    },
    registerOneTimeTask: (uniqueName, taskName, delaySeconds, input = {}) =>
      scheduleTask({ uniqueName, taskName, input }, delaySeconds),
    cancelTask: (uniqueName) => schedule.removeEntry("task", uniqueName),
  };
}
