import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createDialogQueue } from "./dialog_queue.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function setUp() {
  const queue = createDialogQueue();
  const shown: string[] = [];
  const dialogClosers: (() => void)[] = [];
  const add = (name: string, priority: number, isMounted?: () => boolean) =>
    queue.enqueue(
      () => {
        shown.push(name);
        return new Promise<void>((close) => dialogClosers.push(close));
      },
      name,
      priority,
      isMounted,
    );
  const close = async () => {
    dialogClosers.shift()?.();
    await vi.advanceTimersByTimeAsync(100);
  };
  return { queue, shown, add, close };
}

test("shows dialogs one at a time by priority, including those added later", async () => {
  const { queue, shown, add, close } = setUp();
  const onQueueEmpty = vi.fn();
  queue.onQueueEmpty = onQueueEmpty;
  queue.startCollectingDialogs();
  add("five", 5);
  add("hundred", 100);
  add("gone", 50, () => false);
  add("two", 2);
  add("two again", 2);
  expect(shown).toEqual([]);
  await vi.advanceTimersByTimeAsync(500);
  expect(shown).toEqual(["hundred"]);
  add("ninety", 90);
  for (let i = 0; i < 5; i++) await close();
  expect(shown).toEqual(["hundred", "ninety", "five", "two", "two again"]);
  expect(onQueueEmpty).toHaveBeenCalledOnce();
});

test("holds back all dialogs until the gate opens or 15 seconds have passed", async () => {
  const { queue, shown, add } = setUp();
  queue.setAuthGate();
  queue.startCollectingDialogs();
  add("first", 1);
  await vi.advanceTimersByTimeAsync(600);
  add("second", 9);
  add("third", 5);
  await vi.advanceTimersByTimeAsync(2000);
  expect(shown).toEqual([]);
  queue.completeAuthGate();
  await vi.advanceTimersByTimeAsync(0);
  expect(shown).toEqual(["second"]);

  const lateQueue = setUp();
  lateQueue.queue.setAuthGate();
  lateQueue.add("late", 1);
  await vi.advanceTimersByTimeAsync(14_999);
  expect(lateQueue.shown).toEqual([]);
  await vi.advanceTimersByTimeAsync(1);
  expect(lateQueue.shown).toEqual(["late"]);
});

test("shows the next dialog after one that failed", async () => {
  const { queue, shown, add } = setUp();
  queue.enqueue(() => Promise.reject(new Error("broken")), "broken", 9);
  add("next", 1);
  await vi.advanceTimersByTimeAsync(100);
  expect(shown).toEqual(["next"]);
});
