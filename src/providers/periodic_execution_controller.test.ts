import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type TestPlatform, testPlatform } from "../../host/testing.ts";
import { prefs } from "../services/prefs.ts";
import { clock } from "../utils/clock.ts";
import { PeriodicExecutionController } from "./periodic_execution_controller.ts";

const name = "removeUnusedTabs";
const hourMs = 3_600_000;
let device: TestPlatform;

beforeEach(async () => {
  device = await testPlatform();
  clock.stopAt(1e12);
});
afterEach(async () => {
  clock.reset();
  await device.end();
});

test("runs a task when it is registered and then once a day, even after a restart", async () => {
  const task = vi.fn(async () => undefined);
  const tasks = new PeriodicExecutionController();
  await tasks.registerTask(name, task);
  clock.step(24 * hourMs - 1);
  await tasks.checkAndExecuteTasks();
  expect(task).toHaveBeenCalledTimes(1);
  clock.step(1);
  await tasks.checkAndExecuteTasks();
  await tasks.checkAndExecuteTasks();
  expect(task).toHaveBeenCalledTimes(2);
  expect(await prefs.getLastExecutionTime(name)).toBe(clock.now());
});

test("repeats a failed task, and removes all traces of a cancelled one", async () => {
  const task = vi.fn().mockRejectedValueOnce(new Error("no tabs")).mockResolvedValue(undefined);
  const other = vi.fn(async () => undefined);
  const tasks = new PeriodicExecutionController();
  await tasks.registerTask(name, task);
  await tasks.registerTask(name, other);
  expect(other).not.toHaveBeenCalled();
  await tasks.checkAndExecuteTasks();
  expect(task).toHaveBeenCalledTimes(2);

  await tasks.registerTask(name, other, true);
  clock.step(24 * hourMs);
  await tasks.cancelTask(name);
  await tasks.checkAndExecuteTasks();
  expect([task.mock.calls.length, other.mock.calls.length]).toEqual([2, 1]);
  expect(await prefs.getLastExecutionTime(name)).toBe(0);
});

test("doesn't run a task that is cancelled right after it was replaced", async () => {
  const [task, changed] = [vi.fn(async () => undefined), vi.fn(async () => undefined)];
  const tasks = new PeriodicExecutionController();
  await tasks.registerTask(name, task);
  const change = tasks.registerTask(name, changed, true);
  await tasks.cancelTask(name);
  await change;
  clock.step(24 * hourMs);
  await tasks.checkAndExecuteTasks();
  expect([task.mock.calls.length, changed.mock.calls.length]).toEqual([1, 1]);
});
