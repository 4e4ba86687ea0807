/*
 * Feeds made-up touches to Presses and collects what comes out as strings in one list, so that
 * order is checked too. Each finger that goes down takes the next promise from the verdicts, so
 * both must match in number and order. Each check empties the list for the next step.
 */
import { expect, test } from "vitest";
import { Presses, type Verdict } from "./presses.ts";

/** Each finger's way down and up, its judgement coming when the test says so. */
function pressed(verdicts: Promise<Verdict>[]) {
  const done: string[] = [];
  const presses = new Presses(
    (request) => {
      const [point] = request.is === "touch" ? request.points : [];
      done.push(point ? `${request.type} ${point.y}` : request.type);
    },
    () => verdicts.shift()!,
    () => done.push("missed"),
  );
  const finger = (...ys: number[]) => {
    const touch = (type: "start" | "move" | "end", ...points: { id: number; x: number; y: number }[]) =>
      presses.take({ is: "touch", view: 1, type, points });
    const [first = 0, ...rest] = ys;
    touch("start", { id: 0, x: 0, y: first });
    for (const y of rest) touch("move", { id: 0, x: 0, y });
    touch("end");
  };
  return { done, presses, finger };
}
const later = () => new Promise((next) => setTimeout(next));

test("a press waits until it is judged, and what is typed after it waits for it; a finger that scrolls waits for nothing", async () => {
  let judge: (verdict: Verdict) => void = () => undefined;
  const { done, presses, finger } = pressed([
    new Promise((next) => (judge = next)),
    new Promise(() => undefined),
    Promise.resolve("missed"),
    Promise.resolve("scrolls"),
    Promise.resolve("missed"),
  ]);
  finger(0);
  presses.after(() => done.push("typed"));
  finger(0, 30, 60);
  // The second finger has already gone 60 pixels, but still queues behind the unjudged first
  // press.
  expect(done.splice(0)).toEqual([]);
  // Adds 40 to the first press's height, 0. The second finger then goes out without its verdict,
  // which never comes.
  judge({ dx: 0, dy: 40 });
  await later();
  // The first press follows what it was meant for.
  expect(done.splice(0)).toEqual(["start 40", "end", "typed", "start 0", "move 30", "move 60", "end"]);

  finger(0);
  await later();
  expect(done.splice(0)).toEqual(["missed"]);
  // It stops the page, and taps nothing.
  finger(0);
  await later();
  expect(done.splice(0)).toEqual(["start 0", "cancel", "missed"]);
  // Moving 40 pixels exceeds the slop of 10, so the touch is sent before its "missed" arrives.
  finger(0, 40);
  await later();
  expect(done.splice(0)).toEqual(["start 0", "move 40", "end"]);
});
