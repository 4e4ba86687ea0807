import { expect, test } from "vitest";
import { type PressCheckResult, PressQueue } from "./press_queue.ts";

/** Records what `PressQueue` passes on. The test provides the result of the check for each press. */
function createPressQueue(checkResults: Promise<PressCheckResult>[]) {
  const results: string[] = [];
  const pressQueue = new PressQueue(
    (request) => {
      const [point] = request.is === "touch" ? request.points : [];
      results.push(point ? `${request.type} ${point.y}` : request.type);
    },
    () => checkResults.shift()!,
    () => results.push("missed"),
  );
  /** Puts a finger down at the first height, moves it to the others and lifts it. */
  const tapOrSwipe = (...ys: number[]) => {
    const touch = (type: "start" | "move" | "end", ...points: { id: number; x: number; y: number }[]) =>
      pressQueue.sendOrQueueRequest({ is: "touch", view: 1, type, points });
    const [first = 0, ...rest] = ys;
    touch("start", { id: 0, x: 0, y: first });
    for (const y of rest) touch("move", { id: 0, x: 0, y });
    touch("end");
  };
  return { results, pressQueue, tapOrSwipe };
}
const waitForTimers = () => new Promise((next) => setTimeout(next));

test("delays a press and the text typed after it until it is checked, but never a finger that scrolls", async () => {
  let finishCheck: (checkResult: PressCheckResult) => void = () => undefined;
  const { results, pressQueue, tapOrSwipe } = createPressQueue([
    new Promise((next) => (finishCheck = next)),
    new Promise(() => undefined),
    Promise.resolve("missed"),
    Promise.resolve("scrolls"),
    Promise.resolve("missed"),
  ]);
  tapOrSwipe(0);
  pressQueue.runAfterPresses(() => results.push("typed"));
  tapOrSwipe(0, 30, 60);
  expect(results.splice(0)).toEqual([]);
  finishCheck({ dx: 0, dy: 40 });
  await waitForTimers();
  // The first press follows the element that the user meant.
  expect(results.splice(0)).toEqual(["start 40", "end", "typed", "start 0", "move 30", "move 60", "end"]);

  tapOrSwipe(0);
  pressQueue.runAfterPresses(() => results.push("typed"));
  await waitForTimers();
  expect(results.splice(0)).toEqual(["missed", "typed"]);
  // The press stops the scrolling page, but taps nothing.
  tapOrSwipe(0);
  await waitForTimers();
  expect(results.splice(0)).toEqual(["start 0", "cancel", "missed"]);
  tapOrSwipe(0, 40);
  await waitForTimers();
  expect(results.splice(0)).toEqual(["start 0", "move 40", "end"]);
});
