/*
 * Tests the order and the timing of the dialog queue with fake timers. Each dialog records its
 * name when shown and stays open until the test resolves its promise, so the list of names tells
 * which dialogs the queue has started so far.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createDialogQueue } from "./dialog_queue.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function setUp() {
  const queue = createDialogQueue();
  const shownDialogs: string[] = [];
  const dialogClosers: (() => void)[] = [];
  const addDialog = (name: string, priority: number, isMounted?: () => boolean) =>
    queue.enqueue(
      () => {
        shownDialogs.push(name);
        return new Promise<void>((closeDialog) => dialogClosers.push(closeDialog));
      },
      name,
      priority,
      isMounted,
    );
  const closeDialog = async () => {
    // Closes the dialog that was opened first, or none if none is open. The 100 ms then let the
    // queue show the next one.
    dialogClosers.shift()?.();
    await vi.advanceTimersByTimeAsync(100);
  };
  return { queue, shownDialogs, addDialog, closeDialog };
}

test("shows dialogs one at a time by priority, including those added later", async () => {
  const { queue, shownDialogs, addDialog, closeDialog } = setUp();
  const onQueueEmpty = vi.fn();
  queue.onQueueEmpty = onQueueEmpty;
  queue.startCollectingDialogs();
  addDialog("five", 5);
  addDialog("hundred", 100);
  // Never appears, because its check returns false when its turn comes.
  addDialog("gone", 50, () => false);
  addDialog("two", 2);
  addDialog("two again", 2);
  expect(shownDialogs).toEqual([]);
  await vi.advanceTimersByTimeAsync(500);
  expect(shownDialogs).toEqual(["hundred"]);
  // Arrives while "hundred" is open, yet overtakes "five", because 90 is more than 5. The two
  // dialogs with priority 2 keep the order in which they were added.
  addDialog("ninety", 90);
  for (let i = 0; i < 5; i++) await closeDialog();
  expect(shownDialogs).toEqual(["hundred", "ninety", "five", "two", "two again"]);
  expect(onQueueEmpty).toHaveBeenCalledOnce();
});

test("holds back all dialogs until the gate opens or 15 seconds have passed", async () => {
  const { queue, shownDialogs, addDialog } = setUp();
  queue.holdDialogsUntilAuth();
  queue.startCollectingDialogs();
  addDialog("first", 1);
  await vi.advanceTimersByTimeAsync(600);
  addDialog("second", 9);
  addDialog("third", 5);
  await vi.advanceTimersByTimeAsync(2000);
  expect(shownDialogs).toEqual([]);
  queue.completeAuthGate();
  await vi.advanceTimersByTimeAsync(0);
  // Only one name is listed, because nothing closes this dialog.
  expect(shownDialogs).toEqual(["second"]);

  const lateQueue = setUp();
  lateQueue.queue.holdDialogsUntilAuth();
  lateQueue.addDialog("late", 1);
  // The gate is never opened here, so the dialog appears only at 14,999 + 1 = 15,000 ms.
  await vi.advanceTimersByTimeAsync(14_999);
  expect(lateQueue.shownDialogs).toEqual([]);
  await vi.advanceTimersByTimeAsync(1);
  expect(lateQueue.shownDialogs).toEqual(["late"]);
});

test("shows the next dialog after one that failed", async () => {
  const { queue, shownDialogs, addDialog } = setUp();
  queue.enqueue(() => Promise.reject(new Error("broken")), "broken", 9);
  addDialog("next", 1);
  await vi.advanceTimersByTimeAsync(100);
  expect(shownDialogs).toEqual(["next"]);
});
