import { expect, test } from "vitest";
import { Input } from "./input.ts";
import type { Page } from "./page.ts";

test("sends a tap after the text that was typed before it, however long the page takes", async () => {
  const sent: string[] = [];
  const answers: (() => void)[] = [];
  const session = {
    post: (method: string) => sent.push(method),
    send: (method: string) => {
      sent.push(method);
      return new Promise<void>((done) => answers.push(done));
    },
  };
  const input = new Input({ session, recordUserInput: () => undefined } as unknown as Page);
  const tap = () => {
    input.send({ is: "touch", view: 1, type: "start", points: [{ id: 0, x: 5, y: 5 }] });
    input.send({ is: "touch", view: 1, type: "end", points: [] });
  };
  const [touch, key] = ["Input.dispatchTouchEvent", "Input.dispatchKeyEvent"];
  tap();
  input.send({ is: "insert", view: 1, text: "secret" });
  tap();
  for (const before of [
    [touch, touch],
    [key, "Input.insertText", key, touch, touch],
  ]) {
    await expect.poll(() => sent).toHaveLength(before.length);
    expect(sent.splice(0)).toEqual(before);
    answers.shift()!();
  }
});
