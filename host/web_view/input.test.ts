import { expect, test } from "vitest";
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
  const pageInput = new PageInput({ session, recordUserInput: () => undefined } as unknown as Page);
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
