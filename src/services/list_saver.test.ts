import { expect, onTestFinished, test, vi } from "vitest";
import { ListSaver } from "./list_saver.ts";

test("saves pending changes when the client closes, even during an earlier write", () => {
  const leaveListeners: (() => void)[] = [];
  vi.stubGlobal("addEventListener", (_: string, run: () => void) => leaveListeners.push(run));
  onTestFinished(() => void vi.unstubAllGlobals());
  const savedLists: string[] = [];
  let currentList = "first";
  const listSaver = new ListSaver("list", () => {
    savedLists.push(currentList);
    return new Promise(() => undefined);
  });
  void listSaver.saveNow();
  currentList = "second";
  void listSaver.saveNow();
  expect(savedLists).toEqual(["first"]);
  for (const notifyLeave of leaveListeners) notifyLeave();
  expect(savedLists).toEqual(["first", "second"]);
});
