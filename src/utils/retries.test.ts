import { expect, test } from "vitest";
import { clock, taskTicker } from "./clock.ts";
import { Retries } from "./retries.ts";

test("doubles the pauses up to ten minutes, and starts with a short one after a success", () => {
  clock.stopAt(0);
  taskTicker.removeAllCallbacks();
  const attempts: number[] = [];
  const retries = new Retries(() => {
    attempts.push(clock.getEpochSeconds());
    if (attempts.length === 9) retries.cancelRetries();
    else retries.scheduleRetry();
  });
  const stepSeconds = (seconds: number) => {
    for (let n = 0; n < seconds; n++) {
      clock.step(1000);
      taskTicker.runDueTasks();
    }
  };
  retries.scheduleRetry();
  stepSeconds(4000);
  expect(attempts).toEqual([5, 15, 35, 75, 155, 315, 635, 1235, 1835]);
  retries.scheduleRetry();
  stepSeconds(5);
  expect(attempts.at(-1)).toBe(4005);
  clock.reset();
});
