import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../host/testing.ts";
import { prefs } from "../services/prefs.ts";
import { clock } from "../utils/clock.ts";
import { PeriodicExecutionController } from "./periodic_execution_controller.ts";

const taskName = "removeUnusedTabs";
const hourMs = 3_600_000;
let device: TestPlatform;

beforeEach(async () => {
  device = await createTestPlatform();
  clock.stopAt(1e12);
});
afterEach(async () => {
  clock.reset();
  await device.end();
});

test("runs a task when it is registered and then once a day, even after a restart", async () => {
  const task = vi.fn(async () => undefined);
  const tasks = new PeriodicExecutionController();
  await tasks.registerTask(taskName, task);
  clock.step(24 * hourMs - 1);
  await tasks.checkAndExecuteTasks();
  expect(task).toHaveBeenCalledTimes(1);
  clock.step(1);
  await tasks.checkAndExecuteTasks();
  await tasks.checkAndExecuteTasks();
  expect(task).toHaveBeenCalledTimes(2);
  expect(await prefs.getLastExecutionTime(taskName)).toBe(clock.now());
});

test("repeats a failed task, and removes all traces of a cancelled one", async () => {
  const task = vi.fn().mockRejectedValueOnce(new Error("no tabs")).mockResolvedValue(undefined);
  const otherTask = vi.fn(async () => undefined);
  const tasks = new PeriodicExecutionController();
  await tasks.registerTask(taskName, task);
  await tasks.registerTask(taskName, otherTask);
  expect(otherTask).not.toHaveBeenCalled();
  await tasks.checkAndExecuteTasks();
  expect(task).toHaveBeenCalledTimes(2);

  await tasks.registerTask(taskName, otherTask, true);
  clock.step(24 * hourMs);
  await tasks.cancelTask(taskName);
  await tasks.checkAndExecuteTasks();
  expect([task.mock.calls.length, otherTask.mock.calls.length]).toEqual([2, 1]);
  expect(await prefs.getLastExecutionTime(taskName)).toBe(0);
});

test("doesn't run a task that is cancelled right after it was replaced", async () => {
  const [task, changedTask] = [vi.fn(async () => undefined), vi.fn(async () => undefined)];
  const tasks = new PeriodicExecutionController();
  await tasks.registerTask(taskName, task);
  const replacement = tasks.registerTask(taskName, changedTask, true);
  await tasks.cancelTask(taskName);
  await replacement;
  clock.step(24 * hourMs);
  await tasks.checkAndExecuteTasks();
  expect([task.mock.calls.length, changedTask.mock.calls.length]).toEqual([1, 1]);
});
