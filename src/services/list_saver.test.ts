import { expect, onTestFinished, test, vi } from "vitest";
import { ListSaver } from "./list_saver.ts";

test("saves pending changes when the client closes, even during an earlier write", () => {
  const leaveListeners: (() => void)[] = [];
  vi.stubGlobal("addEventListener", (_: string, run: () => void) => leaveListeners.push(run));
  onTestFinished(() => void vi.unstubAllGlobals());
  const written: string[] = [];
  let list = "first";
  const writer = new ListSaver("list", () => {
    written.push(list);
    return new Promise(() => undefined);
  });
  void writer.saveNow();
  list = "second";
  void writer.saveNow();
  expect(written).toEqual(["first"]);
  for (const leave of leaveListeners) leave();
  expect(written).toEqual(["first", "second"]);
});
