import { expect, onTestFinished, test, vi } from "vitest";
import { LateWriter } from "./late_writer.ts";

test("what is still to be written leaves with the page, even while an earlier write has no answer yet", () => {
  const leaving: (() => void)[] = [];
  vi.stubGlobal("addEventListener", (_: string, run: () => void) => leaving.push(run));
  onTestFinished(() => void vi.unstubAllGlobals());
  const written: string[] = [];
  let list = "first";
  const writer = new LateWriter("list", () => {
    written.push(list);
    return new Promise(() => undefined);
  });
  void writer.now();
  list = "second";
  void writer.now();
  expect(written).toEqual(["first"]);
  for (const leave of leaving) leave();
  expect(written).toEqual(["first", "second"]);
});
