import { expect, test, vi } from "vitest";
import { PageInput } from "./input.ts";
import type { Page } from "./page.ts";

test("sends a tap after the text that was typed before it, however long the page takes", async () => {
  const sentMethods: string[] = [];
  const pendingAnswers: (() => void)[] = [];
  const session = {
    post: (method: string) => sentMethods.push(method),
    send: (method: string) => {
      sentMethods.push(method);
      return new Promise<void>((done) => pendingAnswers.push(done));
    },
  };
  const pageInput = new PageInput({ session, userActions: { recordInput: () => undefined } } as unknown as Page);
  const sendTap = () => {
    pageInput.sendRequest({ is: "touch", view: 1, type: "start", points: [{ id: 0, x: 5, y: 5 }] });
    pageInput.sendRequest({ is: "touch", view: 1, type: "end", points: [] });
  };
  const [touch, key] = ["Input.dispatchTouchEvent", "Input.dispatchKeyEvent"];
  sendTap();
  pageInput.sendRequest({ is: "insert", view: 1, text: "secret" });
  sendTap();
  for (const expectedMethods of [
    [touch, touch],
    [key, "Input.insertText", key, touch, touch],
  ]) {
    await expect.poll(() => sentMethods).toHaveLength(expectedMethods.length);
    expect(sentMethods.splice(0)).toEqual(expectedMethods);
    pendingAnswers.shift()!();
  }
});

test("dates touches by the client's clock, also after a device has slept", () => {
  vi.useFakeTimers();
  const sentEpochMs: number[] = [];
  const session = {
    post: (_: string, { timestamp }: { timestamp: number }) => sentEpochMs.push(Math.round(timestamp * 1000)),
    send: (_: string, { timestamp }: { timestamp: number }) => {
      sentEpochMs.push(Math.round(timestamp * 1000));
      return Promise.resolve();
    },
  };
  const pageInput = new PageInput({ session, userActions: { recordInput: () => undefined } } as unknown as Page);
  const sendTapAt = (hostTime: number, clientTime: number) => {
    vi.setSystemTime(hostTime);
    pageInput.sendRequest({ is: "touch", view: 1, type: "start", points: [{ id: 0, x: 5, y: 5 }], time: clientTime });
    pageInput.sendRequest({ is: "touch", view: 1, type: "end", points: [], time: clientTime + 50 });
    return sentEpochMs.splice(0);
  };
  expect(sendTapAt(100_000, 1000)).toEqual([100_000, 100_050]);
  expect(sendTapAt(101_300, 2000), "arrives 0.3 s late").toEqual([101_000, 101_050]);
  expect(sendTapAt(161_000, 2000), "after a minute of sleep").toEqual([161_000, 161_050]);
  vi.useRealTimers();
});
